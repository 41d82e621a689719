/*
 * Writes and reads the binary form of a PSBT: magic bytes, a global map, then one map for each
 * input and one for each output, every map closed by a zero byte. When writing, small helpers emit
 * a key and then a value with its length in front. When reading, a RecordReader takes the key
 * apart and a switch on its type picks the code that reads the value, which is still in the
 * stream. That code has to consume the value completely, or the next key would be read from the
 * middle of it. Bad input throws std::ios_base::failure.
 */
#include "psbt/psbt.h"

#include "util/format.h"

#include <algorithm>
#include <array>
#include <ios>

namespace {

using Bytes = std::vector<unsigned char>;

constexpr std::array<unsigned char, 5> MAGIC{'p', 's', 'b', 't', 0xff};
// Reads back as a key of length zero, by which RecordReader::Next recognises the end of a map.
constexpr uint8_t SEPARATOR = 0x00;
// An explicit version record of 0 is accepted, one of 1 is refused.
constexpr uint32_t HIGHEST_VERSION = 0;
constexpr uint8_t TAPROOT_MAX_DEPTH = 128;

// Types are numbered separately for each kind of map. 0x00 is the unsigned transaction here, the
// previous transaction in an input and the redeem script in an output, so a type has a meaning
// only together with its map.
enum GlobalType : uint64_t {
    GLOBAL_UNSIGNED_TX = 0x00,
    GLOBAL_XPUB = 0x01,
    GLOBAL_VERSION = 0xFB,
};

enum InputType : uint64_t {
    INPUT_NON_WITNESS_UTXO = 0x00,
    INPUT_WITNESS_UTXO = 0x01,
    INPUT_PARTIAL_SIGNATURE = 0x02,
    INPUT_SIGHASH = 0x03,
    INPUT_REDEEM_SCRIPT = 0x04,
    INPUT_WITNESS_SCRIPT = 0x05,
    INPUT_BIP32_DERIVATION = 0x06,
    INPUT_FINAL_SCRIPTSIG = 0x07,
    INPUT_FINAL_SCRIPTWITNESS = 0x08,
    INPUT_RIPEMD160 = 0x0A,
    INPUT_SHA256 = 0x0B,
    INPUT_HASH160 = 0x0C,
    INPUT_HASH256 = 0x0D,
    INPUT_TAPROOT_KEY_SIGNATURE = 0x13,
    INPUT_TAPROOT_SCRIPT_SIGNATURE = 0x14,
    INPUT_TAPROOT_LEAF_SCRIPT = 0x15,
    INPUT_TAPROOT_BIP32_DERIVATION = 0x16,
    INPUT_TAPROOT_INTERNAL_KEY = 0x17,
    INPUT_TAPROOT_MERKLE_ROOT = 0x18,
};

enum OutputType : uint64_t {
    OUTPUT_REDEEM_SCRIPT = 0x00,
    OUTPUT_WITNESS_SCRIPT = 0x01,
    OUTPUT_BIP32_DERIVATION = 0x02,
    OUTPUT_TAPROOT_INTERNAL_KEY = 0x05,
    OUTPUT_TAPROOT_TREE = 0x06,
    OUTPUT_TAPROOT_BIP32_DERIVATION = 0x07,
};

// In all three kinds of map.
constexpr uint64_t PROPRIETARY = 0xFC;

void Require(bool condition, const char* message)
{
    if (!condition) throw std::ios_base::failure(message);
}

// ---- Writing ----

// An origin without the length of its path, which the length of the value tells.
struct PackedOrigin {
    // A reference, so the wrapper must not outlive the origin. Callers build it inside the call
    // that writes it.
    const KeyOrigin& origin;

    template <typename Sink>
    void Serialize(Sink& sink) const
    {
        sink << origin.fingerprint;
        for (const uint32_t step : origin.path) sink << step;
    }
};

// The leaves stand one after another with no count in front. ReadTaprootTree goes on until the
// value is used up.
struct PackedTree {
    const decltype(PsbtOutput::taproot_tree)& tree;

