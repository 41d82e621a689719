#pragma once

#include <csignal>
#include <cstddef>

#include <sys/resource.h>

// While it lives, no file of this process grows beyond so many bytes: writes fail as on a full disk, where a
// part of them may have been stored.
class FullDisk
{
public:
    explicit FullDisk(size_t largest_file)
    {
        getrlimit(RLIMIT_FSIZE, &m_limit_before);
        const rlimit limit{largest_file, m_limit_before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~FullDisk()
    {
        setrlimit(RLIMIT_FSIZE, &m_limit_before);
        std::signal(SIGXFSZ, m_handler_before);
    }
    FullDisk(const FullDisk&) = delete;
    FullDisk& operator=(const FullDisk&) = delete;

private:
    // Without the signal, the write itself fails.
    void (*const m_handler_before)(int) = std::signal(SIGXFSZ, SIG_IGN);
    rlimit m_limit_before{};
};
