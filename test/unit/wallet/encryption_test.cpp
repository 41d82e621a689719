/*
 * Checks what encryption does to a wallet's keys, in memory and in storage, when all goes well and
 * when a write fails, a record is damaged or the process is killed. The tests of EncryptedWallet
 * run on a store whose records they can edit and whose writes, commits and batches they can make
 * fail; Reload then shows what a restart would find. EncryptedFile works on real database files
 * instead and searches their raw bytes for a seed. Failures are switched on just before the call
 * under test and off again before the wallet is used normally.
 */
#include "common/args.h"
#include "stored_wallet.h"
#include "test/support/temporary_directory.h"
#include "wallet/wallet_opening.h"

#include <csignal>
#include <filesystem>
#include <fstream>
#include <set>

#include <sys/wait.h>
#include <unistd.h>

namespace wallet {

class EncryptedWallet : public StoredWallet
{
protected:
    // Encryption needs descriptor keys to work on: the tests sign with them and watch their seed
    // being replaced.
    EncryptedWallet() { wallet->SetupDescriptorScriptPubKeyMans(); }

    // Whether the wallet can make the private key of the address.
    bool CanSignFor(const TxDestination& address)
    {
        std::string signature;
        // Signing needs the private key, so this fails while the wallet is locked. The address has
        // to be of the LEGACY type: std::get throws for a destination that holds anything but a
        // PKHash.
        return wallet->SignMessageText("text", std::get<PKHash>(address), signature) ==
               MessageSigningResult::Ok;
    }
};

TEST_F(EncryptedWallet, KeepsKeysAndSeedsFromWhoeverReadsTheFile)
{
    const TxDestination address = NewAddress(OutputType::LEGACY);
    const uint256 program = wallet->GetNewP2QRDestination("")->program;
    SecureBytes seed;
    ASSERT_TRUE(wallet->GetP2QRSeed(program, seed));
    // The plain seed has to be found first, or its absence after the encryption would prove
    // nothing about the search.
    ASSERT_TRUE(FileHolds(seed));
    int events = 0;
    const boost::signals2::scoped_connection connection =
        wallet->NotifyLockStateChanged.connect([&](CWallet*) { ++events; });

    // A wallet without a passphrase has nothing to lock with, so the call has to report failure.
    EXPECT_FALSE(wallet->LockKeys());
    ASSERT_TRUE(wallet->EncryptWithPassphrase("secret"));
    EXPECT_GT(events, 0);
    EXPECT_FALSE(wallet->EncryptWithPassphrase("other"));
    EXPECT_FALSE(FileHolds(seed));
    // The first round tests the wallet that was just encrypted, the second the same wallet read
    // back from its records. Both have to begin locked, though the first ends unlocked.
    for (int restarts = 0; restarts < 2; ++restarts) {
        EXPECT_TRUE(wallet->IsKeysLocked());
        EXPECT_FALSE(CanSignFor(address));
        EXPECT_FALSE(wallet->UnlockWithPassphrase("wrong"));
        ASSERT_TRUE(wallet->UnlockWithPassphrase("secret"));
        EXPECT_TRUE(CanSignFor(address));
        SecureBytes decrypted;
        EXPECT_TRUE(wallet->GetP2QRSeed(program, decrypted));
        EXPECT_EQ(decrypted, seed);
        if (restarts == 0) Reload();
    }
}

TEST_F(EncryptedWallet, NewAddressesComeFromASeedThatWasNeverPlain)
{
    const auto seeds = [this] {
        const UniqueLock lock{wallet->m_wallet_mutex};
        return wallet->GetActiveHDPubKeys();
    };
    const auto before = seeds();
    // All active managers share one extended public key, so a set of one is expected before and
    // after.
    ASSERT_EQ(before.size(), 1);
    const TxDestination address = NewAddress();
    ASSERT_TRUE(wallet->EncryptWithPassphrase("secret"));
    ASSERT_EQ(seeds().size(), 1);
    EXPECT_NE(seeds(), before);
    // The address comes from the replaced seed: its manager is no longer active but has to stay in
    // the wallet, or coins sent there would be lost.
    EXPECT_TRUE(IsMine(address));
    EXPECT_TRUE(IsMine(NewAddress()));
}

// As on a full disk, whichever write is the first to find it so.
TEST_F(EncryptedWallet, StaysPlainUntilAllIsStored)
{
    const TxDestination address = NewAddress(OutputType::LEGACY);
    const uint256 program = wallet->GetNewP2QRDestination("")->program;
    const auto expect_plain = [&] {
        SecureBytes seed;
        EXPECT_FALSE(wallet->HasMasterKeys());
        EXPECT_TRUE(wallet->GetP2QRSeed(program, seed));
        EXPECT_TRUE(CanSignFor(address));
    };
    store->refuse_begin = true;
    EXPECT_FALSE(wallet->EncryptWithPassphrase("secret"));
    store->refuse_begin = false;
    store->refuse_commit = true;
    EXPECT_FALSE(wallet->EncryptWithPassphrase("secret"));
    store->refuse_commit = false;
    int failing = 1;
    // Each round refuses a later write: the first, the second and so on. As long as the refused
    // write belongs to the encryption itself, the wallet has to stay plain. The loop ends when the
    // refused write comes after that: the master key is then kept, though the call still returns
    // false.
    for (;; ++failing) {
        store->FailWrite(failing);
        EXPECT_FALSE(wallet->EncryptWithPassphrase("secret"));
        if (wallet->HasMasterKeys()) break;
        expect_plain();
    }
    // Leaving the loop at 11 or later means that at least ten different writes were refused and
    // each left the wallet plain.
    EXPECT_GT(failing, 10);
    EXPECT_TRUE(wallet->IsKeysLocked());
}

// From a damaged file.
TEST_F(EncryptedWallet, KeysWithoutTheirMasterKeyAreNotEncryptedAgain)
{
    ASSERT_TRUE(wallet->EncryptWithPassphrase("secret"));
    // The encrypted keys stay in the store, but what could decrypt them is gone.
    ASSERT_TRUE(WalletBatch{wallet->Database()}.EraseMasterKeyRecord(1));
    Reload();
    EXPECT_TRUE(wallet->HasLostMasterKey());
    EXPECT_FALSE(wallet->EncryptWithPassphrase("other"));
}

TEST_F(EncryptedWallet, ADamagedKeyDoesNotMakeThePassphraseWrong)
{
    wallet->GetNewP2QRDestination("");
    ASSERT_TRUE(wallet->EncryptWithPassphrase("secret"));
    const TxDestination address = NewAddress(OutputType::LEGACY);
    // The first byte is the length of the name that follows: 0x14 is 20, and
    // "walletdescriptorckey" has 20 characters.
    const std::string type = "\x14walletdescriptorckey";
    const auto records = store->records;
    bool file_fails = false;
    const auto damage = [&](bool in_pubkey, bool spare_one_of_each) {
        // Each call starts from the sound records again, so damage from an earlier call does not
        // add up.
        store->records = records;
        std::set<std::vector<unsigned char>> spared;
        for (const auto& [sound_key, sound_value] : records) {
            auto key = sound_key;
            auto value = sound_value;
            if (!std::equal(type.begin(), type.end(), key.begin())) continue;
            // The same private key stands in the records of several descriptors.
            if (spare_one_of_each && spared.emplace(key.end() - CPubKey::COMPRESSED_SIZE, key.end()).second)
                continue;
            // A changed public key makes a different record key, so without the erasure the sound
            // record would stay beside the damaged one.
            store->records.erase(key);
            (in_pubkey ? key.back() : value.back()) ^= 1;
            store->records[key] = value;
        }
        Reload();
        EXPECT_FALSE(wallet->UnlockWithPassphrase("wrong"));
        store->refuse_batches = file_fails;
        // The result is kept until the store takes batches again, because a failed ASSERT leaves
        // the lambda at once.
        const bool is_unlocked = wallet->UnlockWithPassphrase("secret");
        store->refuse_batches = false;
        ASSERT_TRUE(is_unlocked);
    };
    for (const bool in_pubkey : {true, false}) {
        damage(in_pubkey, /*spare_one_of_each=*/true);
        EXPECT_TRUE(CanSignFor(address));
        // Nothing is damaged in between, so this opens the records just as the first unlock left
        // them.
        Reload();
        ASSERT_TRUE(wallet->UnlockWithPassphrase("secret"));
        EXPECT_TRUE(CanSignFor(address));
    }
    damage(/*in_pubkey=*/false, /*spare_one_of_each=*/false);
    // With no sound copy left the key is lost, yet the passphrase was still accepted inside
    // damage.
    EXPECT_FALSE(CanSignFor(address));

    // Nor does a file that takes no mended key.
    file_fails = true;
    damage(/*in_pubkey=*/true, /*spare_one_of_each=*/true);
}

// The program ended, or the disk was full, before the new seed was stored.
TEST_F(EncryptedWallet, NewKeysAreMadeLaterWhenTheyCouldNotBeStored)
{
    const auto seeds = [this] {
        const UniqueLock lock{wallet->m_wallet_mutex};
        return wallet->GetActiveHDPubKeys();
    };
    const auto before = seeds();
    {
        // The first change of the lock state comes once the encryption is stored. From then on no
        // transaction can begin, so only the making of new keys fails. The connection ends with
        // the block, or the later unlocks would set the flag again.
        const boost::signals2::scoped_connection connection =
            wallet->NotifyLockStateChanged.connect([&](CWallet*) { store->refuse_begin = true; });
        EXPECT_FALSE(wallet->EncryptWithPassphrase("secret"));
        store->refuse_begin = false;
    }
    EXPECT_EQ(seeds(), before);
    Reload();
    ASSERT_TRUE(wallet->UnlockWithPassphrase("secret"));
    // The first unlock after the restart makes the missing seed. The second has to leave it alone,
    // or each unlock would replace the keys.
    const auto renewed = seeds();
    EXPECT_NE(renewed, before);
    ASSERT_TRUE(wallet->UnlockWithPassphrase("secret"));
    EXPECT_EQ(seeds(), renewed);
}

class EncryptedFile : public testing::TestWithParam<WalletFileFormat>
{
protected:
    EncryptedFile()
    {
        SelectChainParams(ChainType::REGTEST);
        args.ForceOption("-keypool", "3");
        context.args = &args;
    }

