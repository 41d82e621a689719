/*
 * Replaces wallet payments by ones with a higher fee and checks fee, inputs, outputs and the text
 * of refusals. Pay sends and commits a payment, then Create builds its replacement into members
 * that the whole test shares. SignBumpTransaction and CommitBumpTransaction take it from there,
 * and committing moves the replacement out, so a further commit needs a new Create. Many expected
 * fees rest on a payment of 1,946 bytes at 10 quarks a byte, which makes 19,460, and on an
 * incremental fee of 7,364.
 */
#include "wallet/spend/fee_bumping.h"

#include "test/unit/wallet/spend/spending_wallet.h"
#include "wallet/address_handout.h"

#include <algorithm>

namespace wallet {
namespace {

using feebumper::BumpResult;

class FeeBumpingTest : public SpendingTest
{
protected:
    // Hides the Pay of WalletTest, which builds a bare transaction from given inputs; tests that
    // need that one name its class. The wallet must have coins enough, as the payment is used at
    // once.
    uint256 Pay(const std::vector<SpendRecipient>& recipients)
    {
        const auto payment = Send(recipients);
        Commit(*payment);
        return payment->tx->GetHash();
    }
    BumpResult Create(const uint256& txid, const std::vector<CTxOut>& outputs = {},
                      std::optional<uint32_t> change_index = {})
    {
        return feebumper::CreateBumpTransaction(*wallet, txid, settings, errors, old_fee, new_fee,
                                                replacement, true, outputs, change_index);
    }
    // Several calls in a test share the vector, so the last entry is the one that belongs to the
    // latest failure.
    std::string Error() const { return errors.empty() ? "" : errors.back().untranslated; }

