/*
 * Checks how the controller keeps its list of wallets in step with a loader that other threads
 * use, and how wallets are closed and created from the window. Load() hands over a counted handle
 * from a second thread, ProcessEvents() lets the controller take it in, and the added and removed
 * signals write a log such as "+a-a". The count of living handles then shows whether duplicates
 * and closed wallets were really released. The last test needs no controller and looks at the
 * rules of the create dialog.
 */
#include "test/support/fake_wallet_loader.h"
#include "test/support/wallet_pages.h"

#include "qt/wallet/create_wallet_dialog.h"
#include "qt/wallet/passphrase_dialog.h"
#include "qt/wallet/vault_setup_dialog.h"
#include "qt/wallet/wallet_activities.h"
#include "qt/wallet/wallet_controller.h"
#include "wallet/records/wallet_features.h"

#include <QCheckBox>
#include <QDialogButtonBox>
#include <QLineEdit>
#include <QPushButton>

#include <algorithm>
#include <atomic>
#include <thread>

namespace {

// Tells how many handles there still are.
class CountedWallet : public FakeWallet
{
public:
    // The count must outlive the wallet, as the destructor still writes to it. It is atomic
    // because handles are made and released on different threads.
    CountedWallet(std::atomic<int>& count, const std::string& wallet_name) : m_count{count}
    {
        ++m_count;
        name = wallet_name;
    }
    ~CountedWallet() override { --m_count; }

private:
    std::atomic<int>& m_count;
};

class WalletControllerTest : public WalletPagesTest
{
protected:
    WalletControllerTest()
    {
        // The loader has to be in the node before the controller is made. The signals are
        // connected before any Load(), so the log misses no wallet.
        node.wallet_loader = &loader;
        controller = std::make_unique<WalletController>(client, style.get(), nullptr);
        QObject::connect(controller.get(), &WalletController::walletAdded,
                         [this](WalletModel* added) { events += "+" + added->walletName().toStdString(); });
        QObject::connect(controller.get(), &WalletController::walletRemoved, [this](WalletModel* removed) {
            events += "-" + removed->walletName().toStdString();
        });
    }

    // As an RPC call does it.
    FakeWallet* Load(const std::string& name, const void* identity = nullptr)
    {
        auto handle = std::make_unique<CountedWallet>(handles, name);
        // The pointer is taken before the handle is moved away and stays usable only while someone
        // keeps that handle.
        FakeWallet* const loaded = handle.get();
        // Two handles with one identity stand for the same wallet, whatever their names.
        if (identity) loaded->identity = identity;
        // After join() the loader's callback has run, but the window may not have heard of the
        // wallet yet; ProcessEvents() is for that.
        std::thread{[&] { loader.on_load(std::move(handle)); }}.join();
        return loaded;
    }
    void ProcessEvents()
    {
        bool done = false;
        // A zero timer fires once the event loop has got through what was waiting, so earlier
        // arrivals are handled by then.
        QTimer::singleShot(0, qApp, [&] { done = true; });
        EXPECT_TRUE(WaitUntil([&] { return done; }));
    }

    // Declared first and so destroyed last, after the controller and the loader, whose wallets
    // count down in it.
    std::atomic<int> handles{0};
    std::string events;
    FakeWalletLoader loader;
    std::unique_ptr<WalletController> controller;
};

} // namespace

TEST_F(WalletControllerTest, FollowsWhatOthersOpenAndClose)
{
    loader.databases = {{"one", "sqlite"}, {"old", "bdb"}};
    FakeWallet* const one = Load("one");
    Load("one", one->identity); // also found at the start
    FakeWallet* const gone = Load("gone");
    gone->on_unload(); // before the window has heard of it
    ProcessEvents();
    EXPECT_EQ(events, "+one");
    // Of three handles one is left: the duplicate and the wallet closed early were dropped, and
    // neither reached the log.
    EXPECT_EQ(handles, 1);

    const auto listed = controller->listWalletDir();
    EXPECT_TRUE(listed.at("one").loaded);
    // The loader lists "old" as a database on disk, but nobody has loaded it.
    EXPECT_FALSE(listed.at("old").loaded);
    EXPECT_EQ(listed.at("old").format, "bdb");

    one->on_unload();
    EXPECT_TRUE(WaitUntil([&] { return handles == 0; }));
    EXPECT_EQ(events, "+one-one");
}

TEST_F(WalletControllerTest, ClosesAfterAQuestion)
{
    for (const char* name : {"a", "b<i>", "c"}) Load(name);
    ProcessEvents();
    QWidget window;
    controller->closeWallet(controller->wallets()[1], &window);
    // The button is pressed after closeWallet() has returned, so the question must not block.
    // After "Cancel" the wallet is still at index 1.
    PressInNextBox("Cancel");
    controller->closeWallet(controller->wallets()[1], &window);
    // The name is escaped, or the box would take <i> for markup. The log keeps the plain name.
    EXPECT_TRUE(PressInNextBox("Close Wallet").starts_with("Close the wallet \"b&lt;i&gt;\"?"));
    EXPECT_TRUE(WaitUntil([&] { return handles == 2; }));
    controller->closeAllWallets(&window);
    PressInNextBox("Close All");
    EXPECT_TRUE(WaitUntil([&] { return handles == 0; }));
    EXPECT_EQ(events, "+a+b<i>+c-b<i>-a-c");
}

