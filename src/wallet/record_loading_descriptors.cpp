/*
 * Loads the descriptors of a wallet, each with its keys and cached extended public keys. For a
 * descriptor with a sound range a key manager is made, and a DescriptorRecords then reads into it
 * the records whose key goes on with that descriptor's id. Faults are treated by what they hit: a
 * bad descriptor gives an error status, a bad private key is left out with PARTIAL_READ, a bad
 * cache entry is just logged. The Check functions judge single records and leave the wallet alone.
 */
#include "wallet/record_loading.h"

#include "serialize/hash.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/version.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <ios>

namespace wallet {

namespace {

// Sums over all descriptors of the wallet; damaged key records count too.
struct DescriptorKeyCounts {
    uint32_t plain{0};
    uint32_t crypted{0};
};

std::string UnrecognizedDescriptorText(const CWallet& wallet, int last_client, std::string_view details)
{
    return tinyformat::formatString(
        "Error: Unrecognized descriptor found in wallet %s. %sPlease try running the latest software "
        "version\nDetails: %s",
        wallet.GetName(),
        last_client > CLIENT_VERSION ? "The wallet might had been created on a newer version. "
                                     : "The database might be corrupted or the software version is not "
                                       "compatible with one of your wallet descriptors. ",
        details);
}

// A damaged position would have the wallet derive keys for hours.
bool HasSoundRange(const WalletDescriptor& record)
{
    // The order of the tests matters: once 0 <= range_start <= range_end is known, the subtraction
    // cannot overflow. A start of 0, a next index of 12 and an end of 10 fail at the third test.
    return record.range_start >= 0 && record.range_start <= record.next_index &&
           record.next_index <= record.range_end &&
           record.range_end - record.range_start <= MAX_DESCRIPTOR_POSITIONS;
}

// The key goes on after this.
void SkipDescriptorId(DataStream& key, const uint256& expected)
{
    uint256 id;
    key >> id;
    FATAL_CHECK(id == expected);
}

ExtPubKey ReadXpub(DataStream& value)
{
    std::vector<unsigned char> encoded;
    value >> encoded;
    // Longer data is accepted and its tail ignored; shorter data would make first() reach past the
    // end. The exception is of the type that reading a stream throws, so LoadXpubs catches both
    // alike.
    if (encoded.size() < ExtPubKey::ENCODED_SIZE)
        throw std::ios_base::failure("extended public key is too short");
    ExtPubKey xpub;
    xpub.Decode(std::span{encoded}.first<ExtPubKey::ENCODED_SIZE>());
    if (!xpub.pubkey.IsValid()) throw std::ios_base::failure("extended public key is corrupt");
    return xpub;
}

// Gives what is wrong with the key, or nothing.
std::string ReadPlainKey(DataStream& key, DataStream& value, CKey& secret)
{
    // Expects the key to be past the descriptor id. A value cut short throws, which LoadKeys turns
    // into an error text.
    CPubKey pubkey;
    key >> pubkey;
    if (!pubkey.IsValid()) return "Error reading wallet database: descriptor unencrypted key CPubKey corrupt";
    SecureBytes private_key;
    uint256 hash;
    value >> private_key >> hash;
    if (!secret.LoadDer(private_key, pubkey, /*skip_check=*/true))
        return "Error reading wallet database: descriptor unencrypted key CPrivKey corrupt";
    // The hash or the public key tells that the private one is whole.
    const CPubKey own_pubkey = secret.ComputePubKey();
    // One match is enough: a damaged hash passes if the public key fits, and a damaged but still
    // valid public key passes if the hash fits. Thus the stored public key may be wrong after
    // success.
    if (hash != HashKeyPair(own_pubkey, private_key) && pubkey != own_pubkey)
        return "Error reading wallet database: descriptor unencrypted key CPubKey/CPrivKey corrupt";
    return {};
}

// Loads what one descriptor has in records of its own.
class DescriptorRecords
{
public:
    DescriptorRecords(CWallet& wallet, DatabaseBatch& batch, const uint256& id,
                      DescriptorScriptPubKeyMan& manager)
        : m_wallet{wallet}, m_batch{batch}, m_id{id}, m_manager{manager}
    {
    }

