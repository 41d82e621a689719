/*
 * Kills a process in the midst of creating, restoring or migrating a wallet and checks that what
 * is left on disk can still be used. The functions that sync and rename files are replaced for the
 * whole test program by ones that count down to a kill. KillAtManySteps forks a child for each
 * step, sets the counter there, lets the child run until it dies, and then has the parent examine
 * the folder. Only the files pass from child to parent, and each check has to restore the starting
 * state for the next child.
 */
#include "common/args.h"
#include "kernel/chain_selection.h"
#include "keys/private_key.h"
#include "script/templates.h"
#include "test/support/fake_chain.h"
#include "test/support/temporary_directory.h"
#include "wallet/migration.h"
#include "wallet/wallet.h"
#include "wallet/wallet_opening.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cerrno>
#include <csignal>
#include <functional>

#include <fcntl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// The process is killed by this call of fsync, counted from 0. These tests need no disk that lasts.
int g_deadly_sync = -1;

int Sync()
{
    // A counter of 2 lets two calls pass and kills at the third. In the parent it starts at -1 and
    // only falls, so it does not reach 0. SIGKILL cannot be caught, so no destructor or handler
    // tidies up.
    if (g_deadly_sync-- == 0) raise(SIGKILL);
    // Nothing is synced. What a killed process has written stays with the kernel, so the parent
    // sees it all the same.
    return 0;
}

// Likewise this call of rename or renameat2.
int g_deadly_rename = -1;
// When false, renameat2 fails as on a file system that does not know its flags, and callers have
// to do without it.
bool g_can_swap = true;

} // namespace

// A definition in the program takes precedence over that of the C library, so this also catches
// calls made by libraries linked into it.
extern "C" int fsync(int /*descriptor*/) { return Sync(); }
extern "C" int fdatasync(int /*descriptor*/) { return Sync(); }
extern "C" int rename(const char* from, const char* to) noexcept
{
    // The kill comes before the rename: a counter of 2 leaves two renames done and the third not
    // begun.
    if (g_deadly_rename-- == 0) raise(SIGKILL);
    // Calling rename here would call this very function again, hence renameat. For the same reason
    // renameat2 below goes through syscall.
    return renameat(AT_FDCWD, from, AT_FDCWD, to);
}
extern "C" int renameat2(int from_folder, const char* from, int to_folder, const char* to,
                         unsigned flags) noexcept
{
    // Shares its counter with rename, so steps are numbered across both. A call that is going to
    // be refused counts as well.
    if (g_deadly_rename-- == 0) raise(SIGKILL);
    if (g_can_swap) return static_cast<int>(syscall(SYS_renameat2, from_folder, from, to_folder, to, flags));
    errno = EINVAL;
    return -1;
}

namespace wallet {
namespace {

class KilledProgram : public testing::Test
{
protected:
    KilledProgram()
    {
        SelectChainParams(ChainType::REGTEST);
        g_process_args.ForceOption("-walletdir", directory.Path());
        args.ForceOption("-keypool", "3");
        context.args = &args;
    }
    ~KilledProgram() override
    {
        // The option was forced in the arguments of the whole process, so it would outlive the
        // temporary folder and reach other tests.
        g_process_args.WithSettings([](common::SettingsLayers& layers) { layers.forced.erase("walletdir"); });
    }

    WalletRef Create(uint64_t flags, const SecureText& passphrase)
    {
        WalletDatabaseOptions options;
        options.must_create = true;
        options.creation_flags = flags;
        options.creation_passphrase = passphrase;
        return CreateWallet(context, "w", {}, options, status, error, warnings);
    }
    WalletRef Load(const std::string& name = "w")
    {
        WalletDatabaseOptions options;
        options.must_exist = true;
        return LoadWalletByName(context, name, {}, options, status, error, warnings);
    }
    WalletRef Restore()
    {
        return RestoreWalletFromBackup(context, directory.Path() / "backup", "w", {}, status, error,
                                       warnings);
    }
    // The context holds a reference of its own, so both must go before the wallet is really
    // closed. Callers do this before they delete, move or migrate its files.
    void Close(WalletRef& wallet)
    {
        context.wallets.clear();
        wallet.reset();
    }
    void Remove(WalletRef& wallet)
    {
        Close(wallet);
        std::filesystem::remove_all(directory.Path() / "w");
    }