    template <typename Sink>
    void Serialize(Sink& sink) const
    {
        for (const auto& [depth, leaf_version, script] : tree) sink << depth << leaf_version << script;
    }
};

// The length in front covers the type and the data together. A one-byte type with a 33-byte public
// key gives 34, and a type without data gives 1.
void WriteKey(DataStream& stream, uint64_t type, std::span<const unsigned char> data = {})
{
    WriteCompactSize(stream, CompactSizeLength(type) + data.size());
    WriteCompactSize(stream, type);
    stream.write(data);
}

// Runs the parts through a counter first and through the stream second, so the length can go in
// front without a temporary buffer. The parts must therefore produce the same bytes both times.
void WriteSized(DataStream& stream, const auto&... parts)
{
    SizeCounter size;
    (size << ... << parts);
    WriteCompactSize(stream, size.size());
    (stream << ... << parts);
}

// An empty script counts as absent and gets no record. WriteSized is not used because a script
// already writes its own length, and a second one would break the format.
void WriteScript(DataStream& stream, uint64_t type, const CScript& script)
{
    if (script.empty()) return;
    WriteKey(stream, type);
    stream << script;
}

// An internal key or a merkle root.
void WriteUnlessNull(DataStream& stream, uint64_t type, const auto& value)
{
    if (value.IsNull()) return;
    WriteKey(stream, type);
    WriteSized(stream, value);
}

void WriteKeyPaths(DataStream& stream, uint64_t type, const std::map<CPubKey, KeyOrigin>& origins)
{
    for (const auto& [pubkey, origin] : origins) {
        // Stops before an invalid key goes out, but what was written earlier stays in the stream,
        // so the output is of no use after the exception.
        Require(pubkey.IsValid(), "Invalid CPubKey being serialized");
        WriteKey(stream, type, pubkey);
        WriteSized(stream, PackedOrigin{origin});
    }
}

void WriteTaprootKeyPaths(DataStream& stream, uint64_t type,
                          const std::map<XOnlyKey, std::pair<std::set<uint256>, KeyOrigin>>& origins)
{
    for (const auto& [key, leaves_and_origin] : origins) {
        WriteKey(stream, type, key);
        // One length covers both parts. The set of leaf hashes brings its own count, which shows
        // the reader where the origin begins.
        WriteSized(stream, leaves_and_origin.first, PackedOrigin{leaves_and_origin.second});
    }
}

void WritePreimages(DataStream& stream, uint64_t type, const auto& preimages)
{
    for (const auto& [hash, preimage] : preimages) {
        WriteKey(stream, type, hash);
        stream << preimage;
    }
}

void WriteProprietary(DataStream& stream, const std::set<PsbtProprietary>& records)
{
    // The stored key includes its type, so it goes out whole with its length in front. WriteKey
    // would add the type a second time.
    for (const PsbtProprietary& record : records) stream << record.key << record.value;
}

void WriteUnknown(DataStream& stream, const PsbtUnknownRecords& records)
{
    for (const auto& record : records) stream << record;
}

void WriteTaprootScripts(DataStream& stream, const decltype(PsbtInput::taproot_scripts)& scripts)
{
    for (const auto& [leaf, control_blocks] : scripts) {
        const auto& [script, leaf_version] = leaf;
        // In the file the control block is the key and the script the value, the reverse of the
        // map in memory. A script with two control blocks becomes two records, which
        // ReadTaprootLeafScript gathers under one entry again.
        for (const Bytes& control_block : control_blocks) {
            WriteKey(stream, INPUT_TAPROOT_LEAF_SCRIPT, control_block);
            // The span writes the script without a length of its own, and the leaf version follows
            // as the last byte. A script of 34 bytes makes a value of 35.
            WriteSized(stream, std::span{script}, static_cast<uint8_t>(leaf_version));
        }
    }
}

// What an input no longer needs once it is final.
void WriteSigningRecords(DataStream& stream, const PsbtInput& input)
{
    for (const auto& [id, key_and_signature] : input.partial_signatures) {
        WriteKey(stream, INPUT_PARTIAL_SIGNATURE, key_and_signature.first);
        stream << key_and_signature.second;
    }
    // Tested for presence and not for value, so a sighash type that was set to 0 is written too.
    if (input.sighash) {
        WriteKey(stream, INPUT_SIGHASH);
        WriteSized(stream, *input.sighash);
    }
    WriteScript(stream, INPUT_REDEEM_SCRIPT, input.redeem_script);
    WriteScript(stream, INPUT_WITNESS_SCRIPT, input.witness_script);
    WriteKeyPaths(stream, INPUT_BIP32_DERIVATION, input.bip32_derivs);
    WritePreimages(stream, INPUT_RIPEMD160, input.ripemd160_preimages);
    WritePreimages(stream, INPUT_SHA256, input.sha256_preimages);
    WritePreimages(stream, INPUT_HASH160, input.hash160_preimages);
    WritePreimages(stream, INPUT_HASH256, input.hash256_preimages);
    if (!input.taproot_key_path_sig.empty()) {
        WriteKey(stream, INPUT_TAPROOT_KEY_SIGNATURE);
        stream << input.taproot_key_path_sig;
    }
    for (const auto& [key_and_leaf, signature] : input.taproot_script_path_sigs) {
        // The 32 bytes of the key and the 32 of the leaf hash make up the 64 bytes of key data
        // that ReadTaprootScriptSignature demands, in the same order.
        Bytes data{key_and_leaf.first.begin(), key_and_leaf.first.end()};
        data.insert(data.end(), key_and_leaf.second.begin(), key_and_leaf.second.end());
        WriteKey(stream, INPUT_TAPROOT_SCRIPT_SIGNATURE, data);
        stream << signature;
    }
    WriteTaprootScripts(stream, input.taproot_scripts);
    WriteTaprootKeyPaths(stream, INPUT_TAPROOT_BIP32_DERIVATION, input.taproot_bip32_derivs);
    WriteUnlessNull(stream, INPUT_TAPROOT_INTERNAL_KEY, input.taproot_internal_key);
    WriteUnlessNull(stream, INPUT_TAPROOT_MERKLE_ROOT, input.taproot_merkle_root);
}

// An xpub can stand under several origins after a merge, but readers accept it only once.
void WriteXpubs(DataStream& stream, const std::map<KeyOrigin, std::set<ExtPubKey>>& global_xpubs)
{
    std::set<ExtPubKey> written;
    for (const auto& [origin, xpubs] : global_xpubs) {
        for (const ExtPubKey& xpub : xpubs) {
            // The first origin in map order keeps the xpub; under later origins it is left out.
            if (!written.insert(xpub).second) continue;
            std::array<unsigned char, ExtPubKey::VERSIONED_SIZE> encoded;
            xpub.EncodeWithVersion(encoded);
            WriteKey(stream, GLOBAL_XPUB, encoded);
            WriteSized(stream, PackedOrigin{origin});
        }
    }
}

// ---- Reading ----

// Walks the records of one map. The key is taken apart here; the value is still in the stream.
class RecordReader
{
public:
    RecordReader(DataStream& stream, const char* missing_separator)
        : m_stream{stream}, m_missing_separator{missing_separator}
    {
    }

