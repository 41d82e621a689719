/*
 * Exercises block headers with a merged-mining proof, the way blocks are written and measured, and
 * the rules a proof has to meet. ProvenHeader makes a header with its proof, and Encoded gives hex
 * without witnesses, two digits to a byte. In AuxPowCheck a test sets the branch and index in
 * m_proof, then Accepts computes the root, builds the coinbase and parent around it and runs the
 * check. What a test changes in m_proof carries over to its later calls.
 */
#include "primitives/block.h"

#include "serialize/hash.h"
#include "serialize/streams.h"
#include "test/support/merged_mining.h"
#include "util/byte_order.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <string>

namespace {

constexpr int32_t CHAIN_ID = 86;

CBlockHeader ProvenHeader()
{
    CBlockHeader header;
    // Version and bits come before the proof, because the proof is checked against the hash of the
    // header that holds them.
    header.SetBaseVersion(4, CHAIN_ID);
    header.nBits = 0x207FFFFF;
    AttachProof(header);
    return header;
}

std::string Encoded(const auto& value)
{
    DataStream stream;
    stream << WithParams(WITHOUT_WITNESS, value);
    return BytesToHex(stream);
}

TEST(BlockHeader, VersionHoldsBaseProofBitAndChain)
{
    CBlockHeader header;
    header.SetBaseVersion(4, CHAIN_ID);
    EXPECT_EQ(header.nVersion, 0x560004);
    EXPECT_EQ(Encoded(header).size(), 160U);
    // The chain is the version divided by 65,536, not shifted: -65,537 gives -1, where a shift
    // would give -2.
    for (const auto& [version, chain] : {std::pair{0x560104, 86}, {-1, 0}, {-65'537, -1}}) {
        header.nVersion = version;
        EXPECT_EQ(header.GetAuxpowChainId(), chain);
    }
    // 256 is the proof bit itself, so a base version must stay below it.
    EXPECT_DEATH(CPureHeader{}.SetBaseVersion(256, 0), "nBaseVersion >= 1 && nBaseVersion < VERSION_AUXPOW");
}

TEST(BlockHeader, TheProofFollowsTheHeaderAndOnlyThen)
{
    CBlockHeader header = ProvenHeader();
    EXPECT_EQ(header.nVersion, 0x560104);
    const std::string with_proof = Encoded(header);
    EXPECT_GT(with_proof.size(), 160U);
    // 160 digits are the 80 bytes of the plain header; the proof behind them does not enter the
    // hash.
    EXPECT_EQ(header.GetHash(), DoubleSha256(ParseHexBytes(with_proof.substr(0, 160))));

    CBlockHeader read;
    DataStream{ParseHexBytes(with_proof)} >> read;
    EXPECT_EQ(Encoded(read), with_proof);

    header.AttachAuxPow(nullptr);
    EXPECT_EQ(header.nVersion, 0x560004);
    DataStream{ParseHexBytes(Encoded(header))} >> read;
    EXPECT_EQ(read.auxpow, nullptr);

    // The bit promises a proof that is not there, so writing ends at the assertion.
    header.nVersion |= CPureHeader::VERSION_AUXPOW;
    EXPECT_DEATH(Encoded(header), "obj.auxpow != nullptr");
}

TEST(Block, SizesCountWhatIsWritten)
{
    CBlock block;
    // 80 bytes of header and one for the number of transactions, all zero.
    EXPECT_EQ(Encoded(block), std::string(162, '0'));
    EXPECT_EQ(ComputeSerializedSize(block, WITH_WITNESS), 81U);

    // The parent coinbase keeps its witness wherever it goes.
    block = CBlock{ProvenHeader()};
    CMutableTransaction coinbase{*block.auxpow->parentCoinbase};
    coinbase.vin[0].scriptWitness.stack = {{1, 2, 3}};
    block.auxpow->parentCoinbase = MakeTransactionRef(coinbase);
    // The same coinbase now stands in the proof and in the block. Only the block's copy gains or
    // loses its witness, which takes 7 bytes: marker, flag, item count, item length and three of
    // data.
    block.vtx = {block.auxpow->parentCoinbase};
    EXPECT_EQ(ComputeSerializedSize(block, WITHOUT_WITNESS), Encoded(block).size() / 2);
    EXPECT_EQ(ComputeSerializedSize(block, WITH_WITNESS), Encoded(block).size() / 2 + 7);

    CBlock read;
    DataStream{ParseHexBytes(Encoded(block))} >> WithParams(WITHOUT_WITNESS, read);
    EXPECT_EQ(*read.auxpow->parentCoinbase, *block.auxpow->parentCoinbase);
    EXPECT_FALSE(read.vtx[0]->HasWitness());
}

TEST(Block, DamagedBytesEndInAClearFailure)
{
    CBlock block{ProvenHeader()};
    block.vtx = {block.auxpow->parentCoinbase};
    const std::vector<unsigned char> whole = ParseHexBytes(Encoded(block));
    uint64_t state = 5;
    // A fixed seed repeats the same damage in each run. The shift drops the low bits, which repeat
    // soonest in such a generator.
    const auto draw = [&] { return (state = state * 6364136223846793005 + 1442695040888963407) >> 33; };
    for (int round = 0; round < 50'000; ++round) {
        std::vector<unsigned char> bytes = whole;
        for (uint64_t changes = draw() % 4; changes > 0; --changes)
            bytes[draw() % bytes.size()] = draw() & 0xFF;
        CBlock read;
        // A damaged block may still read, and then flag and proof must agree. A refusal must be a
        // stream failure, as another exception would fail the test.
        try {
            DataStream{bytes} >> WithParams(WITH_WITNESS, read);
            EXPECT_EQ(read.IsAuxpow(), read.auxpow != nullptr);
        } catch (const std::ios_base::failure&) {
        }
    }
}

TEST(Block, LocatorHasAVersionThatNobodyReads)
{
    DataStream stream;
    stream << CBlockLocator{{uint256{}}};
    // 80110100 is 70,016 with its lowest byte first; a count of one and the hash follow.
    EXPECT_EQ(BytesToHex(stream), "80110100"
                                  "01" +
                                      std::string(64, '0'));
}

// A proof whose coinbase script the test lays out by hand.
class AuxPowCheck : public testing::Test
{
protected:
    // Bytes in front of the root, the root, the size of the tree and the nonce.
    bool Accepts(std::vector<unsigned char> before, uint32_t tree_size = 1, uint32_t nonce = 0,
                 size_t cut_off = 0)
    {
        uint256 root =
            CAuxPow::ComputeMerkleBranchRoot(m_hash, m_proof.chainMerkleBranch, m_proof.chainIndex);
        // The coinbase script carries the root with its bytes reversed.
        std::reverse(root.begin(), root.end());
        std::vector<unsigned char> script = std::move(before);
        script.insert(script.end(), root.begin(), root.end());
        script.resize(script.size() + 8);
        WriteLittleEndian32(&script[script.size() - 8], tree_size);
        WriteLittleEndian32(&script[script.size() - 4], nonce);
        script.resize(script.size() - cut_off);

        CMutableTransaction coinbase;
        coinbase.vin.emplace_back(COutPoint{}, CScript(std::span<const unsigned char>{script}));
        m_proof.parentCoinbase = MakeTransactionRef(coinbase);
        // With no branch above the coinbase, its own hash is the Merkle root of the parent.
        m_proof.parentBlock.hashMerkleRoot = m_proof.parentCoinbase->GetHash();
        return m_proof.check(m_hash, CHAIN_ID, true);
    }

    static std::vector<unsigned char> HeaderAfter(size_t count)
    {
        std::vector<unsigned char> bytes(count);
        bytes.insert(bytes.end(), MERGED_MINING_HEADER.begin(), MERGED_MINING_HEADER.end());
        return bytes;
    }

    const uint256 m_hash{"00000000000000000000000000000000000000000000000000000000000000ab"};
    CAuxPow m_proof;
};

TEST_F(AuxPowCheck, TheRootStandsNearTheStartOrBehindTheMark)
{
    // Without the mark, 20 bytes may stand before the root but not 21. With it the distance does
    // not matter, but the mark must occur once and touch the root.
    EXPECT_TRUE(Accepts(std::vector<unsigned char>(20)));
    EXPECT_FALSE(Accepts(std::vector<unsigned char>(21)));
    EXPECT_TRUE(Accepts(HeaderAfter(30)));
    std::vector<unsigned char> apart = HeaderAfter(0);
    apart.push_back(0);
    EXPECT_FALSE(Accepts(apart));
    std::vector<unsigned char> twice = HeaderAfter(0);
    twice.insert(twice.end(), MERGED_MINING_HEADER.begin(), MERGED_MINING_HEADER.end());
    EXPECT_FALSE(Accepts(twice));
}

TEST_F(AuxPowCheck, SizeNonceAndIndexFitTheBranch)
{
    // The nonce lacks a byte here; below, a tree of 2 is claimed where an empty branch allows 1.
    EXPECT_FALSE(Accepts({}, 1, 0, 1));
    EXPECT_FALSE(Accepts({}, 2));

    EXPECT_EQ(CAuxPow::GetExpectedIndex(7, CHAIN_ID, 5), 27);
    EXPECT_EQ(CAuxPow::GetExpectedIndex(1, CHAIN_ID, 3), 5);
    // Three levels mean 8 leaves, and nonce 1 puts this chain at index 5. Accepts computes the
    // root for the index that is set, so index 4 fails for its place and not for a wrong root.
    m_proof.chainMerkleBranch.resize(3);
    m_proof.chainIndex = 5;
    EXPECT_TRUE(Accepts({}, 8, 1));
    m_proof.chainIndex = 4;
    EXPECT_FALSE(Accepts({}, 8, 1));
    m_proof.chainIndex = -1;
    EXPECT_FALSE(Accepts({}, 8, 1));

    // Thirty levels are accepted and 31 refused, although 1U << 31 still fits the size field.
    m_proof.chainMerkleBranch.resize(30);
    m_proof.chainIndex = CAuxPow::GetExpectedIndex(1, CHAIN_ID, 30);
    EXPECT_TRUE(Accepts({}, 1U << 30, 1));
    m_proof.chainMerkleBranch.resize(31);
    EXPECT_FALSE(Accepts({}, 1U << 31, 1));
}

TEST_F(AuxPowCheck, TheParentIsOfAnotherChainAndHoldsTheCoinbase)
{
    EXPECT_TRUE(Accepts({}));
    // The proof that just passed stays in m_proof. Its parent now claims chain 86 as well, which
    // matters only when the last argument is true.
    m_proof.parentBlock.nVersion = CHAIN_ID << 16;
    EXPECT_FALSE(m_proof.check(m_hash, CHAIN_ID, true));
    EXPECT_TRUE(m_proof.check(m_hash, CHAIN_ID, false));
    m_proof.parentBlock.hashMerkleRoot.SetNull();
    EXPECT_FALSE(m_proof.check(m_hash, CHAIN_ID, false));

    const CBlockHeader header = ProvenHeader();
    EXPECT_TRUE(header.auxpow->check(header.GetHash(), CHAIN_ID, true));
}

} // namespace
