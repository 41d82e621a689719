/*
 * Reads the key records of a wallet database into a CWallet. LoadLegacyWalletRecords drives it:
 * plain P2QR keys first, then encrypted ones, then multisigs, and after that the legacy key
 * records or, in a descriptor wallet, a check that there are none. A loader gets a record as two
 * streams, key and value, and answers with a WalletLoadStatus; the statuses of the groups are
 * merged with std::max, so the enum's order decides which one wins. Small damage is mended while
 * reading, from known lengths, checksums and values that can be derived again. Mended plain P2QR
 * keys are gathered in a list and written back once the P2QR groups have been read.
 */
#include "wallet/record_loading.h"

#include "address/address_text.h"
#include "consensus/p2qr_multisig.h"
#include "crypto/mldsa87.h"
#include "keys/private_key.h"
#include "script/p2qr_scripts.h"
#include "serialize/hash.h"
#include "util/format.h"
#include "wallet/keys/p2qr_key_pair.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <array>
#include <exception>
#include <ios>
#include <map>
#include <optional>
#include <utility>
#include <vector>

namespace wallet {

namespace {

using tinyformat::formatString;

constexpr std::string_view DAMAGE{"Error reading wallet database: "};

// Gives back the status it was given, so that a caller can set the text and return in one
// statement. FindPosition uses it for the text alone.
WalletLoadStatus Fail(std::string& error, WalletLoadStatus status, std::string_view what)
{
    error = std::string{DAMAGE}.append(what);
    return status;
}

// Writes to the log and nothing else; the caller still has to set the status.
void LogLostAddress(const CWallet& wallet, const TxDestination& destination)
{
    wallet.WalletLogPrintf("What was paid to %s can only be spent with a backup\n",
                           DestinationToAddress(destination));
}

// Creates the manager when the wallet has none yet, so whichever legacy record comes first brings
// it into being. AddInactiveChains asks for it without creating it.
LegacyDataSPKM& LegacyKeys(CWallet& wallet) { return *wallet.GetOrCreateLegacyDataKeyManager(); }

// Somebody may have added them so that the wallet takes foreign keys for its own.
WalletLoadStatus CheckForLegacyRecords(const CWallet& wallet, DatabaseBatch& batch)
{
    for (const std::string_view type : LEGACY_RECORD_TYPES) {
        DataStream prefix;
        prefix << type;
        const auto cursor = batch.GetNewCursorForPrefix(prefix);
        if (!cursor) {
            wallet.WalletLogPrintf("Error getting database cursor for '%s' records\n", type);
            return WalletLoadStatus::CORRUPTED;
        }
        DataStream key;
        DataStream value;
        // One step of the cursor is enough. Any answer but Finished refuses the wallet, so a
        // cursor that fails counts like a record that was found.
        if (cursor->Next(key, value) != CursorStatus::Finished) {
            wallet.WalletLogPrintf("Error: Unexpected legacy entry found in descriptor wallet %s. The wallet "
                                   "might have been tampered with or created with malicious intent.\n",
                                   wallet.GetName());
            return WalletLoadStatus::LEGACY_IN_DESCRIPTOR_WALLET;
        }
    }
    return WalletLoadStatus::OK;
}

// ---- P2QR keys ----

// Within their records; the same in all of them, so that damaged lengths can be put right.
constexpr std::array<unsigned char, 3> P2QR_PUBKEY_LENGTH{0xfd, MLDSA87_PUBLIC_KEY_SIZE & 0xff,
                                                          MLDSA87_PUBLIC_KEY_SIZE >> 8};
// For ML-DSA-87 the length bytes are fd 20 0a, which is 2592 as a compact size, so this comes to 3
// + 2592 = 2595.
constexpr size_t P2QR_PUBKEY_SIZE = P2QR_PUBKEY_LENGTH.size() + MLDSA87_PUBLIC_KEY_SIZE;
// Below 253, so its length fits the single byte that LoadCryptedP2QRKeyRecord writes in front of
// it.
constexpr size_t P2QR_CRYPTED_SEED_SIZE = 48;

// An empty record, which no wallet takes, for one that cannot be read.
template <typename Record>
Record ReadOrNone(DataStream& value)
{
    try {
        Record record;
        value >> record;
        return record;
    } catch (const std::ios_base::failure&) {
        // What was read up to the failure is dropped with the local record, so a caller never sees
        // a half-filled one. The stream is not wound back.
        return {};
    }
}

// All but the seed follows from it.
void MendP2QRKey(uint256& program, P2QRKeyRecord& record)
{
    // A sound record leaves here unchanged: the seed gives the public key, and the public key
    // gives the program.
    if (MLDSA87SeedFitsKey(record.seed, record.pubkey) && ComputeP2QRProgram(record.pubkey) == program)
        return;
    P2QRKeyPair pair;
    // One of the two tells that the seed is whole.
    if (!pair.SetFromSeed(record.seed) || (pair.Program() != program && pair.PubKey() != record.pubkey))
        return;
    // If the program was damaged, the public key matched and the program is replaced; if the
    // public key was damaged, it is the other way round. With both beyond recognition nothing is
    // changed, and the wallet decides about the record as it stands.
    program = pair.Program();
    record.pubkey = pair.PubKey();
}

// What StoreMendedKeys needs to rewrite a record. The two programs differ when the database key
// itself was damaged, and then the old entry has to be deleted as well.
struct MendedP2QRKey {
    uint256 stored_program;
    uint256 program;
    P2QRKeyRecord record;
};

// Puts the lengths right, reads the record, mends it and hands it to the wallet. Nothing is
// written to the database at this point: whether the seed may be stored in the clear is known only
// after the encrypted records have been read, so the mended key goes into the list.
WalletLoadStatus LoadPlainP2QRKey(CWallet& wallet, DataStream& key, DataStream& value, std::string& error,
                                  std::vector<MendedP2QRKey>& mended)
{
    uint256 stored_program;
    key >> stored_program;
    // Copied before the lengths are touched and the stream is read, because the comparison below
    // needs the bytes as they are in the file.
    const DataStream stored{value};
    constexpr size_t PUBKEY = 1 + MLDSA87_SEED_SIZE;
    // With a 32-byte seed the public key starts at 33, and the whole is 33 + 2595 + 8 = 2636
    // bytes. When the total is right, the fields are where they belong and the length bytes can be
    // overwritten without looking at them. A value of another size is left as it is.
    if (value.size() == PUBKEY + P2QR_PUBKEY_SIZE + sizeof(int64_t)) {
        value[0] = MLDSA87_SEED_SIZE;
        std::ranges::copy(P2QR_PUBKEY_LENGTH, &value[PUBKEY]);
    }
    auto record = ReadOrNone<P2QRKeyRecord>(value);
    uint256 program = stored_program;
    MendP2QRKey(program, record);
    if (!wallet.LoadQuorvaneP2QRKey(program, record)) {
        LogLostAddress(wallet, QuorvaneP2QRDestination{program});
        return Fail(error, WalletLoadStatus::PARTIAL_READ, "CWallet::LoadQuorvaneP2QRKey failed");
    }
    // Serialised again, the record shows any difference from the file, even a length byte that was
    // put right before reading.
    DataStream sound;
    sound << record;
    if (program != stored_program || !std::ranges::equal(sound, stored))
        mended.push_back({stored_program, program, record});
    return WalletLoadStatus::OK;
}

// In place of the damaged records.
void StoreMendedKeys(const CWallet& wallet, DatabaseBatch& batch, const std::vector<MendedP2QRKey>& mended)
{
    // The same layout as the keys that the loaders read: the type, then the program.
    const auto record_key = [](std::string_view type, const uint256& program) {
        DataStream key;
        key << type << program;
        return key;
    };
    for (const auto& [stored_program, program, record] : mended) {
        DataStream value;
        value << record;
        // An encrypted seed must not come back in the clear, unless it may be damaged.
        SecureBytes plain_seed;
        // Without a plain seed to be had, the wallet holds the key encrypted. Then nothing is
        // written, and `stored` is true all the same, so that a record under a damaged program can
        // still go.
        const bool stored =
            !wallet.GetP2QRSeed(program, plain_seed) ||
            batch.WriteKey(record_key(record_type::P2QR_KEY, program), std::move(value), /*overwrite=*/true);
        // Deleted after the new record was written, and not at all if that failed: otherwise the
        // file could lose the seed. With an unchanged program the write has already replaced the
        // old record.
        if (stored && stored_program != program)
            batch.DeleteKey(record_key(record_type::P2QR_KEY, stored_program));
        wallet.WalletLogPrintf("Mended the damaged record of the P2QR key with the program %s\n",
                               program.ToString());
    }
}

// ---- Legacy keys ----

// These give what is wrong with the record, or nothing.

std::string LoadPlainKey(CWallet& wallet, DataStream& key, DataStream& value)
{
    // An empty string means success to LoadUnderLock, here and in LoadCryptedKey. The value holds
    // the private key and, in newer records, a hash over both keys.
    CPubKey pubkey;
    key >> pubkey;
    if (!pubkey.IsValid()) return "CPubKey corrupt";
    SecureBytes private_key;
    value >> private_key;
    // Old records end here.
    uint256 hash;
    if (value.size() >= hash.size()) value >> hash;
    // A missing hash and one of zeros are treated alike: there is nothing to compare with, and
    // LoadDer has to do the full check.
    const bool hash_known = !hash.IsNull();
    // A single differing byte is put down to damage in the stored hash itself, since a change in
    // either key would alter nearly all of its 32 bytes.
    if (hash_known && CountDifferentBytes(hash, HashKeyPair(pubkey, private_key)) > 1)
        return "CPubKey/CPrivKey corrupt";
    // The hash tells that the two belong together, which takes long to compute.
    CKey secret;
    if (!secret.LoadDer(private_key, pubkey, /*skip_check=*/hash_known)) return "CPrivKey corrupt";
    return LegacyKeys(wallet).LoadKey(secret, pubkey) ? "" : "LegacyDataSPKM::LoadKey failed";
}

std::string LoadCryptedKey(CWallet& wallet, DataStream& key, DataStream& value)
{
    CPubKey pubkey;
    key >> pubkey;
    if (!pubkey.IsValid()) return "CPubKey corrupt";
    std::vector<unsigned char> crypted_key;
    value >> crypted_key;
    // Whatever is left must be a checksum. A remainder that is too short makes the read below
    // throw, and LoadUnderLock reports that as corruption.
    const bool has_checksum = !value.empty();
    if (has_checksum) {
        uint256 checksum;
        value >> checksum;
        if (CountDifferentBytes(checksum, DoubleSha256(crypted_key)) > 1) return "Encrypted key corrupt";
    }
    // The manager is told whether a checksum has vouched for the encrypted key.
    return LegacyKeys(wallet).LoadCryptedKey(pubkey, crypted_key, has_checksum)
               ? ""
               : "LegacyDataSPKM::LoadCryptedKey failed";
}

// Wraps the loaders that answer with a string: it holds the wallet's lock for the whole record and
// turns both a reason and an exception into CORRUPTED. The text of an exception goes out without
// the prefix that Fail adds.
WalletLoadStatus LoadUnderLock(std::string (*load)(CWallet&, DataStream&, DataStream&), CWallet& wallet,
                               DataStream& key, DataStream& value, std::string& error)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    try {
        const std::string what = load(wallet, key, value);
        return what.empty() ? WalletLoadStatus::OK : Fail(error, WalletLoadStatus::CORRUPTED, what);
    } catch (const std::exception& failure) {
        error = failure.what();
        return WalletLoadStatus::CORRUPTED;
    }
}

// ---- Other legacy records ----

WalletLoadStatus LoadWatchedScriptRecord(CWallet& wallet, DataStream& key, DataStream& value, std::string&)
{
    CScript script;
    key >> script;
    // The flag is the character '1', byte 0x31, and not the number 1. A record with another byte
    // is passed over and still counts as OK.
    if (ReadInteger<uint8_t>(value) == '1') LegacyKeys(wallet).AcceptWatchScript(script);
    return WalletLoadStatus::OK;
}

// Read failures are not caught here, nor in the loaders for watched scripts and the key pool; they
// pass up to LoadRecordsOfType.
WalletLoadStatus LoadWatchMetadataRecord(CWallet& wallet, DataStream& key, DataStream& value, std::string&)
{
    CScript script;
    KeyMetadata metadata;
    key >> script;
    value >> metadata;
    LegacyKeys(wallet).AcceptScriptMetadata(ScriptId{script}, metadata);
    return WalletLoadStatus::OK;
}

WalletLoadStatus LoadPoolRecord(CWallet& wallet, DataStream& key, DataStream& value, std::string&)
{
    int64_t index;
    KeyPoolEntry entry;
    key >> index;
    value >> entry;
    LegacyKeys(wallet).AcceptKeyPoolEntry(index, entry);
    return WalletLoadStatus::OK;
}

// It is of no use any more, but a damaged one tells of a damaged file.
WalletLoadStatus CheckDefaultKeyRecord(CWallet&, DataStream&, DataStream& value, std::string& error)
{
    try {
        CPubKey pubkey;
        value >> pubkey;
        if (pubkey.IsValid()) return WalletLoadStatus::OK;
        return Fail(error, WalletLoadStatus::CORRUPTED, "Default Key corrupt");
    } catch (const std::exception& failure) {
        error = failure.what();
        return WalletLoadStatus::CORRUPTED;
    }
}

// The mere presence of such a record decides, so neither stream is read.
WalletLoadStatus RefuseOldKeyRecord(CWallet&, DataStream&, DataStream&, std::string& error)
{
    error = "Found unsupported 'wkey' record";
    return WalletLoadStatus::FAILED;
}

// ---- Chains of keys that a wallet has left ----

// They have no records: the metadata of their keys tells how far they went.
class ChainCollector
{
public:
    // Hands the metadata to the key manager and notes how far the chain of its seed went. A bad
    // path costs a PARTIAL_READ, but the metadata has been accepted by then.
    WalletLoadStatus LoadKeyMetadata(CWallet& wallet, DataStream& key, DataStream& value, std::string& error)
    {
        CPubKey pubkey;
        KeyMetadata metadata;
        key >> pubkey;
        value >> metadata;
        LegacyKeys(wallet).AcceptKeyMetadata(pubkey.ComputeKeyId(), metadata);
        // Keys without a seed or a path, or from before HD data was stored, belong to no chain and
        // are no error.
        if (metadata.version < KeyMetadata::WITH_HD_DATA || metadata.origin_seed_id.IsNull() ||
            metadata.hdKeypath.empty()) {
            return WalletLoadStatus::OK;
        }
        const std::optional<Position> position = FindPosition(metadata, error);
        if (!position) return WalletLoadStatus::PARTIAL_READ;
        Note(metadata.origin_seed_id, *position);
        return WalletLoadStatus::OK;
    }

