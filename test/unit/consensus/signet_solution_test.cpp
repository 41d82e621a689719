/*
 * Checks that a signet block is accepted only with a solution to the challenge, carried in the
 * coinbase output that holds the witness commitment. The first test uses a challenge that is true
 * by itself, so the parsing of the solution decides. The second signs a block for a real key, puts
 * the signature into a rebuilt block, and changes header fields to see which ones the signature
 * covers.
 */
#include "consensus/signet_solution.h"

#include "keys/private_key.h"
#include "primitives/block.h"
#include "script/sighash.h"
#include "script/templates.h"
#include "serialize/streams.h"
#include "test/unit/script/script_from_hex.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

using Bytes = std::vector<unsigned char>;

// OP_RETURN and a push of 36 bytes: the witness commitment header aa21a9ed and a hash. Further
// pushes can be appended to the text.
constexpr const char* COMMITMENT =
    "6a24aa21a9ed1111111111111111111111111111111111111111111111111111111111111111";

CBlock BlockWithOutputs(const std::vector<CScript>& scripts)
{
    CMutableTransaction coinbase;
    coinbase.vin.emplace_back(COutPoint{}, ScriptFromHex("5151"));
    for (const CScript& script : scripts) coinbase.vout.emplace_back(0, script);
    CBlock block;
    block.nBits = 1;
    block.vtx.push_back(MakeTransactionRef(coinbase));
    return block;
}

bool IsSolved(const CBlock& block, const CScript& challenge)
{
    Consensus::ConsensusParams params;
    params.signet_challenge.assign(challenge.begin(), challenge.end());
    return CheckSignetBlockSolution(block, params);
}

} // namespace

TEST(SignetSolution, AnOpenChallengeNeedsACommitmentAlone)
{
    const std::string commitment{COMMITMENT};
    // The solution is a push that starts with ecc7daa2, followed by a script with its length and a
    // count of witness items. Two zero bytes therefore mean that both are empty, one leaves the
    // witness out, and a third is left over. In the last case the broken solution sits in the
    // earlier commitment and is ignored.
    struct {
        const char* what;
        std::vector<CScript> outputs;
        bool solved;
    } const cases[]{
        {"no commitment", {ScriptFromHex("51")}, false},
        {"no solution", {ScriptFromHex(commitment)}, true},
        {"header without solution", {ScriptFromHex(commitment + "04ecc7daa2")}, true},
        {"empty script and witness", {ScriptFromHex(commitment + "06ecc7daa20000")}, true},
        {"witness missing", {ScriptFromHex(commitment + "05ecc7daa200")}, false},
        {"a byte too many", {ScriptFromHex(commitment + "07ecc7daa2000000")}, false},
        {"the last commitment counts",
         {ScriptFromHex(commitment + "05ecc7daa200"), ScriptFromHex(commitment)},
         true},
    };
    for (const auto& test : cases)
        EXPECT_EQ(IsSolved(BlockWithOutputs(test.outputs), ScriptFromHex("51")), test.solved) << test.what;
}

TEST(SignetSolution, TheSignatureCoversTheBlockButNotItsWork)
{
    const SigningContext context;
    CKey key;
    key.Set(Bytes(32, 5), true);
    // The script holds the key itself, so a solution needs to push nothing but a signature.
    const CScript challenge{ScriptForRawPubKey(key.ComputePubKey())};

    // What is signed holds the header of the solution already.
    const std::string commitment{COMMITMENT};
    // The script and witness are taken out of the solution before signing while its four header
    // bytes stay. Signing without them would give another message than the finished block does.
    CBlock block{BlockWithOutputs({ScriptFromHex(commitment + "04ecc7daa2")})};
    block.nTime = 1'800'000'000;
    const auto txs = BuildSignetTxs(block, challenge);
    ASSERT_TRUE(txs);
    Bytes signature;
    ASSERT_TRUE(key.SignEcdsa(
        ComputeScriptSighash(challenge, txs->toSign, 0, SIGHASH_ALL, 0, SigVersion::BASE), signature));
    // The type of the hash travels as the last byte of the signature.
    signature.push_back(SIGHASH_ALL);
    Bytes solution{0xec, 0xc7, 0xda, 0xa2};
    // Writing starts at the end of the vector, so the script with its length and the empty witness
    // are appended to the header.
    ByteVectorWriter{solution, solution.size()} << ScriptFromParts(signature) << std::vector<Bytes>{};
    CScript with_solution{ScriptFromHex(commitment)};
    with_solution.AppendPushData(solution);

    // The block is built anew below, and the signature covers the time, so it has to be carried
    // over.
    const uint32_t time = block.nTime;
    block = BlockWithOutputs({with_solution});
    block.nTime = time;
    EXPECT_TRUE(IsSolved(block, challenge));
    // Nonce and bits stay outside the signature, which allows a block to be mined after it has
    // been signed.
    block.nNonce = 77;
    block.nBits = 78;
    EXPECT_TRUE(IsSolved(block, challenge));
    block.nTime += 1;
    EXPECT_FALSE(IsSolved(block, challenge));
}
