#include "system/process.h"

#include "logging/logger.h"
#include "util/hex.h"
#include "util/locks.h"
#include "util/steady_time.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <csignal>
#include <functional>
#include <list>
#include <set>
#include <string_view>
#include <system_error>
#include <utility>

#include <fcntl.h>
#include <malloc.h>
#include <sched.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// Taken before main() runs, when no time can be mocked yet.
const int64_t g_process_start_time{SteadySecondsNow().count()};

// With default signals, whatever this process does with its own. Returns -1 when the shell cannot be started.
pid_t StartShell(const std::string& command)
{
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    sigset_t signals;
    sigfillset(&signals);
    posix_spawnattr_setsigdefault(&attributes, &signals);
    sigemptyset(&signals);
    posix_spawnattr_setsigmask(&attributes, &signals);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK);

    char* const arguments[]{const_cast<char*>("sh"), const_cast<char*>("-c"),
                            const_cast<char*>(command.c_str()), nullptr};
    pid_t child;
    const int error = posix_spawn(&child, "/bin/sh", nullptr, &attributes, arguments, environ);
    posix_spawnattr_destroy(&attributes);
    return error == 0 ? child : -1;
}

// The exit code; 128 and the signal when one ended the command.
int WaitForExitCode(pid_t child)
{
    int status;
    while (waitpid(child, &status, 0) == -1) {
        if (errno != EINTR) return -1;
    }
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

// Not joinable when there is none to be had.
std::thread StartThreadFor(const std::string& command, const std::function<void()>& function)
{
    try {
        return std::thread{function};
    } catch (const std::system_error& error) {
        LOG_ERROR("Cannot run the command %s: %s\n", command, error.what());
        return {};
    }
}

// Some commands go on for ever. After this time nobody waits for them any more.
constexpr std::chrono::seconds LONGEST_TURN{1};

// One block can hold thousands of payments to a wallet. With all their commands at once the memory would be
// full, and the node would refuse most of what they ask it.
constexpr size_t MAX_AT_ONCE = 16;
// The more of them run, the slower they are: without a limit for those that take longer, they would fill the
// memory all the same. Only who runs for ever does not count.
constexpr size_t MAX_RUNNING = 100;
constexpr std::chrono::minutes LONGEST_RUN{10};
// After a rescan thousands may wait.
constexpr std::chrono::seconds LONGEST_END{30};

struct Turn {
    std::string subject;
    std::string command;
    bool is_urgent;
    std::chrono::steady_clock::time_point start;
};

struct Turns {
    Mutex mutex;
    std::condition_variable changed;
    std::list<Turn> waiting GUARDED_BY(mutex);
    std::list<Turn> running GUARDED_BY(mutex);
    bool has_starter GUARDED_BY(mutex){false}; // the thread that starts them, while some wait
    bool is_over GUARDED_BY(mutex){false};     // nobody waits for others about the same subject
};

Turns& CommandTurns()
{
    static Turns& turns = *new Turns; // commands may outlive main()
    return turns;
}

// The end of the list when all have to wait.
std::list<Turn>::iterator FindNextCommand(Turns& turns) REQUIRES(turns.mutex)
{
    std::set<std::string_view> busy;
    size_t count = 0;
    size_t running = 0;
    for (const Turn& turn : turns.running) {
        const auto age = std::chrono::steady_clock::now() - turn.start;
        if (age < LONGEST_RUN) ++running;
        if (age > LONGEST_TURN) continue;
        ++count;
        if (!turns.is_over) busy.insert(turn.subject);
    }
    const bool is_full = count >= MAX_AT_ONCE || running >= MAX_RUNNING;
    return std::ranges::find_if(turns.waiting, [&](const Turn& turn) {
        return (turn.is_urgent || !is_full) && !busy.contains(turn.subject);
    });
}

// Waits for the end of a command and logs its failure.
void FinishCommand(const std::string& command, pid_t child)
{
    const int result = child == -1 ? -1 : WaitForExitCode(child);
    if (result != 0) LOG_INFO("runCommand error: system(%s) returned %d\n", command, result);
}

void StartCommandsInTurn()
{
    constexpr std::chrono::milliseconds TIME_BETWEEN_LOOKS{100};
    Turns& turns = CommandTurns();
    UniqueLock lock{turns.mutex};
    while (!turns.waiting.empty()) {
        const auto next = FindNextCommand(turns);
        if (next == turns.waiting.end()) {
            turns.changed.wait_for(lock, TIME_BETWEEN_LOOKS);
            continue;
        }
        next->start = std::chrono::steady_clock::now();
        turns.running.splice(turns.running.end(), turns.waiting, next);
        lock.unlock();
        const pid_t child = StartShell(next->command);
        const auto finish = [&turns, next, child] {
            FinishCommand(next->command, child);
            const UniqueLock end_lock{turns.mutex};
            turns.running.erase(next);
            turns.changed.notify_all();
        };
        std::thread thread = StartThreadFor(next->command, finish);
        thread.joinable() ? thread.detach() : finish();
        lock.lock();
    }
    turns.has_starter = false;
    turns.changed.notify_all();
}

// The next file that is opened would take the place of a closed one, and be written to by whoever prints.
void FillStandardDescriptors()
{
    for (const int standard : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
        if (fcntl(standard, F_GETFD) == -1) open("/dev/null", O_RDWR);
    }
}

} // namespace

