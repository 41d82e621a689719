// Real quorvaned processes for tests.
#pragma once

#include "test/support/http_client.h"
#include "test/support/loopback.h"
#include "test/support/temporary_directory.h"
#include "json/univalue.h"

#include <condition_variable>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <mutex>
#include <stdexcept>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include <sys/types.h>

// The P2SH addresses of OP_1 and OP_2 on regtest: whoever spends their coins needs no key. Nodes that mine
// different chains from the same block use both, or their blocks may be the same.
inline constexpr const char* ANYONE_CAN_SPEND_ADDRESS = "2ND8PB9RrfCaAcjfjP1Y6nAgFd9zWHYX4DN";
inline constexpr const char* OTHER_ADDRESS = "2N2tscuZudLVA6ehHqasYR5rnS6JgKbB1Hw";

// What a process that has ended leaves behind.
struct ProcessEnd {
    int status; // the exit status; 128 and the signal when one ended it
    std::string errors;
};

// A program of the build, or any other by its full path, whose output is read as it comes.
class ChildProcess
{
public:
    ChildProcess(const std::string& program, const std::vector<std::string>& arguments);
    // Kills it if it still runs.
    ~ChildProcess();
    ChildProcess(const ChildProcess&) = delete;
    ChildProcess& operator=(const ChildProcess&) = delete;

    // Until the standard output has so many lines with the text, from the process's start on. False when it
    // ended before, or after a minute.
    bool WaitForOutput(std::string_view text, size_t count = 1);
    void Signal(int signal) const;
    pid_t Id() const { return m_pid; }
    // Waits for the end.
    ProcessEnd Wait();
    std::string Output() const;

private:
    void ReadOutput();

    pid_t m_pid;
    int m_output;
    int m_errors; // a file without a name
    mutable std::mutex m_mutex;
    std::condition_variable m_output_came;
    std::string m_text; // guarded by the mutex, as is the flag
    bool m_output_ended{false};
    std::thread m_reader;
};

struct ProgramRun {
    int status;
    std::string output;
    std::string errors;
};
// From start to end.
ProgramRun RunProgram(const std::string& program, const std::vector<std::string>& arguments);

// An error that a JSON-RPC call was answered with.
struct RpcError : std::runtime_error {
    RpcError(int code, const std::string& message) : std::runtime_error{message}, code{code} {}
    int code;
};

// A node on regtest with a folder and ports of its own. It runs from the constructor on.
//
// Failures of what a test takes for granted throw std::runtime_error.
class NodeProcess
{
public:
    // The options come after those that keep the node to itself, and win.
    explicit NodeProcess(std::vector<std::string> options = {});

    // After an end; without options, with the same as before.
    void Start();
    void Start(std::vector<std::string> options);
    // By SIGTERM. What follows needs a running node again.
    ProcessEnd Stop();
    // Without giving it a chance to write anything.
    void Kill();
    ChildProcess& Process() { return *m_process; }

    // Gives the result, or throws RpcError.
    template <typename... Arguments>
    UniValue Call(const std::string& method, const Arguments&... arguments) const
    {
        return CallWithParams(method, UniValue{std::vector<UniValue>{UniValue(arguments)...}});
    }
    template <typename... Arguments>
    UniValue CallWallet(const std::string& wallet, const std::string& method,
                        const Arguments&... arguments) const
    {
        return CallWithParams(method, UniValue{std::vector<UniValue>{UniValue(arguments)...}},
                              "/wallet/" + wallet);
    }
    // An object names the parameters.
    UniValue CallWithParams(const std::string& method, UniValue params, const std::string& path = "/") const;
    // Any request, with the cookie unless it has credentials of its own.
    HttpReply Request(HttpRequest request) const;
    // A JSON-RPC body.
    HttpReply Post(std::string body) const { return Request({"POST", "/", "", std::move(body)}); }

    int Height() const { return Call("getblockcount").get_int<int>(); }
    std::string BestBlock() const { return Call("getbestblockhash").get_str(); }
    // Gives the hash of the last one.
    std::string Mine(int count, const char* address = ANYONE_CAN_SPEND_ADDRESS) const;
    // Moves the coinbase of a block that is 100 blocks deep, less a small fee. Gives the transaction's id.
    std::string SpendCoinbase(const std::string& block_hash) const;
    // Until this block is the tip; throws when that takes a minute.
    void WaitForTip(const std::string& hash) const;

    // The arguments of the daemon up to the options of the test, for a second process on the same folder.
    std::vector<std::string> BaseArguments() const;
    uint16_t PeerPort() const { return m_peer_port.Number(); }
    uint16_t RpcPort() const { return m_rpc_port.Number(); }
    std::string PeerAddress() const { return "127.0.0.1:" + std::to_string(PeerPort()); }
    const std::filesystem::path& DataDirectory() const { return m_directory.Path(); }
    std::filesystem::path NetworkDirectory() const { return DataDirectory() / "regtest"; }
    std::string Log() const;

private:
    const TemporaryDirectory m_directory;
    const ClaimedPort m_peer_port;
    const ClaimedPort m_rpc_port;
    std::vector<std::string> m_options;
    std::unique_ptr<ChildProcess> m_process;
};

// For parameters that are written as text.
inline UniValue Json(const std::string& text) { return *UniValue::Parse(text); }

// Runs the daemon to its end, for starts that fail.
ProcessEnd RunDaemon(const std::vector<std::string>& arguments);
