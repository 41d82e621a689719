/*
 * Recognises inputs that spend a P2QR coin with one ML-DSA-87 signature and key, and makes them
 * count for less in weight, virtual size and fee size. The functions that take a coins view walk
 * the inputs through ForEachLongInput and match each script with the output it spends, either
 * natively or through a P2SH redeem script. FeeFilterSize has no coins and goes by the input
 * scripts alone. No signature is verified here: forms, sizes and hashes decide.
 */
#include "consensus/p2qr_weight.h"

#include "chain/coins.h"
#include "consensus/p2qr_multisig.h"
#include "consensus/p2qr_spend.h"
#include "crypto/mldsa87.h"
#include "primitives/block.h"
#include "primitives/transaction.h"
#include "script/p2qr_scripts.h"

#include <algorithm>
#include <limits>
#include <string>
#include <vector>

namespace {

// Virtual bytes that a signature with its key counts for where minimum fees are charged.
constexpr int64_t FEE_SIZE_OF_SPEND = 68;

using Bytes = std::vector<unsigned char>;

// Calls `visit` for each input whose script is long enough for a P2QR spend and whose coin is known.
template <typename Visit>
void ForEachLongInput(const CTransaction& tx, const CCoinsViewCache& coins, Visit visit)
{
    if (tx.IsCoinBase()) return;
    for (const CTxIn& input : tx.vin) {
        // A cheap filter ahead of the coin lookup. It loses no single-key spend: for data of these
        // sizes a two-byte length is the shortest push encoding, and a longer one only adds bytes.
        if (input.scriptSig.size() < P2QR_SINGLE_KEY_PUSHES) continue;
        const UnspentCoin& coin = coins.PeekCoin(input.prevout);
        if (!coin.IsSpent()) visit(input.scriptSig, coin.out.scriptPubKey);
    }
}

// The signature must be pushed first and the key second, each with its exact size.
bool IsNativeSingleKeySpend(const CScript& script_sig, const CScript& script_pub_key)
{
    uint256 program;
    std::vector<P2QRPush> pushes;
    return ExtractP2QRProgram(script_pub_key, program) &&
           ParseP2QRScriptPushes(script_sig, pushes, nullptr, 2) && pushes.size() == 2 &&
           pushes[0].size() == MLDSA87_SIGNATURE_SIZE && pushes[1].size() == MLDSA87_PUBLIC_KEY_SIZE;
}

bool IsRedeemScriptOf(const CScript& redeem_script, const Blob160& script_hash)
{
    uint256 program;
    return ExtractP2QRProgram(redeem_script, program) && ScriptId{redeem_script} == script_hash;
}

// Accepts any push encoding.
bool HasCarriedSingleKeyPushes(const CScript& script_sig, const CScript& script_pub_key)
{
    Blob160 script_hash;
    if (!ExtractP2SHHash(script_pub_key, script_hash)) return false;
    std::vector<Bytes> pushes;
    for (auto position = script_sig.begin(); position < script_sig.end();) {
        Opcode opcode;
        Bytes data;
        // The count is tested before the read, so a fourth element ends the walk with false. So
        // does an operation that cannot be read, or an opcode above OP_16, which is no push.
        if (pushes.size() == 3 || !ReadScriptOp(position, script_sig.end(), opcode, &data) ||
            opcode > OP_16) {
            return false;
        }
        pushes.push_back(std::move(data));
    }
    // The redeem script is hashed last, once the cheap size tests have passed.
    return pushes.size() == 3 && pushes[0].size() == MLDSA87_SIGNATURE_SIZE &&
           pushes[1].size() == MLDSA87_PUBLIC_KEY_SIZE &&
           IsRedeemScriptOf(CScript(pushes[2].begin(), pushes[2].end()), script_hash);
}

// Accepts canonical pushes alone.
bool IsCarriedSingleKeySpend(const CScript& script_sig, const CScript& script_pub_key)
{
    Blob160 script_hash;
    P2QRPush signature, public_key;
    CScript redeem_script;
    uint256 program;
    std::string error;
    // Parsing alone does not tie the redeem script to the coin. Without the hash comparison, a
    // redeem script that belongs to another output would count as a spend of this one.
    return ExtractP2SHHash(script_pub_key, script_hash) &&
           ParseP2SHCarriedP2QRScriptSig(script_sig, signature, public_key, redeem_script, program, error) &&
           ScriptId{redeem_script} == script_hash;
}

bool HasSingleKeyForm(const CScript& script_sig)
{
    P2QRPush signature, public_key;
    CScript redeem_script;
    uint256 program;
    std::string error;
    return ParseP2QRScriptSig(script_sig, signature, public_key, error) ||
           ParseP2SHCarriedP2QRScriptSig(script_sig, signature, public_key, redeem_script, program, error);
}

} // namespace