    // To be called once, after the last metadata record, since a later one could still raise a
    // counter.
    WalletLoadStatus AddInactiveChains(const CWallet& wallet) const
    {
        if (m_chains.empty()) return WalletLoadStatus::OK;
        LegacyDataSPKM* manager = wallet.LegacyDataKeyManager();
        if (!manager) {
            wallet.WalletLogPrintf("Inactive HD Chains found but no Legacy ScriptPubKeyMan\n");
            return WalletLoadStatus::CORRUPTED;
        }
        for (const auto& [seed_id, chain] : m_chains) {
            // Keys of the active chain were noted as well. That chain has a record of its own,
            // read by LoadHDChainRecord, and must not be added a second time as inactive.
            if (seed_id != manager->ActiveChain().seed_id) manager->AddInactiveChain(chain);
        }
        return WalletLoadStatus::OK;
    }

private:
    struct Position {
        bool internal{false};
        uint32_t index{0};
    };

    // From m/0'/0'/n' or, for change, m/0'/1'/n'.
    static std::optional<Position> FindPosition(const KeyMetadata& metadata, std::string& error)
    {
        // These paths take no step down from the root. Such a key counts as external key 0, so
        // Note raises the external counter to at least 1.
        if (metadata.hdKeypath == "s" || metadata.hdKeypath == "m") return Position{};

        std::vector<uint32_t> path;
        // The numbers of the key origin are preferred; the text is parsed only when there is no
        // origin.
        if (metadata.has_key_origin) {
            path = metadata.origin.path;
        } else if (!ParseKeyPathString(metadata.hdKeypath, path)) {
            Fail(error, WalletLoadStatus::PARTIAL_READ, "keymeta with invalid HD keypath");
            return std::nullopt;
        }
        if (path.size() != 3) {
            Fail(error, WalletLoadStatus::PARTIAL_READ, "keymeta found with unexpected path");
            return std::nullopt;
        }
        if (path[0] != HARDENED_STEP) {
            error = formatString("Unexpected path index of 0x%08x (expected 0x80000000) for the element at "
                                 "index 0",
                                 path[0]);
            return std::nullopt;
        }
        if (path[1] != HARDENED_STEP && path[1] != (HARDENED_STEP | 1)) {
            error =
                formatString("Unexpected path index of 0x%08x (expected 0x80000000 or 0x80000001) for the "
                             "element at index 1",
                             path[1]);
            return std::nullopt;
        }
        // The last step must be hardened too, or the masking below would take n and n' for the
        // same index.
        if ((path[2] & HARDENED_STEP) == 0) {
            error = formatString("Unexpected path index of 0x%08x (expected to be greater than or equal to "
                                 "0x80000000)",
                                 path[2]);
            return std::nullopt;
        }
        // For m/0'/1'/7' the steps are 0x80000000, 0x80000001 and 0x80000007, which gives an
        // internal position with index 7.
        return Position{.internal = path[1] != HARDENED_STEP, .index = path[2] & ~HARDENED_STEP};
    }

