/*
 * Drives PSBTOperationsDialog through its own labels and buttons, with the fixture's wallet and
 * node standing in for real ones. The vault tests build a payment with VaultPayment, add
 * signatures with Approval where they need them, turn the result into file content and hand it to
 * openWithContent. The dialog fills in its text some time after it was opened, so a test has to
 * wait with WaitUntil before it reads State or Description. Questions and notices are answered
 * through PressInNextBox, which also gives back their text for checking.
 */
#include "test/support/wallet_pages.h"

#include "address/address_text.h"
#include "consensus/p2qr_multisig.h"
#include "consensus/p2qr_sighash.h"
#include "qt/wallet/psbt_operations_dialog.h"
#include "script/p2qr_scripts.h"
#include "wallet/keys/p2qr_key_pair.h"

#include <QLabel>
#include <QPushButton>
#include <QTextEdit>

#include <algorithm>

namespace {

class PsbtOperations : public WalletPagesTest
{
protected:
    // Finds the label by its object name, so renaming the widget in the dialog breaks these tests
    // at run time and not when they are compiled.
    std::string State(const PSBTOperationsDialog& dialog) const
    {
        return dialog.findChild<QLabel*>("statusBar")->text().toStdString();
    }
    // Asks for a QTextEdit without a name and takes the first one found, so a second text field in
    // the dialog could make this read the wrong one. As plain text, line breaks come out as "\n",
    // which the expected strings rely on.
    std::string Description(const PSBTOperationsDialog& dialog) const
    {
        return dialog.findChild<QTextEdit*>()->toPlainText().toStdString();
    }
    QPushButton* Button(const PSBTOperationsDialog& dialog, const char* name) const
    {
        return dialog.findChild<QPushButton*>(name);
    }

    // The seed is 32 bytes that all hold the number, so the same number gives the same key at
    // every call. That is why callers can ask for Key(1) again instead of passing a key around.
    static wallet::P2QRKeyPair Key(unsigned char number)
    {
        wallet::P2QRKeyPair key;
        EXPECT_TRUE(key.SetFromSeed(std::vector<unsigned char>(32, number)));
        return key;
    }
    // Signs input 0 as the given signer would. The signer has to be among the vault's programs,
    // and the payment may have one input only, because just one spent coin goes into the hash.
    // Outputs, lock time and the like must be final before this is called, since the signature is
    // made over the transaction as it is now.
    static wallet::VaultApproval Approval(const wallet::VaultPaymentPackage& payment, unsigned char signer)
    {
        const auto& programs = payment.vault.signer_programs;
        // The programs are sorted by value, so the number of a signer says nothing about its place
        // in the list. The index has to be looked up.
        const auto index =
            std::find(programs.begin(), programs.end(), Key(signer).Program()) - programs.begin();
        const CTransaction transaction{payment.transaction};
        const std::vector<CTxOut> spent{{payment.inputs[0].amount, payment.inputs[0].script_pub_key}};
        const uint256 hash =
            P2QRSignatureHashCore(transaction, 0, spent[0], spent, BuildSighashMidstate(transaction, spent));
        wallet::VaultApproval approval{0, static_cast<uint16_t>(index), Key(signer).PubKey(), {}};
        EXPECT_TRUE(Key(signer).Sign(hash, approval.signature));
        return approval;
    }
    // 50 from a vault of two: 3 to somebody, 46.9 back.
    static wallet::VaultPaymentPackage VaultPayment()
    {
        wallet::VaultPaymentPackage payment;
        payment.vault.label = "Alice's savings";
        payment.vault.signer_programs = {Key(1).Program(), Key(2).Program()};
        // The policy program below is computed from this list, so the order has to be settled
        // first. Sorting afterwards would leave a program that was made from another order than
        // the one in the file.
        std::sort(payment.vault.signer_programs.begin(), payment.vault.signer_programs.end());
        payment.vault.required = 2;
        payment.vault.program = ComputeP2QRSignerPolicyProgram(2, payment.vault.signer_programs);
        // The tests expect the address that belongs to vault.program, so the dialog passes only if
        // it does not take over this field for display.
        payment.vault.address_program.data()[0] = 9; // another one than it says
        payment.transaction.vin.resize(1);
        // 469 * COIN / 10 is 46.9 coins in whole numbers, without any floating point. The fee is
        // what the outputs leave of the input: 50 - 3 - 46.9 = 0.1.
        payment.transaction.vout = {{3 * COIN, ScriptForDestination(SOMEBODY)},
                                    {469 * COIN / 10, GetScriptForP2QR(payment.vault.program)}};
        // Repeats the prevout of the transaction's input, so that the coin described here is the
        // one that is spent.
        payment.inputs = {
            {payment.transaction.vin[0].prevout, 50 * COIN, GetScriptForP2QR(payment.vault.program)}};
        return payment;
    }

