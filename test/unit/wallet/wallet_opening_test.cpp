/*
 * Opens, closes and reopens wallets and checks what survives, what is refused and what is only
 * warned about. Most tests work on one in-memory store that the fixture owns: each opening puts a
 * new database object over it, so closing a wallet and making it again stands for a restart.
 * Between the two, a test may alter the stored records to play a cut-off creation or damage. The
 * later tests deal with the context's list of wallets and with the order in which references must
 * be dropped.
 */
#include "wallet/wallet_opening.h"

#include "common/args.h"
#include "kernel/chain_selection.h"
#include "keys/private_key.h"
#include "test/support/fake_chain.h"
#include "test/support/memory_wallet_database.h"
#include "test/support/temporary_directory.h"
#include "wallet/start_and_stop.h"
#include "wallet/wallet.h"

#include <gtest/gtest.h>

#include <array>
#include <chrono>
#include <future>
#include <stdexcept>

namespace wallet {
namespace {

using namespace std::chrono_literals;

class WalletOpening : public testing::Test
{
protected:
    WalletOpening()
    {
        SelectChainParams(ChainType::REGTEST);
        args.ForceOption("-keypool", "3");
        // The context keeps plain pointers to fixture members. They are declared before it, so
        // they are destroyed after it.
        context.chain = &chain;
        context.args = &args;
    }

    // Flags of 0 on a store that already has records leave those records to say what kind of
    // wallet it is. On an empty store they give a wallet with the legacy key manager. A refusal
    // comes back as a null wallet with its reason in error.
    WalletRef Make(uint64_t flags)
    {
        return MakeWallet(context, "w", std::make_unique<MemoryDatabase>(store), flags, error, warnings);
    }
    // Lets the wallet go, as an end of the program does.
    static void Close(WalletRef& wallet)
    {
        // Must come first, because the reset below leaves the caller's reference null.
        wallet->DetachFromChain();
        wallet.reset();
    }