    void Note(const CKeyID& seed_id, const Position& position)
    {
        HDChain& chain = m_chains.try_emplace(seed_id, NewChain(seed_id)).first->second;
        // A chain starts as SINGLE, and one change key is enough to make it SPLIT; nothing turns
        // it back.
        if (position.internal) chain.version = HDChain::SPLIT;
        uint32_t& counter = position.internal ? chain.internal_counter : chain.external_counter;
        // The counter is the next index to use, and the records come in no helpful order: index 7
        // sets it to 8, and index 3 after that leaves it there. The index has lost its top bit, so
        // adding 1 cannot overflow.
        counter = std::max(counter, position.index + 1);
    }

    static HDChain NewChain(const CKeyID& seed_id)
    {
        HDChain chain;
        chain.version = HDChain::SINGLE;
        chain.seed_id = seed_id;
        return chain;
    }

    // One chain for each seed that was met, the active one included.
    std::map<CKeyID, HDChain> m_chains;
};

// In a wallet without descriptors.
WalletLoadStatus LoadLegacyKeys(CWallet& wallet, DatabaseBatch& batch, int last_client)
{
    WalletLoadStatus status = WalletLoadStatus::OK;
    // Keeps the gravest status so far and gives the number of records. A bad group does not stop
    // the groups after it from being read.
    const auto load = [&](std::string_view type, const RecordLoadFn& load_record) {
        const RecordGroupResult result = LoadRecordsOfType(wallet, batch, type, load_record);
        status = std::max(status, result.status);
        return result.records;
    };

    // Before the metadata, because AddInactiveChains compares the seeds with that of the active
    // chain.
    load(record_type::HD_CHAIN, LoadHDChainRecord);
    const uint32_t plain_keys = load(record_type::KEY, LoadKeyRecord);
    const uint32_t crypted_keys = load(record_type::CRYPTED_KEY, LoadCryptedKeyRecord);
    load(record_type::REDEEM_SCRIPT, LoadRedeemScriptRecord);
    // These versions left plain keys behind in the file.
    if (crypted_keys > 0 && (last_client == 40'000 || last_client == 50'000))
        status = std::max(status, WalletLoadStatus::REWRITE_NEEDED);

    ChainCollector chains;
    const uint32_t key_metadata = load(record_type::KEY_METADATA, [&](auto&&... record) {
        return chains.LoadKeyMetadata(std::forward<decltype(record)>(record)...);
    });
    status = std::max(status, chains.AddInactiveChains(wallet));

    const uint32_t watched_scripts = load(record_type::WATCHED_SCRIPT, LoadWatchedScriptRecord);
    const uint32_t watch_metadata = load(record_type::WATCH_METADATA, LoadWatchMetadataRecord);
    load(record_type::POOL, LoadPoolRecord);
    load(record_type::DEFAULT_KEY, CheckDefaultKeyRecord);
    load(record_type::OLD_KEY, RefuseOldKeyRecord);
    if (status > WalletLoadStatus::PARTIAL_READ) return status;

    wallet.WalletLogPrintf("Legacy Wallet Keys: %u plaintext, %u encrypted, %u w/ metadata, %u total.\n",
                           plain_keys, crypted_keys, key_metadata, plain_keys + crypted_keys);
    LegacyScriptPubKeyMan* manager = wallet.LegacyKeyManager();
    // With metadata for all, the sums agree. Five keys and one watched script with five metadata
    // records give 6 against 5, so the age of something is unknown.
    if (manager && plain_keys + crypted_keys + watched_scripts != key_metadata + watch_metadata) {
        // Some key may be of any age.
        const UniqueLock lock{manager->StoreMutex()};
        manager->NoteKeyBirth(1);
    }
    return status;
}

} // namespace

