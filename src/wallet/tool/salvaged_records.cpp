#include "wallet/tool/salvaged_records.h"

#include "address/address_text.h"
#include "consensus/p2qr_multisig.h"
#include "crypto/mldsa87.h"
#include "script/p2qr_scripts.h"
#include "serialize/hash.h"
#include "util/format.h"
#include "wallet/db/bdb_file_reader.h"
#include "wallet/db/dummy_database.h"
#include "wallet/record_loading.h"
#include "wallet/records/key_records.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <array>
#include <ios>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string_view>

namespace wallet {

namespace {

using tinyformat::formatString;

using Bytes = DataStream::Storage;
using Record = std::pair<Bytes, Bytes>;

constexpr std::array<unsigned char, 3> P2QR_PUBKEY_START{0xfd, MLDSA87_PUBLIC_KEY_SIZE & 0xff,
                                                         MLDSA87_PUBLIC_KEY_SIZE >> 8};

WalletLoadStatus KeepRecord(CWallet&, DataStream&, DataStream&, std::string&) { return WalletLoadStatus::OK; }

// The flags of an old wallet may say that it has no keys.
WalletLoadStatus KeepDescriptorFlags(CWallet&, DataStream&, DataStream& value, std::string&)
{
    return ReadInteger<uint64_t>(value) & WALLET_FLAG_DESCRIPTORS ? WalletLoadStatus::OK
                                                                  : WalletLoadStatus::FAILED;
}

bool IsP2QRRecord(std::string_view type)
{
    return type == record_type::P2QR_KEY || type == record_type::CRYPTED_P2QR_KEY ||
           type == record_type::P2QR_MULTISIG;
}

// Empty for a text that cannot be read.
std::string ReadType(DataStream& key)
{
    try {
        std::string type;
        key >> type;
        return type;
    } catch (const std::ios_base::failure&) {
        return {};
    }
}

bool IsTypeText(std::string_view text)
{
    return text.size() > 1 && std::ranges::all_of(text, [](char c) {
               return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '_';
           });
}

// The value of a post-quantum key, a vault or a script tells whose it is. None unless `bytes` begin with such
// a value.
std::optional<Record> ReadRecordByValue(std::string_view type, std::span<const unsigned char> bytes)
{
    DataStream key;
    key << type;
    DataStream stream{bytes};
    try {
        if (type == record_type::P2QR_KEY) {
            P2QRKeyRecord record;
            stream >> record;
            if (!MLDSA87SeedFitsKey(record.seed, record.pubkey)) return std::nullopt;
            key << ComputeP2QRProgram(record.pubkey);
        } else if (type == record_type::CRYPTED_P2QR_KEY) {
            P2QRCryptedKeyRecord record;
            uint256 checksum;
            stream >> record >> checksum;
            if (checksum != DoubleSha256(record.crypted_seed)) return std::nullopt;
            key << ComputeP2QRProgram(record.pubkey);
        } else if (type == record_type::P2QR_MULTISIG) {
            P2QRSignerPolicy policy;
            stream >> policy;
            key << ComputeP2QRSignerPolicyProgram(policy.required, policy.signer_programs);
        } else {
            CScript script;
            stream >> script;
            key << ScriptId{script};
        }
    } catch (const std::ios_base::failure&) {
        return std::nullopt;
    }
    return Record{{key.begin(), key.end()}, {bytes.begin(), bytes.end() - stream.size()}};
}

// Where the coins are that a record helps to spend; empty for others.
std::string AddressOf(const Bytes& record_key)
{
    DataStream key{record_key};
    const std::string type = ReadType(key);
    try {
        if (IsP2QRRecord(type)) {
            uint256 program;
            key >> program;
            return DestinationToAddress(QuorvaneP2QRDestination{program});
        }
        if (type == record_type::REDEEM_SCRIPT) {
            Blob160 id;
            key >> id;
            return DestinationToAddress(ScriptHash{id});
        }
        if (type == record_type::KEY || type == record_type::CRYPTED_KEY) {
            CPubKey pubkey;
            key >> pubkey;
            if (pubkey.IsValid()) return DestinationToAddress(PKHash{pubkey});
        }
    } catch (const std::ios_base::failure&) {
        // Its key is lost as well.
    }
    return {};
}

// Without the passphrase no more can be said of it.
WalletLoadStatus CheckDescriptorCryptedKey(CWallet&, DataStream& key, DataStream& value, std::string& error)
{
    uint256 id;
    CPubKey pubkey;
    std::vector<unsigned char> secret;
    key >> id >> pubkey;
    value >> secret;
    if (!secret.empty()) return WalletLoadStatus::OK;
    error = "Encrypted descriptor key corrupt";
    return WalletLoadStatus::CORRUPTED;
}

// Chooses among the records that turn up, by loading them into a wallet that nobody stores.
class RecordChooser
{
public:
    // Takes what it can use. The records that the file lists come first.
    void Take(Bytes key, const Bytes& value);
    // For readings of which most are wrong: takes only a record that is whole, and whose value no other has.
    // False when the key makes no sense.
    bool TakeIfWhole(const Bytes& key, const Bytes& value);
    // Takes those keys of the type that lie somewhere in the page.
    void TakeP2QRKeys(std::string_view type, std::span<const unsigned char> page);