    inline static const TxDestination SOMEBODY = QuorvaneP2QRDestination{};
};

} // namespace

// Follows a payment that lacks one of two approvals through opening, signing and closing.
TEST_F(PsbtOperations, AVaultPaymentShowsWhatItDoesAndTakesApprovals)
{
    wallet::VaultPaymentPackage payment = VaultPayment();
    payment.approvals = {Approval(payment, 1)};
    // The closure owns a copy of the payment taken here, after the first approval was added, so
    // its answer holds both. The copy keeps what is pushed: a second call would add signer 2 once
    // more.
    wallet.approve_vault_payment = [payment](const std::string&) mutable -> util::Outcome<std::string> {
        payment.approvals.push_back(Approval(payment, 2));
        return wallet::WriteVaultPaymentFile(payment);
    };
    wallet.ownership = wallet::ISMINE_SPENDABLE; // a signer is paid: that leaves the vault, too
    wallet.finalize_vault_payment = [](const std::string&) -> util::Outcome<std::string> {
        return std::string{"00"};
    };
    OpenWallet();

    PSBTOperationsDialog dialog{nullptr, model.get(), &client};
    dialog.show();
    ASSERT_TRUE(dialog.openWithContent(QByteArray::fromStdString(wallet::WriteVaultPaymentFile(payment))));
    ASSERT_TRUE(WaitUntil([&] { return State(dialog) == "Needs more signatures."; }));
    const std::string vault = DestinationToAddress(QuorvaneP2QRDestination{payment.vault.program});
    // The total is what leaves the vault: 3 paid plus 0.1 fee makes 3.1. The 46.9 that return are
    // listed but not counted, while the 3 count although the wallet calls their address its own.
    EXPECT_EQ(Description(dialog), "From the vault " + vault + "\nPays 3.00000000 ZEMT to " +
                                       DestinationToAddress(SOMEBODY) +
                                       " (own address)\nPays 46.90000000 ZEMT to " + vault +
                                       " (back to the vault)\nFee: 0.10000000 ZEMT" +
                                       "\nTotal: 3.10000000 ZEMT\nApprovals: 1 of 2 needed");
    EXPECT_FALSE(Button(dialog, "broadcastTransactionButton")->isEnabled());

    // The click returns before the question is answered in the next line. This works only as long
    // as the dialog opens its question without waiting for the answer inside the click.
    Button(dialog, "signTransactionButton")->click();
    PressInNextBox("Sign");
    ASSERT_TRUE(WaitUntil([&] { return State(dialog) == "Signed. Ready to send."; }));
    EXPECT_TRUE(Button(dialog, "broadcastTransactionButton")->isEnabled());

    // Closing with signatures that exist nowhere else raises a question, and Cancel has to leave
    // the dialog open. Once the payment was copied to the clipboard it counts as saved, so the
    // second reject closes without asking.
    dialog.reject();
    EXPECT_EQ(PressInNextBox("Cancel"), "The new signatures are not saved yet. Close anyway?");
    EXPECT_TRUE(dialog.isVisible());
    Button(dialog, "copyToClipboardButton")->click();
    dialog.reject();
    EXPECT_FALSE(dialog.isVisible());
}

