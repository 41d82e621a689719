/*
 * Builds the tree of RPCResult nodes that describes a decoded PSBT. Small helpers return one node,
 * or a list of sibling nodes, and DecodedPsbtDoc joins them into the global fields, the inputs and
 * the outputs. Helpers whose record occurs in more than one place take the varying words, or the
 * optional flag, as parameters. No PSBT is read here and no state is kept, so the only order that
 * matters is that of the nodes within a list, which is the order in which the fields are
 * described.
 */
#include "rpc/psbt_descriptions.h"

#include "primitives/amount.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <utility>

namespace {

using Type = RPCResult::Type;

// The global map, the inputs and the outputs share this layout. The caller decides on the flag:
// false for the global map, true for inputs and outputs.
RPCResult ProprietaryResult(const char* description, bool optional)
{
    // The single inner OBJ stands for every element of the array. Its two empty strings are the
    // name, which an array element does not have, and the description.
    return {Type::ARR,
            "proprietary",
            optional,
            description,
            {{Type::OBJ,
              "",
              "",
              {
                  {Type::STR_HEX, "identifier", "The hex string for the proprietary identifier"},
                  {Type::NUM, "subtype", "The number for the subtype"},
                  {Type::STR_HEX, "key", "The hex for the key"},
                  {Type::STR_HEX, "value", "The hex for the value"},
              }}}};
}

// Described as a map because the keys are data from the PSBT and cannot be listed beforehand; the
// one inner entry stands for every pair.
RPCResult UnknownResult(const char* description, bool optional)
{
    return {Type::OBJ_MAP,
            "unknown",
            optional,
            description,
            {{Type::STR_HEX, "key", "(key-value pair) An unknown key-value pair"}}};
}

// The key becomes the name of the JSON field, while the name goes into the sentences. With
// "redeem_script" and "redeem script" the texts are "Disassembly of the redeem script" and "The
// raw redeem script bytes, hex-encoded".
RPCResult ScriptResult(const std::string& key, const std::string& name)
{
    // The literals can be joined with + only because name is a std::string; with a const char*
    // these lines would not compile. The true marks the field as optional wherever the helper is
    // used.
    return {Type::OBJ,
            key,
            true,
            "",
            {
                {Type::STR, "asm", "Disassembly of the " + name},
                {Type::STR_HEX, "hex", "The raw " + name + " bytes, hex-encoded"},
                {Type::STR, "type", "The type, eg 'pubkeyhash'"},
            }};
}

// Inputs and outputs word the public key differently, so that text is the parameter; the other
// members are the same for both.
RPCResult KeyPathsResult(const char* pubkey_description)
{
    return {Type::ARR,
            "bip32_derivs",
            true,
            "",
            {{Type::OBJ,
              "",
              "",
              {
                  {Type::STR, "pubkey", pubkey_description},
                  {Type::STR, "master_fingerprint", "The fingerprint of the master key"},
                  {Type::STR, "path", "The path"},
              }}}};
}

// Differs from KeyPathsResult by the leaf hashes, since a Taproot key can take part in several
// leaf scripts. Inputs and outputs use the same words, hence no parameter.
RPCResult TaprootKeyPathsResult()
{
    // Only the outer array is optional. Within an entry leaf_hashes has no flag, so the help
    // presents it as a member of each entry.
    return {Type::ARR,
            "taproot_bip32_derivs",
            true,
            "",
            {{Type::OBJ,
              "",
              "",
              {
                  {Type::STR, "pubkey", "The x-only public key this path corresponds to"},
                  {Type::STR, "master_fingerprint", "The fingerprint of the master key"},
                  {Type::STR, "path", "The path"},
                  {Type::ARR,
                   "leaf_hashes",
                   "The hashes of the leaves this pubkey appears in",
                   {{Type::STR_HEX, "hash", "The hash of a leaf this pubkey appears in"}}},
              }}}};
}

// One field per hash function has this layout, so only the field's name changes between the calls.
RPCResult PreimagesResult(const char* key)
{
    return {
        Type::OBJ_MAP, key, true, "", {{Type::STR, "hash", "The hash and preimage that corresponds to it."}}};
}

// The spent output comes either as the whole previous transaction or as the output alone. Both are
// optional siblings, which is why a list is returned and not one node.
std::vector<RPCResult> SpentOutputResult()
{
    // The ELLIPSIS node stands for members that are not spelled out. Within scriptPubKey only the
    // address is optional, because some scripts have none.
    return {
        {Type::OBJ,
         "non_witness_utxo",
         true,
         "Decoded network transaction for non-witness UTXOs",
         {{Type::ELLIPSIS, "", ""}}},
        {Type::OBJ,
         "witness_utxo",
         true,
         "Transaction output for witness UTXOs",
         {
             {Type::NUM, "amount", "The value in " + std::string{COIN_NAME}},
             {Type::OBJ,
              "scriptPubKey",
              "",
              {
                  {Type::STR, "asm", "Disassembly of the output script"},
                  {Type::STR, "desc", "Inferred descriptor for the output"},
                  {Type::STR_HEX, "hex", "The raw output script bytes, hex-encoded"},
                  {Type::STR, "type", "The type, eg 'pubkeyhash'"},
                  {Type::STR, "address", true,
                   "The Quorvane address (only if a well-defined address exists)"},
              }},
         }},
    };
}

// Covers what is collected before an input is complete, from signatures, scripts, key paths and
// preimages, and the final scripts that it ends with. Each entry is optional, as an input may be
// at any stage.
std::vector<RPCResult> SigningDataResult()
{
    return {
        {Type::OBJ_MAP,
         "partial_signatures",
         true,
         "",
         {{Type::STR, "pubkey", "The public key and signature that corresponds to it."}}},
        {Type::STR, "sighash", true, "The sighash type to be used"},
        ScriptResult("redeem_script", "redeem script"),
        ScriptResult("witness_script", "witness script"),
        KeyPathsResult("The public key with the derivation path as the value."),
        {Type::OBJ,
         "final_scriptSig",
         true,
         "",
         {
             {Type::STR, "asm", "Disassembly of the final signature script"},
             {Type::STR_HEX, "hex", "The raw final signature script bytes, hex-encoded"},
         }},
        {Type::ARR,
         "final_scriptwitness",
         true,
         "",
         {{Type::STR_HEX, "", "hex-encoded witness data (if any)"}}},
        PreimagesResult("ripemd160_preimages"),
        PreimagesResult("sha256_preimages"),
        PreimagesResult("hash160_preimages"),
        PreimagesResult("hash256_preimages"),
    };
}

// The Taproot counterpart of SigningDataResult, with every field optional as well. The control
// blocks form an array because the same leaf script can stand at several places in the tree, each
// with a proof of its own.
std::vector<RPCResult> TaprootInputResult()
{
    return {
        {Type::STR_HEX, "taproot_key_path_sig", true, "hex-encoded signature for the Taproot key path spend"},
        {Type::ARR,
         "taproot_script_path_sigs",
         true,
         "",
         {{Type::OBJ,
           "signature",
           true,
           "The signature for the pubkey and leaf hash combination",
           {
               {Type::STR, "pubkey", "The x-only pubkey for this signature"},
               {Type::STR, "leaf_hash", "The leaf hash for this signature"},
               {Type::STR, "sig", "The signature itself"},
           }}}},
        {Type::ARR,
         "taproot_scripts",
         true,
         "",
         {{Type::OBJ,
           "",
           "",
           {
               {Type::STR_HEX, "script", "A leaf script"},
               {Type::NUM, "leaf_ver", "The version number for the leaf script"},
               {Type::ARR,
                "control_blocks",
                "The control blocks for this script",
                {{Type::STR_HEX, "control_block", "A hex-encoded control block for this script"}}},
           }}}},
        TaprootKeyPathsResult(),
        {Type::STR_HEX, "taproot_internal_key", true, "The hex-encoded Taproot x-only internal key"},
        {Type::STR_HEX, "taproot_merkle_root", true, "The hex-encoded Taproot merkle root"},
    };
}

// Lays the parts side by side in one flat object: 2 nodes for the spent output, 11 for signing
// data, 6 for Taproot, then the unknown and proprietary maps, 21 in all.
RPCResult DecodePsbtInputsResult()
{
    std::vector<RPCResult> members = SpentOutputResult();
    // The part is a copy on purpose. Elements of an initializer list are const, so nodes could not
    // be moved out of them through a reference.
    for (std::vector<RPCResult> part : {SigningDataResult(), TaprootInputResult()}) {
        std::ranges::move(part, std::back_inserter(members));
    }
    members.push_back(UnknownResult("The unknown input fields", /*optional=*/true));
    members.push_back(ProprietaryResult("The input proprietary map", /*optional=*/true));
    // One OBJ describes every input. The members are not used again, so the list is moved into it.
    return {Type::ARR, "inputs", "", {{Type::OBJ, "", "", std::move(members)}}};
}

// Uses the input helpers where the records have the same layout. Each helper gives a single node
// here, so a plain list does and nothing has to be appended.
RPCResult DecodePsbtOutputsResult()
{
    // In taproot_tree the depths and the depth first order together fix the shape of the tree.
    // Depths 1, 2, 2 mean one leaf directly below the root and two leaves that share the other
    // branch.
    return {
        Type::ARR,
        "outputs",
        "",
        {{Type::OBJ,
          "",
          "",
          {
              ScriptResult("redeem_script", "redeem script"),
              ScriptResult("witness_script", "witness script"),
              KeyPathsResult("The public key this path corresponds to"),
              {Type::STR_HEX, "taproot_internal_key", true, "The hex-encoded Taproot x-only internal key"},
              {Type::ARR,
               "taproot_tree",
               true,
               "The tuples that make up the Taproot tree, in depth first search order",
               {{Type::OBJ,
                 "tuple",
                 true,
                 "A single leaf script in the taproot tree",
                 {
                     {Type::NUM, "depth", "The depth of this element in the tree"},
                     {Type::NUM, "leaf_ver", "The version of this leaf"},
                     {Type::STR, "script", "The hex-encoded script itself"},
                 }}}},
              TaprootKeyPathsResult(),
              UnknownResult("The unknown output fields", /*optional=*/true),
              ProprietaryResult("The output proprietary map", /*optional=*/true),
          }}}};
}

// Has no optional flag, unlike bip32_derivs, so the help presents this array as a regular part of
// the reply.
RPCResult GlobalXpubsResult()
{
    return {Type::ARR,
            "global_xpubs",
            "",
            {{Type::OBJ,
              "",
              "",
              {
                  {Type::STR, "xpub", "The extended public key this path corresponds to"},
                  {Type::STR_HEX, "master_fingerprint", "The fingerprint of the master key"},
                  {Type::STR, "path", "The path"},
              }}}};
}

} // namespace

// Returns the members of the reply's object but not the object itself, which is left to the
// caller. Only the fee is optional, because it needs the amount of every input: inputs of 5 and 3
// with outputs of 7 give 1, but with one input unknown there is no sum.
std::vector<RPCResult> DecodedPsbtDoc()
{
    return {
        {Type::OBJ,
         "tx",
         "The decoded network-serialized unsigned transaction.",
         {{Type::ELLIPSIS, "", "The layout is the same as the output of decoderawtransaction."}}},
        GlobalXpubsResult(),
        {Type::NUM, "psbt_version",
         "The PSBT version number. Not to be confused with the unsigned transaction version"},
        ProprietaryResult("The global proprietary map", /*optional=*/false),
        UnknownResult("The unknown global fields", /*optional=*/false),
        DecodePsbtInputsResult(),
        DecodePsbtOutputsResult(),
        {Type::AMOUNT, "fee", true,
         "The transaction fee paid if all UTXOs slots in the PSBT have been filled."},
    };
}
