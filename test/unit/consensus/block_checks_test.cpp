/*
 * Checks block validation on a small block of one coinbase and two spends, mined against a very
 * easy target. The tests damage the block or its proof in one place after another and compare the
 * reason given. CheckBlock and CheckWitnessMalleation remember success in flags on the block, so
 * helpers clear these before each new check. The last test works on a copy of the header and on
 * the parent header that carries the work for it.
 */
#include "consensus/block_checks.h"

#include "consensus/header_checks.h"
#include "consensus/merkle.h"
#include "consensus/proof_of_work.h"
#include "primitives/auxpow.h"
#include "primitives/block.h"
#include "serialize/hash.h"
#include "test/support/merged_mining.h"

#include <gtest/gtest.h>

#include <functional>

namespace {

constexpr uint256 SPENT_TXID{"1111111111111111111111111111111111111111111111111111111111111111"};

class BlockChecksTest : public testing::Test
{
protected:
    BlockChecksTest()
    {
        params.powTargetLimit = uint256{"7fffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff"};
        params.auxpowChainId = 86;
        params.strictChainId = true;
        block.nVersion = 4;
        // This encodes a target of 7fffff followed by zeros, within the limit above, so about
        // every second nonce will do.
        block.nBits = 0x207fffff;
        block.vtx = {Transaction(COutPoint{}), Transaction({SPENT_TXID, 0}), Transaction({SPENT_TXID, 1})};
        Finish();
    }

    // A default COutPoint makes the result a coinbase; one with SPENT_TXID makes it an ordinary
    // spend.
    static TransactionRef Transaction(const COutPoint& spent)
    {
        CMutableTransaction tx;
        tx.vin.emplace_back(spent, CScript{} << OP_1 << OP_1);
        const std::vector<unsigned char> hash(20, 7);
        tx.vout.emplace_back(1, (CScript{} << OP_HASH160).AppendPushData(hash) << OP_EQUAL);
        return MakeTransactionRef(tx);
    }
    // Gives the block the merkle root and the work that belong to it.
    void Finish()
    {
        // The root is part of the hashed header, so it has to be set before the search for a
        // nonce.
        block.hashMerkleRoot = ComputeBlockMerkleRoot(block);
        while (!CheckProofOfWorkHash(block.GetHash(), block.nBits, params)) ++block.nNonce;
    }
    std::string Reason()
    {
        BlockValidationState state;
        // Without this, a block that passed once would be reported as valid after being spoilt.
        block.m_block_valid = block.m_merkle_root_valid = false;
        return CheckBlock(block, state, params) ? "valid" : state.ToString();
    }