    // False at the end of the map.
    bool Next()
    {
        // Only an empty key ends a map. A stream that stops before it was cut off, which is an
        // error and not an end.
        Require(!m_stream.empty(), m_missing_separator);
        m_stream >> m_key;
        if (m_key.empty()) return false;
        SpanReader reader{m_key};
        m_type = ReadCompactSize(reader);
        // The type is a compact size and may take more than one byte, so the data is whatever the
        // reader has left over. From a key of 0x02 and 33 more bytes, those last 33 remain.
        m_data = std::span{m_key}.last(reader.size());
        return true;
    }
    uint64_t Type() const { return m_type; }
    // What the key holds after its type.
    std::span<const unsigned char> Data() const { return m_data; }

    // Compares whole keys, so two records of one type pass as long as their data differs.
    void RequireNewKey(const char* duplicate) { Require(m_seen.insert(m_key).second, duplicate); }
    // For records of which a map has one.
    void RequireSingle(const char* duplicate, const char* has_data)
    {
        // Keys of one type without data are all equal, so the two checks together let one record
        // of that type through. Testing for duplicates first only decides which message a bad key
        // gets.
        RequireNewKey(duplicate);
        Require(m_data.empty(), has_data);
    }

    Bytes ReadBytes()
    {
        Bytes bytes;
        m_stream >> bytes;
        return bytes;
    }
    // A structure behind its length.
    void ReadSized(auto&& value)
    {
        const uint64_t length = ReadCompactSize(m_stream);
        const size_t before = m_stream.size();
        m_stream >> value;
        // The value is read by its own format and the bytes it took are compared with the stated
        // length afterwards. A length of 36 for a value that takes 34 fails, so after success the
        // stream stands exactly at the next key. On failure the value may already be filled.
        Require(before - m_stream.size() == length, "Size of value was not the stated size");
    }
    KeyOrigin ReadOrigin() { return ReadOrigin(ReadCompactSize(m_stream)); }
    std::pair<std::set<uint256>, KeyOrigin> ReadLeavesAndOrigin(const char* too_many_leaves);
    CPubKey ReadPubKey(const char* wrong_size) const;

    // Records that every kind of map can have.
    void KeepOther(std::set<PsbtProprietary>& proprietary, PsbtUnknownRecords& unknown);

private:
    // The length is what the data claims: nothing may be reserved by it.
    KeyOrigin ReadOrigin(uint64_t length);