    // From now on come records that were moved or deleted, in part or in whole.
    void ExpectRemains(bool parts_matter)
    {
        m_lists = false;
        m_parts_matter = parts_matter;
    }
    bool MissesAny() const { return m_has_nonsense || !m_doubtful.empty() || !m_skipped.empty(); }
    // What nothing better has turned up for.
    void SettleDoubts();
    void RemoveOrphans(std::vector<bilingual_str>& warnings);
    // Adds a warning for each record that did not turn up anywhere else either. False when there was none.
    bool ReportLost(std::vector<bilingual_str>& warnings) const;

    std::string LeftOut() const;
    std::vector<Record> Release() { return std::move(m_records); }

private:
    using Loader = WalletLoadStatus (*)(CWallet&, DataStream&, DataStream&, std::string&);
    static inline const std::map<std::string_view, Loader> LOADERS{
        {record_type::KEY, LoadKeyRecord},
        {record_type::CRYPTED_KEY, LoadCryptedKeyRecord},
        {record_type::MASTER_KEY, LoadMasterKeyRecord},
        {record_type::REDEEM_SCRIPT, LoadRedeemScriptRecord},
        {record_type::HD_CHAIN, LoadHDChainRecord},
        {record_type::P2QR_KEY, LoadP2QRKeyRecord},
        {record_type::CRYPTED_P2QR_KEY, LoadCryptedP2QRKeyRecord},
        {record_type::P2QR_MULTISIG, LoadP2QRMultisigRecord},
        {record_type::FLAGS, KeepDescriptorFlags},
        {record_type::DESCRIPTOR, CheckDescriptorRecord},
        {record_type::DESCRIPTOR_KEY, CheckDescriptorKeyRecord},
        {record_type::DESCRIPTOR_CRYPTED_KEY, CheckDescriptorCryptedKey},
        {record_type::DESCRIPTOR_CACHE, CheckDescriptorCacheRecord},
        {record_type::DESCRIPTOR_LAST_HARDENED_CACHE, CheckDescriptorCacheRecord},
        {record_type::ACTIVE_EXTERNAL_SPK, KeepRecord},
        {record_type::ACTIVE_INTERNAL_SPK, KeepRecord},
    };

    void TakeIfLoadable(const Bytes& key, const Bytes& value, bool must_be_whole);
    void NoteLeftOut(std::string_view type, const Bytes& value);
    bool IsOrphan(const Record& record) const;
    bool IsKept(std::string_view type, std::span<const unsigned char> rest) const;
    bool IsKeptEncrypted(std::string_view type, const DataStream& rest) const;

