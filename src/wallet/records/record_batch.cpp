/*
 * Turns wallet data into streams of key and value bytes and stores them through one database
 * batch. A key is a record type, often followed by the fields that tell its records apart, so the
 * front part of a key selects a whole group for a cursor or DeletePrefix. Most methods go through
 * the templates Write, Erase and Read, which serialize both sides and count changes for a periodic
 * flush. Callbacks added during a transaction wait in the batch until its outcome is known.
 * Methods with several writes begin no transaction themselves: a caller who needs them to stand or
 * fall together must do so.
 */
#include "wallet/records/record_batch.h"

#include "address/address_text.h"
#include "logging/logger.h"
#include "serialize/hash.h"
#include "serialize/streams.h"
#include "util/checks.h"
#include "wallet/records/key_ages.h"
#include "wallet/records/wallet_descriptor.h"
#include "wallet/records/wallet_features.h"
#include "wallet/records/wallet_transaction.h"

#include <algorithm>
#include <array>
#include <exception>
#include <tuple>
#include <utility>

namespace wallet {

namespace {

// Values of a key or a record, one after the other.
template <typename... Types>
class Fields
{
public:
    explicit Fields(const Types&... fields) : m_fields{fields...} {}

    void Serialize(DataStream& stream) const
    {
        // Values go out in the order given, with no count or separator between them, so a reader
        // must ask for the same types in the same order.
        std::apply([&](const Types&... fields) { (stream << ... << fields); }, m_fields);
    }

private:
    // References, not copies. A temporary lives until the end of the full expression, which is
    // enough for a Fields built inside a call to Write; one that has a name needs values that
    // outlive it.
    std::tuple<const Types&...> m_fields;
};

// Bytes after their length.
struct ByteString {
    // Not owned: the bytes must last until the write is done, as a temporary array in the same
    // call does.
    std::span<const unsigned char> bytes;