    // The caller's own stream. The map readers also take scripts from it directly, so both share
    // one position.
    DataStream& m_stream;
    const char* const m_missing_separator;
    // Holds the keys that went through RequireNewKey or RequireSingle. Other records are checked
    // for duplicates against the container they end up in.
    std::set<Bytes> m_seen;
    Bytes m_key;
    uint64_t m_type{0};
    // Points into m_key, so it is good only until the next call of Next.
    std::span<const unsigned char> m_data;
};

KeyOrigin RecordReader::ReadOrigin(uint64_t length)
{
    // The fingerprint takes four bytes and each step of the path four more. A length of 4 is an
    // empty path and 12 is two steps, while 0 and 10 are refused.
    Require(length != 0 && length % 4 == 0, "Invalid length for HD key path");
    KeyOrigin origin;
    m_stream >> origin.fingerprint;
    // Steps are appended as they are read, so a length far beyond the data runs into the end of
    // the stream and throws.
    for (uint64_t read = 4; read < length; read += 4) origin.path.push_back(ReadInteger<uint32_t>(m_stream));
    return origin;
}

std::pair<std::set<uint256>, KeyOrigin> RecordReader::ReadLeavesAndOrigin(const char* too_many_leaves)
{
    std::pair<std::set<uint256>, KeyOrigin> result;
    const uint64_t length = ReadCompactSize(m_stream);
    const size_t before = m_stream.size();
    m_stream >> result.first;
    const size_t leaves_length = before - m_stream.size();
    // Has to come before the subtraction, which would otherwise wrap round to a huge length. With
    // a length of 73 and two leaf hashes, the set takes 1 + 64 = 65 bytes and leaves 8 for the
    // origin: the fingerprint and one step.
    Require(leaves_length <= length, too_many_leaves);
    result.second = ReadOrigin(length - leaves_length);
    return result;
}

CPubKey RecordReader::ReadPubKey(const char* wrong_size) const
{
    Require(m_data.size() == CPubKey::COMPRESSED_SIZE || m_data.size() == CPubKey::SIZE, wrong_size);
    const CPubKey pubkey{m_data};
    // Bytes of the right size need not be a point on the curve. Such a key is refused before it
    // can become a map key.
    Require(pubkey.ParsesOnCurve(), "Invalid pubkey");
    return pubkey;
}

void RecordReader::KeepOther(std::set<PsbtProprietary>& proprietary, PsbtUnknownRecords& unknown)
{
    if (m_type != PROPRIETARY) {
        // The test runs on the target map, which already holds the unknown keys read so far.
        Require(!unknown.contains(m_key), "Duplicate Key, key for unknown value already provided");
        unknown.emplace(m_key, ReadBytes());
        return;
    }
    PsbtProprietary record;
    SpanReader reader{m_data};
    // Identifier and subtype are split off for those who use the record. The key stays whole
    // beside them, since comparison and writing depend on it.
    reader >> record.identifier;
    record.subtype = ReadCompactSize(reader);
    record.key = m_key;
    // Records compare by key alone, so the lookup works before the value has been read.
    Require(!proprietary.contains(record), "Duplicate Key, proprietary key already found");
    record.value = ReadBytes();
    proprietary.insert(std::move(record));
}

void ReadKeyPath(RecordReader& record, std::map<CPubKey, KeyOrigin>& origins)
{
    const CPubKey pubkey =
        record.ReadPubKey("Size of key was not the expected size for the type BIP32 keypath");
    Require(!origins.contains(pubkey), "Duplicate Key, pubkey derivation path already provided");
    origins.emplace(pubkey, record.ReadOrigin());
}

// Serves all four hash types. The key data must be exactly as long as the hash, 20 bytes for
// Blob160 and 32 for uint256; the name goes into the error messages only.
template <typename Hash>
void ReadPreimage(RecordReader& record, std::string_view name, std::map<Hash, Bytes>& preimages)
{
    using tinyformat::formatString;
    if (record.Data().size() != Hash::size()) {
        throw std::ios_base::failure(
            formatString("Size of key was not the expected size for the type %s preimage", name));
    }
    const Hash hash{record.Data()};
    if (preimages.contains(hash)) {
        throw std::ios_base::failure(formatString("Duplicate Key, input %s preimage already provided", name));
    }
    preimages.emplace(hash, record.ReadBytes());
}

void ReadXpub(RecordReader& record, std::set<ExtPubKey>& seen,
              std::map<KeyOrigin, std::set<ExtPubKey>>& global_xpubs)
{
    Require(record.Data().size() == ExtPubKey::VERSIONED_SIZE,
            "Size of key was not the expected size for the type global xpub");
    ExtPubKey xpub;
    xpub.DecodeWithVersion(record.Data().first<ExtPubKey::VERSIONED_SIZE>());
    Require(xpub.pubkey.ParsesOnCurve(), "Invalid pubkey");
    // The set spans all origins. The map alone would not notice an xpub that comes back under a
    // different origin.
    Require(seen.insert(xpub).second, "Duplicate key, global xpub already provided");
    global_xpubs[record.ReadOrigin()].insert(xpub);
}

void ReadUnsignedTransaction(RecordReader& record, std::optional<CMutableTransaction>& tx)
{
    record.RequireSingle("Duplicate Key, unsigned tx already provided",
                         "Global unsigned tx key is more than one byte type");
    // Read in the format without witnesses, in which a transaction with no inputs is not mistaken
    // for one that starts with a witness marker.
    record.ReadSized(WithParams(WITHOUT_WITNESS, tx.emplace()));
    // Signatures and final scripts belong in the input maps. A scriptSig can still be present in
    // this format, so each input has to be checked.
    for (const CTxIn& input : tx->vin) {
        Require(input.scriptSig.empty() && input.scriptWitness.IsNull(),
                "Unsigned tx does not have empty scriptSigs and scriptWitnesses.");
    }
}

void ReadGlobalMap(DataStream& stream, Psbt& psbt)
{
    RecordReader record{stream, "Separator is missing at the end of the global map"};
    std::set<ExtPubKey> seen_xpubs;
    // Records may come in any order, so only after the loop is it known whether there was a
    // transaction. Psbt::Unserialize checks that.
    while (record.Next()) {
        switch (record.Type()) {
        case GLOBAL_UNSIGNED_TX: ReadUnsignedTransaction(record, psbt.tx); break;
        case GLOBAL_XPUB: ReadXpub(record, seen_xpubs, psbt.global_xpubs); break;
        case GLOBAL_VERSION:
            // The optional shows that a version came before even if it was 0, so a second record
            // is refused in that case too.
            Require(!psbt.psbt_version, "Duplicate Key, version already provided");
            Require(record.Data().empty(), "Global version key is more than one byte type");
            record.ReadSized(psbt.psbt_version.emplace());
            Require(*psbt.psbt_version <= HIGHEST_VERSION, "Unsupported version number");
            break;
        // PROPRIETARY lands here as well; KeepOther tells it from the unknown types.
        default: record.KeepOther(psbt.proprietary, psbt.unknown);
        }
    }
}

void ReadPartialSignature(RecordReader& record, PsbtInput& input)
{
    const CPubKey pubkey =
        record.ReadPubKey("Size of key was not the expected size for the type partial signature pubkey");
    // The id is not part of the record but is computed from the public key. The key is stored
    // beside the signature because the writer needs it and cannot get it back from the id.
    const CKeyID id = pubkey.ComputeKeyId();
    Require(!input.partial_signatures.contains(id),
            "Duplicate Key, input partial signature for pubkey already provided");
    input.partial_signatures.emplace(id, std::pair{pubkey, record.ReadBytes()});
}

void ReadTaprootScriptSignature(RecordReader& record, PsbtInput& input)
{
    record.RequireNewKey("Duplicate Key, input Taproot script signature already provided");
    // An x-only key of 32 bytes and a leaf hash of 32. The message speaks of 65 because it counts
    // the type byte.
    Require(record.Data().size() == 64, "Input Taproot script signature key is not 65 bytes");
    const XOnlyKey key{record.Data().first<32>()};
    const uint256 leaf_hash{record.Data().last<32>()};
    Bytes signature = record.ReadBytes();
    // A Schnorr signature has 64 bytes. A 65th carries the sighash type where it is not the
    // default one.
    Require(signature.size() >= 64, "Input Taproot script path signature is shorter than 64 bytes");
    Require(signature.size() <= 65, "Input Taproot script path signature is longer than 65 bytes");
    input.taproot_script_path_sigs.emplace(std::pair{key, leaf_hash}, std::move(signature));
}

void ReadTaprootLeafScript(RecordReader& record, PsbtInput& input)
{
    record.RequireNewKey("Duplicate Key, input Taproot leaf script already provided");
    const std::span control_block = record.Data();
    // The smallest control block is one byte plus a 32-byte internal key, and each step of the
    // merkle path adds 32 bytes. So 97 bytes pass, as 33 + 2 * 32, and 98 do not. This check comes
    // first because the subtraction below would wrap for a shorter block.
    Require(control_block.size() >= 33, "Taproot leaf script key is not at least 34 bytes");
    Require((control_block.size() - 33) % 32 == 0,
            "Input Taproot leaf script key's control block size is not valid");
    Bytes script = record.ReadBytes();
    Require(!script.empty(), "Input Taproot leaf script must be at least 1 byte");
    // The last byte is the leaf version and the rest is the script. Taking it off needs at least
    // one byte, which the check above ensures; a value of just one byte leaves an empty script.
    const int leaf_version = script.back();
    script.pop_back();
    input.taproot_scripts[{std::move(script), leaf_version}].emplace(control_block.begin(),
                                                                     control_block.end());
}

// Carries on the switch of PsbtInput::Unserialize, which sends every type here that it does not
// handle. The default case is therefore where proprietary and unknown records of an input arrive.
void ReadTaprootInputRecord(RecordReader& record, PsbtInput& input)
{
    switch (record.Type()) {
    case INPUT_TAPROOT_KEY_SIGNATURE:
        record.RequireSingle("Duplicate Key, input Taproot key signature already provided",
                             "Input Taproot key signature key is more than one byte type");
        input.taproot_key_path_sig = record.ReadBytes();
        Require(input.taproot_key_path_sig.size() >= 64,
                "Input Taproot key path signature is shorter than 64 bytes");
        Require(input.taproot_key_path_sig.size() <= 65,
                "Input Taproot key path signature is longer than 65 bytes");
        break;
    case INPUT_TAPROOT_SCRIPT_SIGNATURE: ReadTaprootScriptSignature(record, input); break;
    case INPUT_TAPROOT_LEAF_SCRIPT: ReadTaprootLeafScript(record, input); break;
    case INPUT_TAPROOT_BIP32_DERIVATION:
        record.RequireNewKey("Duplicate Key, input Taproot BIP32 keypath already provided");
        Require(record.Data().size() == 32, "Input Taproot BIP32 keypath key is not at 33 bytes");
        input.taproot_bip32_derivs.emplace(
            record.Data(), record.ReadLeavesAndOrigin("Input Taproot BIP32 keypath has an invalid length"));
        break;
    case INPUT_TAPROOT_INTERNAL_KEY:
        record.RequireSingle("Duplicate Key, input Taproot internal key already provided",
                             "Input Taproot internal key key is more than one byte type");
        // The key has a fixed size and no length of its own, so ReadSized accepts nothing but a
        // stated length of 32.
        record.ReadSized(input.taproot_internal_key);
        break;
    case INPUT_TAPROOT_MERKLE_ROOT:
        record.RequireSingle("Duplicate Key, input Taproot merkle root already provided",
                             "Input Taproot merkle root key is more than one byte type");
        record.ReadSized(input.taproot_merkle_root);
        break;
    default: record.KeepOther(input.proprietary, input.unknown);
    }
}

void ReadTaprootTree(RecordReader& record, PsbtOutput& output)
{
    record.RequireSingle("Duplicate Key, output Taproot tree already provided",
                         "Output Taproot tree key is more than one byte type");
    const Bytes value = record.ReadBytes();
    Require(!value.empty(), "Output Taproot tree must not be empty");
    // Only judges the shape of the tree and is then dropped. What the output keeps is the plain
    // list of leaves.
    TaprootBuilder builder;
    for (SpanReader reader{value}; !reader.empty();) {
        uint8_t depth;
        uint8_t leaf_version;
        Bytes script;
        reader >> depth >> leaf_version >> script;
        Require(depth <= TAPROOT_MAX_DEPTH,
                "Output Taproot tree has as leaf greater than Taproot maximum depth");
        // Leaf versions are even, since a control block uses the lowest bit of that byte for the
        // parity of the output key. 0xc0 passes and 0xc1 does not.
        Require((leaf_version & 1) == 0, "Output Taproot tree has a leaf with an invalid leaf version");
        builder.AddLeaf(depth, script, leaf_version);
        output.taproot_tree.emplace_back(depth, leaf_version, std::move(script));
    }
    // Leaves at depths 1, 2, 2 fill a tree. Depths 1, 2 leave a branch open, which shows only
    // after the last leaf.
    Require(builder.IsComplete(), "Output Taproot tree is malformed");
}

// The previous transactions make up nearly all of a large PSBT.
size_t EstimateSize(const Psbt& psbt)
{
    // An allowance for everything but the previous transactions. The result only guides how much
    // to reserve, so a low estimate costs a reallocation and nothing else. Two previous
    // transactions of 400 and 600 bytes give 2,000.
    size_t size = 1'000;
    for (const PsbtInput& input : psbt.inputs) {
        if (input.non_witness_utxo) size += input.non_witness_utxo->TotalSerializedSize();
    }
    return size;
}

} // namespace

