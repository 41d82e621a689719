#include "consensus/proof_of_work.h"
#include "primitives/auxpow.h"
#include "test/unit/net/peers/test_peer.h"

namespace {

using CompactBlockMessagesTest = PeerManagerTest;

} // namespace

// Nothing commits to the witness of the other chain's coinbase.
TEST_F(CompactBlockMessagesTest, AHeaderIsPassedOnWithoutPadding)
{
    using Stack = std::vector<std::vector<unsigned char>>;
    const std::vector<unsigned char> honest(32, 7);
    const std::vector<unsigned char> padding(7'000'000);
    const struct {
        Stack sent, kept;
    } cases[]{
        {{honest}, {honest}},
        {{honest, padding}, {honest}},
        {{padding}, {}},
        {{padding, honest}, {}},
    };
    chain.MineBlocks(chain.params->consensus.auxpowStartHeight);
    for (const auto& test : cases) {
        const std::shared_ptr<CBlock> block = chain.MakeBlock(*chain.Tip());
        block->nVersion = 4 | chain.params->consensus.auxpowChainId << 16;
        CPureHeader& parent = CAuxPow::AttachTestAuxPow(*block);
        while (!CheckProofOfWorkHash(parent.GetHash(), block->nBits, chain.params->consensus))
            ++parent.nNonce;
        const auto with_witness = [&](const Stack& stack) {
            CMutableTransaction coinbase{*block->auxpow->parentCoinbase};
            coinbase.vin[0].scriptWitness.stack = stack;
            block->auxpow->parentCoinbase = MakeTransactionRef(std::move(coinbase));
        };

        TestPeer& peer = ConnectPeer();
        with_witness(test.sent);
        SetMockTime(block->GetBlockTime());
        peer.Say(NetMsgType::BLOCK, WithParams(WITH_WITNESS, *block));
        ASSERT_EQ(chain.Tip()->GetBlockHash(), block->GetHash());

        with_witness(test.kept);
        peer.Heard();
        peer.Say(NetMsgType::GETHEADERS, CBlockLocator{{block->hashPrevBlock}}, uint256{});
        const std::optional<DataStream> headers = peer.HeardPayload(NetMsgType::HEADERS);
        ASSERT_TRUE(headers);
        const CSerializedNetMsg expected = MakeHeadersMessage({block->GetBlockHeader()});
        EXPECT_TRUE(std::ranges::equal(*headers, expected.m_payload));
    }
}
