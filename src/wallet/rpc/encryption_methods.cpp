/*
 * Encrypts a wallet over RPC, opens its keys for a limited time, locks them again and changes the
 * passphrase. An unlock records its end in m_relock_time and queues LockWhenFree, which locks only
 * if that value is still the same, so a later unlock or a manual lock leaves older tasks with
 * nothing to do. Where several mutexes are held, the order is m_unlock_mutex, m_relock_mutex,
 * m_wallet_mutex, and new code must keep it to avoid a deadlock. The functions at the end tie the
 * help text and argument list of a command to its handler.
 */
#include "interfaces/chain_interface.h"
#include "rpc/framework/address_description.h"
#include "rpc/framework/help_text.h"
#include "util/secret_allocators.h"
#include "util/steady_time.h"
#include "wallet/encryption.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <memory>
#include <stdexcept>
#include <string>

namespace wallet {

namespace {

using Type = RPCResult::Type;
using Presence = RPCArg::Presence;

// A longer timeout is cut down, not refused: 200,000,000 becomes 100,000,000. The cap also keeps
// the sum of clock and timeout in Unlock far from overflow. The walletpassphrase help writes the
// number out, so change both together.
constexpr int64_t LONGEST_UNLOCK = 100'000'000; // seconds

void RequireEncrypted(const CWallet& wallet, const std::string& method)
{
    if (wallet.HasMasterKeys()) return;
    throw JSONRPCErrorObject(RPC_WALLET_WRONG_ENC_STATE,
                             "Error: running with an unencrypted wallet, but " + method + " was called.");
}

// EncryptWallet asks this twice: once before it waits for the mutexes, and once under them, where
// the answer counts.
void RequireNotEncrypted(const CWallet& wallet)
{
    if (!wallet.HasMasterKeys()) return;
    throw JSONRPCErrorObject(RPC_WALLET_WRONG_ENC_STATE,
                             "Error: running with an encrypted wallet, but encryptwallet was called.");
}

// A search through old blocks may need the keys until it ends.
void RequireNoScanWithKeys(const CWallet& wallet, const std::string& action)
{
    if (!wallet.Scan().with_passphrase) return;
    throw JSONRPCErrorObject(RPC_WALLET_ERROR,
                             "Error: the wallet is currently being used to rescan the blockchain for related "
                             "transactions. Please call `abortrescan` before " +
                                 action + ".");
}

SecureText ReadPassphrase(const RPCCall& call, std::string_view name)
{
    return MakeSecureText(call.ArgOrDefault<std::string>(name));
}

void RequirePassphrase(const SecureText& passphrase)
{
    if (passphrase.empty()) throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "passphrase cannot be empty");
}

// Never returns, so callers may go on as if the passphrase had been right. A zero byte in the text
// selects the caller's advice: for "abc\0def" that is to try "abc" alone. Without one, the plain
// message is sent.
[[noreturn]] void RefusePassphrase(const SecureText& passphrase, const std::string& null_character_advice)
{
    // Earlier versions read a passphrase only up to the first zero byte.
    const bool has_null = passphrase.find('\0') != SecureText::npos;
    throw JSONRPCErrorObject(RPC_WALLET_PASSPHRASE_INCORRECT,
                             has_null ? null_character_advice
                                      : "Error: The wallet passphrase entered was incorrect.");
}

// ---- The end of an unlock ----

void LockNow(CWallet& wallet)
{
    // LockWhenFree calls this while it already holds both mutexes, so both must allow a second
    // lock by the same thread.
    const UniqueLock relock_lock{wallet.m_relock_mutex};
    const UniqueLock lock{wallet.m_wallet_mutex};
    wallet.LockKeys();
    // Zero stands for no pending end. A task still queued then finds a value other than its own
    // and stops.
    wallet.m_relock_time = 0;
}

// Locks the wallet unless a later call has changed the time. Runs where the server answers its clients, so it
// waits for nobody: while the wallet is busy, it comes back every second.
void LockWhenFree(std::weak_ptr<CWallet> weak_wallet, int64_t relock_time)
{
    const WalletRef wallet = weak_wallet.lock();
    // An unlock at second 1000 for 60 seconds ends at 1060. If another follows at 1020 for 300
    // seconds, m_relock_time is 1320, and a task that still carries 1060 leaves here. The weak
    // pointer is empty once the wallet is gone, as a queued task does not keep it alive.
    if (!wallet || wallet->m_relock_time != relock_time) return;
    const UniqueLock relock_lock{wallet->m_relock_mutex, /*try_only=*/true};
    if (relock_lock) {
        const UniqueLock lock{wallet->m_wallet_mutex, /*try_only=*/true};
        if (lock) {
            // Asked again under both mutexes, because an unlock may have set a new end since the
            // first test.
            if (wallet->m_relock_time == relock_time) LockNow(*wallet);
            return;
        }
    }
    // Under a name of its own: it must not replace the task of an unlock that happens right now.
    wallet->chain().runRpcLater(
        "lockwallet again(" + wallet->GetName() + ")",
        [weak_wallet, relock_time] { LockWhenFree(weak_wallet, relock_time); }, 1);
}

// ---- Handlers ----

UniValue EncryptWallet(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    if (wallet->IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS)) {
        throw JSONRPCErrorObject(RPC_WALLET_ENCRYPTION_FAILED,
                                 "Error: wallet does not contain private keys, nothing to encrypt.");
    }
    RequireNotEncrypted(*wallet);
    RequireNoScanWithKeys(*wallet, "encrypting the wallet");

