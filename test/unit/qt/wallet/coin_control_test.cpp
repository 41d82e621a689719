/*
 * Checks the sums made for chosen coins and the dialog in which they are chosen. The tests fill
 * the wallet with AddCoin, turn outpoints into settings with Choice, and then either call
 * SummariseCoins directly or open the dialog on a wallet model. The dialog fills its tree later,
 * so tests wait for the number of rows before they touch one. It also remembers its mode between
 * dialogs, so a test that depends on the mode picks it by a click.
 */
#include "test/support/wallet_pages.h"

#include "address/address_text.h"
#include "qt/models/transaction_table_model.h"
#include "qt/support/coin_control_tree.h"
#include "qt/wallet/coin_control_dialog.h"
#include "qt/wallet/coin_summary.h"

#include <QLabel>
#include <QPushButton>
#include <QRadioButton>

#include <algorithm>

namespace {

TxDestination Native(unsigned char number)
{
    QuorvaneP2QRDestination destination;
    // The first byte alone tells these destinations apart, so equal numbers give the same address.
    destination.program.data()[0] = number;
    return destination;
}

class CoinControlTest : public WalletPagesTest
{
protected:
    // This is 10 for a byte, so 1,946 bytes cost 19,460.
    CoinControlTest() { wallet.fee_per_kvb = 10'000; }

    // The owner is the address under which the wallet lists the coin; the destination is what its
    // script pays to. They differ for change and for coins mined for a vault.
    COutPoint AddCoin(const TxDestination& owner, const TxDestination& destination, CAmount amount)
    {
        // The coins share one transaction id and differ in the output index, which counts up from
        // 1.
        const COutPoint outpoint{uint256{}, ++m_last_coin};
        wallet.coins[owner].emplace_back(
            outpoint,
            interfaces::OwnedOutput{CTxOut{amount, ScriptForDestination(destination)}, 0, 10, false});
        return outpoint;
    }
    static wallet::CoinControlSettings Choice(const std::vector<COutPoint>& coins)
    {
        wallet::CoinControlSettings settings;
        for (const COutPoint& coin : coins) settings.SelectInput(coin);
        return settings;
    }
    static SendCoinsRecipient Recipient(const TxDestination& destination, CAmount amount)
    {
        SendCoinsRecipient recipient;
        recipient.address = QString::fromStdString(DestinationToAddress(destination));
        recipient.amount = amount;
        return recipient;
    }

private:
    uint32_t m_last_coin{0};
};

} // namespace

TEST_F(CoinControlTest, EstimatesTheSizeThatFeesAreChargedOn)
{
    const COutPoint native = AddCoin(Native(1), Native(1), COIN);
    const COutPoint wrapped = AddCoin(ScriptHash{}, ScriptHash{}, COIN);
    const COutPoint in_vault = AddCoin(Native(2), Native(2), COIN);
    interfaces::VaultCoin& vault_coin = wallet.vault_coins.emplace_back();
    vault_coin.txid = in_vault.hash;
    vault_coin.vout = in_vault.n;
    interfaces::VaultSummary& vault = wallet.vaults.emplace_back();
    // In the sum for this case, 2 is the factor of 7,228 and 3 that of 33.
    vault.required = 2;
    vault.total = 3;
    const struct {
        std::vector<COutPoint> coins;
        TxDestination recipient;
        int64_t bytes;
    } cases[]{
        {{native}, Native(9), 1'946},
        {{wrapped}, Native(9), 1'981},
        {{native}, ScriptHash{}, 1'935},
        // 10 + 2 * 43 + 33 * 3 + 7,228 * 2 + 84 - 35
        {{in_vault}, Native(9), 14'700},
    };
    // Against the first case, the wrapped coin adds 35 bytes and the ScriptHash recipient saves
    // 11. Half a coin is sent from a whole one, so the change is the other half less the fee.
    for (const auto& test : cases) {
        const CoinSummary summary =
            SummariseCoins(wallet, Choice(test.coins), {Recipient(test.recipient, COIN / 2)});
        EXPECT_EQ(summary.bytes, test.bytes);
        EXPECT_EQ(summary.fee, test.bytes * 10);
        EXPECT_EQ(summary.change, COIN / 2 - summary.fee);
        EXPECT_FALSE(summary.insufficient);
    }
}

TEST_F(CoinControlTest, SaysWhoPaysTheFeeAndWhatIsMissing)
{
    const wallet::CoinControlSettings choice = Choice({AddCoin(Native(1), Native(1), COIN)});
    SendCoinsRecipient recipient = Recipient(Native(9), COIN);
    // The payment takes the whole coin and leaves nothing for the fee, unless the recipient bears
    // it.
    EXPECT_TRUE(SummariseCoins(wallet, choice, {recipient}).insufficient);
    recipient.subtract_fee = true;
    EXPECT_FALSE(SummariseCoins(wallet, choice, {recipient}).insufficient);

    // A rest of 100 quarks is not worth an output.
    recipient = Recipient(Native(9), COIN - 19'460 - 100);
    const CoinSummary summary = SummariseCoins(wallet, choice, {recipient});
    // 19,460 is the fee for one native coin paid to a native address, as in the first case above.
    // The 100 left over goes to the fee, which becomes 19,560, and there is no change.
    EXPECT_EQ(summary.change, 0);
    EXPECT_EQ(summary.fee, 19'560);
}

TEST_F(CoinControlTest, AnAddressIsTickedWholeInAListSortedByTicks)
{
    for (int i = 0; i < 5; ++i) AddCoin(Native(1), Native(1), COIN);
    OpenWallet();
    CoinControlDialog dialog{model.get(), Choice({}), {}, style.get(), nullptr};
    dialog.show();
    auto* tree = dialog.findChild<CoinControlTreeWidget*>();
    ASSERT_TRUE(WaitUntil([&] { return tree->topLevelItemCount() == 5; }));
    dialog.findChild<QRadioButton*>("radioTreeMode")->click();
    for (const auto order : {Qt::AscendingOrder, Qt::DescendingOrder}) {
        // Sorted by ticks, a coin may change its place while its address is being ticked. If one
        // were passed over on the way, the address would end up partially checked. Both directions
        // are tried, since rows move differently in each.
        tree->sortByColumn(0, order);
        tree->topLevelItem(0)->setCheckState(0, Qt::Unchecked);
        tree->topLevelItem(0)->setCheckState(0, Qt::Checked);
        EXPECT_EQ(tree->topLevelItem(0)->checkState(0), Qt::Checked);
    }
    // Both are remembered.
    tree->sortByColumn(1, Qt::DescendingOrder);
    dialog.findChild<QRadioButton*>("radioListMode")->click();
}

TEST_F(CoinControlTest, TickingAnAddressTicksItsFreeCoins)
{
    const COutPoint first = AddCoin(Native(1), Native(1), 1 * COIN);
    const COutPoint change = AddCoin(Native(1), Native(5), 2 * COIN);
    const COutPoint locked = AddCoin(Native(1), Native(1), 3 * COIN);
    // No coin has index 99, so this choice names one that the wallet does not hold. It must not
    // come back in the result.
    const COutPoint gone{uint256{}, 99};
    wallet.locked_coins.insert(locked);
    OpenWallet();

    CoinControlDialog dialog{model.get(), Choice({change, gone}), {}, style.get(), nullptr};
    dialog.show();
    std::vector<std::vector<COutPoint>> told;
    QObject::connect(&dialog, &CoinControlDialog::selectionChanged,
                     [&](const std::vector<COutPoint>& coins) { told.push_back(coins); });
    auto* tree = dialog.findChild<CoinControlTreeWidget*>();
    ASSERT_TRUE(WaitUntil([&] { return tree->topLevelItemCount() == 3; }));
    EXPECT_EQ(tree->topLevelItem(0)->text(1), "3.00000000");
    // An invalid check state means that the row has no box at all, so a locked coin cannot be
    // ticked.
    EXPECT_FALSE(tree->topLevelItem(0)->data(0, Qt::CheckStateRole).isValid());
    EXPECT_EQ(tree->topLevelItem(1)->text(2), "(change)");

    dialog.findChild<QRadioButton*>("radioTreeMode")->click();
    ASSERT_EQ(tree->topLevelItemCount(), 1);
    QTreeWidgetItem* address = tree->topLevelItem(0);
    // Of the two free coins only the change is ticked so far. Ticking the address adds the first
    // one, and 1 + 2 makes the 3.00000000 awaited below; with the locked coin it would be 6.
    EXPECT_EQ(address->checkState(0), Qt::PartiallyChecked);
    address->setCheckState(0, Qt::Checked);
    EXPECT_EQ(address->checkState(0), Qt::Checked);
    EXPECT_TRUE(WaitUntil([&] {
        return dialog.findChild<QLabel*>("labelCoinControlAmount")->text().startsWith("3.00000000");
    }));
    dialog.reject();
    dialog.accept();
    // Closing twice tells the choice once, and reject() passes it on just as accept() would.
    ASSERT_EQ(told.size(), 1u);
    EXPECT_EQ(told[0], (std::vector{first, change}));
}

TEST_F(CoinControlTest, TheKeyboardStaysWhereItIsWhenCoinsArrive)
{
    AddCoin(Native(1), Native(1), 1 * COIN);
    AddCoin(Native(1), Native(1), 2 * COIN);
    // Mined for the vault of that address.
    const COutPoint mined = AddCoin(Native(2), ScriptHash{}, 3 * COIN);
    interfaces::VaultCoin& vault_coin = wallet.vault_coins.emplace_back();
    vault_coin.txid = mined.hash;
    vault_coin.vout = mined.n;
    vault_coin.address = DestinationToAddress(Native(2));
    wallet.setAddressLabel(Native(2), "savings", wallet::AddressPurpose::RECEIVE);
    OpenWallet();
    CoinControlDialog dialog{model.get(), Choice({}), {}, style.get(), nullptr};
    dialog.show();
    dialog.findChild<QRadioButton*>("radioListMode")->click(); // an earlier choice is remembered
    auto* tree = dialog.findChild<CoinControlTreeWidget*>();
    ASSERT_TRUE(WaitUntil([&] { return tree->topLevelItemCount() == 3; }));
    // Rows are found by their amount, as their position may change. The result is null if no row
    // has it, so ask for amounts that are in the list.
    const auto row_of = [&](const char* amount) {
        return tree->findItems(amount, Qt::MatchExactly, 1).value(0);
    };
    EXPECT_TRUE(WaitUntil([&] { return row_of("3.00000000")->text(2) == "vault savings"; }));

    tree->setCurrentItem(row_of("2.00000000"), 0);
    bool is_added = false;
    model->run(
        &dialog, [this](interfaces::Wallet&) { AddCoin(Native(3), Native(3), 4 * COIN); },
        [&](const QString&) {
            // Empty indexes name no payment; the signal is there to make the open dialog look for
            // coins again.
            Q_EMIT model->transactionTable()->dataChanged({}, {});
            is_added = true;
        });
    ASSERT_TRUE(WaitUntil([&] { return is_added && tree->topLevelItemCount() == 4; }));
    // The row is looked up afresh, so the check holds even if the arrival of the coin replaced the
    // items.
    EXPECT_EQ(tree->currentItem(), row_of("2.00000000"));
}