// For a caller that wants the key loaded and no more: it is mended in memory, but the list is
// dropped and the file stays as it is.
WalletLoadStatus LoadP2QRKeyRecord(CWallet& wallet, DataStream& key, DataStream& value, std::string& error)
{
    std::vector<MendedP2QRKey> ignored;
    return LoadPlainP2QRKey(wallet, key, value, error, ignored);
}

WalletLoadStatus LoadCryptedP2QRKeyRecord(CWallet& wallet, DataStream& key, DataStream& value,
                                          std::string& error)
{
    uint256 program;
    key >> program;
    constexpr size_t SEED = P2QR_PUBKEY_SIZE + sizeof(int64_t);
    // The encrypted seed's length byte stands at 2595 + 8 = 2603, and the whole is 2603 + 1 + 48 +
    // 32 = 2684 bytes. As with plain keys, the lengths are overwritten only when the total is
    // right.
    if (value.size() == SEED + 1 + P2QR_CRYPTED_SEED_SIZE + uint256::size()) {
        std::ranges::copy(P2QR_PUBKEY_LENGTH, &value[0]);
        value[SEED] = P2QR_CRYPTED_SEED_SIZE;
    }
    auto record = ReadOrNone<P2QRCryptedKeyRecord>(value);
    uint256 checksum;
    bool is_whole = false;
    // The checksum covers the encrypted seed alone. If fewer bytes are left there is nothing to
    // judge by: the seed is kept as read, but not held to be whole.
    if (value.size() >= checksum.size()) {
        value >> checksum;
        is_whole = CountDifferentBytes(checksum, DoubleSha256(record.crypted_seed)) <= 1;
        // An empty seed is refused, and the damage remembered.
        if (!is_whole) record.crypted_seed.clear();
    }
    // While a file is read, only plain seeds can be had. Such a one was checked, and the next unlock encrypts
    // it anew.
    SecureBytes plain_seed;
    // This relies on the plain P2QR records having been loaded before the encrypted ones.
    if (!is_whole && wallet.GetP2QRSeed(program, plain_seed)) return WalletLoadStatus::OK;
    if (wallet.LoadCryptedQuorvaneP2QRKey(program, record)) return WalletLoadStatus::OK;
    LogLostAddress(wallet, QuorvaneP2QRDestination{program});
    return Fail(error, WalletLoadStatus::PARTIAL_READ, "CWallet::LoadCryptedQuorvaneP2QRKey failed");
}

