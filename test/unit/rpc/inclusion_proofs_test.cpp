/*
 * Checks gettxoutproof and verifytxoutproof against each other on a regtest chain. The tests pass
 * JSON text to the methods and compare the written reply, or the code and message of the error. A
 * proof is made and verified, then damaged, cut short or taken from a block off the active chain,
 * which shows which check turns it down.
 */
#include "test/unit/rpc/rpc_node_fixture.h"

class InclusionProofsTest : public RpcNodeTest
{
protected:
    static std::string Hex(const uint256& hash) { return Quoted(hash.ToString()); }

    // With one hexadecimal digit changed.
    static std::string Altered(std::string proof, size_t digit)
    {
        // A '0' becomes '1' and any other digit becomes '0', so the text is sure to change; the
        // index must lie within the proof.
        proof[digit] = proof[digit] == '0' ? '1' : '0';
        return proof;
    }
};

TEST_F(InclusionProofsTest, ABlockProvesWhatItHolds)
{
    const TransactionRef spent = MakeTransactionRef(RegtestChain::Spend(*coins[0], 1'000));
    const TransactionRef unspent = MakeTransactionRef(RegtestChain::Spend(*spent, 1'000));
    const std::shared_ptr<const CBlock> block = chain.Mine({spent, unspent});
    chain.Mine();

    // The unspent one leads to the block.
    const std::string both = "[" + Hex(unspent->GetHash()) + "," + Hex(spent->GetHash()) + "]";
    const std::string proof = Call("gettxoutproof", "[" + both + "]").get_str();
    // The ids were asked for as unspent, spent but come back in block order, and the extra "00"
    // byte is ignored.
    EXPECT_EQ(Call("verifytxoutproof", ArrayOf(proof + "00")).Write(),
              "[" + Hex(spent->GetHash()) + "," + Hex(unspent->GetHash()) + "]");
    // Its output is already spent within the block, so the block is found only when its hash is
    // given.
    const std::string alone = "[" + Hex(spent->GetHash()) + "]";
    EXPECT_EQ(ErrorOf("gettxoutproof", "[" + alone + "]"), "-5 Transaction not yet in block");
    EXPECT_EQ(Call("verifytxoutproof",
                   "[" + Call("gettxoutproof", "[" + alone + "," + Hex(block->GetHash()) + "]").Write() + "]")
                  .Write(),
              alone);

    // Counted in hex digits, two a byte: 4 + 32 bytes precede the Merkle root, and 4 + 32 + 32 + 4
    // + 4 the nonce.
    constexpr size_t MERKLE_ROOT_DIGIT = 2 * 36;
    constexpr size_t NONCE_DIGIT = 2 * 76;
    // This changes the header's hash too, yet the reply is an empty list: the tree is held against
    // the root before the block is looked up.
    EXPECT_EQ(Call("verifytxoutproof", ArrayOf(Altered(proof, MERKLE_ROOT_DIGIT))).Write(), "[]");
    EXPECT_EQ(ErrorOf("verifytxoutproof", ArrayOf(Altered(proof, NONCE_DIGIT))),
              "-5 Block not found in chain");
    EXPECT_EQ(ErrorOf("verifytxoutproof", ArrayOf(proof.substr(0, 100))),
              "-1 DataStream::read(): end of data: iostream error");
    EXPECT_EQ(ErrorOf("verifytxoutproof", R"([""])"), "-8 proof must be hexadecimal string (not '')");
}

TEST_F(InclusionProofsTest, WhatCannotBeProvedIsRefused)
{
    const std::string known = Hex(coins[1]->GetHash());
    const std::string unknown = Hex(uint256{});
    EXPECT_EQ(ErrorOf("gettxoutproof", "[[]]"), "-8 Parameter 'txids' cannot be empty");
    EXPECT_EQ(ErrorOf("gettxoutproof", "[[" + known + "," + known + "]]"),
              "-8 Invalid parameter, duplicated txid: " + coins[1]->GetHash().ToString());
    EXPECT_EQ(ErrorOf("gettxoutproof", "[[" + known + "," + Hex(coins[2]->GetHash()) + "]]"),
              "-5 Not all transactions found in specified or retrieved block");
    EXPECT_EQ(ErrorOf("gettxoutproof", "[[" + known + "]," + unknown + "]"), "-5 Block not found");

    // A block that left the chain still gives a proof, which nobody accepts.
    const std::shared_ptr<CBlock> stale = chain.MakeBlock(*chain.Tip()->pprev);
    ASSERT_TRUE(chain.Process(stale));
    const UniValue proof =
        Call("gettxoutproof", "[[" + Hex(stale->vtx[0]->GetHash()) + "]," + Hex(stale->GetHash()) + "]");
    EXPECT_EQ(ErrorOf("verifytxoutproof", "[" + proof.Write() + "]"), "-5 Block not found in chain");
}