    WalletLoadStatus LoadCache()
    {
        DescriptorXpubCache cache;
        const auto keys = LoadXpubs(record_type::DESCRIPTOR_CACHE, [&](DataStream& key, const auto& xpub) {
            uint32_t key_index;
            key >> key_index;
            uint32_t position;
            // Parent and derived keys share one record type. After key_index, four bytes left are
            // the position of a derived key; fewer mean a parent key.
            if (key.size() < sizeof(position)) {
                cache.StoreParentXpub(key_index, xpub);
            } else {
                key >> position;
                cache.StoreDerivedXpub(key_index, position, xpub);
            }
        });
        const auto hardened_keys =
            LoadXpubs(record_type::DESCRIPTOR_LAST_HARDENED_CACHE, [&](DataStream& key, const auto& xpub) {
                uint32_t key_index;
                key >> key_index;
                cache.StoreLastHardenedXpub(key_index, xpub);
            });
        // Handed over in one go after both record types are read. LoadXpubs gives OK for each
        // record, so the statuses below turn bad only when the cursor fails.
        m_manager.LoadCache(std::move(cache));
        return std::max(keys.status, hardened_keys.status);
    }

    WalletLoadStatus LoadPlainKeys(uint32_t& count)
    {
        const auto loaded = LoadKeys(record_type::DESCRIPTOR_KEY, [&](DataStream& key, DataStream& value) {
            CKey secret;
            const std::string error = ReadPlainKey(key, value, secret);
            // The id is computed from the private key, not taken from the record, since
            // ReadPlainKey can let a damaged public key through.
            if (error.empty()) m_manager.LoadKey(secret.ComputePubKey().ComputeKeyId(), secret);
            return error;
        });
        count += loaded.records;
        return loaded.status;
    }

    WalletLoadStatus LoadCryptedKeys(uint32_t& count)
    {
        // The return type is spelled out because a text literal and {} would not agree on one. The
        // encrypted bytes are not matched with the public key here; only the latter is checked.
        const auto load = [&](DataStream& key, DataStream& value) -> std::string {
            CPubKey pubkey;
            key >> pubkey;
            if (!pubkey.IsValid())
                return "Error reading wallet database: descriptor encrypted key CPubKey corrupt";
            std::vector<unsigned char> crypted_key;
            value >> crypted_key;
            m_manager.LoadCryptedKey(pubkey.ComputeKeyId(), pubkey, std::move(crypted_key));
            return {};
        };
        const auto loaded = LoadKeys(record_type::DESCRIPTOR_CRYPTED_KEY, load);
        count += loaded.records;
        return loaded.status;
    }

private:
    template <typename LoadFn>
    RecordGroupResult Load(std::string_view type, const LoadFn& load)
    {
        // The id is given as the prefix, so the cursor keeps to one descriptor; load then sees a
        // key that is past both type and id.
        return LoadRecordsOfType(m_wallet, m_batch, type, {m_id.data(), m_id.size()},
                                 [&](CWallet&, DataStream& key, DataStream& value, std::string& error) {
                                     SkipDescriptorId(key, m_id);
                                     return load(key, value, error);
                                 });
    }
    // A damaged key is left out: all other coins would be out of reach with it.
    template <typename LoadFn>
    RecordGroupResult LoadKeys(std::string_view type, const LoadFn& load)
    {
        return Load(type, [&](DataStream& key, DataStream& value, std::string& error) {
            // Without the catch, one short record would end the loading of the whole wallet as
            // CORRUPTED.
            try {
                error = load(key, value);
            } catch (const std::ios_base::failure& failure) {
                error = failure.what();
            }
            if (error.empty()) return WalletLoadStatus::OK;
            m_wallet.NoteDamagedAddress();
            return WalletLoadStatus::PARTIAL_READ;
        });
    }
    // A key that makes no sense is as good as none: it can be derived anew.
    template <typename StoreFn>
    RecordGroupResult LoadXpubs(std::string_view type, const StoreFn& store)
    {
        return Load(type, [&](DataStream& key, DataStream& value, std::string&) {
            try {
                // ReadXpub has finished before store runs, so a corrupt key does not reach the
                // cache.
                store(key, ReadXpub(value));
            } catch (const std::ios_base::failure& failure) {
                m_wallet.WalletLogPrintf("Passed over a '%s' record: %s\n", type, failure.what());
            }
            return WalletLoadStatus::OK;
        });
    }

