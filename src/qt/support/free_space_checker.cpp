#include "qt/support/free_space_checker.h"

#include "qt/support/desktop_files.h"

#include <filesystem>
#include <system_error>
#include <utility>

FreespaceChecker::FreespaceChecker(std::function<QString()> take_path) : m_take_path{std::move(take_path)} {}

void FreespaceChecker::check()
{
    namespace fs = std::filesystem;
    const fs::path chosen = GUIUtil::TextToPath(m_take_path());
    fs::path existing = chosen;
    std::error_code error;
    while (!fs::exists(existing, error) && !error && existing.has_parent_path() &&
           existing.parent_path() != existing) {
        existing = existing.parent_path();
    }
    const bool is_folder = !error && fs::is_directory(existing, error);
    const fs::space_info space = error ? fs::space_info{} : fs::space(existing, error);
    const quint64 available = error ? 0 : space.available;

    if (error || (!is_folder && existing != chosen)) {
        Q_EMIT reply(CheckError, tr("Cannot create data directory here."), available);
    } else if (existing != chosen) {
        Q_EMIT reply(CheckOk, tr("A new data directory will be created."), available);
    } else if (is_folder) {
        const QString example = "<code>/" + tr("name") + "</code>";
        Q_EMIT reply(
            CheckOk,
            tr("Directory already exists. Add %1 if you intend to create a new directory here.").arg(example),
            available);
    } else {
        Q_EMIT reply(CheckError, tr("Path already exists, and is not a directory."), available);
    }
}
