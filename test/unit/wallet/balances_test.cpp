/*
 * Builds small chains and mempools from payments in whole coins and checks in which part of the
 * balance a coin lands: trusted, pending, immature or watch-only. A payment counts once it is
 * connected in a block, added to the mempool or committed by the wallet. The central question is
 * whether the wallet alone can spend a coin and whether anybody else could still undo it. Further
 * tests cover the amounts of a payment, sums out of range and the grouping of addresses.
 */
#include "address/address_text.h"
#include "script/descriptor/descriptor.h"
#include "test/unit/wallet/test_wallet.h"

namespace wallet {
namespace {

class Balances : public WalletTest
{
protected:
    // Adds a descriptor to the wallet and gives its script. It must describe a single script,
    // since only the first of the set is returned; at(0) throws if parsing gave nothing.
    CScript Import(const std::string& descriptor)
    {
        FlatSigningProvider keys;
        std::string parse_error;
        auto parsed = ParseDescriptorString(descriptor, keys, parse_error);
        const auto* manager =
            wallet->AddWalletDescriptor({std::move(parsed.at(0)), 0, 0, 1, 0}, keys, "", false);
        return *manager->ScriptPubKeySet().begin();
    }
    // The wallet has one of two keys. The first script asks for both, the second one for either.
    void ExpectTrustInOwnPowerAlone(const CScript& needs_others, const CScript& shared)
    {
        const TransactionRef funding = Pay({}, {{2, needs_others}, {3, shared}});
        chain.Connect({funding});
        // Only the shared coin of 3 can be spent without the other signer. The 2 that need both
        // signatures count as watch-only, even though they are mined.
        EXPECT_EQ(Trusted(), 3);
        EXPECT_EQ(ComputeBalance(*wallet).watchonly_trusted, 2 * COIN);

        // The other one may take it back before it is mined.
        chain.AddToMempool(Pay({{funding->GetHash(), 1}}, {{3, NewScript()}}));
        // The payment spends output 1, the shared coin, so 3 leaves the trusted part. It comes
        // back to a script of the wallet, but as pending, because the other signer could have made
        // this payment too.
        EXPECT_EQ(Trusted(), 0);
        EXPECT_EQ(Pending(), 3);
    }
};

TEST_F(Balances, TrustOnlyOurOwnUnconfirmedCoins)
{
    const TransactionRef gift = Pay({}, {{5, NewScript()}});
    chain.AddToMempool(gift);
    EXPECT_EQ(Pending(), 5);
    EXPECT_EQ(Trusted(), 0);

    // Change of a coin that is not certain is not certain either.
    const TransactionRef spend = Pay({{gift->GetHash(), 0}}, {{1, foreign}, {4, NewChangeScript()}});
    wallet->CommitTransaction(spend, {}, {});
    // The gift of 5 is spent, so of the pending money only the change of 4 is left.
    EXPECT_EQ(Pending(), 4);

    chain.Connect({gift});
    // With the gift mined, its unconfirmed change is trusted at depth 0. A minimum depth of 1
    // leaves it out again.
    EXPECT_EQ(Trusted(), 4);
    EXPECT_EQ(ComputeBalance(*wallet, 1).mine_trusted, 0);
    wallet->m_settings.spend_unconfirmed_change = false;
    // Trust was worked out under the old setting, so cached amounts have to go before the new one
    // can show.
    wallet->ResetCachedAmounts();
    EXPECT_EQ(Trusted(), 0);
}

TEST_F(Balances, APaymentOutsideTheMempoolIsNeitherTrustedNorPending)
{
    // The chain refuses the payment, yet the wallet keeps it. Its input of 5 counts as spent, and
    // the change of 4 counts nowhere until the payment gets into a mempool or block.
    chain.refusal = "mempool full";
    wallet->CommitTransaction(Pay({Fund(5)}, {{1, foreign}, {4, NewChangeScript()}}), {}, {});
    EXPECT_EQ(Trusted(), 0);
    EXPECT_EQ(Pending(), 0);
}

TEST_F(Balances, ACoinWithATimeLockIsTrustedFromItsTimeOn)
{
    const CScript by_height = ScriptForDestination(*wallet->GetNewP2QRTimeLockDestination(false, 4, ""));
    chain.Connect({Pay({}, {{3, by_height}})});
    EXPECT_EQ(Trusted(), 0);
    EXPECT_EQ(Immature(), 3);
    Mine(2); // block 4 can spend it
    EXPECT_EQ(Trusted(), 3);
    EXPECT_EQ(Immature(), 0);
    // The coin itself stays mined, but the chain is again too short for its lock. Trust has to
    // follow the tip in both directions.
    chain.DisconnectTip();
    EXPECT_EQ(Trusted(), 0);
}

TEST_F(Balances, AMinedCoinThatWasSentCountsNoMoreWhenItIsImmatureAgain)
{
    const TransactionRef reward = Coinbase(NewScript());
    chain.Connect({reward});
    // A hundred blocks on top give the reward a depth of 101, which is just mature. Taking one off
    // makes it 100 and immature again, but it has been sent by then and must not reappear as
    // immature.
    Mine(100);
    wallet->CommitTransaction(Pay({{reward->GetHash(), 0}}, {{50, foreign}}), {}, {});
    chain.DisconnectTip();
    EXPECT_EQ(Immature(), 0);
}

TEST_F(Balances, CoinsOfAVaultAreTrustedAsFarAsTheWalletAloneCanSpendThem)
{
    const uint256 own = wallet->GetNewP2QRDestination("")->program;
    // Both vaults have the same members and differ only in the number of signatures they ask for.
    const CScript needs_others = GetScriptForP2QR(*wallet->AddP2QRMultisig(2, {own, uint256{}}, ""));
    const CScript shared = GetScriptForP2QR(*wallet->AddP2QRMultisig(1, {own, uint256{}}, ""));
    ExpectTrustInOwnPowerAlone(needs_others, shared);

    chain.Connect({Coinbase(needs_others)});
    EXPECT_EQ(Immature(), 0);
    EXPECT_EQ(ComputeBalance(*wallet).watchonly_immature, 50 * COIN);
    chain.Connect({Coinbase(shared)});
    EXPECT_EQ(Immature(), 50);
}

TEST_F(Balances, ClassicCoinsOfSeveralKeysAreJudgedLikeThoseOfAVault)
{
    const std::string keys = "cMahea7zqjxrtgAbB7LSGbcQUr1uX1ojuat9jZodMN87JcbXMTcA,"
                             "02c6047f9441ed7d6d3045406e95c07cd85c778e4b8cef3ca7abac09b95c709ee5";
    ExpectTrustInOwnPowerAlone(Import("sh(multi(2," + keys + "))"), Import("sh(multi(1," + keys + "))"));
}

TEST_F(Balances, TwoKeysOfAnotherSignerAreNotOurs)
{
    ExtKey other;
    other.InitFromSeed(std::vector<unsigned char>(32, 1));
    const std::string xpub = ExtPubKeyToString(other.ToExtPubKey());
    // Children 0 and 1 of one extended key make three keys in all. With two signatures asked for,
    // the other signer could pay alone, while the wallet with its single key could not.
    const std::string keys =
        "cMahea7zqjxrtgAbB7LSGbcQUr1uX1ojuat9jZodMN87JcbXMTcA," + xpub + "/0," + xpub + "/1";
    ExpectTrustInOwnPowerAlone(Import("sh(multi(2," + keys + "))"), Import("sh(multi(1," + keys + "))"));
}

TEST_F(Balances, AmountsOfAPaymentLeaveChangeOutUnlessAsked)
{
    const TransactionRef payment =
        Pay({Fund(9)}, {{2, foreign}, {1, NewScript("savings")}, {5, NewChangeScript()}});
    wallet->CommitTransaction(payment, {}, {});
    const auto amounts = [&](bool include_change) {
        return CachedTxGetAmounts(*wallet, Find(payment), ISMINE_SPENDABLE, include_change);
    };
    // Outputs of 2, 1 and 5 make 8 out of an input of 9, which leaves a fee of 1. The payment to
    // "savings" is listed both as sent and as received; the change joins both lists only on
    // request.
    EXPECT_EQ(amounts(false).fee, 1 * COIN);
    EXPECT_EQ(amounts(false).sent.size(), 2u);
    EXPECT_EQ(amounts(false).received.size(), 1u);
    EXPECT_EQ(amounts(true).sent.size(), 3u);
    EXPECT_EQ(amounts(true).received.size(), 2u);
    EXPECT_EQ(CachedTxChange(*wallet, Find(payment)), 5 * COIN);
}

TEST_F(Balances, PaymentsToAnImportedAddressCountAtOnce)
{
    const std::vector<unsigned char> seed(32, 7);
    const auto import_into = [&](CWallet& importing) {
        WalletBatch batch{importing.Database()};
        uint256 program;
        EXPECT_TRUE(importing.ImportP2QRSeed(batch, seed, "", program));
        return ScriptForDestination(QuorvaneP2QRDestination{program});
    };
    CWallet other{nullptr, "other", std::make_unique<MemoryDatabase>()};
    chain.Connect({Pay({Fund(5)}, {{4, import_into(other)}})});
    EXPECT_EQ(Trusted(), 0);
    // The same seed gives the same program in both wallets. The payment spends a coin of this
    // wallet and is thus known to it already, so the 0 worked out above must not outlive the
    // import.
    import_into(*wallet);
    EXPECT_EQ(Trusted(), 4);
}

TEST_F(Balances, MoneyThatCannotExistIsRefused)
{
    const CTxOut all{MAX_MONEY_AMOUNT, NewScript()};
    const CTxOut more{MAX_MONEY_AMOUNT + 1, NewScript()};
    EXPECT_EQ(OutputGetCredit(*wallet, all, ISMINE_SPENDABLE), MAX_MONEY_AMOUNT);
    EXPECT_THROW(OutputGetCredit(*wallet, more, ISMINE_SPENDABLE), std::runtime_error);
    // Each of the two outputs is in range by itself. Only their sum is too large.
    CMutableTransaction twice;
    twice.vout = {all, all};
    EXPECT_THROW(TxGetCredit(*wallet, TxOutline{CTransaction{twice}}, ISMINE_SPENDABLE), std::runtime_error);
}

TEST_F(Balances, AddressesThatPayTogetherBelongTogether)
{
    const auto destination = [](const CScript& script) {
        TxDestination found;
        DestinationFromScript(script, found);
        return found;
    };
    const CScript first = NewScript();
    const CScript second = NewScript();
    const CScript third = NewScript();
    const CScript change = NewChangeScript();
    // Outputs 0 and 1 are spent by one payment, which ties first and second together and brings
    // its change into the group. The third address shares no payment as an input and stays alone;
    // the foreign one is not listed.
    const TransactionRef funding = Pay({}, {{1, first}, {2, second}, {4, third}});
    chain.Connect({funding});
    chain.Connect({Pay({{funding->GetHash(), 0}, {funding->GetHash(), 1}}, {{2, foreign}, {1, change}})});

    const std::set<std::set<TxDestination>> expected{
        {destination(first), destination(second), destination(change)}, {destination(third)}};
    EXPECT_EQ(AddressGroupings(*wallet), expected);
    // Addresses whose coins are spent are still listed, with a balance of 0.
    const std::map<TxDestination, CAmount> balances{{destination(first), 0},
                                                    {destination(second), 0},
                                                    {destination(third), 4 * COIN},
                                                    {destination(change), 1 * COIN}};
    EXPECT_EQ(AddressBalances(*wallet), balances);
}

} // namespace
} // namespace wallet
