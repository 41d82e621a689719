/*
 * Checks how the wallet signs transactions, partly signed transactions and messages when plain and
 * P2QR scripts meet. Spend builds a transaction and records the outputs it spends in `coins`.
 * ErrorOf then signs with that map, so a transaction has to come from Spend first. An empty string
 * from ErrorOf means that signing succeeded; otherwise it gives the input's index and the reason.
 */
#include "address/signed_message.h"
#include "psbt/psbt.h"
#include "script/descriptor/descriptor.h"
#include "script/p2qr_scripts.h"
#include "script/sighash.h"
#include "test/unit/wallet/test_wallet.h"

namespace wallet {
namespace {

class WalletSigningTest : public WalletTest
{
protected:
    CScript NewP2QRScript() { return GetScriptForP2QR(wallet->GetNewP2QRDestination("")->program); }
    // Spends an output of each script.
    CMutableTransaction Spend(const std::vector<CScript>& scripts)
    {
        // Each input spends a made-up output worth one COIN. Entries from earlier calls stay in
        // `coins`, which lets a test alter one between Spend and ErrorOf.
        CMutableTransaction tx;
        tx.vout.emplace_back(1'000, foreign);
        for (const CScript& script : scripts) {
            tx.vin.emplace_back(ForeignCoin());
            coins[tx.vin.back().prevout] = {CTxOut{COIN, script}, 1, false};
        }
        return tx;
    }
    // The first one, with its input.
    std::string ErrorOf(CMutableTransaction tx)
    {
        const UniqueLock lock{wallet->m_wallet_mutex};
        InputErrors errors;
        const bool is_signed = wallet->SignP2QRInputs(tx, coins, SIGHASH_ALL, errors);
        // The return value and the error map have to agree: success with errors left over, or
        // failure without a reason, fails the test.
        EXPECT_EQ(is_signed, errors.empty());
        if (errors.empty()) return "";
        return std::to_string(errors.begin()->first) + ": " + errors.begin()->second.untranslated;
    }

    SpentCoins coins;
};

TEST_F(WalletSigningTest, EachInputIsSignedByItsOwnManager)
{
    EXPECT_EQ(ErrorOf(Spend({})), "");
    EXPECT_EQ(ErrorOf(Spend({NewScript(), NewP2QRScript(), NewScript()})), "");
    EXPECT_EQ(ErrorOf(Spend({NewScript(), foreign})), "1: No wallet signer available for input");
}

TEST_F(WalletSigningTest, P2QRInputsAreNotSignedOverAnUnknownAmount)
{
    const CScript plain = ScriptForDestination(*wallet->GetNewDestination(OutputType::LEGACY, ""));
    const struct {
        std::vector<CScript> scripts;
        const char* error;
    } cases[]{
        {{plain}, ""},
        {{NewP2QRScript()}, "0: Missing amount"},
        {{plain, NewP2QRScript()}, "0: Missing amount"},
    };
    for (const auto& [scripts, error] : cases) {
        const CMutableTransaction tx = Spend(scripts);
        // Marks the amount of the first input as unknown. A legacy signature does not cover the
        // amount, so the plain script alone still signs. In the last case the unknown amount
        // belongs to the plain input, yet signing fails there because the P2QR input beside it
        // needs that amount too.
        coins[tx.vin[0].prevout].out.nValue = MAX_MONEY_AMOUNT;
        EXPECT_EQ(ErrorOf(tx), error);
    }
}

TEST_F(WalletSigningTest, AMissingP2QRKeyIsNamed)
{
    const CScript p2qr = GetScriptForP2QR(uint256{});
    // The wallet has no P2QR key manager yet. Asking for an address below creates one, after which
    // the same script gets the general error instead.
    EXPECT_EQ(ErrorOf(Spend({p2qr})), "0: QUORVANE_P2QR signer not available");

    const uint256 own = wallet->GetNewP2QRDestination("")->program;
    EXPECT_EQ(ErrorOf(Spend({p2qr})), "0: No wallet signer available for input");
    // Two signatures are required and the wallet holds one of the keys. The plain input at index 0
    // can be signed, so the error names index 1.
    const uint256 vault = *wallet->AddP2QRMultisig(2, {own, uint256{}}, "");
    EXPECT_EQ(ErrorOf(Spend({NewScript(), GetScriptForP2QR(vault)})),
              "1: QUORVANE_P2QR multisig private keys not found: have 1, need 2");
}

// The input then has a script, but not one that spends the output.
TEST_F(WalletSigningTest, OneSignatureOfTwoIsNotEnough)
{
    FlatSigningProvider keys;
    std::string error;
    // The first key is private and the second public, so the wallet can make just one of the two
    // signatures.
    auto descriptors =
        ParseDescriptorString("sh(multi(2,cMahea7zqjxrtgAbB7LSGbcQUr1uX1ojuat9jZodMN87JcbXMTcA,"
                              "02c6047f9441ed7d6d3045406e95c07cd85c778e4b8cef3ca7abac09b95c709ee5))",
                              keys, error);
    ASSERT_EQ(descriptors.size(), 1) << error;
    // Held to the end of the test while ErrorOf locks the same mutex again, so the mutex has to be
    // recursive.
    const UniqueLock lock{wallet->m_wallet_mutex};
    const auto* manager =
        wallet->AddWalletDescriptor({std::move(descriptors[0]), 1, 0, 1, 0}, keys, "", false);
    ASSERT_TRUE(manager);
    EXPECT_EQ(ErrorOf(Spend({*manager->ScriptPubKeySet().begin()})),
              "0: CHECK(MULTI)SIG failing with non-zero signature (possibly need more signatures)");
}

TEST_F(WalletSigningTest, AVaultWithoutOwnKeysIsOwnedAfterARestart)
{
    wallet->GetOrCreateP2QRKeyManager();
    const uint256 vault = *wallet->AddP2QRMultisig(1, {uint256{}}, "savings");
    ASSERT_TRUE(Reload());
    const UniqueLock lock{wallet->m_wallet_mutex};
    // Ownership follows from the stored multisig itself, which has to survive the reload, and not
    // from holding one of its keys.
    EXPECT_EQ(wallet->IsMine(GetScriptForP2QR(vault)), ISMINE_SPENDABLE);
    EXPECT_EQ(wallet->GetP2QRSpendInfo(GetScriptForP2QR(vault))->own_signers, 0);
}

TEST_F(WalletSigningTest, PartlySignedTransactionsAreFilledWithoutP2QRInputs)
{
    const TransactionRef previous = Pay({}, {{1, NewScript()}, {1, NewP2QRScript()}});
    chain.Connect({previous});
    CMutableTransaction tx;
    tx.vin.emplace_back(COutPoint{previous->GetHash(), 0});
    tx.vout.emplace_back(1'000, foreign);
    Psbt psbt{tx};
    bool complete = false;
    size_t signed_count = 0;
    // The first pass fills in data without signing and leaves the input incomplete. The second
    // pass signs, and one input is counted.
    EXPECT_EQ(wallet->FillPsbt(psbt, complete, SIGHASH_ALL, false, true, &signed_count), std::nullopt);
    EXPECT_FALSE(complete);
    EXPECT_EQ(wallet->FillPsbt(psbt, complete, SIGHASH_ALL, true, true, &signed_count), std::nullopt);
    EXPECT_TRUE(complete);
    EXPECT_EQ(signed_count, 1);

    // Output 1 of the same transaction pays the P2QR script. The Psbt is built anew because the
    // old one still holds the signed input.
    tx.vin[0].prevout.n = 1;
    psbt = Psbt{tx};
    EXPECT_EQ(wallet->FillPsbt(psbt, complete), PsbtErrorCode::P2QR_UNSUPPORTED);
}

TEST_F(WalletSigningTest, MessagesAreSignedWithOwnKeysAlone)
{
    const TxDestination address = *wallet->GetNewDestination(OutputType::LEGACY, "");
    std::string signature;
    EXPECT_EQ(wallet->SignMessageText("hello", std::get<PKHash>(address), signature),
              MessageSigningResult::Ok);
    EXPECT_FALSE(signature.empty());
    EXPECT_EQ(wallet->SignMessageText("hello", PKHash{}, signature),
              MessageSigningResult::PrivateKeyNotAvailable);
    // The address is the wallet's own, so what is missing here is an external signer, not
    // ownership.
    EXPECT_EQ(OutcomeErrorText(wallet->ShowAddressOnSigner(address)).untranslated,
              "There is no ScriptPubKeyManager for this address");
}

} // namespace
} // namespace wallet