    std::vector<bilingual_str> errors;
    CAmount old_fee{0}, new_fee{0};
    CMutableTransaction replacement;
};

TEST_F(FeeBumpingTest, AReplacementPaysForItsSizeAndForThePlaceItTakes)
{
    AddCoin(50 * COIN);
    const uint256 txid = Pay({To(payee, COIN)});
    ASSERT_EQ(Create(txid), BumpResult::Ok) << Error();
    EXPECT_EQ(old_fee, 19'460);
    // 5 quarks more for each of 1,946 bytes, and one that rounding costs.
    EXPECT_NEAR(new_fee, 19'460 + 9'730, 3);
    // The least a replacement may pay is the old fee and the incremental fee, 26,824 together. The
    // 29,190 expected above clears it.
    EXPECT_GE(new_fee, 19'460 + 7'364);
    // The old change pays for it.
    ASSERT_EQ(replacement.vout.size(), 2);
    EXPECT_TRUE(std::any_of(replacement.vout.begin(), replacement.vout.end(),
                            [](const CTxOut& output) { return output.nValue == COIN; }));

    ASSERT_TRUE(feebumper::SignBumpTransaction(*wallet, replacement));
    uint256 new_txid;
    ASSERT_EQ(feebumper::CommitBumpTransaction(*wallet, txid, std::move(replacement), errors, new_txid),
              BumpResult::Ok);
    EXPECT_FALSE(feebumper::TransactionCanBeBumped(*wallet, txid));
    EXPECT_TRUE(feebumper::TransactionCanBeBumped(*wallet, new_txid));
    // The old payment remembers its successor after the commit, so a second bump is refused and
    // names it.
    EXPECT_EQ(Create(txid), BumpResult::WalletError);
    EXPECT_EQ(Error(), "Cannot bump transaction " + txid.GetHex() +
                           " which was already bumped by transaction " + new_txid.GetHex());
}

TEST_F(FeeBumpingTest, TheLastPaymentOfAFullFamilyCanBeRaised)
{
    AddCoin(50 * COIN);
    const uint256 first = Pay({To(payee, COIN)});
    for (uint32_t i = 0; i < 2; ++i) {
        // Both outputs of the first payment become coins, so the change is among them whichever
        // index it has.
        chain.coins[{first, i}] = UnspentCoin{wallet->GetWalletTx(first)->tx->vout[i], 1, false};
    }
    const uint256 last = Pay({To(payee, COIN)}); // from the change
    // The limit falls only after both payments are out, so it bears on the replacement alone. That
    // takes the place of the last payment and adds none to the family.
    chain.max_family_size = 0;
    EXPECT_EQ(Create(last), BumpResult::Ok) << Error();
}

TEST_F(FeeBumpingTest, ARefusedReplacementChangesNothing)
{
    wallet->SetWalletFlag(WALLET_FLAG_AVOID_REUSE);
    AddCoin();
    const uint256 txid = Pay({To(payee, COIN - 30'000)}); // without change
    const CScript untouched = NewP2QRScript();
    // With no change to draw on, the replacement must take in this second coin. Its script is
    // fresh, so a mark of use could come only from the commit that is refused below.
    AddCoin(COIN, untouched);
    ASSERT_EQ(Create(txid), BumpResult::Ok) << Error();
    EXPECT_EQ(replacement.vin.size(), 2);
    const size_t transactions = wallet->Transactions().size();
    chain.refusal = "too many potential replacements";
    bool any_heard = false;
    // Connected after the payment and after Create, so only a notice from the refused commit could
    // set the flag.
    wallet->NotifyTransactionUpdated.connect([&](const uint256&, ChangeType) { any_heard = true; });
    uint256 new_txid;
    EXPECT_EQ(feebumper::CommitBumpTransaction(*wallet, txid, std::move(replacement), errors, new_txid),
              BumpResult::WalletError);
    EXPECT_EQ(Error(), "The replacement was refused: too many potential replacements");
    EXPECT_FALSE(any_heard);
    EXPECT_EQ(wallet->Transactions().size(), transactions);
    EXPECT_FALSE(wallet->IsUsedDestinationScript(untouched));
    EXPECT_TRUE(feebumper::TransactionCanBeBumped(*wallet, txid));
}

TEST_F(FeeBumpingTest, AReplacementThatWaitedCancelsNoOtherPayment)
{
    AddCoin();
    const uint256 txid = Pay({To(payee, COIN - 30'000)}); // without change
    AddCoin();
    ASSERT_EQ(Create(txid), BumpResult::Ok) << Error();
    ASSERT_EQ(replacement.vin.size(), 2);
    ASSERT_TRUE(feebumper::SignBumpTransaction(*wallet, replacement));
    // The replacement is not committed yet, so its second coin still counts as free and this
    // payment takes it. The commit must notice, or it would conflict with this payment.
    Pay({To(payee, COIN / 2)});
    uint256 new_txid;
    EXPECT_EQ(feebumper::CommitBumpTransaction(*wallet, txid, std::move(replacement), errors, new_txid),
              BumpResult::MiscError);
    EXPECT_EQ(Error(), "Some coins of the replacement were spent in the meantime. Please try again.");
    EXPECT_TRUE(feebumper::TransactionCanBeBumped(*wallet, txid));
}

TEST_F(FeeBumpingTest, AFeeRateOfTheUserMustPayForTheReplacement)
{
    AddCoin();
    const uint256 txid = Pay({To(payee, COIN / 2)});
    // 13 quarks for each of 1,946 bytes make 25,298, below the 26,824 required. The 14 tried next
    // make 27,244 and pass.
    settings.m_fee_rate = CFeeRatePerKvB{13'000};
    EXPECT_EQ(Create(txid), BumpResult::InvalidParameter);
    EXPECT_EQ(Error(), "Insufficient total fee 0.00025298, must be at least 0.00026824 (oldFee 0.0001946 + "
                       "incrementalFee 0.00007364)");
    settings.m_fee_rate = CFeeRatePerKvB{14'000};
    EXPECT_EQ(Create(txid), BumpResult::Ok) << Error();
    EXPECT_EQ(new_fee, 14 * 1'946);
    // One coin for each 1,000 bytes would make a fee of 1.946 coins, nearly four times the
    // payment.
    settings.m_fee_rate = CFeeRatePerKvB{COIN};
    EXPECT_EQ(Create(txid), BumpResult::WalletError);
}

TEST_F(FeeBumpingTest, AncestorsDoNotRaiseThePaymentsOwnRate)
{
    AddCoin();
    // A parent of the payment's size that paid 10 quarks for each byte.
    chain.ancestor_bump_fee = [](CFeeRatePerKvB rate) {
        // At 15 quarks a byte the parent lacks 29,190 - 19,460 = 9,730; at 10 or less it lacks
        // nothing.
        return std::max<CAmount>(rate.FeeFor(1'946) - 19'460, 0);
    };
    uint256 txid = Pay({To(payee, COIN / 2)});
    // The first bump goes to 15 quarks a byte: 29,190 for the payment and 9,730 for the parent
    // make 38,920. Divided by the payment's size alone that would look like 20, and the second
    // bump would aim at 25. It must aim at 20 instead, and pay 38,920 + 19,460 = 58,380.
    for (int i = 1; i <= 5; ++i) {
        ASSERT_EQ(Create(txid), BumpResult::Ok) << Error();
        // 5 quarks more for each byte of both.
        EXPECT_NEAR(new_fee, 19'460 * (i + 1), 10 * i);
        ASSERT_TRUE(feebumper::SignBumpTransaction(*wallet, replacement));
        uint256 new_txid;
        ASSERT_EQ(feebumper::CommitBumpTransaction(*wallet, txid, std::move(replacement), errors, new_txid),
                  BumpResult::Ok);
        txid = new_txid;
    }
}

TEST_F(FeeBumpingTest, AnotherCoinDoesNotLowerTheRateOfThePlainSize)
{
    AddCoin(COIN, ScriptForDestination(*wallet->GetNewP2QRTimeLockDestination(false, 2, "")));
    Mine(2);
    // Taking the fee from the amount leaves no change, so the replacement needs the coin added
    // next.
    const uint256 txid = Pay({To(payee, COIN, /*subtract_fee=*/true)});
    AddCoin();
    ASSERT_EQ(Create(txid), BumpResult::Ok) << Error();
    ASSERT_EQ(replacement.vin.size(), 2);
    ASSERT_TRUE(feebumper::SignBumpTransaction(*wallet, replacement));
    // The size is that of the signed replacement, so the fee is held against real bytes and not
    // against an estimate.
    const CAmount size = CTransaction{replacement}.TotalSerializedSize();
    EXPECT_GT(new_fee, 10 * size);
}

TEST_F(FeeBumpingTest, AFullMempoolKeepsTheReplacement)
{
    AddCoin();
    const uint256 txid = Pay({To(payee, COIN / 2)});
    chain.pool_fee_rate = CFeeRatePerKvB{9'000};
    ASSERT_EQ(Create(txid), BumpResult::Ok) << Error();
    // The mempool counts the payment as 7,364 and not as its 1,946 bytes, so a rate of 9 asks for
    // 66,276 quarks.
    EXPECT_GE(new_fee, 9 * 7'364);
    // 30 quarks for each of 1,946 bytes make 58,380, short of those 66,276.
    settings.m_fee_rate = CFeeRatePerKvB{30'000};
    EXPECT_EQ(Create(txid), BumpResult::WalletError);
    // 9 x 7,364 quarks for 1,946 bytes.
    EXPECT_EQ(Error(),
              "New fee rate (0.0003) is lower than the minimum fee rate (0.00034058) to get into the "
              "mempool -- ");
}

TEST_F(FeeBumpingTest, AReplacementToOneselfHasOneOutput)
{
    AddCoin();
    settings.m_fee_rate = CFeeRatePerKvB{30'000};
    // The recipient is a change script of the wallet itself, so its output could pass for payment
    // and change alike. The replacement must not carry it twice.
    const uint256 txid = Pay({To(*NewNativeP2QRChangeScript(*wallet), COIN, /*subtract_fee=*/true)});
    settings.m_fee_rate.reset();
    ASSERT_EQ(Create(txid), BumpResult::Ok) << Error();
    EXPECT_EQ(replacement.vout.size(), 1);
}

TEST_F(FeeBumpingTest, WhatCannotBeReplacedSaysWhy)
{
    AddCoin();
    EXPECT_EQ(Create(uint256{}), BumpResult::InvalidAddressOrKey);

    const uint256 mined = Pay({To(payee, COIN / 2)});
    const TransactionRef payment = chain.pool.at(mined);
    // The effect of the block on the coins is set by hand: the spent coin goes and the outputs
    // come in, which gives the later payments their funds.
    chain.coins.clear();
    for (uint32_t i = 0; i < payment->vout.size(); ++i) {
        chain.coins[{mined, i}] = UnspentCoin{payment->vout[i], 2, false};
    }
    chain.Connect({payment});
    EXPECT_EQ(Create(mined), BumpResult::WalletError);
    EXPECT_EQ(Error(), "Transaction has been mined, or is conflicted with a mined transaction");

    settings.m_rbf = false;
    const uint256 final = Pay({To(payee, COIN / 4)});
    EXPECT_EQ(Create(final), BumpResult::WalletError);
    EXPECT_EQ(Error(), "Transaction is not BIP 125 replaceable");
    settings.m_rbf.reset();
    // Spends the change of the payment before it. That one is still not replaceable, yet the
    // answer now names the descendant, so descendants are checked first.
    Pay({To(payee, COIN / 8)});
    EXPECT_EQ(Create(final), BumpResult::InvalidParameter);
    EXPECT_EQ(Error(), "Transaction has descendants in the wallet");
}

TEST_F(FeeBumpingTest, WhatWasGivenUpOrHasARivalIsNotReplaced)
{
    AddCoin();
    // The refusal keeps both payments of this test out of the mempool, so the first can be
    // abandoned and the second left waiting.
    chain.refusal = "fee too low";
    const uint256 txid = Pay({To(payee, COIN / 2)});
    ASSERT_TRUE(wallet->AbandonTransaction(txid));
    EXPECT_EQ(Create(txid), BumpResult::WalletError);
    EXPECT_EQ(Error(), "Cannot bump a transaction that was abandoned");

    const uint256 waiting = Pay({To(payee, COIN / 2)});
    // The rival spends the first input of the waiting payment and enters the mempool directly,
    // past the refusal.
    const TransactionRef rival =
        WalletTest::Pay({wallet->GetWalletTx(waiting)->tx->vin[0].prevout}, {{1, payee}});
    chain.AddToMempool(rival);
    EXPECT_EQ(Create(waiting), BumpResult::WalletError);
    EXPECT_EQ(Error(), "Transaction conflicts with another one in the mempool: " + rival->GetHash().GetHex());
}

TEST_F(FeeBumpingTest, APaymentThatOthersMustSignIsNotReplaced)
{
    const uint256 own = wallet->GetNewP2QRDestination("")->program;
    // Two signatures are required, and the wallet cannot give both.
    const COutPoint coin =
        AddCoin(COIN, GetScriptForP2QR(*wallet->AddP2QRMultisig(2, {own, uint256{}}, "vault")));
    CMutableTransaction payment{*WalletTest::Pay({coin}, {{1, payee}})};
    // Sequence 0 signals replaceability, so the refusal can only come from the vault.
    payment.vin[0].nSequence = 0;
    chain.AddToMempool(MakeTransactionRef(payment));
    EXPECT_FALSE(feebumper::TransactionCanBeBumped(*wallet, payment.GetHash()));
    EXPECT_EQ(Create(payment.GetHash()), BumpResult::WalletError);
    EXPECT_EQ(Error(), "Transaction spends coins of a vault that needs other signers");
}

TEST_F(FeeBumpingTest, ChangeOfAnotherFormThanThePaymentIsMadeAnew)
{
    AddCoin();
    const uint256 txid = Pay({To(wrapped_payee, COIN / 2)});
    ASSERT_EQ(Create(txid), BumpResult::Ok) << Error();
    // One input shows that the old change still covers the higher fee and no further coin was
    // needed.
    EXPECT_EQ(replacement.vin.size(), 1);
    EXPECT_EQ(replacement.vout.size(), 2);
}

TEST_F(FeeBumpingTest, MoneyOfOthersIsNoChange)
{
    AddCoin();
    const auto payment =
        BuildTransaction(*wallet, {To(wrapped_payee, COIN / 4), To(payee, COIN / 4)}, 2, settings);
    Commit(*payment);
    EXPECT_EQ(Create(payment->tx->GetHash(), {}, 0), BumpResult::WalletError);
    EXPECT_EQ(Error(), "Unable to create transaction. Quorvane change address must be wallet-owned native "
                       "P2QR or wallet-owned compatibility-wrapper P2QR.");
}

TEST_F(FeeBumpingTest, ChangeOfAVaultStaysThereAndPays)
{
    const uint256 own = wallet->GetNewP2QRDestination("")->program;
    // One signature is enough here, so the wallet can replace the payment by itself.
    const CScript vault = GetScriptForP2QR(*wallet->AddP2QRMultisig(1, {own, uint256{}}, "vault"));
    AddCoin(COIN, vault);
    const uint256 txid = Pay({To(payee, COIN / 2)});
    ASSERT_EQ(Create(txid), BumpResult::Ok) << Error();
    EXPECT_EQ(replacement.vin.size(), 1);
    // Change must go back to the vault's own script, and in one output only.
    EXPECT_EQ(std::count_if(replacement.vout.begin(), replacement.vout.end(),
                            [&](const CTxOut& output) { return output.scriptPubKey == vault; }),
              1);
}

TEST_F(FeeBumpingTest, AVaultPaysForNoOtherPayment)
{
    const uint256 own = wallet->GetNewP2QRDestination("")->program;
    // The vault holds plenty, but the plain payment has used up the other coin. The replacement
    // must fail for want of funds and not reach into the vault.
    AddCoin(5 * COIN, GetScriptForP2QR(*wallet->AddP2QRMultisig(1, {own, uint256{}}, "vault")));
    AddCoin();
    const uint256 txid = Pay({To(payee, COIN - 30'000)}); // without change
    EXPECT_EQ(Create(txid), BumpResult::WalletError);
    EXPECT_EQ(Error(), "Unable to create transaction. Insufficient funds");
}

} // namespace
} // namespace wallet