WalletLoadStatus LoadP2QRMultisigRecord(CWallet& wallet, DataStream& key, DataStream& value,
                                        std::string& error)
{
    uint256 program;
    key >> program;
    // The signers fill the rest, so that a damaged count can be put right.
    DataStream count;
    // With three signers the value is 96 bytes longer than the required number and the count byte
    // together. The division gives 3, and the remainder must be exactly those leading bytes, or
    // the value is left alone.
    WriteCompactSize(count, value.size() / uint256::size());
    constexpr size_t COUNT = sizeof(P2QRSignerPolicy::required);
    if (value.size() % uint256::size() == COUNT + count.size()) std::ranges::copy(count, &value[COUNT]);
    const auto policy = ReadOrNone<P2QRSignerPolicy>(value);
    const uint256 own_program = ComputeP2QRSignerPolicyProgram(policy.required, policy.signer_programs);
    // One differing byte means that the database key was damaged and the policy was not. The
    // program is corrected in memory only, so the next load does it again.
    if (CountDifferentBytes(program, own_program) == 1) program = own_program;
    if (wallet.LoadQuorvaneP2QRMultisig(program, policy)) return WalletLoadStatus::OK;
    wallet.NoteDamagedAddress();
    LogLostAddress(wallet, QuorvaneP2QRDestination{program});
    return Fail(error, WalletLoadStatus::PARTIAL_READ, "CWallet::LoadQuorvaneP2QRMultisig failed");
}

