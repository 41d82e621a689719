#pragma once

#include "keys/key_path.h"
#include "keys/public_key.h"
#include "primitives/script.h"
#include "script/signing/taproot_tree.h"
#include "util/uint256.h"

#include <map>
#include <optional>
#include <set>
#include <utility>
#include <vector>

// What is known of one input while it is being signed: what it carries, what was made, what is missing.
struct InputSigningData {
    // The input's script and witness are final and verify.
    bool is_complete{false};
    // The input spends through a witness program.
    bool is_witness{false};

    CScript input_script;
    CScript p2sh_script;
    CScript p2wsh_script;
    CScriptWitness input_witness;

    TaprootSpendInfo taproot_spend;
    // The tree behind the spend data, when it is known.
    std::optional<TaprootBuilder> taproot_builder;

    std::map<CKeyID, std::pair<CPubKey, std::vector<unsigned char>>> ecdsa_sigs;
    std::map<CKeyID, std::pair<CPubKey, KeyOrigin>> key_origins;
    std::vector<unsigned char> taproot_key_sig;
    // By key and leaf hash.
    std::map<std::pair<XOnlyKey, uint256>, std::vector<unsigned char>> taproot_leaf_sigs;
    // With the hashes of the leaves that use the key; none for an internal key.
    std::map<XOnlyKey, std::pair<std::set<uint256>, KeyOrigin>> taproot_key_origins;
    // By HASH160 of the 32 bytes, as tapscripts name keys.
    std::map<CKeyID, XOnlyKey> taproot_keys_by_id;

    std::vector<CKeyID> absent_pubkeys;
    std::vector<CKeyID> absent_sigs;
    ScriptId absent_redeem_script;
    // SHA-256 of the script.
    uint256 absent_witness_script;

    // By hash. Nobody has checked that they belong together.
    std::map<std::vector<unsigned char>, std::vector<unsigned char>> preimages_sha256;
    std::map<std::vector<unsigned char>, std::vector<unsigned char>> preimages_hash256;
    std::map<std::vector<unsigned char>, std::vector<unsigned char>> preimages_ripemd160;
    std::map<std::vector<unsigned char>, std::vector<unsigned char>> preimages_hash160;

    // Takes a complete record as a whole; of any other one the scripts and ECDSA signatures missing here.
    void Merge(InputSigningData other);
};