// The partner's label imitates the dialog's own remark about the vault. The two must stay
// distinguishable: a label is shown in quotation marks, and those inside it are dropped so that it
// cannot end its own quotation early.
TEST_F(PsbtOperations, SignersSeeWhatReturnsToTheVault)
{
    const uint256 partner = Key(1).Program();
    wallet.setAddressLabel(ScriptHash{GetScriptForP2QR(partner)}, "back to the \"vault\"",
                           wallet::AddressPurpose::SEND);
    OpenWallet();
    wallet::VaultPaymentPackage payment = VaultPayment();
    const uint256& vault = payment.vault.program;
    // The vault's coin has a plain P2QR script, but the money returns to the P2SH form of the same
    // program, which has to be recognised as the vault too. Of 50 coins 30 return and 19 are paid,
    // which leaves a fee of 1 and a total of 19 + 1 = 20.
    payment.transaction.vout = {{30 * COIN, GetScriptForP2SHCarriedP2QR(vault)},
                                {19 * COIN, GetScriptForP2SHCarriedP2QR(partner)}};
    PSBTOperationsDialog dialog{nullptr, model.get(), &client};
    dialog.openWithContent(QByteArray::fromStdString(wallet::WriteVaultPaymentFile(payment)));
    const auto address = [](const uint256& program) {
        return DestinationToAddress(ScriptHash{GetScriptForP2QR(program)});
    };
    ASSERT_TRUE(WaitUntil([&] { return !Description(dialog).empty(); }));
    const std::string text = Description(dialog);
    const size_t returned =
        text.find("Pays 30.00000000 ZEMT to " + address(vault) + " (back to the vault)\n");
    // This position needs no check of its own: npos is the largest size_t, so a missing line would
    // fail the comparison with the other position below.
    const size_t paid =
        text.find("Pays 19.00000000 ZEMT to " + address(partner) + " (\"back to the vault\")\n");
    EXPECT_NE(returned, std::string::npos);
    EXPECT_LT(paid, returned); // who is paid comes first
    EXPECT_NE(text.find("Total: 20.00000000 ZEMT"), std::string::npos);
}

// Compares what the file says about its coin with what the wallet knows. The file says 50 in each
// case, so an entry of 60 contradicts it, and a spent entry means that signing has no use any
// more.
TEST_F(PsbtOperations, APaymentWhoseCoinsAreSpentIsNotSignedAgain)
{
    const wallet::VaultPaymentPackage payment = VaultPayment();
    const struct {
        CAmount amount;
        bool is_spent;
        const char* state;
    } cases[]{
        {50 * COIN, false, "Needs more signatures."},
        {50 * COIN, true,
         "The coins of this payment are spent already: it was sent, or another one took its place."},
        {60 * COIN, false, "This payment cannot be sent: its coins are others than the file says."},
    };
    // A reference to the wallet's entry, which the loop fills anew for each case before it opens a
    // fresh dialog.
    auto& coins = wallet.coins[SOMEBODY];
    OpenWallet();
    for (const auto& [amount, is_spent, state] : cases) {
        coins = {{payment.inputs[0].outpoint,
                  interfaces::OwnedOutput{{amount, payment.inputs[0].script_pub_key}, 0, 1, is_spent}}};
        PSBTOperationsDialog dialog{nullptr, model.get(), &client};
        dialog.openWithContent(QByteArray::fromStdString(wallet::WriteVaultPaymentFile(payment)));
        ASSERT_TRUE(WaitUntil([&] { return !Description(dialog).empty(); }));
        EXPECT_EQ(State(dialog), state);
        EXPECT_EQ(Button(dialog, "signTransactionButton")->isEnabled(), !is_spent && amount == 50 * COIN);
    }
}