TEST_F(WalletControllerTest, TheEndLetsGoOfAllWallets)
{
    for (const char* name : {"a", "b"}) Load(name);
    ProcessEvents();
    Load("late"); // still on its way
    // No events are processed after "late" was loaded, so it never enters the log. Its handle must
    // be released all the same, and at once: the count is read without waiting.
    controller.reset();
    EXPECT_EQ(events, "+a+b-b-a");
    EXPECT_EQ(handles, 0);
    // A callback left behind would call into a controller that is gone.
    EXPECT_FALSE(loader.on_load);
}

TEST_F(WalletControllerTest, AWalletThatCannotBeMadeCanBeTriedAgain)
{
    std::string asked;
    loader.create = [&](const std::string& name, const SecureText& passphrase,
                        uint64_t flags) -> FakeWalletLoader::Result {
        asked = name + "|" + std::string{passphrase};
        EXPECT_EQ(flags, wallet::WALLET_FLAG_DESCRIPTORS);
        // Set below before the dialog opens. The mark for "new" must survive the failed try under
        // another name and still stand when the loader is called.
        EXPECT_TRUE(VaultSetupDialog::isPending("new"));
        if (name == "taken") return UntranslatedString("It exists.");
        // The wallet is announced through on_load before create returns it. Both handles have one
        // identity, so the controller must keep one and report a single wallet, hence the count of
        // 1 at the end.
        const void* const identity = Load(name)->identity;
        auto handle = std::make_unique<CountedWallet>(handles, name);
        handle->identity = identity;
        return std::unique_ptr<interfaces::Wallet>{std::move(handle)};
    };
    QWidget window;
    auto* activity = new CreateWalletActivity(controller.get(), &window);
    WalletModel* created = nullptr;
    QObject::connect(activity, &CreateWalletActivity::created, [&](WalletModel* made) { created = made; });
    VaultSetupDialog::setPending("new", true);
    activity->create();
    const auto* dialog = window.findChild<CreateWalletDialog*>();
    ASSERT_TRUE(dialog);
    const auto create = [&](const QString& name) {
        dialog->findChild<QLineEdit*>()->setText(name);
        const_cast<CreateWalletDialog*>(dialog)->accept();
    };

    create("taken");
    EXPECT_EQ(PressInNextBox("OK"), "It exists.");
    // The dialog stays open after a failure, so that another name can be typed.
    EXPECT_TRUE(dialog->isVisible());
    EXPECT_FALSE(VaultSetupDialog::isPending("taken"));

    dialog->findChild<QCheckBox*>("encrypt_wallet_checkbox")->click();
    create("new");
    // With the box ticked, accepting the name leads to the passphrase dialog first; the loader is
    // called after "Encrypt".
    auto* passphrase = window.findChild<AskPassphraseDialog*>();
    ASSERT_TRUE(passphrase);
    passphrase->findChild<QLineEdit*>("passEdit2")->setText("secret");
    passphrase->findChild<QLineEdit*>("passEdit3")->setText("secret");
    passphrase->accept();
    PressInNextBox("Encrypt");
    EXPECT_TRUE(PressInNextBox("OK").starts_with("Your wallet is ready."));
    EXPECT_EQ(asked, "new|secret");
    ASSERT_TRUE(created);
    EXPECT_EQ(created->walletName(), "new");
    // The dialog may be deleted later through the event loop, so its end is waited for.
    EXPECT_TRUE(WaitUntil([&] { return !window.findChild<CreateWalletDialog*>(); }));
    EXPECT_EQ(handles, 1);
}

TEST_F(WalletControllerTest, TheCreateDialogAllowsWhatCanWork)
{
    const std::string longest(100, 'x');
    // Blanks around a name do no harm, but a name of blanks alone does. A subfolder is allowed,
    // while paths that lead elsewhere, a "." part and a tab are not. Two times 100 letters is the
    // longest name; 201 letters are refused.
    const std::pair<std::string, bool> names[]{
        {"   ", false},
        {" savings ", true},
        {"../other", false},
        {"shop/2026", true},
        {"/etc", false},
        {"~root", false},
        {"a/./b", false},
        {"a\tb", false},
        {longest + longest, true},
        {longest + longest + "x", false},
    };
    CreateWalletDialog dialog{nullptr};
    dialog.show();
    const auto* ok = dialog.findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Ok);
    for (const auto& [name, is_good] : names) {
        SCOPED_TRACE(name);
        dialog.findChild<QLineEdit*>()->setText(QString::fromStdString(name));
        EXPECT_EQ(ok->isEnabled(), is_good);
    }

    const auto box = [&](const char* name) {
        return dialog.findChild<QCheckBox*>(QString{name} + "_checkbox");
    };
    // Each box with those that ticking it disables. The relation goes both ways: encrypt_wallet
    // excludes disable_privkeys and the reverse.
    const std::pair<const char*, std::vector<std::string>> excluded[]{
        {"disable_privkeys", {"encrypt_wallet", "multisig_vault_wallet"}},
        {"blank_wallet", {"multisig_vault_wallet"}},
        {"multisig_vault_wallet", {"disable_privkeys", "blank_wallet"}},
        {"encrypt_wallet", {"disable_privkeys"}},
    };
    for (const auto& [ticked, others] : excluded) {
        SCOPED_TRACE(ticked);
        box(ticked)->click();
        for (const auto& [name, unused] : excluded) {
            // The ticked box is not in its own list and stays enabled, or it could not be
            // unticked.
            EXPECT_EQ(box(name)->isEnabled(), std::count(others.begin(), others.end(), name) == 0) << name;
        }
        // The second click unticks the box, so the next round starts with all four enabled.
        box(ticked)->click();
        for (const auto& [name, unused] : excluded) EXPECT_TRUE(box(name)->isEnabled()) << name;
    }
}
