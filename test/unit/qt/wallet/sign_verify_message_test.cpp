/*
 * Drives the dialog that signs and checks messages through its named widgets, with a fake wallet
 * that holds one random key. The constructor ties the wallet's signing hook to that key, and
 * Verify() fills in the three fields, presses the button and returns the status text. The signing
 * test feeds its result back through Verify(), so both tabs have to agree on address and text. The
 * layout test builds fresh dialogs under a larger font.
 */
#include "test/support/wallet_pages.h"

#include "address/address_text.h"
#include "address/signed_message.h"
#include "qt/support/validated_line_edit.h"
#include "qt/wallet/sign_verify_message_dialog.h"

#include <QLabel>
#include <QPlainTextEdit>
#include <QPushButton>

#include <string>

namespace {

class SignVerifyMessage : public WalletPagesTest
{
protected:
    SignVerifyMessage()
    {
        address = QString::fromStdString(DestinationToAddress(PKHash{key.ComputePubKey()}));
        // Signs for the hash of the fixture's key alone; another hash gets PrivateKeyNotAvailable
        // before any signing is tried.
        wallet.sign_message = [this](const std::string& message, const PKHash& key_hash,
                                     std::string& signature) {
            if (key_hash != PKHash{key.ComputePubKey()}) return MessageSigningResult::PrivateKeyNotAvailable;
            return SignMessageWithKey(key, message, signature) ? MessageSigningResult::Ok
                                                               : MessageSigningResult::SigningFailed;
        };
        OpenWallet();
        dialog.setModel(model.get());
    }
    // This body runs before members and base are destroyed, so the dialog lets go of the model
    // while the model still exists.
    ~SignVerifyMessage() override { dialog.setModel(nullptr); }

    template <typename Widget>
    Widget* Find(const char* name) const
    {
        return dialog.findChild<Widget*>(name);
    }

    std::string Verify(const QString& signer, const QString& signature, const QString& message)
    {
        Find<QLineEdit>("addressIn_VM")->setText(signer);
        Find<QLineEdit>("signatureIn_VM")->setText(signature);
        Find<QPlainTextEdit>("messageIn_VM")->setPlainText(message);
        // The label is read right after the click, so the check must be done when click() returns.
        // Signing is given time instead.
        Find<QPushButton>("verifyMessageButton_VM")->click();
        return Find<QLabel>("statusLabel_VM")->text().toStdString();
    }

    // Declared before key, so it is constructed before GenerateRandom() runs and destroyed after
    // the key.
    const SigningContext signing;
    const CKey key = CKey::GenerateRandom();
    QString address;
    SignVerifyMessageDialog dialog{style.get(), nullptr};
};

} // namespace

TEST_F(SignVerifyMessage, SaysWhatIsWrongWithASignature)
{
    // QTextDocument::toPlainText() turns a no-break space into a plain one. A dialog that checked
    // such text would see another message and call this signature a misfit.
    const QString message = QString::fromUtf8("one\n\ttwo \u00a0\nthré");
    std::string signature;
    ASSERT_TRUE(SignMessageWithKey(key, message.toStdString(), signature));
    const QString good = QString::fromStdString(signature);
    const std::string right = "The signature is right: the owner of this address signed this message.";
    const std::string misfit = "The signature does not fit this address and message.";
    EXPECT_EQ(Verify(address, good, message), right);
    EXPECT_EQ(Verify(address, good.left(20) + "\n " + good.mid(20), message), right);
    // A single space at the end makes it another message, so the text must not be trimmed.
    EXPECT_EQ(Verify(address, good, message + ' '), misfit);
    EXPECT_FALSE(Find<QValidatedLineEdit>("signatureIn_VM")->isValid());
    // An edit makes the last verdict stale, so the status has to vanish without another click.
    Find<QPlainTextEdit>("messageIn_VM")->insertPlainText("x");
    EXPECT_EQ(Find<QLabel>("statusLabel_VM")->text(), "");

    EXPECT_EQ(Verify(address, "abc", message), "This is not a signature. Please check that it is complete.");
    EXPECT_EQ(Verify("abc", good, message), "This address is not valid.");
    EXPECT_FALSE(Find<QValidatedLineEdit>("addressIn_VM")->isValid());
    // The address itself is valid, so the answer must differ from the one for "abc".
    EXPECT_EQ(Verify(QString::fromStdString(DestinationToAddress(QuorvaneP2QRDestination{})), good, message),
              "Messages cannot be signed with this kind of address.");
}

TEST_F(SignVerifyMessage, SignsWithKeyHashAddressesAlone)
{
    const auto sign = [&](const TxDestination& destination) {
        dialog.setAddress_SM(QString::fromStdString(DestinationToAddress(destination)));
        Find<QPlainTextEdit>("messageIn_SM")->setPlainText("text");
        Find<QPushButton>("signMessageButton_SM")->click();
        // Text alone is not enough: the tab must be enabled again too, which shows that signing is
        // over.
        EXPECT_TRUE(WaitUntil([&] {
            return !Find<QLabel>("statusLabel_SM")->text().isEmpty() &&
                   Find<QWidget>("tabSignMessage")->isEnabled();
        }));
        return Find<QLabel>("statusLabel_SM")->text().toStdString();
    };
    EXPECT_EQ(sign(QuorvaneP2QRDestination{}),
              "Messages cannot be signed with this kind of address. It has to be a key-hash address.");
    EXPECT_EQ(sign(PKHash{}), "This wallet does not have the key of this address.");
    EXPECT_EQ(Find<QLineEdit>("signatureOut_SM")->text(), "");
    EXPECT_EQ(sign(PKHash{key.ComputePubKey()}), "The message is signed.");
    EXPECT_EQ(Verify(address, Find<QLineEdit>("signatureOut_SM")->text(), "text"),
              "The signature is right: the owner of this address signed this message.");
}

TEST_F(SignVerifyMessage, WarningsAreSeenWholeHoweverLargeTheLetters)
{
    QFont large = QApplication::font();
    large.setPointSizeF(large.pointSizeF() * 1.5);
    QApplication::setFont(large);
    for (const auto& [name, show] : {std::pair{"infoLabel_SM", &SignVerifyMessageDialog::showTab_SM},
                                     {"infoLabel_VM", &SignVerifyMessageDialog::showTab_VM}}) {
        // Made after the font change; the fixture's own dialog was built before it.
        SignVerifyMessageDialog large_dialog{style.get(), nullptr};
        (large_dialog.*show)(true);
        const auto* warning = large_dialog.findChild<QLabel*>(name);
        // heightForWidth() is what the wrapped text needs at this width; a lower label would cut
        // lines off.
        EXPECT_GE(warning->height(), warning->heightForWidth(warning->width()));
    }
}