int64_t GetTransactionMLDSAVerificationCount(const CTransaction& tx, const CCoinsViewCache& coins,
                                             bool extended_limit)
{
    int64_t count = 0;
    ForEachLongInput(tx, coins, [&](const CScript& script_sig, const CScript& script_pub_key) {
        count +=
            static_cast<int64_t>(CountP2QRInputSignatureChecks(script_sig, script_pub_key, extended_limit));
    });
    return count;
}

int64_t GetP2QRWeightDiscount(const CTransaction& tx, const CCoinsViewCache& coins)
{
    int64_t discount = 0;
    ForEachLongInput(tx, coins, [&](const CScript& script_sig, const CScript& script_pub_key) {
        if (IsNativeSingleKeySpend(script_sig, script_pub_key) ||
            HasCarriedSingleKeyPushes(script_sig, script_pub_key)) {
            // A flat amount for each spend: the redeem script of a carried spend and any longer
            // push encoding keep their full weight.
            discount += P2QR_SINGLE_KEY_PUSHES;
        }
    });
    return discount;
}

int64_t GetP2QRAdjustedTransactionWeight(const CTransaction& tx, const CCoinsViewCache& coins)
{
    const int64_t discount = GetP2QRWeightDiscount(tx, coins);
    const int64_t weight = TransactionWeight(tx);
    // With a scale factor of 4 and pushes of 7225 bytes, one spend takes 3 * 7225 = 21675 off the
    // weight. The floor of 1 keeps the result positive.
    return discount == 0 ? weight : std::max<int64_t>(weight - (WITNESS_SCALE_FACTOR - 1) * discount, 1);
}

int64_t GetP2QRAdjustedVirtualSize(const CTransaction& tx, const CCoinsViewCache& coins)
{
    // Rounds up: at a factor of 4, a weight of 4001 gives 4004 / 4 = 1001.
    return (GetP2QRAdjustedTransactionWeight(tx, coins) + WITNESS_SCALE_FACTOR - 1) / WITNESS_SCALE_FACTOR;
}

int64_t GetP2QRFeeSize(const CTransaction& tx, const CCoinsViewCache& coins, int64_t virtual_size)
{
    if (virtual_size <= 0) return virtual_size;
    int64_t spends = 0;
    ForEachLongInput(tx, coins, [&](const CScript& script_sig, const CScript& script_pub_key) {
        spends += IsNativeSingleKeySpend(script_sig, script_pub_key) ||
                  IsCarriedSingleKeySpend(script_sig, script_pub_key);
    });
    if (spends == 0) return virtual_size;
    // A virtual size of 7400 with one spend of 7225 bytes leaves 175 and is charged as 175 + 68 =
    // 243. If the caller passes a size that is smaller than the pushes, such as a discounted one,
    // the rest is held at 1.
    const int64_t rest = virtual_size - spends * static_cast<int64_t>(P2QR_SINGLE_KEY_PUSHES);
    return std::max<int64_t>(rest, 1) + FEE_SIZE_OF_SPEND * spends;
}

uint32_t FeeFilterSize(const CTransaction& tx, int64_t virtual_size)
{
    for (const CTxIn& input : tx.vin) {
        if (input.scriptSig.size() < P2QR_SINGLE_KEY_PUSHES || !HasSingleKeyForm(input.scriptSig)) continue;
        // Replaces the whole input script, redeem script included, by the flat fee size.
        virtual_size += FEE_SIZE_OF_SPEND - static_cast<int64_t>(input.scriptSig.size());
    }
    // Large inputs can drive the sum to zero or below, hence the lower bound. The upper one makes
    // the result fit a signed 32-bit integer too.
    return static_cast<uint32_t>(std::clamp<int64_t>(virtual_size, 1, std::numeric_limits<int32_t>::max()));
}