void PrepareProcessEnvironment()
{
    FillStandardDescriptors();
    umask(0077);
    // Children would inherit an ignored signal, but not a handler.
    struct sigaction nothing = {};
    nothing.sa_handler = [](int) {};
    nothing.sa_flags = SA_RESTART;
    sigaction(SIGPIPE, &nothing, nullptr);
    // Blocks come and go as large pieces of memory. Whoever gives each back to the system pays for every page
    // of the next. So much is kept in every arena that there may only be a few.
    mallopt(M_MMAP_THRESHOLD, 32 << 20);
    mallopt(M_TRIM_THRESHOLD, 128 << 20);
    mallopt(M_ARENA_MAX, 8);
}

void ReturnFreeMemory() { malloc_trim(0); }

bool InitSocketLayer() { return true; }

int HardwareThreadCount()
{
    cpu_set_t processors;
    return sched_getaffinity(0, sizeof(processors), &processors) == 0 ? CPU_COUNT(&processors) : 1;
}

int64_t ProcessStartTime() { return g_process_start_time; }

void runCommand(const std::string& command)
{
    if (!command.empty()) FinishCommand(command, StartShell(command));
}

std::thread StartCommand(std::string command)
{
    return StartThreadFor(command, [command] { runCommand(command); });
}

void RunCommandInBackground(std::string command)
{
    if (std::thread thread = StartCommand(std::move(command)); thread.joinable()) thread.detach();
}

void RunCommandInTurn(const std::string& subject, std::string command, bool is_urgent)
{
    Turns& turns = CommandTurns();
    const UniqueLock lock{turns.mutex};
    const auto place =
        is_urgent ? std::ranges::find(turns.waiting, false, &Turn::is_urgent) : turns.waiting.end();
    const auto turn = turns.waiting.insert(place, {subject, std::move(command), is_urgent, {}});
    turns.changed.notify_all();
    if (turns.has_starter) return;
    std::thread starter = StartThreadFor(turn->command, StartCommandsInTurn);
    turns.has_starter = starter.joinable();
    if (turns.has_starter) {
        starter.detach();
    } else {
        turns.waiting.erase(turn);
    }
}

void StartWaitingCommands()
{
    Turns& turns = CommandTurns();
    UniqueLock lock{turns.mutex};
    turns.is_over = true;
    turns.changed.notify_all();
    const auto end = std::chrono::steady_clock::now() + LONGEST_END;
    while (turns.has_starter && std::chrono::steady_clock::now() < end) turns.changed.wait_until(lock, end);
    if (turns.waiting.empty()) return;
    LOG_ERROR("The process ends, and %d commands are not run\n", turns.waiting.size());
    turns.waiting.clear();
}

std::string DecodePercentEscapes(std::string_view text)
{
    std::string decoded;
    decoded.reserve(text.size());
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '%' && i + 2 < text.size()) {
            const int8_t high = HexDigitValue(text[i + 1]);
            const int8_t low = HexDigitValue(text[i + 2]);
            if (high >= 0 && low >= 0) {
                decoded.push_back(static_cast<char>(high << 4 | low));
                i += 2;
                continue;
            }
        }
        decoded.push_back(text[i]);
    }
    return decoded;
}
