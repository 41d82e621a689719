/*
 * Starts programs, collects what they write, and builds on that a regtest daemon that tests can
 * call. Standard output runs through a pipe to a reader thread, which appends it to a text under a
 * mutex and wakes WaitForOutput; errors go to a file in memory that Wait reads at the end.
 * NodeProcess starts the daemon, waits for its line about loading, and from then on sends calls
 * through CallWithParams and Request. A process must have ended before the next start on the same
 * folder.
 */
#include "test/functional/node_process.h"

#include "test/functional/build_paths.h"
#include "system/files.h"
#include "util/format.h"
#include "util/number_parsing.h"

#include <cerrno>
#include <chrono>
#include <csignal>
#include <system_error>
#include <utility>

#include <fcntl.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

constexpr auto PATIENCE = 60s;

pid_t Spawn(const std::string& program, const std::vector<std::string>& arguments, int output, int errors)
{
    // A full path replaces the folder, as the operator does with an absolute right side.
    const std::string path = std::filesystem::path{PROGRAM_FOLDER} / program;
    std::vector<char*> pointers{const_cast<char*>(path.c_str())};
    // The pointers reach into the caller's strings, which have to live until the spawn is done.
    for (const std::string& argument : arguments) pointers.push_back(const_cast<char*>(argument.c_str()));
    pointers.push_back(nullptr);

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    // The copies made by dup2 stay open in the program, while the originals close by their
    // close-on-exec flag.
    posix_spawn_file_actions_adddup2(&actions, output, STDOUT_FILENO);
    posix_spawn_file_actions_adddup2(&actions, errors, STDERR_FILENO);
    pid_t child;
    const int error = posix_spawn(&child, path.c_str(), &actions, nullptr, pointers.data(), environ);
    posix_spawn_file_actions_destroy(&actions);
    // posix_spawn returns its error and does not promise to set errno.
    if (error != 0) throw std::system_error{error, std::generic_category(), path};
    return child;
}

std::string ReadFromStart(int file)
{
    // The offset of the end is the size; pread then reads from 0 wherever the file stands.
    std::string text(lseek(file, 0, SEEK_END), '\0');
    return pread(file, text.data(), text.size(), 0) < 0 ? std::string{} : text;
}

size_t CountOf(std::string_view text, std::string_view part)
{
    size_t count = 0;
    // Goes on behind each match, so overlaps do not count: "aa" is found once in "aaa".
    for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + part.size())) ++count;
    return count;
}

} // namespace

ChildProcess::ChildProcess(const std::string& program, const std::vector<std::string>& arguments)
{
    int ends[2];
    // Without the flag, another child could inherit the writing end and keep the pipe open after
    // this one has ended.
    if (pipe2(ends, O_CLOEXEC) != 0) throw std::system_error{errno, std::generic_category(), "pipe2"};
    m_output = ends[0];
    // A file never fills up as a pipe does, so errors need no reader of their own.
    m_errors = memfd_create("errors", MFD_CLOEXEC);
    m_pid = Spawn(program, arguments, ends[1], m_errors);
    // The reader sees the end of the output only once no writing end is left, this one included.
    close(ends[1]);
    m_reader = std::thread{[this] { ReadOutput(); }};
}

ChildProcess::~ChildProcess()
{
    if (m_pid > 0) {
        Signal(SIGKILL);
        Wait();
    }
    close(m_output);
    close(m_errors);
}

void ChildProcess::ReadOutput()
{
    char buffer[4096];
    while (true) {
        // Reads before it takes the lock, or Output and WaitForOutput would be shut out while the
        // program is silent.
        const ssize_t count = read(m_output, buffer, sizeof(buffer));
        const std::lock_guard lock{m_mutex};
        if (count > 0) m_text.append(buffer, count);
        m_output_ended = count <= 0;
        m_output_came.notify_all();
        if (m_output_ended) return;
    }
}

bool ChildProcess::WaitForOutput(std::string_view text, size_t count)
{
    std::unique_lock lock{m_mutex};
    const auto came = [&] { return CountOf(m_text, text) >= count; };
    // Also wakes when the output ends, so a program that dies early does not cost the full minute.
    // The last look at the text then decides.
    m_output_came.wait_for(lock, PATIENCE, [&] { return m_output_ended || came(); });
    return came();
}

void ChildProcess::Signal(int signal) const
{
    if (m_pid > 0) kill(m_pid, signal); // else it would reach the test itself
}

ProcessEnd ChildProcess::Wait()
{
    int status = 0;
    // Clears the id first, so that neither Signal nor the destructor reaches for a process that is
    // gone.
    waitpid(std::exchange(m_pid, 0), &status, 0);
    // Only after the join is the text complete.
    m_reader.join();
    // An end by SIGKILL, which is 9, gives 137.
    return {WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status), ReadFromStart(m_errors)};
}

std::string ChildProcess::Output() const
{
    const std::lock_guard lock{m_mutex};
    return m_text;
}

ProgramRun RunProgram(const std::string& program, const std::vector<std::string>& arguments)
{
    ChildProcess process{program, arguments};
    ProcessEnd end = process.Wait();
    return {end.status, process.Output(), std::move(end.errors)};
}