    const UniqueLock relock_lock{wallet->m_relock_mutex};
    const UniqueLock lock{wallet->m_wallet_mutex};
    // Somebody else may have been first.
    RequireNotEncrypted(*wallet);
    const SecureText passphrase = ReadPassphrase(call, "passphrase");
    RequirePassphrase(passphrase);
    if (!wallet->EncryptWithPassphrase(passphrase)) {
        // Master keys that exist after a failure mean that the encryption itself took hold, so the
        // client is told NEW_KEYS_MISSING. Without them the wallet is still unencrypted and the
        // plain message fits.
        throw JSONRPCErrorObject(RPC_WALLET_ENCRYPTION_FAILED, wallet->HasMasterKeys()
                                                                   ? std::string{"Error: "} + NEW_KEYS_MISSING
                                                                   : "Error: Failed to encrypt the wallet.");
    }
    return "wallet encrypted; The keypool has been flushed and a new HD seed was generated. You need to make "
           "a new backup with the backupwallet RPC.";
}

// The length becomes the delay of the queued task, while the end is the mark that LockWhenFree
// compares.
struct UnlockTime {
    int64_t seconds;
    int64_t end; // steady
};

// Holds m_wallet_mutex only until it returns. A refused call does not touch m_relock_time, so an
// earlier unlock still ends at its own time.
UnlockTime Unlock(CWallet& wallet, const RPCCall& call)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    RequireEncrypted(wallet, "walletpassphrase");
    const SecureText passphrase = ReadPassphrase(call, "passphrase");
    // std::min leaves a negative number as it is, so -5 reaches the next line and is refused. Zero
    // passes: the end is then the present second and the lock is queued without delay.
    const int64_t timeout = std::min(call.ArgOrDefault<int64_t>("timeout"), LONGEST_UNLOCK);
    if (timeout < 0) throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Timeout cannot be negative.");
    RequirePassphrase(passphrase);
    if (!wallet.UnlockWithPassphrase(passphrase)) {
        RefusePassphrase(
            passphrase,
            "Error: The wallet passphrase entered is incorrect. It contains a null character (ie - a zero "
            "byte). If the passphrase was set with an earlier version of this software, please try again "
            "with only the characters up to — but not including — the first null character. If this is "
            "successful, please set a new passphrase to avoid this issue in the future.");
    }
    const int64_t end = SteadySecondsNow().count() + timeout;
    wallet.m_relock_time = end;
    return {timeout, end};
}

