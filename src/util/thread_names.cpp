#include "util/thread_names.h"

#include <algorithm>

namespace {

// A plain array, so that nothing has to be destroyed while the thread may still log. Aligned, because one
// linker (mold) makes programs that cannot start when unaligned data of threads falls on the end of a page.
alignas(64) thread_local char t_name[128];

} // namespace

void RenameCurrentThread(const std::string& name) { SetThreadLogName(name); }

void SetThreadLogName(const std::string& name)
{
    const std::size_t length = std::min(name.size(), sizeof(t_name) - 1);
    name.copy(t_name, length);
    t_name[length] = '\0';
}

std::string GetThreadLogName() { return t_name; }