    CWallet m_wallet{/*chain=*/nullptr, "", std::make_unique<DummyDatabase>()};
    std::vector<Record> m_records;
    std::set<Bytes> m_kept; // the keys of the records
    std::set<Bytes> m_values;
    // Listed keys with a value that may be damaged or that of another key.
    std::vector<Record> m_doubtful;
    std::map<Bytes, std::string> m_skipped; // with what was wrong
    bool m_has_nonsense{false};
    bool m_lists{true};
    bool m_parts_matter{true};
    std::set<std::string_view> m_left_out;
};

void RecordChooser::Take(Bytes key, const Bytes& value)
{
    // The file says something of itself, too.
    if (std::ranges::equal(key, std::string_view{"main"})) return;
    if (const std::string_view type = MeantRecordType(DataStream{key}); !type.empty())
        std::ranges::copy(type, key.begin() + 1);
    DataStream key_stream{key};
    const std::string type = ReadType(key_stream);
    // A file lists each key once.
    m_has_nonsense |= m_lists && (!IsTypeText(type) || m_kept.contains(key));
    if (!LOADERS.contains(type)) return NoteLeftOut(type, value);
    if (m_kept.contains(key) || IsKeptEncrypted(type, key_stream)) return;
    if (!IsP2QRRecord(type) && type != record_type::REDEEM_SCRIPT)
        return TakeIfLoadable(key, value, /*must_be_whole=*/false);

    const auto sound = ReadRecordByValue(type, value);
    if (sound && sound->first.size() != key.size()) {
        m_has_nonsense = true;
    } else if (sound && CountDifferentBytes(sound->first, key) <= 1) {
        TakeIfLoadable(sound->first, value, /*must_be_whole=*/false);
    } else if (m_lists) {
        m_doubtful.emplace_back(key, value);
    }
}

bool RecordChooser::TakeIfWhole(const Bytes& key, const Bytes& value)
{
    DataStream key_stream{key};
    const std::string type = ReadType(key_stream);
    // A wrong place in the index may lead to the key of another record.
    if (m_kept.contains(key)) return value.empty() || m_values.contains(value);
    if (!LOADERS.contains(type) || type == record_type::FLAGS) return IsTypeText(type);
    if (!m_values.contains(value)) TakeIfLoadable(key, value, /*must_be_whole=*/true);
    return m_kept.contains(key);
}

void RecordChooser::TakeIfLoadable(const Bytes& key, const Bytes& value, bool must_be_whole)
{
    DataStream key_stream{key};
    DataStream value_stream{value};
    const std::string type = ReadType(key_stream);
    const size_t key_size = key_stream.size();
    std::string error;
    try {
        if (LOADERS.at(type)(m_wallet, key_stream, value_stream, error) == WalletLoadStatus::OK &&
            (!must_be_whole || (key_stream.empty() && value_stream.empty()))) {
            // What a loader leaves when it has read some does not belong to the record.
            const auto read_part = [](const Bytes& bytes, size_t size, const DataStream& rest) {
                return Bytes{bytes.begin(), bytes.end() - (rest.size() < size ? rest.size() : 0)};
            };
            m_records.emplace_back(read_part(key, key_size, key_stream),
                                   read_part(value, value.size(), value_stream));
            m_kept.insert(m_records.back().first);
            m_values.insert(m_records.back().second);
            return;
        }
    } catch (const std::ios_base::failure& failure) {
        error = failure.what();
    }
    // Of old records there may be parts of any kind.
    const bool matters = m_lists || (m_parts_matter && !AddressOf(key).empty());
    if (type != record_type::FLAGS && matters && !must_be_whole)
        m_skipped.try_emplace(key,
                              formatString("WARNING: WalletBatch::Recover skipping %s: %s", type, error));
}

void RecordChooser::TakeP2QRKeys(std::string_view type, std::span<const unsigned char> page)
{
    const size_t before_pubkey = type == record_type::P2QR_KEY ? 1 + MLDSA87_SEED_SIZE : 0;
    for (auto pos = page.begin();; ++pos) {
        pos = std::search(pos, page.end(), P2QR_PUBKEY_START.begin(), P2QR_PUBKEY_START.end());
        if (pos == page.end()) return;
        const auto offset = static_cast<size_t>(pos - page.begin());
        if (offset < before_pubkey) continue;
        const auto found = ReadRecordByValue(type, page.subspan(offset - before_pubkey));
        const bool is_doubtful = found && std::ranges::any_of(m_doubtful, [&](const Record& record) {
                                     return record.second == found->second;
                                 });
        if (found && !is_doubtful) Take(found->first, found->second);
    }
}

void RecordChooser::SettleDoubts()
{
    for (const auto& [key, value] : m_doubtful) {
        if (!m_kept.contains(key)) {
            // Another key's value is no help.
            TakeIfLoadable(key, m_values.contains(value) ? Bytes{} : value, /*must_be_whole=*/false);
            continue;
        }
        // The other way round, the index may name the key of another record.
        DataStream key_stream{key};
        const std::string type = ReadType(key_stream);
        const auto sound = IsP2QRRecord(type) ? ReadRecordByValue(type, value) : std::nullopt;
        if (sound) Take(sound->first, sound->second);
    }
}

void RecordChooser::RemoveOrphans(std::vector<bilingual_str>& warnings)
{
    const auto removed = std::erase_if(m_records, [this](const Record& record) { return IsOrphan(record); });
    for (size_t i = 0; i < removed; ++i) {
        warnings.push_back(UntranslatedString(
            "WARNING: The source of new addresses is lost in part. Old addresses are not concerned."));
    }
}

// Whether the record leads to another one that is lost.
bool RecordChooser::IsOrphan(const Record& record) const
{
    DataStream key{record.first};
    DataStream value{record.second};
    const std::string type = ReadType(key);
    if (type == record_type::HD_CHAIN) {
        HDChain chain;
        value >> chain;
        return !m_wallet.LegacyDataKeyManager()->HasKey(chain.seed_id);
    }
    return (type == record_type::ACTIVE_EXTERNAL_SPK || type == record_type::ACTIVE_INTERNAL_SPK) &&
           !IsKept(record_type::DESCRIPTOR, value);
}

bool RecordChooser::ReportLost(std::vector<bilingual_str>& warnings) const
{
    bool any = false;
    for (const auto& [key, warning] : m_skipped) {
        if (m_kept.contains(key)) continue;
        any = true;
        warnings.push_back(UntranslatedString(warning));
        if (const std::string address = AddressOf(key); !address.empty()) {
            warnings.push_back(UntranslatedString(
                formatString("WARNING: What was paid to %s can only be spent with a backup.", address)));
        }
    }
    return any;
}

void RecordChooser::NoteLeftOut(std::string_view type, const Bytes& value)
{
    if (!m_lists) return;
    if (type == record_type::TRANSACTION) m_left_out.insert("transactions");
    if (type == record_type::WATCHED_SCRIPT) m_left_out.insert("watched addresses");
    // An empty label is its length alone.
    if (type == record_type::NAME && value.size() > 1) m_left_out.insert("labels");
}

std::string RecordChooser::LeftOut() const
{
    std::string list;
    for (const std::string_view name : m_left_out) list.append(list.empty() ? "" : ", ").append(name);
    return list;
}

bool RecordChooser::IsKept(std::string_view type, std::span<const unsigned char> rest) const
{
    DataStream key;
    key << type;
    key.write(rest);
    return m_kept.contains(Bytes{key.begin(), key.end()});
}

// Then an older record must not bring its plain key back.
bool RecordChooser::IsKeptEncrypted(std::string_view type, const DataStream& rest) const
{
    return (type == record_type::KEY && IsKept(record_type::CRYPTED_KEY, rest)) ||
           (type == record_type::P2QR_KEY && IsKept(record_type::CRYPTED_P2QR_KEY, rest)) ||
           (type == record_type::DESCRIPTOR_KEY && IsKept(record_type::DESCRIPTOR_CRYPTED_KEY, rest));
}

} // namespace

// Not with the library's own salvage, which a damaged file can keep in circles for ever.
SalvagedRecords SalvageRecords(const std::filesystem::path& data_file, std::vector<bilingual_str>& warnings)
{
    SalvagedRecords result;
    RecordChooser chooser;
    const auto take = [&](const Bytes& key, const Bytes& value) {
        result.found_any = true;
        chooser.Take(key, value);
    };
    result.file_is_sound =
        VisitRecordsOfDamagedFile(data_file, /*unlisted=*/false, take) && HasSoundTrees(data_file);
    const bool is_whole = result.file_is_sound && !chooser.MissesAny();
    chooser.ExpectRemains(/*parts_matter=*/!is_whole);
    if (!is_whole) {
        for (const std::string_view type : {record_type::CRYPTED_P2QR_KEY, record_type::P2QR_KEY}) {
            VisitPagesOfDamagedFile(
                data_file, [&](std::span<const unsigned char> page) { chooser.TakeP2QRKeys(type, page); });
        }
    }
    VisitRecordsOfDamagedFile(data_file, /*unlisted=*/true, take);
    if (!is_whole) {
        VisitHiddenRecordsOfDamagedFile(
            data_file, [&](const Bytes& key, const Bytes& value) { return chooser.TakeIfWhole(key, value); });
    }
    chooser.SettleDoubts();
    chooser.RemoveOrphans(warnings);
    result.any_lost = chooser.ReportLost(warnings);
    result.left_out = chooser.LeftOut();
    result.kept = chooser.Release();
    return result;
}

} // namespace wallet