WalletLoadStatus LoadHDChainRecord(CWallet& wallet, DataStream&, DataStream& value, std::string& error)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    try {
        HDChain chain;
        value >> chain;
        LegacyKeys(wallet).AcceptActiveHDChain(chain);
        return WalletLoadStatus::OK;
    } catch (const std::exception& failure) {
        error = failure.what();
        return WalletLoadStatus::CORRUPTED;
    }
}

WalletLoadStatus LoadKeyRecord(CWallet& wallet, DataStream& key, DataStream& value, std::string& error)
{
    return LoadUnderLock(LoadPlainKey, wallet, key, value, error);
}

WalletLoadStatus LoadCryptedKeyRecord(CWallet& wallet, DataStream& key, DataStream& value, std::string& error)
{
    return LoadUnderLock(LoadCryptedKey, wallet, key, value, error);
}

WalletLoadStatus LoadRedeemScriptRecord(CWallet& wallet, DataStream& key, DataStream& value,
                                        std::string& error)
{
    Blob160 id;
    CScript script;
    key >> id;
    value >> script;
    // When the id alone is damaged, the script is as good as ever.
    const bool loaded = LegacyKeys(wallet).LoadCScript(script);
    // The script is loaded before the ids are compared, so it is kept even when the record is then
    // reported as corrupt.
    if (loaded && CountDifferentBytes(ScriptId{script}, id) <= 1) return WalletLoadStatus::OK;
    wallet.NoteDamagedAddress();
    // Named by the stored id, because a damaged script would give some other address.
    LogLostAddress(wallet, ScriptHash{id});
    return Fail(error, WalletLoadStatus::PARTIAL_READ, "Redeem script corrupt");
}