void PsbtInput::Serialize(DataStream& stream) const
{
    if (non_witness_utxo) {
        WriteKey(stream, INPUT_NON_WITNESS_UTXO);
        WriteSized(stream, WithParams(WITHOUT_WITNESS, non_witness_utxo));
    }
    if (!witness_utxo.IsNull()) {
        WriteKey(stream, INPUT_WITNESS_UTXO);
        WriteSized(stream, witness_utxo);
    }
    // Either final script is enough to leave these records out. An input that is final and is
    // written and read back keeps its UTXOs but loses its partial signatures, scripts and key
    // paths.
    if (!HasFinalScripts()) WriteSigningRecords(stream, *this);
    WriteScript(stream, INPUT_FINAL_SCRIPTSIG, final_scriptSig);
    if (!final_scriptwitness.IsNull()) {
        WriteKey(stream, INPUT_FINAL_SCRIPTWITNESS);
        WriteSized(stream, final_scriptwitness.stack);
    }
    WriteProprietary(stream, proprietary);
    WriteUnknown(stream, unknown);
    stream << SEPARATOR;
}

void PsbtInput::Unserialize(DataStream& stream)
{
    // Each map has its own reader and so its own set of seen keys. The same key may therefore
    // occur in several inputs.
    RecordReader record{stream, "Separator is missing at the end of an input map"};
    while (record.Next()) {
        switch (record.Type()) {
        case INPUT_NON_WITNESS_UTXO:
            record.RequireSingle("Duplicate Key, input non-witness utxo already provided",
                                 "Non-witness utxo key is more than one byte type");
            // Accepts a previous transaction with witnesses, although Serialize writes it without
            // them. The hash that Psbt::Unserialize compares does not cover witnesses, so it is
            // the same either way.
            record.ReadSized(WithParams(WITH_WITNESS, non_witness_utxo));
            break;
        case INPUT_WITNESS_UTXO:
            record.RequireSingle("Duplicate Key, input witness utxo already provided",
                                 "Witness utxo key is more than one byte type");
            record.ReadSized(witness_utxo);
            break;
        case INPUT_PARTIAL_SIGNATURE: ReadPartialSignature(record, *this); break;
        case INPUT_SIGHASH:
            record.RequireSingle("Duplicate Key, input sighash type already provided",
                                 "Sighash type key is more than one byte type");
            record.ReadSized(sighash.emplace());
            break;
        case INPUT_REDEEM_SCRIPT:
            record.RequireSingle("Duplicate Key, input redeemScript already provided",
                                 "Input redeemScript key is more than one byte type");
            // The script reads its own length. ReadSized would take that length for itself and
            // then look for another.
            stream >> redeem_script;
            break;
        case INPUT_WITNESS_SCRIPT:
            record.RequireSingle("Duplicate Key, input witnessScript already provided",
                                 "Input witnessScript key is more than one byte type");
            stream >> witness_script;
            break;
        case INPUT_BIP32_DERIVATION: ReadKeyPath(record, bip32_derivs); break;
        case INPUT_FINAL_SCRIPTSIG:
            record.RequireSingle("Duplicate Key, input final scriptSig already provided",
                                 "Final scriptSig key is more than one byte type");
            stream >> final_scriptSig;
            break;
        case INPUT_FINAL_SCRIPTWITNESS:
            record.RequireSingle("Duplicate Key, input final scriptWitness already provided",
                                 "Final scriptWitness key is more than one byte type");
            record.ReadSized(final_scriptwitness.stack);
            break;
        case INPUT_RIPEMD160: ReadPreimage(record, "ripemd160", ripemd160_preimages); break;
        case INPUT_SHA256: ReadPreimage(record, "sha256", sha256_preimages); break;
        case INPUT_HASH160: ReadPreimage(record, "hash160", hash160_preimages); break;
        case INPUT_HASH256: ReadPreimage(record, "hash256", hash256_preimages); break;
        default: ReadTaprootInputRecord(record, *this);
        }
    }
}