NodeProcess::NodeProcess(std::vector<std::string> options) { Start(std::move(options)); }

void NodeProcess::Start(std::vector<std::string> options)
{
    m_options = std::move(options);
    Start();
}

void NodeProcess::Start()
{
    std::vector<std::string> arguments = BaseArguments();
    arguments.insert(arguments.end(), m_options.begin(), m_options.end());
    // The new process starts before the old object is destroyed. One that still ran would hold the
    // folder and the ports, so Stop or Kill comes first.
    m_process = std::make_unique<ChildProcess>("quorvaned", arguments);
    if (m_process->WaitForOutput("init message: Done loading")) return;
    throw std::runtime_error{"the node did not start:\n" + m_process->Output()};
}

ProcessEnd NodeProcess::Stop()
{
    m_process->Signal(SIGTERM);
    return m_process->Wait();
}

void NodeProcess::Kill()
{
    m_process->Signal(SIGKILL);
    m_process->Wait();
}

UniValue NodeProcess::CallWithParams(const std::string& method, UniValue params,
                                     const std::string& path) const
{
    UniValue request = UniValue::Object();
    request.Add("method", method);
    request.Add("params", std::move(params));
    request.Add("id", 1);
    const HttpReply reply = Request({"POST", path, "", request.Write()});
    const auto body = UniValue::Parse(reply.body);
    // A refusal may come without JSON, and then the HTTP status is all there is to report.
    if (!body) throw std::runtime_error{method + ": HTTP status " + std::to_string(reply.status)};
    const UniValue& error = (*body)["error"];
    if (!error.IsNull()) throw RpcError{error["code"].get_int<int>(), error["message"].get_str()};
    return (*body)["result"];
}

HttpReply NodeProcess::Request(HttpRequest request) const
{
    if (request.user_and_password.empty()) {
        // Read for each request, because the daemon makes a new cookie at each start.
        request.user_and_password = ReadWholeFile(NetworkDirectory() / ".cookie").second;
    }
    return SendHttpRequest(RpcPort(), request);
}

std::string NodeProcess::Mine(int count, const char* address) const
{
    // The count must be at least 1, or there is no last hash.
    return Call("generatetoaddress", count, address).get_array().back().get_str();
}

std::string NodeProcess::SpendCoinbase(const std::string& block_hash) const
{
    const UniValue coinbase = Call("getblock", block_hash, 2)["tx"][0];
    int64_t quarks = 0;
    // Whole numbers avoid rounding: 50.00000000 becomes 5000000000, less 100000 is 4999900000, and
    // that is written as 49.99900000.
    ParseScaledDecimal(coinbase["vout"][0]["value"].get_number_text(), 8, &quarks);
    const int64_t left = quarks - 100'000;

    UniValue input = UniValue::Object();
    input.Add("txid", coinbase["txid"]);
    input.Add("vout", 0);
    UniValue output = UniValue::Object();
    output.Add(ANYONE_CAN_SPEND_ADDRESS,
               UniValue::Number(tinyformat::formatString("%d.%08d", left / 100'000'000, left % 100'000'000)));
    std::string hex =
        Call("createrawtransaction", UniValue{std::vector{input}}, UniValue{std::vector{output}}).get_str();
    // Version, number of inputs and outpoint come before the length of the script, which is empty so far.
    constexpr size_t SCRIPT_AT = 2 * (4 + 1 + 36);
    // Two digits a byte put the length at digit 82. Its 00 becomes 02, followed by 01 51: a push
    // of one byte, the script OP_1 that the address stands for. No signature is needed.
    hex.replace(SCRIPT_AT, 2, "020151");
    return Call("sendrawtransaction", hex).get_str();
}

void NodeProcess::WaitForTip(const std::string& hash) const
{
    const auto deadline = std::chrono::steady_clock::now() + PATIENCE;
    for (std::string tip = BestBlock(); tip != hash; tip = BestBlock()) {
        if (std::chrono::steady_clock::now() > deadline) {
            throw std::runtime_error{"the tip is still " + tip + " and not " + hash};
        }
        // Waits a second at most, so that the loop gets back to its deadline.
        Call("waitforblock", hash, 1000);
    }
}

std::vector<std::string> NodeProcess::BaseArguments() const
{
    // A test's options follow these and win, as when -rpcthreads=1 replaces the 4.
    return {"-regtest",
            "-datadir=" + DataDirectory().string(),
            "-bind=" + PeerAddress(),
            "-rpcport=" + std::to_string(RpcPort()),
            "-listen=1",
            "-listenonion=0",
            "-discover=0",
            "-dnsseed=0",
            "-fixedseeds=0",
            "-rpcdoccheck=1",
            "-rpcthreads=4",
            "-dbcache=32"};
}

std::string NodeProcess::Log() const { return ReadWholeFile(NetworkDirectory() / "debug.log").second; }

ProcessEnd RunDaemon(const std::vector<std::string>& arguments)
{
    // There is no time limit, so a daemon that does start would keep the test waiting.
    return ChildProcess{"quorvaned", arguments}.Wait();
}