UniValue UnlockForAWhile(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    // Lets one unlock finish, timer included, before the next begins. Otherwise two calls could
    // queue their tasks in the wrong order, and the one left under the shared name would carry an
    // outdated end and lock nothing.
    const UniqueLock unlock_lock{wallet->m_unlock_mutex};
    const UnlockTime time = Unlock(*wallet, call);
    try {
        wallet->RefillKeyPools();
        const std::weak_ptr<CWallet> weak_wallet = wallet;
        // The wallet's name is part of the task name, so a new unlock takes the place of this
        // wallet's old timer but not of another wallet's.
        wallet->chain().runRpcLater(
            "lockwallet(" + wallet->GetName() + ")",
            [weak_wallet, end = time.end] { LockWhenFree(weak_wallet, end); }, time.seconds);
    } catch (...) {
        // Nothing else would ever do it.
        LockNow(*wallet);
        throw;
    }
    return {};
}

// A wallet that is already locked gets no error: only encryption is required, and LockNow simply
// runs again.
UniValue LockWallet(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    RequireEncrypted(*wallet, "walletlock");
    RequireNoScanWithKeys(*wallet, "locking the wallet");
    LockNow(*wallet);
    return {};
}

UniValue ChangePassphrase(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    RequireEncrypted(*wallet, "walletpassphrasechange");
    RequireNoScanWithKeys(*wallet, "changing the passphrase");

    // While this is held, a due LockWhenFree fails its try and comes back a second later, and
    // walletlock waits in LockNow. Neither can lock the keys halfway through the change.
    const UniqueLock relock_lock{wallet->m_relock_mutex};
    const UniqueLock lock{wallet->m_wallet_mutex};
    const SecureText old_passphrase = ReadPassphrase(call, "oldpassphrase");
    const SecureText new_passphrase = ReadPassphrase(call, "newpassphrase");
    // Both texts are checked before the wallet sees either, so an empty new passphrase cannot
    // replace the current one.
    RequirePassphrase(old_passphrase);
    RequirePassphrase(new_passphrase);
    bool is_changed = false;
    try {
        // There are two ways to fail: false means that the old passphrase did not fit, while an
        // exception brings its own text for the client.
        is_changed = wallet->ChangePassphrase(old_passphrase, new_passphrase);
    } catch (const std::runtime_error& error) {
        throw JSONRPCErrorObject(RPC_WALLET_ERROR, error.what());
    }
    if (!is_changed) {
        RefusePassphrase(
            old_passphrase,
            "Error: The old wallet passphrase entered is incorrect. It contains a null character (ie - a "
            "zero byte). If the old passphrase was set with an earlier version of this software, please try "
            "again with only the characters up to — but not including — the first null character.");
    }
    return {};
}

} // namespace

RPCHelpMan encryptwallet()
{
    return {
        "encryptwallet",
        "\nEncrypts the wallet with 'passphrase'. This is for first time encryption.\n"
        "After this, any calls that interact with private keys such as sending or signing \n"
        "will require the passphrase to be set prior the making these calls.\n"
        "Use the walletpassphrase call for this, and then walletlock call.\n"
        "If the wallet is already encrypted, use the walletpassphrasechange call.\n"
        "** IMPORTANT **\n"
        "For security reasons, the encryption process will generate a new HD seed, resulting\n"
        "in the creation of a fresh set of active descriptors. Therefore, it is crucial to\n"
        "securely back up the newly generated wallet file using the backupwallet RPC.\n",
        {{"passphrase", RPCArg::Type::STR, Presence::REQUIRED,
          "The pass phrase to encrypt the wallet with. It must be at least 1 character, but should be "
          "long."}},
        RPCResult{Type::STR, "", "A string with further instructions"},
        RPCExampleText{
            "\nEncrypt your wallet\n" + FormatCliExample("encryptwallet", "\"my pass phrase\"") +
            "\nNow set the passphrase to use the wallet, such as for signing or sending quorvane\n" +
            FormatCliExample("walletpassphrase", "\"my pass phrase\"") +
            "\nNow we can do something like sign\n" +
            FormatCliExample("signmessage", "\"address\" \"test message\"") +
            "\nNow lock the wallet again by removing the passphrase\n" + FormatCliExample("walletlock", "") +
            "\nAs a JSON-RPC call\n" + FormatRpcCurlExample("encryptwallet", "\"my pass phrase\"")},
        EncryptWallet,
    };
}

