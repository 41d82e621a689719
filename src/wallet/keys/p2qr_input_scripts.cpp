/*
 * Builds the input script that spends a vault output, as a row of data pushes.
 */
#include "wallet/keys/p2qr_input_scripts.h"

#include "wallet/records/key_records.h"

#include <cstddef>

namespace wallet {

namespace {

// With the low byte first; zero is one byte, too.
std::vector<unsigned char> EncodeMinimalUInt16(size_t number)
{
    // The number has to fit into 16 bits, or its upper bits are lost: 300 is 0x012c and gives 2c
    // 01, while 5 gives just 05.
    const auto low = static_cast<unsigned char>(number & 0xff);
    const auto high = static_cast<unsigned char>(number >> 8);
    if (high == 0) return {low};
    return {low, high};
}

} // namespace

CScript VaultInputScript(const P2QRSignerPolicy& policy, const std::vector<VaultSignature>& signatures)
{
    CScript script;
    // Pushes go by kind, not by signer: a 2-of-3 vault gives 2 signatures, 2 indexes, 2 public
    // keys, 3 programs, then the numbers 2 and 3.
    for (const VaultSignature& each : signatures) script.AppendPushData(each.signature);
    for (const VaultSignature& each : signatures)
        script.AppendPushData(EncodeMinimalUInt16(each.signer_index));
    for (const VaultSignature& each : signatures) script.AppendPushData(each.pubkey);
    for (const uint256& signer : policy.signer_programs) script.AppendPushData(signer);
    script.AppendPushData(EncodeMinimalUInt16(policy.required));
    return script.AppendPushData(EncodeMinimalUInt16(policy.signer_programs.size()));
}

} // namespace wallet