    SigningContext signing;
    FakeChain chain;
    ArgsManager args;
    WalletContext context;
    // Shared with the databases made over it, so the records outlast a closed wallet. Assigning a
    // new store starts from nothing.
    std::shared_ptr<MemoryStore> store = std::make_shared<MemoryStore>();
    bilingual_str error;
    std::vector<bilingual_str> warnings;
};

// Each takes a moment, and there may be hundreds.
TEST_F(WalletOpening, AStoppingNodeLoadsNoMoreWallets)
{
    chain.settings["wallet"] = UniValue::Array();
    chain.settings["wallet"].Append("w");
    chain.is_stopping = true;
    EXPECT_FALSE(LoadStartupWallets(context));
}

TEST_F(WalletOpening, ANewWalletOwnsItsAddressesAfterARestart)
{
    WalletRef wallet = Make(WALLET_FLAG_DESCRIPTORS);
    ASSERT_TRUE(wallet) << error.untranslated;
    const TxDestination address = *wallet->GetNewDestination(OutputType::BECH32, "label");
    Close(wallet);

    wallet = Make(0);
    ASSERT_TRUE(wallet) << error.untranslated;
    {
        // The braces free the lock before Close, which may destroy the wallet and its mutex with
        // it.
        const UniqueLock lock{wallet->m_wallet_mutex};
        EXPECT_EQ(wallet->IsMineDestination(address), ISMINE_SPENDABLE);
        EXPECT_EQ(wallet->AllKeyManagers().size(), 8);
    }
    EXPECT_TRUE(warnings.empty());
    Close(wallet);
}

TEST_F(WalletOpening, ACreationThatWasCutOffIsFinished)
{
    // Leaves a store with nothing but the flags record, as if creation had ended right after
    // writing it.
    WalletBatch{*std::make_unique<MemoryDatabase>(store)}.WriteFlagsRecord(WALLET_FLAG_DESCRIPTORS);
    WalletRef wallet = Make(0);
    ASSERT_TRUE(wallet) << error.untranslated;
    EXPECT_TRUE(wallet->GetNewDestination(OutputType::BECH32, ""));
    Close(wallet);
}

TEST_F(WalletOpening, AWalletIsMadeOnlyWhenItsSetUpIsDone)
{
    // The condition looks at the store of the pass before. If pass 5 ends with 5 writes, 5 + 1 >=
    // 6 lets pass 6 run; if that too ends with 5, 6 >= 7 is false and the loop ends.
    for (int failing = 1; store->writes + 1 >= failing; ++failing) {
        store = std::make_shared<MemoryStore>();
        store->FailWrite(failing);
        WalletRef wallet;
        // A failed write may show as an exception or as a null wallet. Both leave nothing to
        // check, so only passes that gave a wallet go on.
        try {
            wallet = Make(WALLET_FLAG_DESCRIPTORS | WALLET_FLAG_BLANK_WALLET);
        } catch (const std::runtime_error&) {
        }
        if (!wallet) continue;
        EXPECT_FALSE(WalletBatch{wallet->Database()}.HasDueRecord(record_type::SETUP_DUE)) << failing;
        Close(wallet);
    }
}

TEST_F(WalletOpening, ADamagedP2QRKeyIsNotPassedOver)
{
    WalletRef wallet = Make(WALLET_FLAG_DESCRIPTORS);
    const P2QRKeyRecord damaged{SecureBytes(32), std::vector<unsigned char>(2'592), 1};
    WalletBatch{wallet->Database()}.WriteP2QRKeyRecord(uint256{}, damaged);
    Close(wallet);

    wallet = Make(0);
    ASSERT_TRUE(wallet) << error.untranslated;
    // Asserted rather than expected, since reading the first warning of an empty list would be
    // undefined.
    ASSERT_EQ(warnings.size(), 1);
    EXPECT_EQ(warnings[0].untranslated,
              "Error reading memory! Some P2QR keys are damaged. What was paid to their addresses, which the "
              "log names, can only be spent with a backup.");
    Close(wallet);
}

TEST_F(WalletOpening, ADamagedCacheLeadsToNoForeignAddresses)
{
    constexpr size_t CHAIN_CODE = 20;
    constexpr size_t PUBKEY = 42;
    for (const char* passphrase : {"", "secret"}) {
        store = std::make_shared<MemoryStore>();
        WalletRef wallet = Make(WALLET_FLAG_DESCRIPTORS);
        ASSERT_TRUE(wallet) << error.untranslated;
        // The reopened wallet is never unlocked here, so ownership has to come out right for the
        // encrypted one as well.
        if (*passphrase != 0) {
            ASSERT_TRUE(wallet->EncryptWithPassphrase(passphrase));
        }
        const TxDestination address = *wallet->GetNewDestination(OutputType::BECH32, "");
        Close(wallet);
        for (const std::string_view type :
             {record_type::DESCRIPTOR_CACHE, record_type::DESCRIPTOR_LAST_HARDENED_CACHE}) {
            for (const size_t offset : {CHAIN_CODE, PUBKEY}) {
                for (auto& [key, value] : store->records) {
                    std::string record_type;
                    DataStream{key} >> record_type;
                    // Flips the lowest bit, so 0x02 would become 0x03. Each pair of type and
                    // offset comes up once per store, so no pass undoes the flip of an earlier
                    // one.
                    if (record_type == type) value[offset] ^= 1;
                }
                wallet = Make(0);
                ASSERT_TRUE(wallet) << error.untranslated;
                {
                    const UniqueLock lock{wallet->m_wallet_mutex};
                    EXPECT_EQ(wallet->IsMineDestination(address), ISMINE_SPENDABLE)
                        << passphrase << type << offset;
                }
                Close(wallet);
            }
        }
    }
}

TEST_F(WalletOpening, AnOldWalletWithoutItsSeedKeepsItsOtherKeys)
{
    WalletRef wallet = Make(0);
    ASSERT_TRUE(wallet) << error.untranslated;
    const LegacyScriptPubKeyMan& keys = *wallet->LegacyKeyManager();
    // A copy, because the key manager referred to above goes away with the wallet.
    CPubKey seed;
    ASSERT_TRUE(keys.LookupPubKey(keys.ActiveChain().seed_id, seed));
    Close(wallet);
    DataStream key;
    key << record_type::KEY << seed;
    // The count of one proves that the rebuilt key matched a record; otherwise the wallet would be
    // reopened undamaged.
    ASSERT_EQ(store->records.erase({key.begin(), key.end()}), 1);

    wallet = Make(0);
    ASSERT_TRUE(wallet) << error.untranslated;
    ASSERT_EQ(warnings.size(), 1);
    EXPECT_NE(warnings[0].untranslated.find("The seed of its new keys is lost"), std::string::npos);
    // The fixture's -keypool of 3 leaves three addresses to hand out. A fourth would need a new
    // key from the lost seed, so none is given.
    for (const bool is_pooled : {true, true, true, false})
        EXPECT_EQ(wallet->GetNewDestination(OutputType::BECH32, "").has_value(), is_pooled);
    Close(wallet);
}

TEST_F(WalletOpening, PrivateKeysCannotBeTakenAwayLater)
{
    WalletRef wallet = Make(WALLET_FLAG_DESCRIPTORS);
    ASSERT_TRUE(wallet);
    Close(wallet);
    EXPECT_FALSE(Make(WALLET_FLAG_DISABLE_PRIVATE_KEYS));
    EXPECT_EQ(error.untranslated, "Error loading memory: Private keys can only be disabled during creation");
}

TEST_F(WalletOpening, AnAmountThatIsNoneIsRefused)
{
    args.ForceOption("-paytxfee", "lots");
    EXPECT_FALSE(Make(WALLET_FLAG_DESCRIPTORS));
    EXPECT_EQ(error.untranslated, "Invalid amount for -paytxfee=<amount>: 'lots'");
}

TEST_F(WalletOpening, AWalletIsGoneWhenItsReleaseWasAwaited)
{
    WalletRef wallet = Make(WALLET_FLAG_DESCRIPTORS);
    EXPECT_TRUE(RegisterWallet(context, wallet));
    EXPECT_FALSE(RegisterWallet(context, wallet));
    // A weak reference sees the wallet's end without delaying it.
    const std::weak_ptr<CWallet> watched = wallet;
    EXPECT_TRUE(UnregisterWallet(context, wallet, true, warnings));
    EXPECT_FALSE(UnregisterWallet(context, wallet, {}, warnings));
    // Moved, so that the test keeps no strong reference of its own that would hold the wallet
    // alive.
    WaitForWalletRelease(std::move(wallet));
    EXPECT_TRUE(watched.expired());
    EXPECT_EQ(chain.settings["wallet"].Write(), R"(["w"])");
}

TEST_F(WalletOpening, AWalletThatIsBeingUnloadedIsLoadedAgainWhenItIsGone)
{
    const TemporaryDirectory directory;
    // Both loads write to the fixture's error and warnings, so the test must not read them while
    // the second load is running.
    const auto load = [&] {
        WalletDatabaseOptions options;
        options.required_format = WalletFileFormat::Sqlite;
        options.creation_flags = WALLET_FLAG_DESCRIPTORS;
        WalletDatabaseStatus status{};
        return LoadWalletByName(context, directory.Path() / "w", {}, options, status, error, warnings);
    };
    WalletRef wallet = load();
    ASSERT_TRUE(wallet) << error.untranslated;
    ASSERT_TRUE(UnregisterWallet(context, wallet, {}, warnings));

    // The launch policy matters: a deferred call would not start before get(), and wait_for would
    // report deferred instead of timeout.
    std::future<WalletRef> loaded_again = std::async(std::launch::async, load);
    EXPECT_EQ(loaded_again.wait_for(100ms), std::future_status::timeout);
    // Has to precede get(): the second load waits for this last reference, and the two would
    // otherwise wait for each other.
    wallet.reset();
    wallet = loaded_again.get();
    ASSERT_TRUE(wallet) << error.untranslated;
    UnregisterWallet(context, wallet, {}, warnings);
    WaitForWalletRelease(std::move(wallet));
}

TEST_F(WalletOpening, ADatabaseThatCannotBeClosedKeepsNoOtherOpen)
{
    struct Database : MemoryDatabase {
        explicit Database(bool& is_closed) : m_is_closed{is_closed} {}
        void Close() override
        {
            // Set before the throw, as nothing after it would run.
            m_is_closed = true;
            throw std::runtime_error{"the disk is gone"};
        }
        bool& m_is_closed;
    };
    std::array<bool, 2> closed{};
    // Two wallets are needed, so that one is still left to close after the first has thrown.
    for (bool& is_closed : closed) {
        context.wallets.push_back(
            std::make_shared<CWallet>(&chain, "w", std::make_unique<Database>(is_closed)));
    }
    CloseAllWallets(context);
    // The inner parentheses keep the macro from splitting its argument at the comma in the braces.
    EXPECT_EQ(closed, (std::array{true, true}));
}

} // namespace
} // namespace wallet