// Ends an unlock early. The task queued by walletpassphrase is not cancelled, but it finds
// m_relock_time at zero and does nothing.
RPCHelpMan walletlock()
{
    return {
        "walletlock",
        "\nRemoves the wallet encryption key from memory, locking the wallet.\n"
        "After calling this method, you will need to call walletpassphrase again\n"
        "before being able to call any methods which require the wallet to be unlocked.\n",
        {},
        RPCResult{Type::NULL_VALUE, "", ""},
        RPCExampleText{"\nSet the passphrase for 2 minutes to perform a transaction\n" +
                       FormatCliExample("walletpassphrase", "\"my pass phrase\" 120") +
                       "\nPerform a send (requires passphrase set)\n" +
                       FormatCliExample("sendtoaddress", "\"" + std::string{ExampleAddresses[0]} + "\" 1.0") +
                       "\nClear the passphrase since we are done before 2 minutes is up\n" +
                       FormatCliExample("walletlock", "") + "\nAs a JSON-RPC call\n" +
                       FormatRpcCurlExample("walletlock", "")},
        LockWallet,
    };
}

// A second call replaces the end and does not add to it: 60 seconds, followed ten seconds later by
// a call for 30, end 40 seconds after the first call.
RPCHelpMan walletpassphrase()
{
    return {
        "walletpassphrase",
        "\nStores the wallet decryption key in memory for 'timeout' seconds.\n"
        "This is needed prior to performing transactions related to private keys such as sending quorvanes\n"
        "\nNote:\n"
        "Issuing the walletpassphrase command while the wallet is already unlocked will set a new unlock\n"
        "time that overrides the old one.\n",
        {
            {"passphrase", RPCArg::Type::STR, Presence::REQUIRED, "The wallet passphrase"},
            {"timeout", RPCArg::Type::NUM, Presence::REQUIRED,
             "The time to keep the decryption key in seconds; capped at 100000000 (~3 years)."},
        },
        RPCResult{Type::NULL_VALUE, "", ""},
        RPCExampleText{"\nUnlock the wallet for 60 seconds\n" +
                       FormatCliExample("walletpassphrase", "\"my pass phrase\" 60") +
                       "\nLock the wallet again (before 60 seconds)\n" + FormatCliExample("walletlock", "") +
                       "\nAs a JSON-RPC call\n" +
                       FormatRpcCurlExample("walletpassphrase", "\"my pass phrase\", 60")},
        UnlockForAWhile,
    };
}

// The handler reads both passphrases by the names listed here, so a renamed argument must change
// in both places. No unlock timer is started or stopped.
RPCHelpMan walletpassphrasechange()
{
    return {
        "walletpassphrasechange",
        "\nChanges the wallet passphrase from 'oldpassphrase' to 'newpassphrase'.\n",
        {
            {"oldpassphrase", RPCArg::Type::STR, Presence::REQUIRED, "The current passphrase"},
            {"newpassphrase", RPCArg::Type::STR, Presence::REQUIRED, "The new passphrase"},
        },
        RPCResult{Type::NULL_VALUE, "", ""},
        RPCExampleText{FormatCliExample("walletpassphrasechange", "\"old one\" \"new one\"") +
                       FormatRpcCurlExample("walletpassphrasechange", "\"old one\", \"new one\"")},
        ChangePassphrase,
    };
}

} // namespace wallet
