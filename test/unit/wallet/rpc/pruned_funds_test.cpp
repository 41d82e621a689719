/*
 * Removes a confirmed payment from the wallet and brings it back with a merkle proof of its block.
 * The proof is built from a connected block, and the import must restore both balance and
 * position. Altered proofs, proofs of another transaction, payments to strangers and blocks
 * outside the chain are refused.
 */
#include "codec/json_encoding.h"
#include "filters/merkle_block.h"
#include "serialize/streams.h"
#include "test/unit/wallet/rpc/wallet_method_test.h"
#include "util/hex.h"

namespace wallet {
namespace {

class PrunedFunds : public WalletMethodTest
{
protected:
    // Builds a merkle block that proves this one transaction and returns it as hex.
    static std::string ProofOf(const CBlock& block, const TransactionRef& tx)
    {
        const std::set<uint256> txids{tx->GetHash()};
        DataStream stream;
        stream << MerkleBlock{block, nullptr, &txids};
        return BytesToHex({stream.data(), stream.size()});
    }
    static std::string Params(const TransactionRef& tx, const std::string& proof)
    {
        return "[\"" + TransactionToHex(*tx) + "\",\"" + proof + "\"]";
    }
};

TEST_F(PrunedFunds, ATransactionGoesAndComesBackWithItsProof)
{
    const TransactionRef payment = Pay({}, {{2, NewScript()}});
    const TransactionRef other = Pay({}, {{3, foreign}});
    const CBlock block = chain.Connect({Coinbase(foreign), other, payment}).data;
    ASSERT_EQ(Trusted(), 2);
    EXPECT_EQ(CallText(removeprunedfunds(), "[" + Quoted(payment->GetHash()) + "]"), "null");
    EXPECT_EQ(Trusted(), 0);
    EXPECT_EQ(CallError(removeprunedfunds(), "[" + Quoted(payment->GetHash()) + "]"),
              "-4 Transaction " + payment->GetHash().ToString() + " does not belong to this wallet");

    const std::string proof = ProofOf(block, payment);
    for (int round = 0; round < 2; ++round) {
        // An extra byte after the proof is tolerated, and the second round shows that a repeated
        // import does not double the balance.
        EXPECT_EQ(CallText(importprunedfunds(), Params(payment, proof + "00")), "null");
        EXPECT_EQ(Trusted(), 2);
    }
    // The position counts from 0: coinbase, other, payment, so the payment is at 2.
    EXPECT_EQ(std::get<TxConfirmed>(Find(payment).m_state), (TxConfirmed{block.GetHash(), 1, 2}));

    std::string forged = proof;
    // A byte takes two hex digits, so index 180 falls on byte 90.
    forged[2 * 90] ^= 1; // in the first hash of the tree
    const std::tuple<TransactionRef, std::string, std::string> cases[]{
        {payment, forged, "-5 Something wrong with merkleblock"},
        {payment, ProofOf(block, other), "-5 Transaction given doesn't exist in proof"},
        {other, ProofOf(block, other), "-5 No addresses in wallet correspond to included transaction"},
        {payment, "x", "-8 proof must be hexadecimal string (not 'x')"},
    };
    for (const auto& [tx, its_proof, error] : cases) {
        EXPECT_EQ(CallError(importprunedfunds(), Params(tx, its_proof)), error);
    }
    // The proof is still sound, but its block has left the chain.
    chain.DisconnectTip();
    EXPECT_EQ(CallError(importprunedfunds(), Params(payment, proof)), "-5 Block not found in chain");
}

} // namespace
} // namespace wallet
