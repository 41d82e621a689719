/*
 * Takes a payment out of a vault that needs two approvals from draft to final check: one wallet
 * creates the package together with its own approval, the second adds the other, and the check
 * yields a transaction or says what is lacking. Both wallets use the same fake chain. Coins and
 * fee rate reach the package through the shared settings, so a test selects its coins before it
 * creates anything. Failures are compared by their untranslated text, and an empty text stands for
 * success.
 */
#include "wallet/spend/vault_payment.h"

#include "test/unit/wallet/spend/spending_wallet.h"

#include <gmock/gmock.h>

#include <functional>

namespace wallet {
namespace {

// Two wallets hold a key each of a vault that needs both.
class VaultPaymentTest : public SpendingTest
{
protected:
    VaultPaymentTest()
    {
        // The second wallet must be set up before it can hand out a key, and both programs must
        // exist before the vault is made of them. The vault is added to the first wallet alone;
        // the second learns of it by approving a payment.
        other->InitWalletFlags(WALLET_FLAG_DESCRIPTORS);
        other_signer = other->GetNewP2QRDestination("")->program;
        vault = *wallet->AddP2QRMultisig(2, {signer, other_signer}, "savings");
        // A thousand per thousand bytes is one unit of fee for each byte, so the tests can compare
        // fees with sizes directly.
        settings.m_fee_rate = CFeeRatePerKvB{1'000};
    }

    util::Outcome<VaultPaymentPackage> Create(const std::vector<SpendRecipient>& recipients)
    {
        return CreateVaultPaymentPackage(*wallet, recipients, settings);
    }
    std::string ErrorOf(const std::vector<SpendRecipient>& recipients)
    {
        return OutcomeErrorText(Create(recipients)).untranslated;
    }
    util::Outcome<VaultPaymentPackage> ApproveElsewhere(const VaultPaymentPackage& package)
    {
        // The second wallet is told the tip by hand before each approval, since nothing in this
        // fixture attaches it to the chain.
        const UniqueLock lock{other->m_wallet_mutex};
        const int height = *chain.getTipHeight();
        other->SetLastBlockProcessed(height, chain.getBlockHash(height));
        return ApproveVaultPaymentPackage(*other, package);
    }
    COutPoint SelectCoin(const CScript& script)
    {
        // Each call adds to the selection, so several calls fund one payment. A coin stays
        // selected until it is removed or the settings are replaced.
        const COutPoint coin = AddCoin(COIN, script);
        settings.SelectInput(coin);
        return coin;
    }

    std::shared_ptr<CWallet> other =
        std::make_shared<CWallet>(&chain, "other", std::make_unique<MemoryDatabase>());
    const uint256 signer = wallet->GetNewP2QRDestination("")->program;
    uint256 other_signer;
    uint256 vault;
};

std::string FinalError(const VaultPaymentPackage& package)
{
    return OutcomeErrorText(CheckVaultApprovals(package)).untranslated;
}

TEST_F(VaultPaymentTest, APaymentTakesTheApprovalsOfBothWallets)
{
    // One coin lies on the plain form of the vault's script and one on the P2SH form, so the
    // approvals must work for both.
    SelectCoin(GetScriptForP2QR(vault));
    SelectCoin(GetScriptForP2SHCarriedP2QR(vault));
    const auto draft = Create({To(wrapped_payee, COIN / 2)});
    ASSERT_TRUE(draft) << OutcomeErrorText(draft).untranslated;
    // The creator has approved already, which is why one approval is counted and not none.
    EXPECT_FALSE(draft->complete);
    EXPECT_EQ(draft->vault.label, "savings");
    EXPECT_EQ(FinalError(*draft),
              "QUORVANE_P2QR vault package is incomplete: input 0 has 1 usable approvals, needs 2");

    // The draft goes through its file form, so what the second wallet approves is what survived
    // writing and parsing.
    const auto sent = ParseVaultPaymentFile(WriteVaultPaymentFile(*draft));
    ASSERT_TRUE(sent) << OutcomeErrorText(sent).untranslated;
    const auto approved = ApproveElsewhere(*sent);
    ASSERT_TRUE(approved) << OutcomeErrorText(approved).untranslated;
    EXPECT_TRUE(approved->complete);
    const auto tx = CheckVaultApprovals(*approved);
    ASSERT_TRUE(tx) << OutcomeErrorText(tx).untranslated;
    {
        // By approving, the second wallet has taken the vault up as its own.
        const UniqueLock lock{other->m_wallet_mutex};
        EXPECT_EQ(other->IsMine(GetScriptForP2QR(vault)), ISMINE_SPENDABLE);
        // The sender's name for the vault is not the signer's.
        EXPECT_FALSE(other->LookupAddressBookEntry(QuorvaneP2QRDestination{vault}));
    }

    // The rest stays in the vault, and the fee is that of the signed size.
    ASSERT_EQ((*tx)->vout.size(), 2);
    // Two coins went in, so the fee is what the outputs leave of them. At one unit per byte it
    // must reach the signed size and may exceed it by nine at most.
    CAmount paid = 0;
    for (const CTxOut& output : (*tx)->vout) {
        paid += output.nValue;
        // The amount tells the outputs apart: the payee gets half a coin, while the change is
        // nearly one and a half. The change takes the P2SH form, like the payee's script.
        EXPECT_EQ(output.scriptPubKey,
                  output.nValue == COIN / 2 ? wrapped_payee : GetScriptForP2SHCarriedP2QR(vault));
    }
    const CAmount due = (*tx)->TotalSerializedSize();
    EXPECT_GE(2 * COIN - paid, due);
    EXPECT_LT(2 * COIN - paid, due + 10);
}

TEST_F(VaultPaymentTest, NobodySignsAwayACoinOfHisOwn)
{
    SelectCoin(GetScriptForP2QR(vault));
    auto package = Create({To(payee, COIN / 2)});
    ASSERT_TRUE(package);
    // Each change starts from a fresh copy of the good package, so the cases do not add up.
    const auto refused_with = [&](const std::function<void(VaultPaymentPackage & changed)>& change) {
        VaultPaymentPackage changed = *package;
        change(changed);
        return OutcomeErrorText(ApproveElsewhere(changed)).untranslated;
    };
    // The unchanged package passes, which shows that the refusals below come from the changes
    // alone.
    EXPECT_EQ(refused_with([](VaultPaymentPackage&) {}), "");
    // The package now says that the input lies on the second wallet's own address instead of the
    // vault.
    EXPECT_NE(refused_with([&](VaultPaymentPackage& changed) {
                  changed.inputs[0].script_pub_key = GetScriptForP2QR(other_signer);
              }),
              "");
    // The transaction then spends another output than the one described beside it.
    EXPECT_NE(refused_with([](VaultPaymentPackage& changed) { ++changed.transaction.vin[0].prevout.n; }), "");
    EXPECT_EQ(refused_with([](VaultPaymentPackage& changed) { changed.inputs.clear(); }),
              "vault package input count mismatch");
}

TEST_F(VaultPaymentTest, OnlyApprovalsThatVerifyCount)
{
    SelectCoin(GetScriptForP2QR(vault));
    auto package = Create({To(payee, COIN / 2)});
    ASSERT_TRUE(package);
    // The creator's approval is added a second time, and once more for input 1, which does not
    // exist as only one coin was selected. Neither copy may spoil the package or count as a
    // further approval.
    VaultApproval own = package->approvals.at(0);
    package->approvals.push_back(own);
    own.input = 1;
    package->approvals.push_back(own);
    const auto approved = ApproveElsewhere(*package);
    ASSERT_TRUE(approved);
    EXPECT_EQ(FinalError(*approved), "");

    // With the last signature broken one usable approval remains. Had the doubled one counted
    // twice, the package would still pass.
    VaultPaymentPackage forged = *approved;
    forged.approvals.back().signature[0] ^= 1;
    EXPECT_EQ(FinalError(forged),
              "QUORVANE_P2QR vault package is incomplete: input 0 has 1 usable approvals, needs 2");
    // The forgeries pile up on the same approval, so each new message also shows which check comes
    // first: the signer index, then the key, then the signature. Index 2 is the first invalid one,
    // as two signers have 0 and 1.
    forged.approvals.back().pubkey[0] ^= 1;
    EXPECT_EQ(FinalError(forged), "QUORVANE_P2QR vault approval pubkey does not match signer address");
    forged.approvals.back().signer_index = 2;
    EXPECT_EQ(FinalError(forged), "QUORVANE_P2QR vault approval has invalid signer index");
}

TEST_F(VaultPaymentTest, CoinsWithATimeLockArePaidFromOnceItIsOpen)
{
    const auto locked_until = [&](int height) {
        return GetScriptForP2QRTimeLock(vault, {.lock_value = static_cast<uint64_t>(height)});
    };
    // A lock at the present tip height is already open.
    SelectCoin(locked_until(*chain.getTipHeight()));
    const auto draft = Create({To(payee, COIN / 2)});
    ASSERT_TRUE(draft) << OutcomeErrorText(draft).untranslated;
    const auto approved = ApproveElsewhere(*draft);
    ASSERT_TRUE(approved) << OutcomeErrorText(approved).untranslated;
    EXPECT_EQ(FinalError(*approved), "");
    // The open coin is still selected, so a single locked coin among the inputs is enough to
    // refuse the payment.
    SelectCoin(locked_until(*chain.getTipHeight() + 9));
    EXPECT_THAT(ErrorOf({To(payee, COIN / 2)}), testing::EndsWith("is time-locked and cannot be spent yet"));
}

TEST_F(VaultPaymentTest, NobodySignsForCoinsThatAreGoneOrWorthSomethingElse)
{
    const COutPoint coin = SelectCoin(GetScriptForP2QR(vault));
    auto package = *Create({To(payee, COIN / 2)});
    // The package now claims one unit more than the coin on the chain holds.
    ++package.inputs[0].amount;
    EXPECT_THAT(OutcomeErrorText(ApproveElsewhere(package)).untranslated,
                testing::EndsWith("is another coin than the payment says"));
    --package.inputs[0].amount;
    // A block spends the coin after the package was made. Even the wallet that created the package
    // must now refuse to approve it.
    chain.Connect({Pay({coin}, {{1, payee}})});
    EXPECT_THAT(OutcomeErrorText(ApproveVaultPaymentPackage(*wallet, package)).untranslated,
                testing::EndsWith("was already spent"));
}

// Who is paid again because the network refuses a payment could send the first one later.
TEST_F(VaultPaymentTest, NobodySignsAPaymentThatCanOnlyBeSentLater)
{
    const int height = *chain.getTipHeight();
    const auto error_for = [&](const CScript& script, uint32_t coin_height, bool is_mined, bool is_known) {
        // Fresh settings drop the coins of the case before, and with them the fee rate, which has
        // to be set again.
        settings = {};
        settings.m_fee_rate = CFeeRatePerKvB{1'000};
        SelectCoin(GetScriptForP2QR(vault));
        auto package = *Create({To(payee, COIN / 2)});
        // The height serves as output index too, so each case gets an outpoint of its own and does
        // not meet the coins of earlier ones. Transaction and input list must grow together, or
        // the package would fail for its input count instead.
        const COutPoint late{uint256{}, coin_height};
        package.transaction.vin.emplace_back(late);
        package.inputs.push_back({late, 1'000, script});
        if (is_known) chain.coins[late] = UnspentCoin{{1'000, script}, coin_height, is_mined};
        return OutcomeErrorText(ApproveElsewhere(package)).untranslated;
    };
    const CScript plain = GetScriptForP2QR(vault);
    const CScript locked =
        GetScriptForP2QRTimeLock(vault, {.lock_value = static_cast<uint64_t>(height) + 1'000});
    // An additional input alone is no reason to refuse, as long as its coin is known and can be
    // spent now.
    EXPECT_EQ(error_for(plain, 1, false, true), "");
    EXPECT_THAT(error_for(plain, 2, false, false), testing::EndsWith("has not reached this node yet"));
    EXPECT_THAT(error_for(locked, 3, false, true),
                testing::EndsWith("is time-locked and cannot be spent yet"));
    EXPECT_THAT(error_for(plain, height, true, true),
                testing::EndsWith("was mined too recently to be spent"));
    // Somebody who signs without the chain cannot know.
    chain.is_downloading = true;
    // These are the two cases that were refused above, an unknown coin and a locked one, under new
    // indexes.
    EXPECT_EQ(error_for(plain, 4, false, false), "");
    EXPECT_EQ(error_for(locked, 5, false, true), "");
}

TEST_F(VaultPaymentTest, TheWholeFeeIsPaidAndNoOutputIsDust)
{
    SelectCoin(GetScriptForP2QR(vault));
    const auto sum = [](const VaultPaymentPackage& package) {
        CAmount sum = 0;
        for (const CTxOut& output : package.transaction.vout) sum += output.nValue;
        return sum;
    };
    // What one coin can pay when there is an output for change as well: the coin less the fee for
    // both outputs.
    const CAmount spendable = sum(*Create({To(payee, COIN / 2)}));
    // The rests lie on both sides of the limit. Of 573 an output for change may be made; with 572
    // it would be too small, so the rest must go to the fee.
    for (const CAmount rest : {0, 43, 572, 573, 7'000, 8'000, 20'000}) {
        const auto package = Create({To(payee, spendable - rest)});
        ASSERT_TRUE(package) << rest << OutcomeErrorText(package).untranslated;
        EXPECT_LE(sum(*package), spendable + 43);
        for (const CTxOut& output : package->transaction.vout) EXPECT_GE(output.nValue, 573);
    }
    // Here the receiver bears the fee. Without an output for change the payment is 43 bytes
    // shorter, so 43 more can be paid out, and 44 more is already too much.
    const auto all = Create({To(payee, COIN, true)});
    ASSERT_TRUE(all) << OutcomeErrorText(all).untranslated;
    // Without an output for change.
    EXPECT_EQ(sum(*all), spendable + 43);
    EXPECT_NE(ErrorOf({To(payee, spendable + 44)}), "");
}

TEST_F(VaultPaymentTest, OneVaultPaysWithCoinsAndAFeeThatTheUserChose)
{
    const std::vector<SpendRecipient> recipients{To(payee, 1'000)};
    EXPECT_EQ(ErrorOf(recipients), "vault package creation requires explicit selected vault UTXOs");
    const COutPoint coin = SelectCoin(GetScriptForP2QR(vault));
    // The same two signers, but one approval is enough, which makes it another vault with another
    // program.
    const COutPoint other_coin =
        SelectCoin(GetScriptForP2QR(*wallet->AddP2QRMultisig(1, {signer, other_signer}, "")));
    EXPECT_THAT(ErrorOf(recipients), testing::EndsWith("belongs to a different P2QR multisig vault"));
    settings.RemoveInput(other_coin);
    // Both vault coins leave the selection, so that the next message can only come from the plain
    // coin.
    settings.RemoveInput(coin);
    const COutPoint plain_coin = SelectCoin(NewP2QRScript());
    EXPECT_THAT(ErrorOf(recipients), testing::EndsWith("is not a Quorvane P2QR multisig vault output"));
    settings.RemoveInput(plain_coin);
    // A coinbase from the newest block is still immature.
    CMutableTransaction coinbase;
    coinbase.vin.resize(1);
    coinbase.vout.emplace_back(COIN, GetScriptForP2QR(vault));
    chain.Connect({MakeTransactionRef(coinbase)});
    settings.SelectInput({coinbase.GetHash(), 0});
    EXPECT_THAT(ErrorOf(recipients), testing::EndsWith("was mined too recently to be spent"));
    // The immature coin is still selected, yet the message is about the fee rate: that is checked
    // before the coins are.
    settings.m_fee_rate = CFeeRatePerKvB{0};
    EXPECT_EQ(ErrorOf(recipients), "vault package fee rate must be greater than zero");
    settings.m_fee_rate.reset();
    EXPECT_EQ(ErrorOf(recipients), "vault package requires an explicit user-selected fee rate");
}

TEST_F(VaultPaymentTest, TheGreatestFeeHoldsForThePaymentWithItsSignatures)
{
    // The outputs and the bare input are far smaller than the limit. Only with two signatures
    // counted does the fee go beyond it.
    SelectCoin(GetScriptForP2QR(vault));
    wallet->m_settings.max_tx_fee = 10'000; // for 10,000 bytes
    EXPECT_THAT(ErrorOf({To(payee, COIN / 2)}), testing::HasSubstr("-maxtxfee"));
}

TEST_F(VaultPaymentTest, HeavyPaymentsKeepTheFormOfTheirReceivers)
{
    // With two signatures each.
    for (int i = 0; i < 7; ++i) SelectCoin(GetScriptForP2SHCarriedP2QR(vault));
    const auto package = Create({To(wrapped_payee, COIN / 2)});
    ASSERT_TRUE(package) << OutcomeErrorText(package).untranslated;
    ASSERT_EQ(package->transaction.vout.size(), 2);
    for (const CTxOut& output : package->transaction.vout) EXPECT_TRUE(output.scriptPubKey.IsP2SH());
}

TEST_F(VaultPaymentTest, AVaultThatOneSignerCanEmptyIsNotKept)
{
    // One approval of two suffices here, so the other signer could take the coins alone. The
    // second wallet may approve, but it must not count the vault as its own, unlike the vault that
    // needs both.
    const CScript shared = GetScriptForP2QR(*wallet->AddP2QRMultisig(1, {signer, other_signer}, ""));
    SelectCoin(shared);
    const auto package = Create({To(payee, COIN / 2)});
    ASSERT_TRUE(package) << OutcomeErrorText(package).untranslated;
    EXPECT_TRUE(ApproveElsewhere(*package));
    const UniqueLock lock{other->m_wallet_mutex};
    EXPECT_EQ(other->IsMine(shared), ISMINE_NO);
}

TEST_F(VaultPaymentTest, StrangersNeitherApproveNorKeepTheVault)
{
    SelectCoin(GetScriptForP2QR(vault));
    const auto package = Create({To(payee, COIN / 2)});
    ASSERT_TRUE(package);
    // The second wallet is exchanged after the draft was made. The new one has a key, so it is
    // refused for not being a signer and not for being empty.
    other = std::make_shared<CWallet>(&chain, "stranger", std::make_unique<MemoryDatabase>());
    other->InitWalletFlags(WALLET_FLAG_DESCRIPTORS);
    EXPECT_TRUE(other->GetNewP2QRDestination(""));
    EXPECT_EQ(OutcomeErrorText(ApproveElsewhere(*package)).untranslated,
              "this wallet does not contain any signer private keys for this vault payment");
    // The failed approval must leave no trace of the vault behind.
    const UniqueLock lock{other->m_wallet_mutex};
    EXPECT_EQ(other->IsMine(GetScriptForP2QR(vault)), ISMINE_NO);
}

} // namespace
} // namespace wallet