    // Kills a program at many of its steps, and looks each time at what it leaves.
    void KillAtManySteps(const std::function<void()>& program, const std::function<void()>& check,
                         int& deadly_step = g_deadly_sync, int stride = 3)
    {
        // With a stride of 3 the child dies at step 0, 3, 6 and so on. If the program syncs seven
        // times, step 9 is the first that it survives; that finished run is checked too, and ends
        // the loop.
        for (int step = 0;; step += stride) {
            SCOPED_TRACE(step);
            // The child works on a copy of memory, so its counter, context and error never reach
            // the parent.
            const pid_t child = fork();
            if (child == 0) {
                deadly_step = step;
                program();
                // Keeps the child from returning into the test runner as a second copy of it. The
                // status is 0 even if an assertion failed in the child, so the verdict rests on
                // the check.
                _exit(0);
            }
            int end = 0;
            waitpid(child, &end, 0);
            check();
            // A failed ASSERT leaves only the check that contains it, so the loop has to ask.
            if (HasFatalFailure()) return;
            if (WIFEXITED(end)) {
                // Surviving the first step would mean that the program never reached the replaced
                // functions and nothing was tested.
                EXPECT_GT(step, 1);
                return;
            }
        }
    }

    const SigningContext signing;
    const TemporaryDirectory directory;
    ArgsManager args;
    WalletContext context;
    WalletDatabaseStatus status{};
    bilingual_str error;
    std::vector<bilingual_str> warnings;
};

TEST_F(KilledProgram, LeavesTheWalletThatWasAskedForOrNone)
{
    const struct {
        uint64_t flags;
        const char* passphrase;
    } cases[]{
        {WALLET_FLAG_DESCRIPTORS | WALLET_FLAG_AVOID_REUSE, "secret"},
        {WALLET_FLAG_DESCRIPTORS | WALLET_FLAG_DISABLE_PRIVATE_KEYS | WALLET_FLAG_BLANK_WALLET, ""},
        {WALLET_FLAG_AVOID_REUSE, "secret"},
    };
    for (const auto& [flags, passphrase] : cases) {
        SCOPED_TRACE(flags);
        KillAtManySteps([&] { Create(flags, passphrase); },
                        [&] {
                            // Either a whole wallet loads or the name is free to create it again.
                            // A half-made wallet that blocks both fails the test.
                            WalletRef wallet = Load();
                            if (!wallet) wallet = Create(flags, passphrase);
                            ASSERT_TRUE(wallet) << error.untranslated;
                            EXPECT_EQ(wallet->WalletFlags() & flags, flags);
                            EXPECT_EQ(wallet->IsLegacy(), !(flags & WALLET_FLAG_DESCRIPTORS));
                            EXPECT_EQ(wallet->HasMasterKeys(), *passphrase != 0);
                            // Unlocking and taking an address show that the encryption was
                            // finished and that keys are there, not merely that the flags were
                            // written.
                            if (*passphrase) {
                                EXPECT_TRUE(wallet->UnlockWithPassphrase(passphrase));
                                EXPECT_TRUE(wallet->GetNewDestination(OutputType::LEGACY, ""));
                            }
                            Remove(wallet);
                        });
    }
}

TEST_F(KilledProgram, LeavesARestoredWalletOrItsNameFree)
{
    WalletRef wallet = Create(WALLET_FLAG_DESCRIPTORS, "");
    const TxDestination address = *wallet->GetNewDestination(OutputType::LEGACY, "");
    // The backup lies beside the wallet's folder, so Remove leaves it in place for every round.
    ASSERT_TRUE(wallet->BackupToFile(directory.Path() / "backup"));
    Remove(wallet);
    KillAtManySteps([&] { Restore(); },
                    [&] {
                        wallet = Load();
                        if (!wallet) wallet = Restore();
                        ASSERT_TRUE(wallet) << error.untranslated;
                        {
                            const UniqueLock lock{wallet->m_wallet_mutex};
                            // An address taken before the backup shows that the keys came back,
                            // where an empty wallet under the right name would load as well.
                            EXPECT_EQ(wallet->IsMineDestination(address), ISMINE_SPENDABLE);
                        }
                        Remove(wallet);
                    });
}

TEST_F(KilledProgram, MigratesTheWalletTheNextTime)
{
    // The wallet gets this script without its private key, so the migration has to split it off
    // into a second wallet, w_watchonly.
    const CScript watched = ScriptForDestination(PKHash{CKey::GenerateRandom().ComputePubKey()});
    const auto create = [&] {
        WalletRef wallet = Create(0, "");
        ASSERT_TRUE(wallet) << error.untranslated;
        wallet->ImportScriptsWithLabel("", {watched}, false, true, 1);
        WalletBatch{wallet->Database()}.WriteBestBlockRecord(CBlockLocator{{uint256{}}});
        Close(wallet);
    };
    const auto migrate = [&] {
        const auto migrated = MigrateWalletToDescriptors("w", "", context);
        context.wallets.clear();
        return migrated ? "" : OutcomeErrorText(migrated).untranslated;
    };
    int kept = 0;
    const auto check = [&](bool is_used) {
        WalletRef wallet = Load();
        ASSERT_TRUE(wallet) << error.untranslated;
        const bool is_legacy = wallet->IsLegacy();
        Close(wallet);
        // A kill before the wallet was replaced leaves it legacy, and the migration is run again.
        // Otherwise it must be complete, with w_watchonly beside it.
        if (is_legacy) {
            // Who has loaded what was left may have added to it.
            if (is_used) wallet = Load("w_watchonly");
            // Stays false in the round where nobody loads the leftover, so there the migration
            // must succeed. Once the leftover has been loaded, the migration must refuse to
            // replace it.
            const bool must_stay = wallet != nullptr;
            Close(wallet);
            EXPECT_THAT(migrate(), testing::ContainsRegex(must_stay ? "already exists" : "^$"));
            kept += must_stay;
        }
        wallet = Load("w_watchonly");
        EXPECT_TRUE(wallet) << error.untranslated;
        Remove(wallet);
        // Remove deletes only the folder w, whichever wallet it is given.
        std::filesystem::remove_all(directory.Path() / "w_watchonly");
        create();
    };
    create();
    for (const bool is_used : {false, true}) {
        SCOPED_TRACE(is_used);
        // Every rename changes what is found under a name, so none is skipped.
        KillAtManySteps([&] { migrate(); }, [&] { check(is_used); }, g_deadly_rename, /*stride=*/1);
    }
    // Just one step, in the round with use, leaves a legacy wallet together with a w_watchonly
    // that loads.
    EXPECT_EQ(kept, 1);
}

TEST_F(KilledProgram, LeavesTheOldOrTheMigratedWalletAtItsName)
{
    namespace fs = std::filesystem;
    FakeChain chain;
    const fs::path path = directory.Path() / "w";
    TxDestination address;
    const auto create = [&](bool is_mere_file) {
        WalletRef wallet = Create(0, "");
        ASSERT_TRUE(wallet) << error.untranslated;
        address = *wallet->GetNewDestination(OutputType::LEGACY, "");
        Close(wallet);
        // Otherwise the database file is moved out, the folder deleted and the file put at its
        // name, which gives a wallet that is a single file.
        if (!is_mere_file) return;
        fs::rename(path / "wallet.dat", directory.Path() / "file");
        fs::remove_all(path);
        fs::rename(directory.Path() / "file", path);
    };
    // With a fee that is too low beside a node, it fails at the end and is undone.
    const auto migrate = [&](const char* fee) {
        context.chain = &chain;
        args.ForceOption("-paytxfee", fee);
        const bool migrated{MigrateWalletToDescriptors("w", "", context)};
        // The loop ends only because unregistering takes the wallet out of the context. Waiting
        // for the release makes sure that it is closed before its files are touched again.
        while (!context.wallets.empty()) {
            WalletRef wallet = context.wallets.back();
            UnregisterWallet(context, wallet, {}, warnings);
            WaitForWalletRelease(std::move(wallet));
        }
        context.chain = nullptr;
        args.ForceOption("-paytxfee", "1");
        return migrated;
    };
    for (const auto& [is_mere_file, can_swap] : {std::pair{false, true}, {true, true}, {true, false}}) {
        // Set before the fork, so the child inherits it.
        g_can_swap = can_swap;
        for (const char* fee : {"1", "0.00000001"}) {
            SCOPED_TRACE(testing::Message() << is_mere_file << can_swap << " " << fee);
            create(is_mere_file);
            const auto check = [&] {
                WalletRef wallet = Load();
                ASSERT_TRUE(wallet) << error.untranslated;
                const bool is_legacy = wallet->IsLegacy();
                Close(wallet);
                // If the old wallet is left, a migration with a sufficient fee must succeed from
                // there. If the new one is left, none is started.
                EXPECT_TRUE(!is_legacy || migrate("1"));
                wallet = Load();
                ASSERT_TRUE(wallet) << error.untranslated;
                {
                    const UniqueLock lock{wallet->m_wallet_mutex};
                    EXPECT_EQ(wallet->IsMineDestination(address), ISMINE_SPENDABLE);
                }
                Remove(wallet);
                // The wallet itself is gone by now, so this finds temporary files left elsewhere
                // in the folder.
                for (const auto& entry : fs::recursive_directory_iterator{directory.Path()})
                    EXPECT_NE(entry.path().extension(), ".migrating") << entry.path();
                create(is_mere_file);
            };
            KillAtManySteps([&] { migrate(fee); }, check, g_deadly_rename, /*stride=*/1);
            // The last check has created a wallet again, and the next round could not create its
            // own under the same name.
            fs::remove_all(path);
        }
    }
    g_can_swap = true;
}

} // namespace
} // namespace wallet