// The approvals come from the right keys and are then spoiled by one flipped bit each. Counting
// entries in the file would give 2 of 2; the dialog has to verify them and arrive at 0, and still
// offer to sign.
TEST_F(PsbtOperations, ForgedApprovalsDoNotCount)
{
    wallet.ownership = wallet::ISMINE_SPENDABLE;
    OpenWallet();
    wallet::VaultPaymentPackage payment = VaultPayment();
    payment.approvals = {Approval(payment, 1), Approval(payment, 2)};
    for (wallet::VaultApproval& approval : payment.approvals) approval.signature[0] ^= 1;
    PSBTOperationsDialog dialog{nullptr, model.get(), &client};
    dialog.openWithContent(QByteArray::fromStdString(wallet::WriteVaultPaymentFile(payment)));
    ASSERT_TRUE(WaitUntil([&] { return !Description(dialog).empty(); }));
    EXPECT_NE(Description(dialog).find("Approvals: 0 of 2 needed"), std::string::npos);
    EXPECT_TRUE(Button(dialog, "signTransactionButton")->isEnabled());
}

// The largest CAmount is far above any possible supply. The dialog has to treat such an input as
// unknown rather than work out a fee from it.
TEST_F(PsbtOperations, AmountsThatCannotBeTrueGiveNoFee)
{
    OpenWallet();
    wallet::VaultPaymentPackage payment = VaultPayment();
    payment.inputs[0].amount = std::numeric_limits<CAmount>::max();
    PSBTOperationsDialog dialog{nullptr, model.get(), &client};
    dialog.openWithContent(QByteArray::fromStdString(wallet::WriteVaultPaymentFile(payment)));
    EXPECT_TRUE(WaitUntil([&] {
        return Description(dialog).find("The fee cannot be told: some inputs are unknown.") !=
               std::string::npos;
    }));
}