WalletLoadStatus LoadLegacyWalletRecords(CWallet& wallet, DatabaseBatch& batch, int last_client)
{
    std::vector<MendedP2QRKey> mended;
    const auto load_key = [&mended](auto&&... record) { return LoadPlainP2QRKey(record..., mended); };
    // A braced list is evaluated from left to right, and the order matters:
    // LoadCryptedP2QRKeyRecord looks for plain seeds that are already in the wallet.
    const WalletLoadStatus p2qr_status = std::max({
        LoadRecordsOfType(wallet, batch, record_type::P2QR_KEY, load_key).status,
        LoadRecordsOfType(wallet, batch, record_type::CRYPTED_P2QR_KEY, LoadCryptedP2QRKeyRecord).status,
        LoadRecordsOfType(wallet, batch, record_type::P2QR_MULTISIG, LoadP2QRMultisigRecord).status,
    });
    // Not before the encrypted records are in, since GetP2QRSeed shows by them whether a seed may
    // be written in the clear.
    StoreMendedKeys(wallet, batch, mended);
    if (wallet.IsLegacy()) return std::max(p2qr_status, LoadLegacyKeys(wallet, batch, last_client));

    const WalletLoadStatus legacy_check = CheckForLegacyRecords(wallet, batch);
    // A failed check takes the place of the P2QR status instead of being merged with it.
    return legacy_check == WalletLoadStatus::OK ? p2qr_status : legacy_check;
}

} // namespace wallet
