/*
 * Funds four kinds of outputs in one transaction and spends them through a running node, with a
 * forged signature refused before the good one is taken. Block heights steer the order of steps:
 * the mempool judges a transaction as part of the block after the tip, so the funding must wait
 * for the time-lock rules and one of the spends for its own height.
 */
#include "test/functional/node_blocks.h"
#include "test/functional/node_process.h"
#include "test/support/regtest_chain.h"
#include "test/unit/consensus/p2qr_example.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::EndsWith;
using testing::HasSubstr;

namespace {

constexpr int RULES_HEIGHT = 103; // of time locks
constexpr int UNLOCK_HEIGHT = 106;

class P2QRPayments : public testing::Test
{
protected:
    // Empty when the mempool takes the transaction.
    std::string Send(const CMutableTransaction& tx) const
    {
        try {
            node.Call("sendrawtransaction", HexOf(tx));
            return "";
        } catch (const RpcError& error) {
            return error.what();
        }
    }

    const NodeProcess node{{"-zeip3activationheight=" + std::to_string(RULES_HEIGHT)}};
    const P2QRTestKey key{0};
    const TwoOfThree vault;
};

} // namespace

TEST_F(P2QRPayments, EveryKindOfCoinIsSpentByItsKeysAlone)
{
    // 103 - 2 = 101 blocks make 102 the next one, just short of the rules, while the coin of block
    // 1 is already mature.
    node.Mine(RULES_HEIGHT - 2);
    const CScript native = GetScriptForP2QR(key.Program());
    // What is held back from the first output pays for the four outputs of one COIN added below
    // and leaves a fee of 100,000.
    CMutableTransaction funding = RegtestChain::Spend(*BlockAt(node, 1).vtx[0], 4 * COIN + 100'000);
    for (const CScript& script : {native, GetScriptForP2SHCarriedP2QR(key.Program()),
                                  GetScriptForP2QRTimeLock(key.Program(), {.lock_value = UNLOCK_HEIGHT}),
                                  GetScriptForP2QR(vault.Program())}) {
        funding.vout.emplace_back(COIN, script);
    }
    EXPECT_THAT(Send(funding), HasSubstr("bad-txns-timelock-output-premature"));
    node.Mine(1);
    ASSERT_EQ(Send(funding), "");
    node.Mine(1);

    std::vector<P2QRSpendExample> spends;
    for (uint32_t n = 1; n <= 4; ++n) {
        P2QRSpendExample& spend = spends.emplace_back(funding.vout[n].scriptPubKey);
        spend.tx.vin[0].prevout = {funding.GetHash(), n};
        spend.tx.vout = {{COIN - 100'000, AnyoneCanSpendScript()}};
    }
    spends[0].SignWith(key);
    spends[1].SetPushes({spends[1].Sign(key), key.public_key, Bytes(native.begin(), native.end())});
    spends[2].SignWith(key);
    spends[3].SetPushes(vault.Pushes(spends[3]));

    EXPECT_THAT(Send(spends[2].tx), HasSubstr("bad-txns-timelock-not-met"));
    // The height is 103 here, so 106 - 1 - 103 = 2 blocks bring the tip to 105 and make 106 the
    // next.
    node.Mine(UNLOCK_HEIGHT - 1 - node.Height());
    for (const P2QRSpendExample& spend : spends) {
        CMutableTransaction forged = spend.tx;
        // One flipped bit spoils the signature. The forgery goes first, because the good spend,
        // once in the mempool, would conflict with it.
        forged.vin[0].scriptSig[100] ^= 1;
        EXPECT_THAT(Send(forged), EndsWith("ML-DSA-87 signature verification failed"));
        EXPECT_EQ(Send(spend.tx), "");
    }
    EXPECT_EQ(node.Call("getblock", node.Mine(1))["tx"].size(), 5u);
}