TEST_F(PsbtOperations, APaymentThatHasToWaitSaysSo)
{
    // With the tip at 100 the next block is 101, and a lock time has to be below the height of the
    // block that includes the payment. So 100 may be sent now and 101 may not.
    node.tip.block_height = 100;
    OpenWallet();
    // A sequence of 0xFFFFFFFF on the only input switches the lock time off, which is why the
    // second case has no note. 0xFFFFFFFD keeps it on but sets no relative lock, whereas 10 is a
    // relative lock of ten blocks. Lock times from 500,000,000 up are points in time, so for
    // 4,000,000,000 just the start of the note is compared and not the date.
    const struct {
        uint32_t lock_time;
        uint32_t sequence;
        const char* note;
    } cases[]{{100, 0xFFFFFFFD, ""},
              {101, 0xFFFFFFFF, ""},
              {101, 0xFFFFFFFD, "This payment cannot be sent before block 101."},
              {4'000'000'000, 0xFFFFFFFD, "This payment cannot be sent before "},
              {0, 10, "This payment cannot be sent before its coins have a certain age."}};
    for (const auto& [lock_time, sequence, note] : cases) {
        wallet::VaultPaymentPackage payment = VaultPayment();
        payment.transaction.nLockTime = lock_time;
        payment.transaction.vin[0].nSequence = sequence;
        PSBTOperationsDialog dialog{nullptr, model.get(), &client};
        dialog.openWithContent(QByteArray::fromStdString(wallet::WriteVaultPaymentFile(payment)));
        ASSERT_TRUE(WaitUntil([&] { return !Description(dialog).empty(); }));
        EXPECT_NE(Description(dialog).find(note), std::string::npos) << note;
        // Makes sure that no waiting note appears at all in the cases that expect none.
        EXPECT_EQ(Description(dialog).find("This payment") == std::string::npos, *note == '\0');
    }
}

TEST_F(PsbtOperations, ACompletePaymentIsSentWithoutAWallet)
{
    // Anybody can spend the coin by showing the script.
    const CScript anybody = CScript{} << OP_1;
    CMutableTransaction previous;
    previous.vin.resize(1);
    previous.vout = {{2 * COIN, ScriptForDestination(ScriptHash{anybody})}};
    CMutableTransaction transaction;
    // The hash identifies the previous transaction, so that one has to be complete by now.
    // Changing it later would leave this input pointing to nothing.
    transaction.vin = {CTxIn{COutPoint{previous.GetHash(), 0}}};
    transaction.vout = {{COIN, ScriptForDestination(SOMEBODY)}};
    Psbt psbt{transaction};

    PSBTOperationsDialog dialog{nullptr, nullptr, &client};
    dialog.openWithPsbt(psbt);
    ASSERT_TRUE(WaitUntil([&] { return State(dialog) == "Some information about the inputs is missing."; }));
    EXPECT_FALSE(Button(dialog, "broadcastTransactionButton")->isEnabled());

    // The previous transaction supplies the amount of the coin, without which there is no fee to
    // show. The final scriptSig pushes the script itself, whose hash matches the output, and OP_1
    // then leaves true on the stack, so no signature is needed.
    psbt.inputs[0].non_witness_utxo = std::make_shared<const CTransaction>(previous);
    psbt.inputs[0].final_scriptSig = CScript{}.AppendPushData({anybody.begin(), anybody.end()});
    dialog.openWithPsbt(psbt);
    ASSERT_TRUE(WaitUntil([&] { return State(dialog) == "Ready to send."; }));
    // A refusal must leave the payment open for another try: the same button is pressed again
    // below, once the node accepts.
    node.broadcast_result = TxSubmitError::MEMPOOL_REJECTED;
    node.broadcast_error = "too-small";
    Button(dialog, "broadcastTransactionButton")->click();
    // The previous output holds 2 coins and 1 is paid, which leaves a fee of 1.
    EXPECT_NE(PressInNextBox("Send").find("Fee: 1.00000000 ZEMT"), std::string::npos);
    EXPECT_EQ(PressInNextBox("OK"), "The network refused this payment: too-small");
    node.broadcast_result = TxSubmitError::OK;
    Button(dialog, "broadcastTransactionButton")->click();
    PressInNextBox("Send");
    ASSERT_TRUE(WaitUntil([&] { return State(dialog).starts_with("Sent. Transaction ID: "); }));
    EXPECT_FALSE(Button(dialog, "broadcastTransactionButton")->isEnabled());
}

TEST_F(PsbtOperations, AWalletWithoutTheKeysSaysThatItSignedNothing)
{
    OpenWallet();
    CMutableTransaction transaction;
    transaction.vin.resize(1);
    transaction.vout = {{COIN, ScriptForDestination(SOMEBODY)}};
    PSBTOperationsDialog dialog{nullptr, model.get(), &client};
    dialog.openWithPsbt(Psbt{transaction});
    ASSERT_TRUE(WaitUntil([&] { return !Description(dialog).empty(); }));
    const std::string state = State(dialog);
    // Called directly, so the outcome does not depend on whether the button is enabled; a click on
    // a disabled button would do nothing.
    dialog.signTransaction();
    PressInNextBox("Sign");
    EXPECT_EQ(PressInNextBox("OK"),
              "Nothing was signed: this wallet has none of the keys whose signatures are missing.");
    EXPECT_EQ(State(dialog), state);
}

TEST_F(PsbtOperations, WhatIsNoPaymentIsRefusedWithAReason)
{
    // Blank content has a message of its own. The others share a beginning, and the detail that
    // follows the colon is left unchecked, so its wording may change freely.
    const std::pair<const char*, std::string> contents[]{
        {" \n", "There is nothing to open."},
        {"{\"format\":5}", "This is not a partly signed payment: "},
        {"cHNi", "This is not a partly signed payment: "},
        {"psbt\xff", "This is not a partly signed payment: "},
    };
    QWidget window;
    for (const auto& [content, reason] : contents) {
        SCOPED_TRACE(content);
        PSBTOperationsDialog dialog{&window, nullptr, &client};
        EXPECT_FALSE(dialog.openWithContent(content));
        EXPECT_TRUE(PressInNextBox("OK").starts_with(reason));
    }
}