    WalletRef Open()
    {
        WalletDatabaseOptions options;
        options.required_format = GetParam();
        WalletDatabaseStatus status{};
        auto database = OpenWalletDatabase(directory.Path() / "w", options, status, error);
        // Only the Sqlite case is a descriptor wallet; the Berkeley case runs with no flags, as a
        // legacy wallet.
        const uint64_t flags = GetParam() == WalletFileFormat::Sqlite ? WALLET_FLAG_DESCRIPTORS : 0;
        return database ? MakeWallet(context, "w", std::move(database), flags, error, warnings) : nullptr;
    }
    bool AnyFileHolds(std::span<const unsigned char> bytes) const
    {
        // The search covers each regular file below the folder, so journals and leftovers beside
        // the database count as well.
        for (const auto& entry : std::filesystem::recursive_directory_iterator{directory.Path()}) {
            if (!entry.is_regular_file()) continue;
            std::ifstream file{entry.path(), std::ios::binary};
            const std::string text{std::istreambuf_iterator<char>{file}, {}};
            // Where char is signed, a byte such as 0x90 reads as -112 and would not equal 144,
            // hence the cast before comparing.
            if (std::search(text.begin(), text.end(), bytes.begin(), bytes.end(),
                            [](char a, unsigned char b) { return static_cast<unsigned char>(a) == b; }) !=
                text.end())
                return true;
        }
        return false;
    }