    void Serialize(DataStream& stream) const { WriteByteString(stream, bytes); }
};

// "1" without a length.
constexpr uint8_t PRESENT = '1';

constexpr std::string_view USED_MARK{"used"};

// The prefix keeps requests apart from USED_MARK, which takes the same place in the key: the id
// "7" is stored under "rr7".
std::string ReceiveRequestName(const std::string& id) { return "rr" + id; }

std::array<unsigned char, ExtPubKey::ENCODED_SIZE> Encode(const ExtPubKey& xpub)
{
    std::array<unsigned char, ExtPubKey::ENCODED_SIZE> encoded;
    xpub.Encode(encoded);
    return encoded;
}

template <typename Record>
DataStream ToStream(const Record& record)
{
    DataStream stream;
    // Enough for most records: whatever a stream outgrows is wiped.
    stream.reserve(512);
    stream << record;
    return stream;
}

std::string_view ActiveManagerType(bool internal)
{
    return internal ? record_type::ACTIVE_INTERNAL_SPK : record_type::ACTIVE_EXTERNAL_SPK;
}

} // namespace

// ---- Transactions of the database ----

WalletBatch::WalletBatch(WalletDatabase& database, bool flush_on_close)
    : m_batch{database.NewBatch(flush_on_close)}, m_database{database}
{
}

// Callbacks that still wait here belong to a transaction without a successful end, so they count
// as aborted. After a commit or an abort that worked the list is empty and nothing runs. The
// actions must not throw, since they are called from a destructor.
WalletBatch::~WalletBatch()
{
    m_batch->Close();
    RunCallbacks(&TxnCallbackPair::abort_action);
}

bool WalletBatch::TxnBegin() { return m_batch->TxnBegin(); }

bool WalletBatch::TxnCommit()
{
    if (m_batch->TxnCommit()) {
        RunCallbacks(&TxnCallbackPair::commit_action);
        return true;
    }
    // When the commit fails and the transaction is gone, or can be aborted now, the abort actions
    // run. When it is still open and the abort fails too, the callbacks are kept for a later
    // TxnAbort or the destructor.
    if (!m_batch->HasActiveTxn() || m_batch->TxnAbort()) RunCallbacks(&TxnCallbackPair::abort_action);
    return false;
}

bool WalletBatch::TxnAbort()
{
    // The callbacks stay in place, as the transaction has not ended.
    if (!m_batch->TxnAbort()) return false;
    RunCallbacks(&TxnCallbackPair::abort_action);
    return true;
}

bool WalletBatch::HasActiveTxn() const { return m_batch->HasActiveTxn(); }

void WalletBatch::AddTxnCallbacks(TxnCallbackPair callbacks)
{
    // Without a transaction there is no outcome to wait for: the pair would hang on to the next
    // transaction or be run as aborted by the destructor.
    FATAL_CHECK(m_batch->HasActiveTxn());
    m_txn_callbacks.push_back(std::move(callbacks));
}

// Without a transaction the action runs at once, so call this after the write it depends on has
// succeeded. Within one it waits for the commit and is dropped on an abort.
void WalletBatch::WhenStored(std::function<void()> action)
{
    if (!HasActiveTxn()) {
        action();
        return;
    }
    // The abort action does nothing but has to be there: RunCallbacks calls it unchecked, and an
    // empty std::function throws when called.
    AddTxnCallbacks({.commit_action = std::move(action), .abort_action = [] {}});
}

// Runs one half of each pair and discards the other with the list. If A was added before B, a
// commit runs A, then B, and an abort runs B, then A.
void WalletBatch::RunCallbacks(std::function<void()> TxnCallbackPair::*action)
{
    // An action may begin the next transaction.
    std::vector<TxnCallbackPair> all = std::exchange(m_txn_callbacks, {});
    // What is undone last is what came first.
    if (action == &TxnCallbackPair::abort_action) std::ranges::reverse(all);
    for (const TxnCallbackPair& callbacks : all) (callbacks.*action)();
}

bool RunWithinTxn(WalletDatabase& database, std::string_view description,
                  const std::function<bool(WalletBatch& batch)>& procedure)
{
    // If the procedure throws, the destructor of this batch closes it and runs the abort actions.
    // Changes belong to the transaction when they are made through the batch handed over, not
    // through another.
    WalletBatch batch{database};
    if (!batch.TxnBegin()) {
        LOG_DEBUG(LogCategory::WALLETDB, "Error: cannot create db txn for %s\n", description);
        return false;
    }
    if (!procedure(batch)) {
        LOG_DEBUG(LogCategory::WALLETDB, "Error: %s failed\n", description);
        batch.TxnAbort();
        return false;
    }
    // No TxnAbort here: a failed TxnCommit has already tried it.
    if (!batch.TxnCommit()) {
        LOG_DEBUG(LogCategory::WALLETDB, "Error: cannot commit db txn for %s\n", description);
        return false;
    }
    return true;
}

// Only builds the serialized pairs and leaves storing them to the caller. Without a master key the
// list ends after the marks that every new wallet gets.
std::vector<std::pair<DataStream, DataStream>> FirstRecords(uint64_t flags, const CMasterKey* master_key)
{
    std::vector<std::pair<DataStream, DataStream>> records;
    const auto add = [&records](const auto& key, const auto& value) {
        records.emplace_back(ToStream(key), ToStream(value));
    };
    // The integer types are spelled out because they decide how many bytes are stored: int32_t as
    // in WriteMinVersionRecord, and below uint32_t for the id as in WriteMasterKeyRecord.
    add(record_type::MIN_VERSION, int32_t{LATEST_WALLET_VERSION});
    if (flags != 0) add(record_type::FLAGS, flags);
    add(record_type::SETUP_DUE, PRESENT);
    add(P2QR_TIMES, PRESENT);
    if (!master_key) return records;
    add(Fields{record_type::MASTER_KEY, uint32_t{1}}, *master_key);
    // Due only in a wallet that has a master key and is not meant to stay blank.
    if (!(flags & WALLET_FLAG_BLANK_WALLET)) add(record_type::NEW_KEYS_DUE, PRESENT);
    return records;
}

bool RewriteIfDue(WalletDatabase& database)
{
    // The batch is a temporary, closed at the end of this condition and so before Rewrite starts.
    if (!WalletBatch{database}.HasDueRecord(record_type::REWRITE_DUE)) return true;
    // The mark goes last. If a step before it fails, the mark is still there and the next call
    // does the whole work again.
    return database.Rewrite() && database.ReloadEnvironment() &&
           WalletBatch{database}.EraseDueRecord(record_type::REWRITE_DUE);
}

// ---- Single records ----

bool WalletBatch::CountWrite()
{
    // The count is kept by the database and shared by its batches, so the one that makes the
    // 1000th or 2000th update flushes, whoever made those before. The result is true in any case,
    // so that it can end the conditions in Write and Erase.
    constexpr uint32_t UPDATES_PER_FLUSH = 1000;
    m_database.CountUpdate();
    if (m_database.m_update_count % UPDATES_PER_FLUSH == 0) m_batch->Flush();
    return true;
}

template <typename Key, typename Value>
bool WalletBatch::Write(const Key& key, const Value& value, bool overwrite)
{
    return m_batch->WriteKey(ToStream(key), ToStream(value), overwrite) && CountWrite();
}

template <typename Key>
bool WalletBatch::Erase(const Key& key)
{
    return m_batch->DeleteKey(ToStream(key)) && CountWrite();
}

// False means that the record is missing or cannot be read, without telling which. In the second
// case the value may be partly filled, so it must not be used.
template <typename Key, typename Value>
bool WalletBatch::Read(const Key& key, Value& value)
{
    DataStream stored;
    if (!m_batch->ReadKey(ToStream(key), stored)) return false;
    try {
        stored >> value;
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

// ---- Address book ----

bool WalletBatch::WriteNameRecord(const std::string& address, const std::string& label)
{
    return Write(Fields{record_type::NAME, address}, label);
}

bool WalletBatch::EraseNameRecord(const std::string& address)
{
    return Erase(Fields{record_type::NAME, address});
}

bool WalletBatch::WritePurposeRecord(const std::string& address, const std::string& purpose)
{
    return Write(Fields{record_type::PURPOSE, address}, purpose);
}

bool WalletBatch::ErasePurposeRecord(const std::string& address)
{
    return Erase(Fields{record_type::PURPOSE, address});
}

bool WalletBatch::WriteAddressUsedRecord(const TxDestination& destination, bool used)
{
    // Kept in a variable because the key below has a name and merely refers to it.
    const std::string address = DestinationToAddress(destination);
    const Fields key{record_type::ADDRESS_DATA, address, USED_MARK};
    // Not used is stored as no record at all, rather than as a second value.
    return used ? Write(key, std::string_view{"1"}) : Erase(key);
}

bool WalletBatch::WriteReceiveRequestRecord(const TxDestination& destination, const std::string& id,
                                            const std::string& request)
{
    return Write(Fields{record_type::ADDRESS_DATA, DestinationToAddress(destination), ReceiveRequestName(id)},
                 request);
}

bool WalletBatch::EraseReceiveRequestRecord(const TxDestination& destination, const std::string& id)
{
    return Erase(
        Fields{record_type::ADDRESS_DATA, DestinationToAddress(destination), ReceiveRequestName(id)});
}

// Removes the used mark and the receive requests of the address together, as their keys all begin
// with these two fields.
bool WalletBatch::EraseAddressDataRecords(const TxDestination& destination)
{
    return m_batch->DeletePrefix(
        ToStream(Fields{record_type::ADDRESS_DATA, DestinationToAddress(destination)}));
}

// ---- Transactions ----

bool WalletBatch::WriteTxRecord(const CWalletTx& wtx)
{
    // A wallet transaction may hold just an outline without signatures, while the record needs the
    // whole. It is then taken from the record already in the file. If there is none either,
    // nothing is written and the result is false.
    const TransactionRef whole = wtx.whole ? wtx.whole : ReadTransaction(wtx.GetHash());
    return whole && WriteTxRecord(wtx, *whole);
}

bool WalletBatch::WriteTxRecord(const CWalletTx& wtx, const CTransaction& whole)
{
    DataStream record;
    wtx.Serialize(record, whole);
    const Fields key{record_type::TRANSACTION, wtx.GetHash()};
    // After a failed write all are written, and of thousands the file lacks a few. A disk may have no room
    // for the others.
    DataStream stored;
    // The comparison is made on the serialized bytes, so a change in any stored field of the
    // wallet transaction leads to a write.
    if (m_batch->ReadKey(ToStream(key), stored) && std::ranges::equal(stored, record)) return true;
    // Goes to the batch directly, since the record is a stream already and Write would serialize
    // its argument again.
    return m_batch->WriteKey(ToStream(key), std::move(record), /*overwrite=*/true) && CountWrite();
}

TransactionRef WalletBatch::ReadTransaction(const uint256& txid)
{
    DataStream record;
    if (!m_batch->ReadKey(ToStream(Fields{record_type::TRANSACTION, txid}), record)) return nullptr;
    try {
        TransactionRef tx;
        // The transaction stands at the front of the record. What WriteTxRecord stored after it is
        // left unread.
        record >> WithParams(WITH_WITNESS, tx);
        // The id is computed from what was read, so a record that is damaged yet readable, or lies
        // under another id, gives null.
        return tx->GetHash() == txid ? tx : nullptr;
    } catch (const std::exception&) {
        return nullptr;
    }
}

bool WalletBatch::EraseTxRecord(const uint256& txid) { return Erase(Fields{record_type::TRANSACTION, txid}); }

bool WalletBatch::WriteOrderPosNextRecord(int64_t position)
{
    return Write(record_type::ORDER_POS_NEXT, position);
}

bool WalletBatch::WriteLockedOutputRecord(const COutPoint& outpoint)
{
    return Write(Fields{record_type::LOCKED_OUTPUT, outpoint.hash, outpoint.n}, PRESENT);
}

bool WalletBatch::EraseLockedOutputRecord(const COutPoint& outpoint)
{
    return Erase(Fields{record_type::LOCKED_OUTPUT, outpoint.hash, outpoint.n});
}

bool WalletBatch::WriteBestBlockRecord(const CBlockLocator& locator)
{
    // Each write waits for the disk: at the end of a program with many wallets that takes seconds.
    const auto store = [this](std::string_view type, const CBlockLocator& wanted) {
        CBlockLocator stored;
        // A record that is missing or unreadable counts as different and is written.
        return (Read(type, stored) && stored.vHave == wanted.vHave) || Write(type, wanted);
    };
    // Programs that need merkle branches in transactions scan the chain again when this one is empty.
    store(record_type::BEST_BLOCK, CBlockLocator{});
    return store(record_type::BEST_BLOCK_NO_MERKLE, locator);
}

bool WalletBatch::ReadBestBlockRecord(CBlockLocator& locator)
{
    // WriteBestBlockRecord leaves this one empty, so a locator found here was put there by another
    // program and is preferred. Otherwise the second read replaces what this one left in the
    // locator.
    if (Read(record_type::BEST_BLOCK, locator) && !locator.IsNull()) return true;
    return Read(record_type::BEST_BLOCK_NO_MERKLE, locator);
}

bool WalletBatch::WriteNextResendRecord(int64_t time) { return Write(record_type::NEXT_RESEND, time); }

bool WalletBatch::ReadNextResendRecord(int64_t& time) { return Read(record_type::NEXT_RESEND, time); }

bool WalletBatch::WriteSeenBeforeSearchRecord(const CBlockLocator& seen)
{
    return Write(record_type::SEEN_BEFORE_SEARCH, seen);
}

bool WalletBatch::ReadSeenBeforeSearchRecord(CBlockLocator& seen)
{
    return Read(record_type::SEEN_BEFORE_SEARCH, seen);
}

// ---- The wallet ----

bool WalletBatch::WriteMinVersionRecord(int32_t version) { return Write(record_type::MIN_VERSION, version); }

bool WalletBatch::WriteFlagsRecord(uint64_t flags) { return Write(record_type::FLAGS, flags); }

bool WalletBatch::WriteMasterKeyRecord(uint32_t id, const CMasterKey& key)
{
    return Write(Fields{record_type::MASTER_KEY, id}, key);
}

bool WalletBatch::EraseMasterKeyRecord(uint32_t id) { return Erase(Fields{record_type::MASTER_KEY, id}); }

bool WalletBatch::HasEncryptionKeys()
{
    // The prefix has no id, so a master key with any id is found. Without a cursor the answer is
    // false, as if there were no key.
    const auto cursor = m_batch->GetNewCursorForPrefix(ToStream(record_type::MASTER_KEY));
    DataStream key;
    DataStream value;
    return cursor && cursor->Next(key, value) == CursorStatus::Found;
}

// Being there is the whole message of such a record: HasDueRecord asks for the key and does not
// look at the value.
bool WalletBatch::WriteDueRecord(std::string_view type) { return Write(type, PRESENT); }

bool WalletBatch::EraseDueRecord(std::string_view type) { return Erase(type); }

bool WalletBatch::HasDueRecord(std::string_view type) { return m_batch->KeyExists(ToStream(type)); }

bool WalletBatch::WriteActiveManagerRecord(uint8_t output_type, const uint256& manager_id, bool internal)
{
    // The two sides have record types of their own, so one output type can have an internal and an
    // external manager at the same time.
    return Write(Fields{ActiveManagerType(internal), output_type}, manager_id);
}

bool WalletBatch::EraseActiveManagerRecord(uint8_t output_type, bool internal)
{
    return Erase(Fields{ActiveManagerType(internal), output_type});
}

// ---- Descriptors ----

bool WalletBatch::WriteDescriptorRecord(const uint256& id, const WalletDescriptor& descriptor)
{
    return Write(Fields{record_type::DESCRIPTOR, id}, descriptor);
}

bool WalletBatch::WriteDescriptorKeyRecord(const uint256& id, const CPubKey& pubkey,
                                           std::span<const unsigned char> private_key)
{
    // The hash covers both keys, so it shows a damaged private key as well as one stored under the
    // wrong public key. A record that exists is not replaced.
    return Write(Fields{record_type::DESCRIPTOR_KEY, id, pubkey},
                 Fields{ByteString{private_key}, HashKeyPair(pubkey, private_key)}, /*overwrite=*/false);
}

bool WalletBatch::WriteDescriptorCryptedKeyRecord(const uint256& id, const CPubKey& pubkey,
                                                  const std::vector<unsigned char>& crypted_key)
{
    // The encrypted key is stored before the plain one is erased. The other way round, a failure
    // between the two would lose the key.
    if (!Write(Fields{record_type::DESCRIPTOR_CRYPTED_KEY, id, pubkey}, crypted_key, /*overwrite=*/false))
        return false;
    return Erase(Fields{record_type::DESCRIPTOR_KEY, id, pubkey});
}

bool WalletBatch::EraseDescriptorCryptedKeyRecord(const uint256& id, const CPubKey& pubkey)
{
    return Erase(Fields{record_type::DESCRIPTOR_CRYPTED_KEY, id, pubkey});
}

bool WalletBatch::EraseDescriptorKeyRecords(const uint256& id)
{
    // Takes the plain keys of this descriptor alone: the encrypted ones have another record type
    // and stay.
    return m_batch->DeletePrefix(ToStream(Fields{record_type::DESCRIPTOR_KEY, id}));
}

bool WalletBatch::WriteDescriptorParentCacheRecord(const ExtPubKey& xpub, const uint256& id,
                                                   uint32_t key_index)
{
    return Write(Fields{record_type::DESCRIPTOR_CACHE, id, key_index}, ByteString{Encode(xpub)});
}

bool WalletBatch::WriteDescriptorDerivedCacheRecord(const ExtPubKey& xpub, const uint256& id,
                                                    uint32_t key_index, uint32_t position)
{
    // The type is the same as for parent keys, and the position at the end tells them apart. With
    // key index 2 the parent lies under (id, 2) and its child at position 5 under (id, 2, 5).
    return Write(Fields{record_type::DESCRIPTOR_CACHE, id, key_index, position}, ByteString{Encode(xpub)});
}

bool WalletBatch::WriteDescriptorLastHardenedCacheRecord(const ExtPubKey& xpub, const uint256& id,
                                                         uint32_t key_index)
{
    return Write(Fields{record_type::DESCRIPTOR_LAST_HARDENED_CACHE, id, key_index},
                 ByteString{Encode(xpub)});
}

// Stops at the first failure and leaves what was written until then, unless the caller's
// transaction takes it back.
bool WalletBatch::WriteDescriptorCacheRecords(const uint256& id, const DescriptorXpubCache& cache)
{
    for (const auto& [key_index, xpub] : cache.ParentXpubs()) {
        if (!WriteDescriptorParentCacheRecord(xpub, id, key_index)) return false;
    }
    for (const auto& [key_index, positions] : cache.DerivedXpubs()) {
        for (const auto& [position, xpub] : positions) {
            if (!WriteDescriptorDerivedCacheRecord(xpub, id, key_index, position)) return false;
        }
    }
    for (const auto& [key_index, xpub] : cache.LastHardenedXpubs()) {
        if (!WriteDescriptorLastHardenedCacheRecord(xpub, id, key_index)) return false;
    }
    return true;
}

// ---- P2QR keys and vaults ----

bool WalletBatch::WriteP2QRKeyRecord(const uint256& program, const P2QRKeyRecord& record)
{
    return Write(Fields{record_type::P2QR_KEY, program}, record);
}

bool WalletBatch::HasP2QRKeyRecord(const uint256& program)
{
    return m_batch->KeyExists(ToStream(Fields{record_type::P2QR_KEY, program}));
}

bool WalletBatch::EraseP2QRKeyRecord(const uint256& program)
{
    return Erase(Fields{record_type::P2QR_KEY, program});
}

bool WalletBatch::WriteCryptedP2QRKeyRecord(const uint256& program, const std::vector<unsigned char>& pubkey,
                                            int64_t create_time,
                                            const std::vector<unsigned char>& crypted_seed)
{
    // This order of fields is what P2QRCryptedKeyRecord reads back. The checksum covers the
    // encrypted seed, not the public key or the time.
    if (!Write(Fields{record_type::CRYPTED_P2QR_KEY, program},
               Fields{pubkey, create_time, crypted_seed, DoubleSha256(crypted_seed)}))
        return false;
    // Reached only when the encrypted record is stored, so the seed is in the file at every
    // moment.
    return EraseP2QRKeyRecord(program);
}

bool WalletBatch::EraseCryptedP2QRKeyRecord(const uint256& program)
{
    return Erase(Fields{record_type::CRYPTED_P2QR_KEY, program});
}

bool WalletBatch::WriteP2QRMultisigRecord(const uint256& program, const P2QRSignerPolicy& policy)
{
    // A vault that is stored already keeps its policy: the write fails instead of replacing it.
    return Write(Fields{record_type::P2QR_MULTISIG, program}, policy, /*overwrite=*/false);
}

// ---- Legacy keys ----

bool WalletBatch::WriteKeyMetaRecord(const KeyMetadata& metadata, const CPubKey& pubkey, bool overwrite)
{
    return Write(Fields{record_type::KEY_METADATA, pubkey}, metadata, overwrite);
}

bool WalletBatch::WriteKeyRecord(const CPubKey& pubkey, std::span<const unsigned char> private_key,
                                 const KeyMetadata& metadata)
{
    // Whoever watched the public key before has metadata already.
    return WriteKeyMetaRecord(metadata, pubkey, /*overwrite=*/true) &&
           Write(Fields{record_type::KEY, pubkey},
                 Fields{ByteString{private_key}, HashKeyPair(pubkey, private_key)}, /*overwrite=*/false);
}

bool WalletBatch::WriteCryptedKeyRecord(const CPubKey& pubkey, const std::vector<unsigned char>& crypted_key,
                                        const KeyMetadata& metadata)
{
    if (!WriteKeyMetaRecord(metadata, pubkey, /*overwrite=*/true)) return false;

    const Fields key{record_type::CRYPTED_KEY, pubkey};
    // Refuses to replace a record, so that an encrypted key in the file is not lost to a different
    // one.
    if (!Write(key, Fields{crypted_key, DoubleSha256(crypted_key)}, /*overwrite=*/false)) {
        // A record that is there already may lack its checksum.
        std::vector<unsigned char> stored;
        // Reads just the first field, which works with or without a checksum after it. What is
        // written back is the stored encrypted key, not the one passed in. If nothing can be read,
        // the first write failed for another reason and the plain key stays.
        if (!Read(key, stored) || !Write(key, Fields{stored, DoubleSha256(stored)})) return false;
    }
    return Erase(Fields{record_type::KEY, pubkey});
}

bool WalletBatch::EraseCryptedKeyRecord(const CPubKey& pubkey)
{
    return Erase(Fields{record_type::CRYPTED_KEY, pubkey});
}

bool WalletBatch::WriteRedeemScriptRecord(const ScriptId& id, const CScript& script)
{
    return Write(Fields{record_type::REDEEM_SCRIPT, id}, script, /*overwrite=*/false);
}

bool WalletBatch::WriteWatchScriptRecord(const CScript& script, const KeyMetadata& metadata)
{
    // The script itself is part of the key, so the second record needs no value beyond the mark.
    // Metadata goes first: if it cannot be stored, the script is not recorded as watched.
    return Write(Fields{record_type::WATCH_METADATA, script}, metadata) &&
           Write(Fields{record_type::WATCHED_SCRIPT, script}, PRESENT);
}

bool WalletBatch::EraseWatchScriptRecord(const CScript& script)
{
    return Erase(Fields{record_type::WATCH_METADATA, script}) &&
           Erase(Fields{record_type::WATCHED_SCRIPT, script});
}

bool WalletBatch::WriteHDChainRecord(const HDChain& chain) { return Write(record_type::HD_CHAIN, chain); }

bool WalletBatch::ReadPoolRecord(int64_t index, KeyPoolEntry& entry)
{
    // The index is part of the key with its full 64 bits, so reading, writing and erasing must
    // keep the same integer type to meet the same record.
    return Read(Fields{record_type::POOL, index}, entry);
}

bool WalletBatch::WritePoolRecord(int64_t index, const KeyPoolEntry& entry)
{
    return Write(Fields{record_type::POOL, index}, entry);
}

bool WalletBatch::ErasePoolRecord(int64_t index) { return Erase(Fields{record_type::POOL, index}); }

bool WalletBatch::EraseRecordTypes(std::span<const std::string_view> types)
{
    // Ends at the first type that fails and leaves those after it untouched. An empty list
    // succeeds.
    return std::ranges::all_of(types,
                               [&](std::string_view type) { return m_batch->DeletePrefix(ToStream(type)); });
}

} // namespace wallet
