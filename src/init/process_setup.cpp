/*
 * Prepares the process itself: sockets, signals, the handler for failed allocations, directory
 * locks and the PID file. The directories are first only probed, in the sanity checks, and locked
 * for good by AppInitLockDirectories. Two globals record what has really been done, namely that
 * the locks are held and that a PID file was written. Problems are reported through InitError at
 * the point where they are found, so callers only need to stop on false.
 */
#include "init/process_setup.h"

#include "common/args.h"
#include "common/config_file.h"
#include "common/messages.h"
#include "init/shutdown.h"
#include "interfaces/ui_signals.h"
#include "kernel/context.h"
#include "keys/private_key.h"
#include "system/directory_locks.h"
#include "system/process.h"
#include "util/error_text.h"
#include "util/number_parsing.h"
#include "util/paths.h"
#include "util/text.h"
#include "util/version.h"

#include <cerrno>
#include <cstdio>
#include <memory>
#include <new>

#include <unistd.h>

namespace fs = std::filesystem;
using tinyformat::formatBilingual;

bool g_pid_file_created{false};
bool g_directories_locked{false};

namespace {

bool TryLockDirectory(const fs::path& directory, bool probe_only)
{
    switch (LockDirectory(directory, DATA_LOCK_FILE, probe_only)) {
    case DirectoryLockResult::Success: return true;
    case DirectoryLockResult::CannotOpenLockFile:
        return InitError(formatBilingual(Tr("Cannot write to directory '%s'; check permissions."),
                                         PathToUtf8String(directory)));
    // Leaves the switch for the message below, which takes a failed lock as a sign of another
    // running instance.
    case DirectoryLockResult::LockFailed: break;
    }
    return InitError(
        formatBilingual(Tr("Cannot obtain a lock on directory %s. %s is probably already running."),
                        PathToUtf8String(directory), PRODUCT_NAME));
}

bool LockDirectories(bool probe_only)
{
    // The blocks directory is tried only once the data directory has succeeded, so the user gets
    // one message and not two.
    return TryLockDirectory(g_process_args.DataDirectory(/*per_network=*/true), probe_only) &&
           TryLockDirectory(g_process_args.BlocksDirectory(), probe_only);
}

} // namespace

bool AppInitBasicSetup()
{
    if (!InitSocketLayer()) return InitError(UntranslatedString("Initializing networking failed."));
    HandleStopSignals();
    // From here on a failed allocation calls this handler before operator new would throw
    // std::bad_alloc.
    std::set_new_handler(new_handler_terminate);
    return true;
}

bool CheckHostPortOptions(const ArgsManager& args)
{
    for (const char* option : {"-port", "-rpcport"}) {
        const std::optional<std::string> text = args.OptionString(option);
        uint16_t port = 0;
        // An unset option is fine. Port 0 parses as a number and so needs its own test; 65536 does
        // not fit into 16 bits and fails to parse.
        if (text && (!ParseDecimalU16(*text, &port) || port == 0)) {
            return InitError(common::InvalidPortError(option, *text));
        }
    }
    for (const char* option :
         {"-i2psam", "-onion", "-proxy", "-rpcbind", "-torcontrol", "-whitebind", "-zmqpubhashblock",
          "-zmqpubhashtx", "-zmqpubrawblock", "-zmqpubrawtx", "-zmqpubsequence"}) {
        // These options can be given several times, and every value is checked. The host and port
        // are dropped, as only the success of the split matters here.
        for (const std::string& text : args.OptionStrings(option)) {
            uint16_t port = 0;
            std::string host;
            if (!SplitHostAndPort(text, port, host)) {
                return InitError(common::InvalidPortError(option, text));
            }
        }
    }
    return true;
}

// Only builds the text; whether the port is a bad one is for the caller to decide.
bilingual_str BadPortWarning(const std::string& option, uint16_t port)
{
    return formatBilingual(Tr("%s request to listen on port %u. This port is considered \"bad\" and thus it "
                              "is unlikely that any peer will connect to it. See doc/p2p-bad-ports.md for "
                              "details and a full list."),
                           option, port);
}

bool AppInitSanityChecks(const KernelContext& kernel)
{
    if (const auto checked = RNGSanityCheck(kernel); !checked) {
        // Called just for its message, which gives the cause; the general one follows.
        InitError(util::OutcomeErrorText(checked));
        return InitError(
            formatBilingual(Tr("Initialization sanity check failed. %s is shutting down."), PRODUCT_NAME));
    }
    if (!KeySanityCheck()) {
        return InitError(formatBilingual(
            Tr("Elliptic curve cryptography sanity check failure. %s is shutting down."), PRODUCT_NAME));
    }
    // A probe finds a conflict early but holds nothing. Another process can still take the lock
    // before AppInitLockDirectories, so the result of that call is the one that counts.
    return LockDirectories(/*probe_only=*/true);
}

bool AppInitLockDirectories()
{
    g_directories_locked = LockDirectories(/*probe_only=*/false);
    return g_directories_locked;
}

fs::path GetPidFile(const ArgsManager& args)
{
    return ResolveConfigPath(args, args.OptionPath("-pid", DEFAULT_PID_FILE_NAME), /*per_network=*/true);
}

bool CreatePidFile(const ArgsManager& args)
{
    if (args.IsOptionNegated("-pid")) return true;
    const fs::path path = GetPidFile(args);
    // Mode "w" empties a file left by an earlier run. The file is closed on every way out, and for
    // a null pointer fclose is not called.
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file{OpenFileAtPath(path, "w"), std::fclose};
    if (!file) {
        return InitError(formatBilingual(Tr("Unable to create the PID file '%s': %s"), PathToUtf8String(path),
                                         ErrnoText(errno)));
    }
    // This is the ID of the calling process, so a process that forks into the background must do
    // so before this call.
    std::fprintf(file.get(), "%d\n", int{getpid()});
    std::error_code ignored;
    // With the error code a failed query gives false and does not throw, so in doubt the file does
    // not count as created.
    g_pid_file_created = fs::is_regular_file(path, ignored); // /dev/null must outlive the process
    return true;
}
