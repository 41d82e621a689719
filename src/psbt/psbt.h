// Partially signed transactions (BIP174 version 0, with the taproot fields of BIP371).
#pragma once

#include "keys/key_path.h"
#include "keys/public_key.h"
#include "primitives/script.h"
#include "primitives/transaction.h"
#include "script/signing/taproot_tree.h"
#include "serialize/streams.h"
#include "util/uint256.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

struct InputSigningData;

// Who has to work on a PSBT next. Later roles compare greater.
enum class PSBTRole {
    CREATOR = 0,
    UPDATER = 1,
    SIGNER = 2,
    FINALIZER = 3,
    EXTRACTOR = 4,
};

std::string PsbtRoleText(PSBTRole role);

// A record that only the programs of one maker understand.
struct PsbtProprietary {
    uint64_t subtype{0};
    std::vector<unsigned char> identifier;
    // The whole key, type, identifier and subtype included.
    std::vector<unsigned char> key;
    std::vector<unsigned char> value;

    friend bool operator==(const PsbtProprietary& a, const PsbtProprietary& b) { return a.key == b.key; }
    friend bool operator<(const PsbtProprietary& a, const PsbtProprietary& b) { return a.key < b.key; }
};

// Records of types that this program does not know, by their whole key.
using PsbtUnknownRecords = std::map<std::vector<unsigned char>, std::vector<unsigned char>>;

struct PsbtInput {
    TransactionRef non_witness_utxo;
    CTxOut witness_utxo;
    CScript redeem_script;
    CScript witness_script;
    CScript final_scriptSig;
    CScriptWitness final_scriptwitness;
    std::map<CPubKey, KeyOrigin> bip32_derivs;
    std::map<CKeyID, std::pair<CPubKey, std::vector<unsigned char>>> partial_signatures;
    std::map<Blob160, std::vector<unsigned char>> ripemd160_preimages;
    std::map<uint256, std::vector<unsigned char>> sha256_preimages;
    std::map<Blob160, std::vector<unsigned char>> hash160_preimages;
    std::map<uint256, std::vector<unsigned char>> hash256_preimages;
    std::vector<unsigned char> taproot_key_path_sig;
    // By key and leaf hash.
    std::map<std::pair<XOnlyKey, uint256>, std::vector<unsigned char>> taproot_script_path_sigs;
    // Control blocks by script and leaf version.
    std::map<std::pair<std::vector<unsigned char>, int>, std::set<std::vector<unsigned char>, ShorterFirst>>
        taproot_scripts;
    // Leaf hashes and origin.
    std::map<XOnlyKey, std::pair<std::set<uint256>, KeyOrigin>> taproot_bip32_derivs;
    XOnlyKey taproot_internal_key;
    uint256 taproot_merkle_root;
    PsbtUnknownRecords unknown;
    std::set<PsbtProprietary> proprietary;
    std::optional<int32_t> sighash;

    // Looks at the fields of the first version alone.
    bool IsEmpty() const;
    bool HasFinalScripts() const { return !final_scriptSig.empty() || !final_scriptwitness.IsNull(); }
    // Takes what is missing here. Sighash type and proprietary records stay as they are.
    void Merge(const PsbtInput& other);

    void FillSigningData(InputSigningData& data) const;
    void FromSigningData(const InputSigningData& data);

    void Serialize(DataStream& stream) const;
    void Unserialize(DataStream& stream);
};

struct PsbtOutput {
    CScript redeem_script;
    CScript witness_script;
    std::map<CPubKey, KeyOrigin> bip32_derivs;
    XOnlyKey taproot_internal_key;
    // Depth, leaf version and script, left to right.
    std::vector<std::tuple<uint8_t, uint8_t, std::vector<unsigned char>>> taproot_tree;
    std::map<XOnlyKey, std::pair<std::set<uint256>, KeyOrigin>> taproot_bip32_derivs;
    PsbtUnknownRecords unknown;
    std::set<PsbtProprietary> proprietary;

    // Looks at the fields of the first version alone.
    bool IsEmpty() const;
    // Takes what is missing here. Proprietary records stay as they are.
    void Merge(const PsbtOutput& other);

    void FillSigningData(InputSigningData& data) const;
    void FromSigningData(const InputSigningData& data);

    void Serialize(DataStream& stream) const;
    void Unserialize(DataStream& stream);
};

// `tx` is absent only in a default object; there are as many inputs and outputs here as there.
struct Psbt {
    std::optional<CMutableTransaction> tx;
    std::map<KeyOrigin, std::set<ExtPubKey>> global_xpubs;
    std::vector<PsbtInput> inputs;
    std::vector<PsbtOutput> outputs;
    PsbtUnknownRecords unknown;
    std::optional<uint32_t> psbt_version;
    std::set<PsbtProprietary> proprietary;

    Psbt() = default;
    explicit Psbt(CMutableTransaction transaction);

    bool IsEmpty() const { return !tx && inputs.empty() && outputs.empty() && unknown.empty(); }
    uint32_t VersionOrZero() const { return psbt_version.value_or(0); }

    // The record loses its signatures. The transaction must not have an equal input.
    void AppendInput(const CTxIn& tx_input, PsbtInput input);
    bool AppendOutput(const CTxOut& tx_output, const PsbtOutput& output);
    // The output that an input spends. A previous transaction that does not fit is a failure, even beside a
    // witness UTXO.
    bool GetInputUtxo(CTxOut& utxo, size_t input_index) const;
    // False, and nothing changes, when the transactions differ.
    bool Merge(const Psbt& other);

    void Serialize(DataStream& stream) const;
    // Throws std::ios_base::failure and leaves the object to be discarded. Reads no further than the last
    // map.
    void Unserialize(DataStream& stream);
};

size_t PsbtCountUnsignedInputs(const Psbt& psbt);

// The list must not be empty. False when the transactions differ.
bool PsbtCombine(Psbt& result, const std::vector<Psbt>& psbts);

// After a failure `error` says why, and the PSBT is to be discarded.
bool PsbtFromBytes(Psbt& psbt, std::span<const unsigned char> bytes, std::string& error);
bool PsbtFromBase64(Psbt& psbt, std::string_view text, std::string& error);
std::string PsbtToBase64(const Psbt& psbt);
