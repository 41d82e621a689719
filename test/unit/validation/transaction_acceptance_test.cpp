/*
 * Submits single transactions to the mempool of a regtest chain and checks the verdicts: ordinary
 * entry, refusals with their reasons, replacement, and the special treatment of inputs that carry
 * a P2QR signature and key. Submit() gives the whole result and Verdict() a text, which is
 * "accepted" or the reason. A refused transaction must not get in the way of later ones, so
 * several tests spend the same coin again after a refusal. Fee estimation is observed through an
 * interface that exists before the chain fixture is built.
 */
#include "kernel/validation_signals.h"
#include "script/p2qr_scripts.h"
#include "test/support/direct_task_runner.h"
#include "test/unit/net/captured_log.h"
#include "test/unit/validation/mempool_chain_fixture.h"

#include <functional>
#include <limits>

using Result = MempoolAcceptResult::ResultType;
using TransactionAcceptance = MempoolChainTest;

TEST_F(TransactionAcceptance, AGoodTransactionEntersOnceAndLeavesWithItsBlock)
{
    const CMutableTransaction tx = RegtestChain::Spend(*coins[0], 1'000);
    const MempoolAcceptResult tested = Submit(tx, /*test_accept=*/true);
    EXPECT_EQ(tested.m_result_type, Result::ACCEPTED);
    EXPECT_FALSE(IsPending(tx));

    const MempoolAcceptResult result = Submit(tx);
    ASSERT_EQ(result.m_result_type, Result::ACCEPTED) << result.m_tx_state.ToString();
    EXPECT_EQ(result.m_fee_paid, 1'000);
    EXPECT_EQ(result.m_virtual_size, TransactionWeight(CTransaction{tx}) / 4);
    EXPECT_EQ(Verdict(tx), "txn-already-in-mempool");

    // Once it is mined, its own outputs are among the coins. They are noticed before the spent
    // input, so the reason is not a missing input.
    chain.Mine({MakeTransactionRef(tx)});
    EXPECT_EQ(mempool.size(), 0U);
    EXPECT_EQ(Verdict(tx), "txn-already-known");
}

TEST_F(TransactionAcceptance, EveryRefusalHasItsReason)
{
    const CMutableTransaction good = RegtestChain::Spend(*coins[0], 1'000);
    CMutableTransaction pending = RegtestChain::Spend(*coins[1], 1'000);
    // It stays in the mempool for the conflict case and is the one entry counted at the end.
    ASSERT_EQ(Verdict(pending), "accepted");
    const TransactionRef immature = chain.Mine()->vtx[0];

    struct Case {
        const char* reason;
        std::function<void(CMutableTransaction&)> change;
    };
    // Each case changes a fresh copy of the good transaction. Raising the output by 999 leaves a
    // fee of 1, and the conflict fails even with fifty times the fee because the pending
    // transaction was not made replaceable.
    const std::vector<Case> cases{
        {"coinbase",
         [](auto& tx) {
             tx.vin = {CTxIn{COutPoint{}, CScript{} << OP_1 << OP_1}};
         }},
        {"version", [](auto& tx) { tx.version = 4; }},
        {"bad-txns-inputs-missingorspent", [](auto& tx) { tx.vin[0].prevout.n = 7; }},
        {"non-final",
         [&](auto& tx) {
             // The lock time counts only while some input's sequence is not final. A transaction
             // may enter blocks above its lock time; the next block has height tip + 1, so this
             // one is too early by one.
             tx.vin[0].nSequence = 0;
             tx.nLockTime = chain.Tip()->nHeight + 1;
         }},
        {"non-BIP68-final", [&](auto& tx) { tx.vin[0].nSequence = chain.Tip()->nHeight + 1; }},
        {"unexpected-witness", [](auto& tx) { tx.vin[0].scriptWitness.stack = {{1}}; }},
        {"min relay fee not met", [](auto& tx) { tx.vout[0].nValue += 999; }},
        {"txn-mempool-conflict", [&](auto& tx) { tx = RegtestChain::Spend(*coins[1], 50'000); }},
        {"bad-txns-premature-spends-coinbase", [&](auto& tx) { tx = RegtestChain::Spend(*immature, 1'000); }},
        {"mandatory-script-verify-flag-failed (Script evaluated without error but finished with a "
         "false/empty top stack element)",
         [](auto& tx) { tx.vin[0].scriptSig = CScript{}.AppendPushData(CScript{} << OP_0); }},
    };
    for (const Case& example : cases) {
        CMutableTransaction tx = good;
        example.change(tx);
        EXPECT_EQ(Submit(tx).m_tx_state.GetRejectReason(), example.reason);
    }
    EXPECT_EQ(mempool.size(), 1U);
}

// Two coinbases of the first blocks may be alike, and then so may be what spends them.
TEST_F(TransactionAcceptance, ACopyOfAnUnspentTransactionIsRefused)
{
    const CMutableTransaction tx = RegtestChain::Spend(*coins[0], 1'000);
    {
        const UniqueLock lock{cs_main};
        CCoinsViewCache& coins_tip = chain.ActiveChainstate().CoinsTip();
        // Places the output of this very transaction among the coins, as if a copy of it had been
        // mined at height 5.
        coins_tip.InsertCoin({tx.GetHash(), 0}, {tx.vout[0], 5, false}, /*possible_overwrite=*/false);
    }
    EXPECT_EQ(Verdict(tx), "txn-already-known");
}

// The disk was full when the chain was to follow. Calls that have waited for it come before the node has
// stopped.
TEST_F(TransactionAcceptance, NobodyFallsOverCoinsThatAreAheadOfTheChain)
{
    const auto block = chain.MakeBlock(*chain.Tip());
    const UniqueLock lock{cs_main};
    // The coins now name a block that the chain does not have as its tip. Both calls must report
    // an error of the node and not blame the transaction or the block.
    chain.ActiveChainstate().CoinsTip().SetBestBlock(block->GetHash());
    EXPECT_TRUE(Submit(RegtestChain::Spend(*coins[0], 1'000)).m_tx_state.IsError());
    BlockValidationState state;
    EXPECT_FALSE(TestBlockValidity(state, chain.ActiveChainstate(), *block, chain.Tip()));
    EXPECT_TRUE(state.IsError());
}

TEST_F(TransactionAcceptance, ARefusedTransactionLeavesNoCoinsInTheCache)
{
    // The flush empties the cache, so the coin can get there through the refused transaction
    // alone. The refusal has to take it out again, otherwise worthless transactions could fill the
    // memory.
    chain.ActiveChainstate().ForceFlushStateToDisk();
    CMutableTransaction tx = RegtestChain::Spend(*coins[0], 10);
    EXPECT_NE(Verdict(tx), "accepted");
    const UniqueLock lock{cs_main};
    EXPECT_FALSE(chain.ActiveChainstate().CoinsTip().HaveCachedCoin(tx.vin[0].prevout));
}

TEST_F(TransactionAcceptance, AReplacementPaysForWhatItReplacesAndForItself)
{
    const CMutableTransaction original = Replaceable(RegtestChain::Spend(*coins[0], 10'000));
    const CMutableTransaction child = RegtestChain::Spend(CTransaction{original}, 5'000);
    ASSERT_EQ(Verdict(original), "accepted");
    ASSERT_EQ(Verdict(child), "accepted");

    // The original and its child pay 15,000 together. An offer of 15,010 leaves 10 for its own
    // relay, one of 16,000 leaves 1,000.
    const MempoolAcceptResult refused = Submit(RegtestChain::Spend(*coins[0], 15'010));
    EXPECT_EQ(refused.m_tx_state.GetResult(), TxValidationResult::TX_RECONSIDERABLE);
    EXPECT_EQ(refused.m_tx_state.GetRejectReason(), "insufficient fee");
    EXPECT_TRUE(refused.m_feerate_used);

    constexpr CAmount MOST = std::numeric_limits<CAmount>::max();
    // Added to the child's 5,000 this would overflow a CAmount. The sum has to stay large enough
    // to refuse the replacement, and the opposite change has to make the replacement possible
    // again.
    mempool.PrioritiseTransaction(child.GetHash(), MOST);
    EXPECT_NE(Verdict(RegtestChain::Spend(*coins[0], 16'000)), "accepted");
    mempool.PrioritiseTransaction(child.GetHash(), -MOST);
    const MempoolAcceptResult replaced = Submit(RegtestChain::Spend(*coins[0], 16'000));
    EXPECT_EQ(replaced.m_result_type, Result::ACCEPTED);
    EXPECT_EQ(replaced.m_replaced_txs.size(), 2U);
    EXPECT_FALSE(IsPending(original) || IsPending(child));
}

TEST_F(TransactionAcceptance, AKeySpendPaysForItsDiscountedSize)
{
    const P2QRTestKey key{5};
    const TransactionRef funding = FundScript(*coins[0], GetScriptForP2QR(key.Program()));
    // About 85 bytes remain, and 68 stand for signature and key; the whole is larger than 7,300.
    const CMutableTransaction tx = SpendWithKey(*funding, key, {COIN - 200, GetScriptForP2QR(key.Program())});
    const MempoolAcceptResult result = Submit(tx);
    EXPECT_EQ(result.m_result_type, Result::ACCEPTED) << result.m_tx_state.ToString();
    // The size reported is the full one; the discount shows in the small fee that suffices.
    EXPECT_GT(result.m_virtual_size, 7'300);
}

namespace {

// Remembers the sizes by which fees are estimated.
class AnnouncedSizes : public CValidationInterface
{
protected:
    // Unregistering happens in the destructor's body, while the member announcements still exists.
    AnnouncedSizes() { announcements.RegisterValidationInterface(this); }
    ~AnnouncedSizes() { announcements.UnregisterValidationInterface(this); }

    void TransactionAddedToMempool(const NewMempoolTransactionInfo& info, uint64_t) override
    {
        entered = info.virtual_size;
    }
    void MempoolTransactionsRemovedForBlock(const std::vector<RemovedMempoolTransactionInfo>& removed,
                                            uint32_t) override
    {
        if (!removed.empty()) mined = removed.front().virtual_size;
    }

    ValidationSignals announcements{std::make_unique<DirectTaskRunner>()};
    int64_t entered{0};
    int64_t mined{0};
};

// AnnouncedSizes has to be the first base: the fixture gets the address of announcements while it
// is built, and is destroyed before it.
class EstimatedTransactions : public AnnouncedSizes, public MempoolChainTest
{
protected:
    EstimatedTransactions() : MempoolChainTest{{.check_ratio = 1, .signals = &announcements}} {}
};

} // namespace

TEST_F(EstimatedTransactions, CountTheSizeThatWalletsPayFor)
{
    const P2QRTestKey key{5};
    const CScript script = GetScriptForP2QR(key.Program());
    const TransactionRef funding = FundScript(*coins[0], script);
    const CMutableTransaction tx = SpendWithKey(*funding, key, {COIN - 10'000, script});
    // The two pushes take 4,627 + 3 + 2,592 + 3 = 7,225 bytes. A quarter of that is 1,806.25,
    // rounded up to 1,807, and the other 96 bytes count in full.
    ASSERT_EQ(Verdict(tx), "accepted");
    // Signature and key have 4,627 and 2,592 bytes, each behind a push of three, and count a quarter.
    EXPECT_EQ(entered, 1'807 + 96);
    chain.Mine({MakeTransactionRef(tx)});
    EXPECT_EQ(mined, entered);
}

TEST_F(TransactionAcceptance, ALongInputMustBeTheKeySpendThatItClaims)
{
    const P2QRTestKey key{5};
    const CScript script = GetScriptForP2QR(key.Program());
    const TransactionRef funding = FundScript(*coins[0], script);
    const CMutableTransaction good = SpendWithKey(*funding, key, {COIN - 10'000, script});

    CMutableTransaction bad_signature = good;
    // One flipped bit leaves the lengths of both pushes right, so the input passes the check of
    // its form and fails in the script.
    bad_signature.vin[0].scriptSig[100] ^= 1;
    EXPECT_EQ(Submit(bad_signature).m_tx_state.GetRejectReason(),
              "mandatory-script-verify-flag-failed (Script evaluated without error but finished with a "
              "false/empty top stack element)");
    CMutableTransaction three_pushes = good;
    three_pushes.vin[0].scriptSig.AppendPushData(std::vector<unsigned char>{7});
    EXPECT_EQ(Submit(three_pushes).m_tx_state.GetRejectReason(), "quor_vane-p2qr-scriptsig-format");
    // Its other outputs are judged like those of any transaction.
    CMutableTransaction unknown_lock =
        SpendWithKey(*funding, key, {COIN - 10'000, GetScriptForP2QRTimeLock(key.Program(), {.version = 2})});
    EXPECT_EQ(Submit(unknown_lock).m_tx_state.GetRejectReason(), "scriptpubkey");

    // The output is P2SH, but the pushes carry no redeem script.
    CMutableTransaction carried = RegtestChain::Spend(*coins[1], 10'000);
    carried.vin[0].scriptSig = good.vin[0].scriptSig;
    EXPECT_EQ(Verdict(carried), "quor_vane-p2qr-p2sh-scriptsig-format, expected at least 3 pushes for "
                                "P2SH-carried QUORVANE_P2QR spend, got 2");
    // None of the refusals has touched the coin, so the good spend still enters.
    EXPECT_EQ(Verdict(good), "accepted");
}

// Anybody can send any number of them.
TEST_F(TransactionAcceptance, InventedTransactionsFillNoLog)
{
    CMutableTransaction tx = RegtestChain::Spend(*coins[0], 0);
    // Output 7 does not exist, so both attempts are refused, the first with a large input and the
    // second with 2,400 outputs besides.
    tx.vin[0].prevout.n = 7;
    const CapturedLog log;
    // With the categories off, what remains is what gets logged without any of them.
    GlobalLog().DeactivateCategory(LogCategory::ALL);
    tx.vin[0].scriptSig = CScript{}.AppendPushData(std::vector<unsigned char>(8'000));
    EXPECT_EQ(Verdict(tx), "bad-txns-inputs-missingorspent");
    tx.vout.assign(2'400, {COIN / 100, GetScriptForP2QR(P2QRTestKey{5}.Program())});
    EXPECT_EQ(Verdict(tx), "bad-txns-inputs-missingorspent");
    EXPECT_EQ(log.Text().find("tx="), std::string::npos);
}

// The disk would be busy for long with the coins of others that anybody can name.
TEST_F(TransactionAcceptance, TheFirstP2QRCoinWithoutASignatureIsTheLastThatIsRead)
{
    const CScript script = GetScriptForP2QR(P2QRTestKey{5}.Program());
    const TransactionRef funding = FundScript(*coins[0], script);
    CMutableTransaction tx = RegtestChain::Spend(*coins[1], 10'000);
    tx.vin.resize(20);
    // Input 0 names an ordinary coin, input 1 a P2QR coin without a signature. With twenty inputs
    // the search still goes on until a coin is missing.
    for (uint32_t i = 1; i < 20; ++i) tx.vin[i].prevout = {funding->GetHash(), i - 1};
    EXPECT_EQ(Verdict(tx), "bad-txns-inputs-missingorspent");
    // With the twenty-first input the P2QR coin at input 1 decides, before a missing one is met.
    tx.vin.emplace_back().prevout = {funding->GetHash(), 99};
    EXPECT_EQ(Verdict(tx),
              "bad-txns-missing-p2qr-signature, an input that spends a P2QR coin has no signature");
}

// A rule of relay alone refuses them, after all other scripts were run.
TEST_F(TransactionAcceptance, WhoSendsManyScriptsThatFailIsToBlame)
{
    CMutableTransaction funding = RegtestChain::Spend(*coins[0], 1'000);
    funding.vout.assign(21, {COIN, AnyoneCanSpendScript()});
    chain.Mine({MakeTransactionRef(funding)});
    CMutableTransaction tx = RegtestChain::Spend(*coins[1], 10'000);
    tx.vin.clear();
    for (uint32_t i = 0; i < 20; ++i) tx.vin.emplace_back(funding.GetHash(), i, AnyoneCanSpendInput());
    tx.vout[0].nValue = COIN;
    // The additional OP_1 leaves a second element on the stack, which consensus allows and relay
    // does not.
    const CScript unclean = ScriptFromParts(OP_1, AnyoneCanSpendInput());
    tx.vin[19].scriptSig = unclean;
    EXPECT_EQ(Submit(tx).m_tx_state.GetResult(), TxValidationResult::TX_NOT_STANDARD);
    // With 20 inputs the unclean script is merely non-standard; with 21 the same script is
    // reported like a broken consensus rule, so that the sender is to blame.
    tx.vin.emplace_back(funding.GetHash(), 20, AnyoneCanSpendInput());
    EXPECT_EQ(Submit(tx).m_tx_state.GetResult(), TxValidationResult::TX_CONSENSUS);

    // Nor need there be many inputs.
    tx.vin.resize(1);
    tx.vin[0].scriptSig = unclean;
    const std::vector<unsigned char> key_hash(20);
    // One input, but 21 outputs with an OP_CHECKSIG each, which lead to the same verdict. Together
    // they are worth 0.21 COIN, less than the COIN that is spent.
    tx.vout.assign(21,
                   {COIN / 100, ScriptFromParts(OP_DUP, OP_HASH160, key_hash, OP_EQUALVERIFY, OP_CHECKSIG)});
    EXPECT_EQ(Submit(tx).m_tx_state.GetResult(), TxValidationResult::TX_CONSENSUS);
}

TEST_F(TransactionAcceptance, OnlyMovesToKeysMayExceedTheOrdinaryWeight)
{
    const P2QRTestKey key{5};
    const CScript script = GetScriptForP2QR(key.Program());
    const TransactionRef funding = FundScript(*coins[0], script);
    P2QRSpendExample spend{script};
    spend.spent = {funding->vout[0]};
    spend.tx.vin[0].prevout = {funding->GetHash(), 0};
    spend.tx.vout.assign(2'400, {COIN / 10'000, script});
    ASSERT_GT(TransactionWeight(CTransaction{spend.tx}), 400'000);
    // Signing comes last because the signature covers the outputs. They exceed the ordinary weight
    // even without it, as the line above makes sure.
    spend.SignWith(key);

    CMutableTransaction ordinary_coin = RegtestChain::Spend(*coins[1], 0);
    ordinary_coin.vout = spend.tx.vout;
    CMutableTransaction mixed = ordinary_coin;
    // One output that is no P2QR script puts the transaction back under the ordinary size limit.
    mixed.vout.back().scriptPubKey = AnyoneCanSpendScript();
    EXPECT_EQ(Verdict(mixed), "tx-size");
    const std::string refused =
        "bad-txns-large-ordinary-input, a transaction above weight 400000 needs a P2QR "
        "signature for each input";
    EXPECT_EQ(Verdict(ordinary_coin), refused);
    // Nor does a long P2QR input beside it help.
    ordinary_coin.vin.push_back(spend.tx.vin[0]);
    EXPECT_EQ(Verdict(ordinary_coin), refused);
    // Nobody looks for its coins first, of which there may be a million.
    ordinary_coin.vin[0].prevout.n = 7;
    EXPECT_EQ(Verdict(ordinary_coin), refused);
    EXPECT_EQ(Verdict(spend.tx), "accepted");
}
