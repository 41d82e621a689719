/*
 * Drives BuildTransaction and FundExistingTransaction through a whole wallet and compares fees,
 * inputs, change and error texts with the expected ones. Each test adds coins, adjusts the
 * settings or what the chain answers, and builds payments, which are committed only where later
 * ones depend on it. At the usual 10 quarks per byte many fees come from a few sizes: 1,946
 * charged bytes for one single-key coin with two outputs, 43 for a further output and 1,849 for a
 * further coin. Clock and network parameters are global, so tests that change them put them back.
 */
#include "wallet/spend/transaction_building.h"

#include "kernel/chain_selection.h"
#include "policy/transaction_size.h"
#include "test/unit/wallet/spend/spending_wallet.h"
#include "util/clock.h"
#include "wallet/spend/selection_types.h"

#include <set>

namespace wallet {
namespace {

using TransactionBuildingTest = SpendingTest;
using Amounts = std::vector<CAmount>;

TEST_F(TransactionBuildingTest, APaymentCostsWhatItsChargedSizeAsks)
{
    // The settings name no fee rate, so the wallet's fallback of 10 quarks per byte applies.
    AddCoin(50 * COIN);
    const auto payment = Send({To(payee, COIN)});
    ASSERT_TRUE(payment) << util::OutcomeErrorText(payment).untranslated;
    // 1,946 bytes at 10 quarks, though it has 7,364.
    EXPECT_EQ(payment->fee, 19'460);
    EXPECT_EQ(GetTxVirtualSize(*payment->tx, 0, 0), 7'364);
    ASSERT_TRUE(payment->change_pos);
    const CTxOut& change = payment->tx->vout[*payment->change_pos];
    EXPECT_EQ(change.nValue, 49 * COIN - 19'460);
    EXPECT_TRUE(wallet->IsChangeOutput(change));
    // This sequence number marks the payment as replaceable and, not being final, keeps its lock
    // time in force.
    EXPECT_EQ(payment->tx->vin[0].nSequence, 0xFFFFFFFD);
}

TEST_F(TransactionBuildingTest, WhatCannotBePaidIsRefused)
{
    AddCoin(50 * COIN);
    const CScript key_hash = ScriptForDestination(PKHash{Blob160{}});
    EXPECT_EQ(ErrorOf({}), "Transaction must have at least one recipient");
    EXPECT_EQ(ErrorOf({To(payee, -1)}), "Transaction amounts must not be negative");
    // 573 is the least that a P2QR output may hold, as the next line shows.
    EXPECT_EQ(ErrorOf({To(payee, 572)}), "Transaction amount too small");
    EXPECT_EQ(ErrorOf({To(payee, 573)}), "");
    EXPECT_EQ(ErrorOf({To(payee, 60 * COIN)}), "Insufficient funds");
    // More than an amount can hold.
    EXPECT_EQ(ErrorOf(std::vector(500, To(payee, MAX_MONEY_AMOUNT))), "Insufficient funds");
    EXPECT_EQ(ErrorOf({To(key_hash, COIN)}),
              "Quorvane wallet refuses to create transactions to non-P2QR outputs.");
    settings.m_fee_rate = CFeeRatePerKvB{999};
    EXPECT_EQ(ErrorOf({To(payee, COIN)}),
              "Fee rate (0.999 quark/vB) is lower than the minimum fee rate setting (1.000 quark/vB)");
    // The rate given above would be used in place of an estimate, so it has to go before the
    // fallback can matter.
    settings.m_fee_rate.reset();
    wallet->m_settings.fallback_fee_rate = {};
    EXPECT_EQ(ErrorOf({To(payee, COIN)}), "Fee estimation failed. Fallbackfee is disabled. Wait a few blocks "
                                          "or enable -fallbackfee.");
    // The fallback is still off, so this error also shows that the limit is checked before a fee
    // rate is looked for.
    settings.m_weight_limit = 259;
    EXPECT_EQ(ErrorOf({To(payee, COIN)}), "Maximum transaction weight must be between 260 and 128000000");
}

TEST_F(TransactionBuildingTest, ReceiversBearTheWholeFeeInEqualParts)
{
    AddCoin(COIN);
    // Nothing is left for change, which saves 43 bytes: 1,903 x 10 = 19,030.
    const auto all = Send({To(payee, COIN, true)});
    ASSERT_TRUE(all) << util::OutcomeErrorText(all).untranslated;
    // One output less.
    EXPECT_EQ(AmountsOf(*all), Amounts{COIN - 19'030});

    // Now there is change and the fee is 19,460. The receiver bears all of it, and the change is
    // exactly COIN / 2.
    const auto part = BuildTransaction(*wallet, {To(payee, COIN / 2, true)}, 1, settings);
    ASSERT_TRUE(part) << util::OutcomeErrorText(part).untranslated;
    EXPECT_EQ(AmountsOf(*part), (Amounts{COIN / 2 - 19'460, COIN / 2}));

    // 2,032 bytes for four outputs. The first receiver bears what cannot be divided.
    const auto three = BuildTransaction(
        *wallet,
        {To(payee, 30'000, true), To(payee, 40'000), To(payee, 50'000, true), To(payee, 60'000, true)}, 0,
        settings);
    ASSERT_TRUE(three) << util::OutcomeErrorText(three).untranslated;
    // With the change there are five outputs, 1,946 + 3 x 43 = 2,075 bytes, so the fee is 20,750.
    // A third of it is 6,916, and the 2 left over make the first share 6,918. The 40,000 stay
    // whole, and the change gives up just the 180,000 asked for.
    EXPECT_EQ(AmountsOf(*three),
              (Amounts{COIN - 180'000, 30'000 - 6'918, 40'000, 50'000 - 6'916, 60'000 - 6'916}));

    EXPECT_EQ(ErrorOf({To(payee, 573, true)}), "The transaction amount is too small to pay the fee");
    // 20,000 - 19,460 leaves 540: enough for the fee, but below the least output of 573.
    EXPECT_EQ(ErrorOf({To(payee, 20'000, true)}),
              "The transaction amount is too small to send after the fee has been deducted");
}

TEST_F(TransactionBuildingTest, ChangeStandsWhereItIsWanted)
{
    AddCoin(COIN);
    const std::vector<SpendRecipient> recipients{To(payee, 30'000), To(payee, 40'000)};
    // The position counts in the finished list, change included, so two receivers allow 0 to 2.
    for (const uint32_t position : {0, 1, 2}) {
        EXPECT_EQ(BuildTransaction(*wallet, recipients, position, settings)->change_pos, position);
    }
    EXPECT_EQ(util::OutcomeErrorText(BuildTransaction(*wallet, recipients, 3, settings)).untranslated,
              "Transaction change output index out of range");
    // What is left is not worth an output.
    const auto without = BuildTransaction(*wallet, {To(payee, COIN - 30'000)}, 0, settings);
    // The bytes ask for 19,030 only, but the rest of the 30,000 goes to the fee too. The wanted
    // position falls away without an error.
    EXPECT_EQ(without->change_pos, std::nullopt);
    EXPECT_EQ(without->fee, 30'000);
}

TEST_F(TransactionBuildingTest, ChangeHasTheFormsOfTheCoins)
{
    const COutPoint native = AddCoin(3 * COIN, NATIVE), wrapped = AddCoin(COIN, WRAPPED);
    settings.SelectInput(native);
    settings.SelectInput(wrapped);
    // The 2 COIN left over are split as the coins were, 3 to 1 between native and wrapped: 1.5 and
    // 0.5, less the fee. The given position is that of the first change output, and the second
    // follows it.
    const auto payment = BuildTransaction(*wallet, {To(payee, 2 * COIN)}, 0, settings);
    ASSERT_TRUE(payment) << util::OutcomeErrorText(payment).untranslated;
    const std::vector<CTxOut>& outputs = payment->tx->vout;
    ASSERT_EQ(outputs.size(), 3);
    EXPECT_FALSE(outputs[0].scriptPubKey.IsP2SH());
    EXPECT_TRUE(outputs[1].scriptPubKey.IsP2SH());
    EXPECT_NEAR(outputs[0].nValue, 3 * COIN / 2, 50'000);
    EXPECT_NEAR(outputs[1].nValue, COIN / 2, 50'000);
    EXPECT_EQ(payment->tx->vin[1].prevout, wrapped);
}

TEST_F(TransactionBuildingTest, VaultsKeepTheirChangeAndNeedAllTheirKeys)
{
    const uint256 own = wallet->GetNewP2QRDestination("")->program;
    // The wallet holds one of the two keys. That is enough for this vault, which asks for one, but
    // not for the shared one, which asks for both.
    const uint256 vault = *wallet->AddP2QRMultisig(1, {own, uint256{}}, "vault");
    const uint256 shared = *wallet->AddP2QRMultisig(2, {own, uint256{}}, "shared");
    AddCoin(COIN, GetScriptForP2QR(shared));
    // This has to come before the next coin is added, which could pay for it.
    EXPECT_EQ(ErrorOf({To(payee, COIN / 2)}), "Insufficient funds");

    AddCoin(COIN, GetScriptForP2SHCarriedP2QR(vault));
    const auto payment = BuildTransaction(*wallet, {To(wrapped_payee, COIN / 2)}, 0, settings);
    ASSERT_TRUE(payment) << util::OutcomeErrorText(payment).untranslated;
    // Change goes back to the vault's own program, in the wrapped form that its coin had.
    EXPECT_EQ(payment->tx->vout[0].scriptPubKey, GetScriptForP2SHCarriedP2QR(vault));
}

TEST_F(TransactionBuildingTest, APaymentTakesOwnCoinsOrThoseOfOneVault)
{
    const uint256 key = wallet->GetNewP2QRDestination("")->program;
    const CScript vault = GetScriptForP2QR(*wallet->AddP2QRMultisig(1, {key, uint256{}}, ""));
    const uint256 second_key = wallet->GetNewP2QRDestination("")->program;
    const CScript other_vault = GetScriptForP2QR(*wallet->AddP2QRMultisig(2, {key, second_key}, ""));
    // Three owners: the wallet's own addresses with 1 COIN, one vault with 10 in two coins and
    // another with 5. The wallet has keys enough for all of them.
    const COutPoint own = AddCoin(COIN), in_vault = AddCoin(5 * COIN, vault);
    AddCoin(5 * COIN, vault);
    AddCoin(5 * COIN, other_vault);
    const auto spent_values = [&](const util::Outcome<BuiltTransaction>& payment) {
        std::multiset<CAmount> values;
        if (!payment) return values;
        for (const CTxIn& input : payment->tx->vin) values.insert(chain.coins.at(input.prevout).out.nValue);
        return values;
    };
    using Values = std::multiset<CAmount>;
    EXPECT_EQ(spent_values(Send({To(payee, COIN / 2)})), Values{COIN});
    EXPECT_EQ(spent_values(Send({To(payee, 2 * COIN)})), Values{5 * COIN});
    // The coins hold 16 together, but no single owner has more than 10.
    EXPECT_EQ(ErrorOf({To(payee, 11 * COIN)}), "Insufficient funds");

    // Others join given coins only when they are of the same owner.
    settings.SelectInput(own);
    // The given coin is the wallet's own, so the vaults' coins may not help it, and 1 COIN is too
    // little.
    EXPECT_EQ(ErrorOf({To(payee, 2 * COIN)}), "Insufficient funds");
    settings.SelectInput(in_vault);
    EXPECT_EQ(ErrorOf({To(payee, 2 * COIN)}), "Coins of a vault can only be spent by themselves.");
    settings.RemoveInput(own);
    // The given coin has 5, so the second one of the same vault joins it, and what is left of the
    // 10 returns there.
    const auto payment = Send({To(payee, 7 * COIN)});
    EXPECT_EQ(spent_values(payment), (Values{5 * COIN, 5 * COIN}));
    EXPECT_EQ(payment->tx->vout.at(*payment->change_pos).scriptPubKey, vault);
}

TEST_F(TransactionBuildingTest, AWalletThatAvoidsReuseEmptiesAddressesAndLeavesUsedOnesAlone)
{
    wallet->SetWalletFlag(WALLET_FLAG_AVOID_REUSE);
    wallet->m_settings.max_grouping_fee = -1;
    const CScript address = NewP2QRScript();
    for (int i = 0; i < 3; ++i) AddCoin(COIN, address);
    // One coin would do, but all three on the address are spent at once, so that none stays behind
    // on an address that is used from then on.
    const auto payment = Send({To(payee, COIN / 5)});
    ASSERT_TRUE(payment) << util::OutcomeErrorText(payment).untranslated;
    EXPECT_EQ(payment->tx->vin.size(), 3);
    Commit(*payment);

    // The address counts as used after the commit. Besides this coin there is only the change of
    // the first payment, less than 2.8 COIN, so 3 cannot be paid while used addresses are skipped.
    AddCoin(3 * COIN, address);
    EXPECT_EQ(ErrorOf({To(payee, 3 * COIN)}), "Insufficient funds");
    settings.m_skip_used_addresses = false;
    EXPECT_EQ(ErrorOf({To(payee, 3 * COIN)}), "");
}

TEST_F(TransactionBuildingTest, AVaultsAddressIsNeverUsedUp)
{
    wallet->SetWalletFlag(WALLET_FLAG_AVOID_REUSE);
    const uint256 key = wallet->GetNewP2QRDestination("")->program;
    const CScript vault = GetScriptForP2QR(*wallet->AddP2QRMultisig(1, {key, uint256{}}, ""));
    for (int i = 0; i < 2; ++i) AddCoin(COIN, vault);
    // The second round spends from an address that has been spent from already, which the test
    // above shows to be barred for a single key. One input each time shows that the vault's coins
    // are not swept together either.
    for (int i = 0; i < 2; ++i) {
        const auto payment = Send({To(payee, COIN / 2)});
        ASSERT_TRUE(payment) << util::OutcomeErrorText(payment).untranslated;
        EXPECT_EQ(payment->tx->vin.size(), 1);
        Commit(*payment);
        // What lies on the vault's address still counts in the balance. Both sums are added
        // because unconfirmed change may fall under either.
        EXPECT_GT(ComputeBalance(*wallet).mine_trusted + ComputeBalance(*wallet).mine_untrusted_pending, 0);
    }
}

TEST_F(TransactionBuildingTest, AKeyForChangeIsMadeOnlyWhenThereIsChange)
{
    AddCoin();
    // Counts anew at each call, since building a payment can add scripts even when it is never
    // committed.
    const auto count_scripts = [&] { return wallet->P2QRKeyManager()->ScriptPubKeySet().size(); };
    const size_t before = count_scripts();
    EXPECT_TRUE(Send({To(payee, COIN, /*subtract_fee=*/true)}));
    EXPECT_EQ(count_scripts(), before);
    EXPECT_TRUE(Send({To(payee, COIN / 2)}));
    EXPECT_EQ(count_scripts(), before + 2); // native and wrapped
}

TEST_F(TransactionBuildingTest, CoinsNotWorthTheirFeeHinderNoPayment)
{
    const CScript script = NewP2QRScript();
    // Spending one of these costs 18,490, 1,849 bytes at 10 quarks, so it would take more from a
    // payment than the 10,000 it brings.
    for (int i = 0; i < 100; ++i) AddCoin(10'000, script);
    AddCoin(COIN / 100);
    EXPECT_TRUE(Send({To(payee, COIN / 200)}));
    AddCoin(COIN / 100);
    // Two coins less 38,100 for their fee and the rest: too little is left for change.
    EXPECT_TRUE(Send({To(payee, 2 * COIN / 100 - 38'100 - 30'000)}));
}

TEST_F(TransactionBuildingTest, SmallCoinsGoAlongOnlyWhileTheFeeIsAllowed)
{
    AddCoin(COIN);
    AddCoin(COIN / 100);
    settings.m_fee_rate = CFeeRatePerKvB{5'000};
    // The large coin can pay this alone, for 1,946 x 5 = 9,730. A second input raises the fee to
    // 3,795 x 5 = 18,975, which passes at first. Once the wallet allows 10,000 at most, the small
    // coin has to stay behind.
    const std::vector<SpendRecipient> recipients{To(payee, COIN - 50'000)};
    EXPECT_EQ(Send(recipients)->tx->vin.size(), 2);
    wallet->m_settings.max_tx_fee = 10'000;
    const auto payment = Send(recipients);
    ASSERT_TRUE(payment) << util::OutcomeErrorText(payment).untranslated;
    EXPECT_EQ(payment->fee, 9'730);
}

TEST_F(TransactionBuildingTest, ReceiversNeedNotPayForManySmallCoins)
{
    const CScript script = NewP2QRScript();
    for (int i = 0; i < 30; ++i) AddCoin(20'000, script);
    AddCoin(COIN);
    Mine(5);
    // Ten small coins would reach 200,000, but at 18,490 each the receiver would lose nearly all
    // of it. The large coin alone costs a tenth of that.
    const auto payment = Send({To(payee, 200'000, /*subtract_fee=*/true)});
    ASSERT_TRUE(payment) << util::OutcomeErrorText(payment).untranslated;
    EXPECT_EQ(payment->tx->vin.size(), 1);
    // Those who want all get all that there is.
    EXPECT_TRUE(Send({To(payee, COIN + 30 * 20'000, /*subtract_fee=*/true)}));
}

TEST_F(TransactionBuildingTest, ReceiversPayForNoWorthlessCoinsBesideAFreshOne)
{
    const CScript script = NewP2QRScript();
    for (int i = 0; i < 30; ++i) AddCoin(10'000, script);
    // The order matters: the small coins get deep and the large one stays fresh. Twenty small ones
    // would reach 200,000 by face value yet cost 369,800 in fees, so a choice among deep coins
    // alone would leave the receiver nothing.
    Mine(5);
    AddCoin(COIN);
    EXPECT_EQ(ErrorOf({To(payee, 200'000, /*subtract_fee=*/true)}), "");
}

TEST_F(TransactionBuildingTest, TimeLocksArePaidToOnceTheNetworkHasThem)
{
    AddCoin(COIN);
    const SpendRecipient recipient = To(GetScriptForP2QRTimeLock(uint256{}, {.lock_value = 100'000}), 50'000);
    EXPECT_EQ(ErrorOf({recipient}), "");
    SelectChainParams(ChainType::MAIN);
    EXPECT_EQ(ErrorOf({recipient}), "Time-locked addresses can be paid from block 32000 on.");
    SelectChainParams(ChainType::TESTNET5);
    EXPECT_EQ(ErrorOf({recipient}), "This network takes no payments to time-locked addresses.");
    // Back to the network that the wallet and its chain run on here.
    SelectChainParams(ChainType::REGTEST);
}

TEST_F(TransactionBuildingTest, TimeLockedCoinsPayForAllTheirBytes)
{
    AddCoin(COIN, ScriptForDestination(*wallet->GetNewP2QRTimeLockDestination(false, 2, "")));
    // The lock of 2 has to run out before the coin can be spent.
    Mine(2);
    // 7,322 bytes at 10 quarks.
    EXPECT_EQ(ErrorOf({To(payee, COIN - 73'219)}), "Insufficient funds");
    // There is no discount for this coin, so its plain size counts. This amount leaves just the
    // fee and no change; one quark more for the receiver, as above, is one too many.
    EXPECT_TRUE(Send({To(payee, COIN - 73'220)}));
}

TEST_F(TransactionBuildingTest, PaymentsOfAnyFormMayBeHeavy)
{
    for (int i = 0; i < 20; ++i) AddCoin(COIN, WRAPPED);
    for (const CScript& script : {payee, wrapped_payee}) {
        const auto payment = BuildTransaction(*wallet, {To(script, 15 * COIN)}, 1, settings);
        ASSERT_TRUE(payment) << util::OutcomeErrorText(payment).untranslated;
        // Fifteen coins would leave nothing for the fee. Sixteen inputs of 7,303 bytes weigh over
        // 467,000, more than the 400,000 that a later test sets as its limit.
        EXPECT_GE(payment->tx->vin.size(), 16);
        EXPECT_TRUE(payment->tx->vout.at(1).scriptPubKey.IsP2SH());
    }
}

TEST_F(TransactionBuildingTest, TheWeightLimitHoldsForGivenCoins)
{
    for (int i = 0; i < 2; ++i) settings.SelectInput(AddCoin());
    // 14,632 bytes.
    settings.m_weight_limit = 4 * 14'632;
    // A weight equal to the limit is still allowed. One unit less is refused, because given coins
    // cannot be left out to save room.
    EXPECT_EQ(ErrorOf({To(payee, COIN)}), "");
    settings.m_weight_limit = 4 * 14'632 - 1;
    EXPECT_EQ(ErrorOf({To(payee, COIN)}), "Transaction too large");
}

TEST_F(TransactionBuildingTest, CoinsAreChosenForTheRoomBesideSelectedOnes)
{
    // Ten given coins of 29,072 each weigh 290,720 and leave room for three more. The missing half
    // COIN needs at least six of the small ones, so the payment fails, while a single coin of 2
    // COIN fits.
    settings.m_weight_limit = 400'000;
    for (int i = 0; i < 10; ++i) settings.SelectInput(AddCoin());
    for (int i = 0; i < 20; ++i) AddCoin(COIN / 10);
    EXPECT_EQ(
        ErrorOf({To(wrapped_payee, 10 * COIN + COIN / 2)}),
        "The combination of the pre-selected inputs and the wallet automatic inputs selection exceeds the "
        "transaction maximum weight. Please try sending a smaller amount or manually consolidating your "
        "wallet's UTXOs");
    AddCoin(2 * COIN);
    // Repeated because chance plays a part in choosing coins.
    for (int i = 0; i < 10; ++i) EXPECT_EQ(ErrorOf({To(wrapped_payee, 10 * COIN + COIN / 2)}), "");
}

TEST_F(TransactionBuildingTest, AFullMempoolIsPaidForThePlainSize)
{
    AddCoin();
    // The full pool's rate is applied to the plain size: 9 x 7,364 = 66,276 is more than the
    // ordinary 19,460, so the fee rises to it. At 2 quarks the pool asks for 14,728, and the
    // ordinary fee stands.
    chain.pool_fee_rate = CFeeRatePerKvB{9'000};
    EXPECT_EQ(Send({To(payee, COIN / 2)})->fee, 9 * 7'364);
    chain.pool_fee_rate = CFeeRatePerKvB{2'000};
    EXPECT_EQ(Send({To(payee, COIN / 2)})->fee, 19'460);
    // 2 x 7,364 quarks for 1,946 bytes.
    settings.m_fee_rate = CFeeRatePerKvB{7'567};
    // A rate that the user has set is not raised but refused when it falls short: 7,567 brings
    // 14,726 at most for the 1,946 charged bytes.
    EXPECT_EQ(ErrorOf({To(payee, COIN / 2)}), "Fee rate (7.567 quark/vB) is lower than what the full mempool "
                                              "asks for this payment (7.568 quark/vB)");
    settings.m_fee_rate = CFeeRatePerKvB{7'568};
    EXPECT_EQ(Send({To(payee, COIN / 2)})->fee, 14'728);
}

TEST_F(TransactionBuildingTest, AMempoolThatHasRoomAgainAsksForItsEntryAlone)
{
    AddCoin();
    // Without the crowd the pool's rate is held against the charged size: 9 x 1,946 = 17,514,
    // which the ordinary 19,460 covers already. A set rate of 9,000 just passes, and 8,999 does
    // not.
    chain.pool_is_crowded = false;
    chain.pool_fee_rate = CFeeRatePerKvB{9'000};
    EXPECT_EQ(Send({To(payee, COIN / 2)})->fee, 19'460);
    settings.m_fee_rate = CFeeRatePerKvB{9'000};
    EXPECT_EQ(Send({To(payee, COIN / 2)})->fee, 17'514);
    settings.m_fee_rate = CFeeRatePerKvB{8'999};
    EXPECT_NE(ErrorOf({To(payee, COIN / 2)}), "");
}

TEST_F(TransactionBuildingTest, AnAncestorOfSeveralGivenCoinsIsPaidOnce)
{
    for (int i = 0; i < 3; ++i) settings.SelectInput(AddCoin(100'000));
    // A parent of 5,000 bytes that pays 1 quark for each.
    chain.ancestor_bump_fee = [](CFeeRatePerKvB rate) { return rate.FeeFor(5'000) - 5'000; };
    // At 10 quarks the parent lacks 50,000 - 5,000 = 45,000. Counted for each coin that would be
    // 135,000, and with 56,440 for the payment itself more than the 150,000 left over.
    const auto payment = Send({To(payee, 150'000)});
    ASSERT_TRUE(payment) << util::OutcomeErrorText(payment).untranslated;
    EXPECT_EQ(payment->tx->vin.size(), 3);
    // 5,644 bytes of its own.
    EXPECT_EQ(payment->fee, 56'440 + 45'000);
}

TEST_F(TransactionBuildingTest, AncestorsMayBecomeDearerWhileCoinsAreChosen)
{
    for (int i = 0; i < 2; ++i) settings.SelectInput(AddCoin(100'000));
    AddCoin(100'000);
    // The two given coins cannot pay even the first amount with its fee, so the third has to join.
    // Between 100,000 and 70,000 then remain for fees and change, and the steps try many sizes of
    // that rest.
    for (CAmount amount = 200'000; amount < 233'000; amount += 3'000) {
        // Two answers for one coin each, one for both.
        int answers = 0;
        // Set anew in each round, because it refers to the counter, which lives no longer than the
        // round.
        chain.ancestor_bump_fee = [&](CFeeRatePerKvB) { return ++answers > 3 ? 20'000 : 10'000; };
        EXPECT_EQ(ErrorOf({To(payee, amount)}), "") << amount;
    }
}

TEST_F(TransactionBuildingTest, CoinsWithTooManyRelativesAreLeftAlone)
{
    // The chain now names no bump fee for any coin. A confirmed coin can still be spent.
    chain.bump_fees = [](const auto&) { return std::map<COutPoint, CAmount>{}; };
    AddCoin();
    EXPECT_TRUE(Send({To(payee, COIN / 2)}));

    const TransactionRef pending = MakeCoin(COIN, NewP2QRScript());
    chain.AddToMempool(pending);
    // A coin that the user names cannot be passed over, so here the missing bump fee ends in an
    // error.
    settings.SelectInput({pending->GetHash(), 0});
    EXPECT_EQ(ErrorOf({To(payee, COIN / 2)}),
              "Failed to calculate bump fees, because unconfirmed UTXOs depend "
              "on enormous cluster of unconfirmed transactions.");
}

TEST_F(TransactionBuildingTest, AFamilyOfUnconfirmedPaymentsMayBeTooLargeOnceSigned)
{
    chain.max_family_size = 7'000;
    AddCoin();
    const auto payment = Send({To(payee, COIN / 2)});
    ASSERT_TRUE(payment) << util::OutcomeErrorText(payment).untranslated;
    Commit(*payment);
    // The only coin is spent, so this payment has to use the unconfirmed change of the first. Both
    // then count as one family, which goes over the limit.
    EXPECT_EQ(ErrorOf({To(payee, COIN / 4)}), "too large");
}

TEST_F(TransactionBuildingTest, LockTimesKeepOthersFromMiningTheLastBlockAgain)
{
    AddCoin();
    Mine(120);
    // The tip has to look recent, or the lock time would be 0, as it is further down when the
    // clock stands nine hours later.
    SetMockTime(1'700'000'000 + 121 * 600);
    const uint32_t height = static_cast<uint32_t>(*chain.getTipHeight());
    int at_tip = 0;
    for (int i = 0; i < 60; ++i) {
        const auto payment = BuildTransaction(*wallet, {To(payee, COIN / 2)}, {}, settings, false);
        // The lock time is the tip's height or, now and then, up to 99 blocks less. Chance
        // decides, hence the loose bound of more than 35 in 60 at the tip.
        EXPECT_GT(payment->tx->nLockTime + 100, height);
        at_tip += payment->tx->nLockTime == height;
    }
    EXPECT_GT(at_tip, 35);
    SetMockTime(1'700'000'000 + 121 * 600 + 9 * 3'600);
    EXPECT_EQ(Send({To(payee, COIN / 2)})->tx->nLockTime, 0);
    SetMockTime(0);
}

TEST_F(TransactionBuildingTest, FundingKeepsWhatItIsGiven)
{
    const COutPoint first = AddCoin(), second = AddCoin();
    AddCoin();
    CMutableTransaction tx;
    tx.version = 3;
    tx.nLockTime = 77;
    // The later coin stands first, and both have sequence numbers of their own, so sorting,
    // shuffling or resetting the inputs would show below.
    tx.vin.emplace_back(second, ScriptFromParts(5), 9);
    tx.vin.emplace_back(first, CScript{}, 8);
    const auto funded = FundExistingTransaction(*wallet, tx, {To(payee, 5 * COIN / 2)}, {}, true, settings);
    ASSERT_TRUE(funded) << util::OutcomeErrorText(funded).untranslated;
    const CTransaction& result = *funded->tx;
    ASSERT_EQ(result.vin.size(), 3);
    EXPECT_EQ(result.vin[0], tx.vin[0]);
    EXPECT_EQ(result.vin[1], tx.vin[1]);
    EXPECT_EQ(result.version, 3);
    EXPECT_EQ(result.nLockTime, 77);
    // Locking was asked for, and it covers the coin that the wallet added as well as the two
    // given.
    EXPECT_EQ(wallet->ListLockedOutputs().size(), 3);

    // A block has spent it.
    const COutPoint spent = tx.vin[0].prevout;
    // The chain loses the coin while the wallet still takes it for unspent, so only asking the
    // chain can reveal this.
    const UnspentCoin coin = std::exchange(chain.coins[spent], {});
    EXPECT_EQ(
        util::OutcomeErrorText(FundExistingTransaction(*wallet, tx, {To(payee, COIN)}, {}, false, settings))
            .untranslated,
        "Input not available. UTXO (" + spent.hash.GetHex() + ":0) was already spent.");

    // A friend's, out of a payment that the wallet knows.
    const TransactionRef shared = Pay({}, {{1, payee}, {1, NewP2QRScript()}});
    chain.Connect({shared});
    chain.coins[{shared->GetHash(), 0}] = UnspentCoin{shared->vout[0], 1, false};
    tx.vin = {CTxIn{{shared->GetHash(), 0}}};
    // The output is not the wallet's, which therefore cannot tell how large its input will be. The
    // weight has to be given.
    settings.SetPresetWeight(tx.vin[0].prevout, 30'000);
    settings.m_change_dest = QuorvaneP2QRDestination{wallet->GetNewP2QRDestination("")->program};
    EXPECT_TRUE(FundExistingTransaction(*wallet, tx, {To(payee, COIN / 2)}, {}, false, settings));

    // Neither the wallet nor the settings know this coin, so its value cannot be found.
    tx.vin[0].prevout = ForeignCoin();
    EXPECT_EQ(
        util::OutcomeErrorText(FundExistingTransaction(*wallet, tx, {To(payee, COIN)}, {}, false, settings))
            .untranslated,
        "Unable to find UTXO for external input");
}

// The block stands after the one where the user has ended a search for old coins.
TEST_F(TransactionBuildingTest, NoPaymentTakesACoinThatABlockHasSpentUnseen)
{
    // Taken from the chain without a block, so the wallet still counts the coin. The error points
    // to a rescan.
    chain.coins.erase(AddCoin());
    EXPECT_NE(ErrorOf({To(payee, COIN / 2)}).find("rescanblockchain"), std::string::npos);
    // From here on the wallet is not told of new blocks. The chain runs ahead of it, and the
    // advice is to try again instead.
    chain.holds_events = true;
    chain.Connect({});
    EXPECT_EQ(ErrorOf({To(payee, COIN / 2)}),
              "A new block has just changed the wallet's coins. Please try again.");
}

TEST_F(TransactionBuildingTest, UnsignedPaymentsCostWhatSignedOnesDo)
{
    const uint256 own = wallet->GetNewP2QRDestination("")->program;
    const COutPoint single = AddCoin();
    const COutPoint shared =
        AddCoin(COIN, GetScriptForP2QR(*wallet->AddP2QRMultisig(1, {own, uint256{}}, "")));
    // The inputs are cleared in each round, so that the single-key coin and the vault's are
    // measured alone. A lower fee for the unsigned payment would leave it underpaid once signed.
    for (const COutPoint& coin : {single, shared}) {
        settings.ClearInputs();
        settings.SelectInput(coin);
        const auto payment = BuildTransaction(*wallet, {To(payee, COIN / 2)}, {}, settings, /*sign=*/false);
        ASSERT_TRUE(payment) << util::OutcomeErrorText(payment).untranslated;
        EXPECT_EQ(payment->fee, Send({To(payee, COIN / 2)})->fee);
        EXPECT_GE(payment->fee, 19'460);
    }
}

TEST_F(TransactionBuildingTest, CoinsOfOthersCostWhatTheirGivenWeightSays)
{
    // The weight is that of the plain size, four units per byte. Both single-key forms are charged
    // 5,419 bytes less, 7,268 as 1,849 and 7,303 as 1,884, while the input of 20,000 bytes gets no
    // discount.
    struct Case {
        CScript script;
        int64_t weight;
        CAmount fee;
    };
    // Beside a coin of our own, with its 1,946 bytes. A single key has its discount there, too.
    const Case cases[]{{payee, 4 * 7'268, 10 * (1'946 + 1'849)},
                       {wrapped_payee, 4 * 7'303, 10 * (1'946 + 1'884)},
                       {payee, 4 * 20'000, 10 * (1'946 + 20'001)}};
    const COutPoint own = AddCoin();
    // A fixed destination keeps the change to one output, which the 1,946 bytes already contain. A
    // wrapped coin could otherwise bring a second.
    settings.m_change_dest = *wallet->GetNewP2QRDestination("");
    for (const auto& [script, weight, fee] : cases) {
        settings.ClearInputs();
        settings.SelectInput(own);
        const COutPoint foreign_coin = ForeignCoin();
        // The wallet has never seen this coin, so both its output and its weight have to come from
        // the settings.
        settings.SelectInput(foreign_coin).txout = CTxOut{COIN, script};
        settings.SetPresetWeight(foreign_coin, weight);
        const auto payment = BuildTransaction(*wallet, {To(payee, COIN / 2)}, {}, settings, /*sign=*/false);
        ASSERT_TRUE(payment) << util::OutcomeErrorText(payment).untranslated;
        EXPECT_NEAR(payment->fee, fee, 20);
    }
}

} // namespace
} // namespace wallet
