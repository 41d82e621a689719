#include "system/process.h"

#include "logging/logger.h"
#include "util/hex.h"
#include "util/locks.h"
#include "util/steady_time.h"

#include <atomic>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <functional>
#include <future>
#include <map>
#include <memory>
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

// Some commands go on for ever.
constexpr std::chrono::seconds LONGEST_TURN{1};

constexpr auto NOT_STARTED = std::chrono::steady_clock::time_point::max();

// Of a command that runs now or will; the next one waits for it.
struct Turn {
    std::atomic<std::chrono::steady_clock::time_point> start{NOT_STARTED};
    std::promise<void> end;
    std::future<void> has_ended{end.get_future()};
};

struct Turns {
    Mutex mutex;
    std::map<std::string, std::shared_ptr<Turn>> last GUARDED_BY(mutex); // of each subject that has a command
    std::atomic<int> waiting{0};
    std::atomic<bool> is_over{false}; // nobody waits any more
};

Turns& CommandTurns()
{
    static Turns& turns = *new Turns; // commands may outlive main()
    return turns;
}

void AwaitEndOf(const Turn& turn)
{
    constexpr std::chrono::milliseconds TIME_BETWEEN_LOOKS{100};
    while (!CommandTurns().is_over &&
           turn.has_ended.wait_for(TIME_BETWEEN_LOOKS) != std::future_status::ready) {
        if (std::chrono::steady_clock::now() - turn.start.load() > LONGEST_TURN) return;
    }
    turn.start.wait(NOT_STARTED); // they start in their order even at the end of the process
}

// Waits for the end of a command and logs its failure.
void FinishCommand(const std::string& command, pid_t child)
{
    const int result = child == -1 ? -1 : WaitForExitCode(child);
    if (result != 0) LOG_INFO("runCommand error: system(%s) returned %d\n", command, result);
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

void RunCommandInTurn(const std::string& subject, std::string command)
{
    Turns& turns = CommandTurns();
    const auto turn = std::make_shared<Turn>();
    const UniqueLock lock{turns.mutex};
    const auto found = turns.last.find(subject);
    const std::shared_ptr<const Turn> previous = found == turns.last.end() ? nullptr : found->second;
    ++turns.waiting;
    std::thread thread = StartThreadFor(command, [=, &turns] {
        if (previous) AwaitEndOf(*previous);
        const pid_t child = StartShell(command);
        turn->start = std::chrono::steady_clock::now();
        turn->start.notify_all();
        --turns.waiting;
        turns.waiting.notify_all();
        FinishCommand(command, child);
        turn->end.set_value();
        const UniqueLock end_lock{turns.mutex};
        const auto newest = turns.last.find(subject);
        if (newest != turns.last.end() && newest->second == turn) turns.last.erase(newest);
    });
    if (!thread.joinable()) {
        --turns.waiting;
        return;
    }
    thread.detach();
    turns.last[subject] = turn;
}

void StartWaitingCommands()
{
    Turns& turns = CommandTurns();
    turns.is_over = true;
    for (int waiting; (waiting = turns.waiting) > 0;) turns.waiting.wait(waiting);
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