void PsbtOutput::Serialize(DataStream& stream) const
{
    WriteScript(stream, OUTPUT_REDEEM_SCRIPT, redeem_script);
    WriteScript(stream, OUTPUT_WITNESS_SCRIPT, witness_script);
    WriteKeyPaths(stream, OUTPUT_BIP32_DERIVATION, bip32_derivs);
    // Readers take the records of a map in any order, but moving a line here changes the bytes
    // that the same PSBT produces.
    WriteProprietary(stream, proprietary);
    WriteUnlessNull(stream, OUTPUT_TAPROOT_INTERNAL_KEY, taproot_internal_key);
    if (!taproot_tree.empty()) {
        WriteKey(stream, OUTPUT_TAPROOT_TREE);
        WriteSized(stream, PackedTree{taproot_tree});
    }
    WriteTaprootKeyPaths(stream, OUTPUT_TAPROOT_BIP32_DERIVATION, taproot_bip32_derivs);
    WriteUnknown(stream, unknown);
    stream << SEPARATOR;
}

void PsbtOutput::Unserialize(DataStream& stream)
{
    RecordReader record{stream, "Separator is missing at the end of an output map"};
    while (record.Next()) {
        switch (record.Type()) {
        case OUTPUT_REDEEM_SCRIPT:
            record.RequireSingle("Duplicate Key, output redeemScript already provided",
                                 "Output redeemScript key is more than one byte type");
            stream >> redeem_script;
            break;
        case OUTPUT_WITNESS_SCRIPT:
            record.RequireSingle("Duplicate Key, output witnessScript already provided",
                                 "Output witnessScript key is more than one byte type");
            stream >> witness_script;
            break;
        case OUTPUT_BIP32_DERIVATION: ReadKeyPath(record, bip32_derivs); break;
        case OUTPUT_TAPROOT_INTERNAL_KEY:
            record.RequireSingle("Duplicate Key, output Taproot internal key already provided",
                                 "Output Taproot internal key key is more than one byte type");
            record.ReadSized(taproot_internal_key);
            break;
        case OUTPUT_TAPROOT_TREE: ReadTaprootTree(record, *this); break;
        case OUTPUT_TAPROOT_BIP32_DERIVATION:
            record.RequireNewKey("Duplicate Key, output Taproot BIP32 keypath already provided");
            Require(record.Data().size() == 32, "Output Taproot BIP32 keypath key is not at 33 bytes");
            taproot_bip32_derivs.emplace(
                record.Data(),
                record.ReadLeavesAndOrigin("Output Taproot BIP32 keypath has an invalid length"));
            break;
        default: record.KeepOther(proprietary, unknown);
        }
    }
}