    Consensus::ConsensusParams params;
    CBlock block;
};

TEST_F(BlockChecksTest, EachFaultHasItsReason)
{
    EXPECT_EQ(Reason(), "valid");
    const CBlock good = block;
    const struct {
        std::function<void()> spoil;
        // Whether root and work are redone after the damage. They must be where a later check is
        // the target, as the stale root would be reported first.
        bool finish;
        const char* reason;
    } cases[] = {
        {[&] { block.nBits = 0; }, false, "high-hash, proof of work failed"},
        {[&] { std::swap(block.vtx[1], block.vtx[2]); }, false, "bad-txnmrklroot, hashMerkleRoot mismatch"},
        // Three transactions have the root of the same three with the last one twice.
        {[&] { block.vtx.push_back(block.vtx[2]); }, false, "bad-txns-duplicate, duplicate transaction"},
        {[&] { block.vtx.clear(); }, true, "bad-blk-length, empty block"},
        {[&] { block.vtx.erase(block.vtx.begin()); }, true, "bad-cb-missing, first tx is not coinbase"},
        {[&] { block.vtx[2] = Transaction(COutPoint{}); }, true, "bad-cb-multiple, more than one coinbase"},
    };
    for (const auto& [spoil, finish, reason] : cases) {
        // Each case starts from the intact block, since spoil changes the member itself.
        block = good;
        spoil();
        if (finish) Finish();
        EXPECT_EQ(Reason(), reason);
    }
}

TEST_F(BlockChecksTest, ACheckedBlockIsNotCheckedAgain)
{
    BlockValidationState state;
    // A pass without the proof of work is incomplete and must not set the flag.
    ASSERT_TRUE(CheckBlock(block, state, params, /*check_pow=*/false));
    EXPECT_FALSE(block.m_block_valid);
    ASSERT_TRUE(CheckBlock(block, state, params));
    // Even an emptied block passes now: whoever changes a checked block has to clear its flags.
    block.vtx.clear();
    EXPECT_TRUE(CheckBlock(block, state, params));
}

TEST_F(BlockChecksTest, WitnessDataMustMatchItsCommitment)
{
    const auto check = [&](bool expect_commitment) -> std::string {
        BlockValidationState state;
        block.m_witness_commitment_valid = false;
        CheckWitnessMalleation(block, expect_commitment, state);
        return state.IsValid() ? "valid" : state.GetRejectReason();
    };
    // A block without any witness needs no commitment, even where one is expected.
    EXPECT_EQ(check(true), "valid");
    CMutableTransaction coinbase{*block.vtx[0]};
    // The coinbase's witness holds one item of 32 bytes, which goes into the commitment after the
    // witness root.
    std::vector<unsigned char> value(32, 0);
    coinbase.vin[0].scriptWitness.stack = {value};
    block.vtx[0] = MakeTransactionRef(coinbase);
    EXPECT_EQ(check(true), "unexpected-witness");

    std::vector<unsigned char> preimage(64, 0);
    // The root can be taken before the commitment is added, because the coinbase's own leaf counts
    // as zero in the witness tree.
    const uint256 root = ComputeBlockWitnessMerkleRoot(block);
    // The second half of the 64 bytes stays zero and so equals value.
    std::copy(root.begin(), root.end(), preimage.begin());
    const uint256 commitment = DoubleSha256(preimage);
    std::vector<unsigned char> committed{0xaa, 0x21, 0xa9, 0xed};
    committed.insert(committed.end(), commitment.begin(), commitment.end());
    coinbase.vout.emplace_back(0, (CScript{} << OP_RETURN).AppendPushData(committed));
    block.vtx[0] = MakeTransactionRef(coinbase);
    EXPECT_EQ(check(true), "valid");
    // Where no commitment is expected the output is not looked at, and the witness has nothing to
    // cover it.
    EXPECT_EQ(check(false), "unexpected-witness");
    value[5] = 1;
    coinbase.vin[0].scriptWitness.stack = {value};
    block.vtx[0] = MakeTransactionRef(coinbase);
    EXPECT_EQ(check(true), "bad-witness-merkle-match");
    // With 31 bytes the hash could not match either; the reason shows that the size is checked
    // first.
    value.pop_back();
    coinbase.vin[0].scriptWitness.stack = {value};
    block.vtx[0] = MakeTransactionRef(coinbase);
    EXPECT_EQ(check(true), "bad-witness-nonce-size");
}

TEST_F(BlockChecksTest, MergedMiningNeedsTheRightProofAndChain)
{
    CBlockHeader header = block;
    const auto passes = [&] { return CheckProofOfWork(header, params); };
    EXPECT_TRUE(passes());
    const int32_t version = 4 | CPureHeader::VERSION_AUXPOW;
    // The shift binds tighter than the bar, so the chain's number lands above the low 16 bits: 86
    // << 16 is 5,636,096.
    header.nVersion = version | 86 << 16;
    EXPECT_FALSE(passes()); // no proof
    // The reference points into the proof held by header, so work on parent changes what passes()
    // sees.
    CPureHeader& parent = AttachProof(header);
    // Searches the parent's nonce for a hash that meets, or misses, the target of the header it
    // vouches for.
    const auto work = [&](bool enough) {
        while (CheckProofOfWorkHash(parent.GetHash(), header.nBits, params) != enough) ++parent.nNonce;
    };
    work(false);
    EXPECT_FALSE(passes());
    work(true);
    EXPECT_TRUE(passes());

    // Anybody may add a witness to the parent's coinbase.
    CMutableTransaction coinbase{*header.auxpow->parentCoinbase};
    const auto size_with_padding = [&](size_t padding) {
        coinbase.vin[0].scriptWitness.stack = {std::vector<unsigned char>(padding)};
        header.auxpow->parentCoinbase = MakeTransactionRef(coinbase);
        return GetSerializedSize(*header.auxpow);
    };
    // The size is a fixed part plus the padding. If the fixed part were 400, 900,000 bytes of
    // padding would give 900,400, and 1,900,000 less that is 999,600, which fills the limit of
    // 1,000,000 exactly. Both paddings are long enough for their length prefix to take the same
    // room.
    const size_t largest_padding = 1'900'000 - size_with_padding(900'000);
    EXPECT_EQ(size_with_padding(largest_padding), 1'000'000u);
    EXPECT_TRUE(passes());
    size_with_padding(largest_padding + 1);
    EXPECT_FALSE(passes());
    size_with_padding(0);

    ++header.nTime; // the proof is for another header
    EXPECT_FALSE(passes());
    --header.nTime;
    header.nVersion = version | 87 << 16;
    EXPECT_FALSE(passes());
    header.nVersion = 4; // a proof that the version does not announce
    EXPECT_FALSE(passes());
}

} // namespace