    CWallet& m_wallet;
    DatabaseBatch& m_batch;
    const uint256 m_id;
    DescriptorScriptPubKeyMan& m_manager;
};

} // namespace

WalletLoadStatus CheckDescriptorRecord(CWallet&, DataStream& key, DataStream& value, std::string& error)
{
    uint256 id;
    WalletDescriptor descriptor;
    key >> id;
    value >> descriptor;
    // Unlike the loader, this lets a descriptor that cannot be read throw, and it compares with
    // the descriptor's own id, as no key manager is made.
    if (id == descriptor.id && HasSoundRange(descriptor)) return WalletLoadStatus::OK;
    error = "The descriptor is corrupt";
    return WalletLoadStatus::CORRUPTED;
}

WalletLoadStatus CheckDescriptorKeyRecord(CWallet&, DataStream& key, DataStream& value, std::string& error)
{
    uint256 id;
    CKey secret;
    key >> id;
    error = ReadPlainKey(key, value, secret);
    return error.empty() ? WalletLoadStatus::OK : WalletLoadStatus::CORRUPTED;
}

WalletLoadStatus CheckDescriptorCacheRecord(CWallet&, DataStream&, DataStream& value, std::string&)
{
    // A bad key is reported by the exception, not by the status.
    ReadXpub(value);
    return WalletLoadStatus::OK;
}

WalletLoadStatus LoadDescriptorWalletRecords(CWallet& wallet, DatabaseBatch& batch, int last_client)
{
    DescriptorKeyCounts counts;
    const auto load = [&](CWallet&, DataStream& key, DataStream& value, std::string& error) {
        uint256 id;
        key >> id;
        WalletDescriptor descriptor;
        try {
            value >> descriptor;
        } catch (const std::ios_base::failure& failure) {
            error = UnrecognizedDescriptorText(wallet, last_client, failure.what());
            return WalletLoadStatus::UNRECOGNIZED_DESCRIPTOR;
        }
        if (!HasSoundRange(descriptor)) {
            error = "The range of the descriptor is corrupt";
            return WalletLoadStatus::CORRUPTED;
        }
        DescriptorScriptPubKeyMan& manager = wallet.LoadDescriptorKeyManager(id, std::move(descriptor));
        // The records below are looked up by the stored id, so it must be the one the manager
        // gives for itself.
        if (manager.ManagerId() != id) {
            error = "The descriptor ID calculated by the wallet differs from the one in DB";
            return WalletLoadStatus::CORRUPTED;
        }
        DescriptorRecords records{wallet, batch, id, manager};
        // The cache comes from them.
        const WalletLoadStatus plain_keys = records.LoadPlainKeys(counts.plain);
        const WalletLoadStatus crypted_keys = records.LoadCryptedKeys(counts.crypted);
        return std::max({plain_keys, crypted_keys, records.LoadCache()});
    };
    const RecordGroupResult descriptors = LoadRecordsOfType(wallet, batch, record_type::DESCRIPTOR, load);

    // The counts are logged only if nothing worse than PARTIAL_READ came up, by the order of the
    // enum's values.
    if (descriptors.status <= WalletLoadStatus::PARTIAL_READ) {
        wallet.WalletLogPrintf("Descriptors: %u, Descriptor Keys: %u plaintext, %u encrypted, %u total.\n",
                               descriptors.records, counts.plain, counts.crypted,
                               counts.plain + counts.crypted);
    }
    return descriptors.status;
}

} // namespace wallet