    const SigningContext signing;
    const TemporaryDirectory directory;
    ArgsManager args;
    WalletContext context;
    bilingual_str error;
    std::vector<bilingual_str> warnings;
};

TEST_P(EncryptedFile, ForgetsItsPlainKeysEvenAfterAKill)
{
    const SecureBytes seed(32, 0x5a);
    // The kill has to hit a process of its own. The child leaves only by the signal or by _exit,
    // so no destructors run there, such as that of the directory which the parent still uses.
    const pid_t child = fork();
    if (child == 0) {
        const WalletRef wallet = Open();
        uint256 program;
        WalletBatch batch{wallet->Database()};
        if (!wallet->ImportP2QRSeed(batch, seed, "", program)) _exit(1);
        // A leftover that holds the plain seed as well. The temporary stream closes at the end of
        // the statement, so the bytes are handed to the system before the kill.
        std::ofstream{directory.Path() / "w/wallet.dat.migrating"} << std::string(seed.begin(), seed.end());
        // The keys are stored encrypted by then, and the old ones deleted.
        wallet->NotifyLockStateChanged.connect([](CWallet*) { raise(SIGKILL); });
        wallet->EncryptWithPassphrase("secret");
        _exit(2);
    }
    int status = 0;
    waitpid(child, &status, 0);
    // Exit code 1 means that the import failed, 2 that the encryption returned without any change
    // of the lock state.
    ASSERT_TRUE(WIFSIGNALED(status)) << WEXITSTATUS(status);
    ASSERT_TRUE(AnyFileHolds(seed));

    WalletRef wallet = Open();
    ASSERT_TRUE(wallet) << error.untranslated;
    EXPECT_TRUE(wallet->IsKeysLocked());
    // Opening alone has to remove the plain seed, before any passphrase is given. The search is
    // repeated after closing, since that may write to the files too.
    EXPECT_FALSE(AnyFileHolds(seed));
    EXPECT_TRUE(wallet->UnlockWithPassphrase("secret"));
    wallet.reset();
    EXPECT_FALSE(AnyFileHolds(seed));
}

INSTANTIATE_TEST_SUITE_P(Formats, EncryptedFile,
                         testing::Values(WalletFileFormat::Sqlite, WalletFileFormat::Berkeley));

TEST_F(EncryptedWallet, AnOldPassphraseHoldsUntilTheNewOneIsStored)
{
    ASSERT_TRUE(wallet->EncryptWithPassphrase("old"));
    EXPECT_FALSE(wallet->ChangePassphrase("wrong", "new"));
    store->FailWrite(1);
    // A wrong passphrase gives false, whereas a failed write throws, so a caller can tell them
    // apart.
    EXPECT_THROW(wallet->ChangePassphrase("old", "new"), std::runtime_error);
    EXPECT_TRUE(wallet->IsKeysLocked());
    EXPECT_TRUE(wallet->UnlockWithPassphrase("old"));

    ASSERT_TRUE(wallet->ChangePassphrase("old", "new"));
    // The wallet was unlocked just before, and the change leaves it so; after the failed change
    // above it was still locked.
    EXPECT_FALSE(wallet->IsKeysLocked());
    Reload();
    EXPECT_FALSE(wallet->UnlockWithPassphrase("old"));
    EXPECT_TRUE(wallet->UnlockWithPassphrase("new"));
}

} // namespace wallet
