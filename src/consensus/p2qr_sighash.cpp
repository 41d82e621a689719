/*
 * Computes the digest that P2QR signatures sign. BuildSighashMidstate hashes once what all inputs
 * of a transaction share, and P2QRSignatureHashCore adds the details of one input, so the full
 * lists are not hashed again for each input. The functions for signers check their arguments,
 * throw when one does not fit, and then call the same core, so signer and verifier get the same
 * digest.
 */
#include "consensus/p2qr_sighash.h"

#include "script/p2qr_scripts.h"
#include "serialize/hash.h"
#include "util/checks.h"

#include <stdexcept>
#include <string>

namespace {

// What a signer may get wrong before the hash is computed.
void CheckSignerArguments(const std::string& function, const CTransaction& tx, uint32_t input_index,
                          const std::vector<CTxOut>& spent_outputs, const P2QRSighashMidstate& midstate,
                          bool right_output, const char* output_kind)
{
    const auto refuse = [&](const std::string& reason) {
        throw std::invalid_argument{"QUORVANE_P2QR " + function + ": " + reason};
    };
    // The core function ends in a fatal check on a bad index, a list of the wrong length or a
    // foreign midstate. Testing them here turns such a mistake into an exception that the signer
    // can catch.
    if (input_index >= tx.vin.size()) refuse("input_index out of range");
    if (spent_outputs.size() != tx.vin.size()) refuse("spent_outputs must be vin-aligned");
    if (!right_output) refuse(std::string{"spent_output is not a "} + output_kind + " output");
    if (!midstate.m_ready || midstate.m_txid != tx.GetHash()) {
        refuse("midstate is missing or not bound to this transaction");
    }
}

} // namespace

P2QRSighashMidstate BuildSighashMidstate(const CTransaction& tx, const std::vector<CTxOut>& spent_outputs)
{
    if (spent_outputs.size() != tx.vin.size()) {
        throw std::invalid_argument{"QUORVANE_P2QR BuildSighashMidstate: spent_outputs must be vin-aligned"};
    }
    return {.m_prevouts_hash = ComputePrevoutsHash(tx),
            .m_sequences_hash = ComputeSequencesHash(tx),
            .m_outputs_hash = ComputeOutputsHash(tx),
            .m_spent_amounts_hash = ComputeSpentAmountsHash(spent_outputs),
            .m_spent_scripts_hash = ComputeSpentScriptsHash(spent_outputs),
            .m_txid = tx.GetHash(),
            .m_ready = true};
}

// `spent_output` is expected to equal the entry of `spent_outputs` at `input_index`; the verifier
// compares the two before it calls this.
uint256 P2QRSignatureHashCore(const CTransaction& tx, uint32_t input_index, const CTxOut& spent_output,
                              const std::vector<CTxOut>& spent_outputs, const P2QRSighashMidstate& midstate)
{
    FATAL_CHECK(input_index < tx.vin.size());
    FATAL_CHECK(spent_outputs.size() == tx.vin.size());
    FATAL_CHECK(midstate.m_ready);
    FATAL_CHECK(midstate.m_txid == tx.GetHash());

    // The hasher with the tag already in it is built once, and each call continues from a copy.
    static const HashingWriter tagged{MakeTaggedHasher("QuorvaneP2QRSighash")};
    constexpr uint8_t epoch = 0;
    constexpr uint32_t signs_everything = 1;
    const CTxIn& input = tx.vin[input_index];
    HashingWriter writer{tagged};
    // The types of the constants fix how many bytes they add, so changing a type, a value or the
    // order changes the digest and invalidates existing signatures. The index gives each input a
    // digest of its own.
    writer << epoch << tx.version << tx.nLockTime << signs_everything << input_index;
    writer << midstate.m_prevouts_hash << midstate.m_sequences_hash << midstate.m_outputs_hash
           << midstate.m_spent_amounts_hash << midstate.m_spent_scripts_hash;
    writer << input.prevout << input.nSequence << spent_output;
    return writer.Sha256();
}

uint256 SignatureHash(const CTransaction& tx, uint32_t input_index, const CTxOut& spent_output,
                      const std::vector<CTxOut>& spent_outputs, const P2QRSighashMidstate& midstate)
{
    uint256 program;
    CheckSignerArguments("SignatureHash", tx, input_index, spent_outputs, midstate,
                         ExtractP2QRProgram(spent_output.scriptPubKey, program), "native P2QR");
    return P2QRSignatureHashCore(tx, input_index, spent_output, spent_outputs, midstate);
}

uint256 SignatureHashTimeLock(const CTransaction& tx, uint32_t input_index, const CTxOut& spent_output,
                              const std::vector<CTxOut>& spent_outputs, const P2QRSighashMidstate& midstate)
{
    // Filled by the test of the output and then dropped; the hash covers the script through the
    // spent output.
    uint256 program;
    P2QRTimeLockDescriptor lock;
    CheckSignerArguments("SignatureHashTimeLock", tx, input_index, spent_outputs, midstate,
                         ExtractP2QRTimeLockProgram(spent_output.scriptPubKey, program, lock),
                         "P2QR time-lock");
    return P2QRSignatureHashCore(tx, input_index, spent_output, spent_outputs, midstate);
}

uint256 SignatureHashP2SHWrapped(const CTransaction& tx, uint32_t input_index, const CTxOut& spent_output,
                                 const std::vector<CTxOut>& spent_outputs,
                                 const P2QRSighashMidstate& midstate)
{
    // A P2SH output shows just a hash, so whether its redeem script is a P2QR one cannot be told
    // here and is left to the caller.
    Blob160 hash;
    CheckSignerArguments("SignatureHashP2SHWrapped", tx, input_index, spent_outputs, midstate,
                         ExtractP2SHHash(spent_output.scriptPubKey, hash), "P2SH");
    return P2QRSignatureHashCore(tx, input_index, spent_output, spent_outputs, midstate);
}