void Psbt::Serialize(DataStream& stream) const
{
    stream.reserve(stream.size() + EstimateSize(*this));
    stream << MAGIC;
    WriteKey(stream, GLOBAL_UNSIGNED_TX);
    // The transaction must be present, so a default object cannot be written.
    WriteSized(stream, WithParams(WITHOUT_WITNESS, *tx));
    WriteXpubs(stream, global_xpubs);
    // Version 0 is expressed by leaving the record out. A PSBT that was read with an explicit 0 is
    // written without it.
    if (VersionOrZero() > 0) {
        WriteKey(stream, GLOBAL_VERSION);
        WriteSized(stream, *psbt_version);
    }
    WriteProprietary(stream, proprietary);
    WriteUnknown(stream, unknown);
    stream << SEPARATOR;
    // No count goes in front of the maps. The reader takes their number from the transaction, so
    // both lists must be as long as its inputs and outputs.
    for (const PsbtInput& input : inputs) stream << input;
    for (const PsbtOutput& output : outputs) stream << output;
}

// Starts from an empty object because several duplicate checks, such as the one on the version,
// look at the fields themselves, and values left from earlier would set them off.
void Psbt::Unserialize(DataStream& stream)
{
    *this = {};
    std::array<unsigned char, MAGIC.size()> magic;
    stream >> magic;
    Require(magic == MAGIC, "Invalid PSBT magic bytes");
    // Has to come first, since the transaction in it says how many input and output maps follow.
    ReadGlobalMap(stream, *this);
    Require(tx.has_value(), "No unsigned transaction was provided");

    for (const CTxIn& tx_input : tx->vin) {
        // An early end only leaves the list short; the count check after the loop reports it.
        if (stream.empty()) break;
        PsbtInput& input = inputs.emplace_back();
        stream >> input;
        if (!input.non_witness_utxo) continue;
        // Ties the previous transaction to the outpoint. Without this, amounts and scripts could
        // be taken from a transaction that the input does not spend.
        Require(input.non_witness_utxo->GetHash() == tx_input.prevout.hash,
                "Non-witness UTXO does not match outpoint hash");
        // Afterwards the output index can be used on this transaction without going out of range.
        // An index of 2 needs at least three outputs.
        Require(tx_input.prevout.n < input.non_witness_utxo->vout.size(),
                "Input specifies output index that does not exist");
    }
    Require(inputs.size() == tx->vin.size(),
            "Inputs provided does not match the number of inputs in transaction.");

    while (outputs.size() < tx->vout.size() && !stream.empty()) stream >> outputs.emplace_back();
    // The loop above stops at the right number, so this fails only when the stream ended too soon.
    Require(outputs.size() == tx->vout.size(),
            "Outputs provided does not match the number of outputs in transaction.");
}
