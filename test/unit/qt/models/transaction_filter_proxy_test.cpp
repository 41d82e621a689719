/*
 * Sorts a plain item model through TransactionFilterProxy and reads the labels in the order shown.
 * The rows carry just the roles that sorting needs, and source rows keep their order of insertion,
 * so a test can change one by its source index and see where it goes.
 */
#include "test/support/qt_test.h"

#include "qt/models/transaction_table_model.h"

#include <QStandardItemModel>

using Model = TransactionTableModel;

namespace {

class TransactionFilterProxyTest : public QtTest
{
protected:
    TransactionFilterProxyTest()
    {
        rows.setColumnCount(6);
        proxy.setSourceModel(&rows);
    }

    // Fills the six columns alike, so the data is found whichever column the proxy asks. The model
    // takes ownership of the items.
    void Add(const QString& label, int second, int depth)
    {
        QList<QStandardItem*> row;
        for (int column = 0; column < 6; ++column) {
            row << new QStandardItem(label);
            row.back()->setData(QDateTime::fromSecsSinceEpoch(second), Model::DateRole);
            row.back()->setData(depth, Model::DepthRole);
        }
        rows.appendRow(row);
    }
    std::string Labels() const
    {
        QStringList labels;
        for (int row = 0; row < proxy.rowCount(); ++row)
            labels << proxy.index(row, Model::Label).data().toString();
        return labels.join(' ').toStdString();
    }

    QStandardItemModel rows;
    TransactionFilterProxy proxy{nullptr};
};

} // namespace

TEST_F(TransactionFilterProxyTest, APaymentStandsBeforeTheBlocksOfItsSecond)
{
    Add("older", 1, 1);
    Add("block-1", 2, 2);
    Add("payment", 2, 0);
    Add("block-2", 2, 1);
    // Three rows share second 2, so the depth decides: 0 is newest, then 1, then 2.
    proxy.sort(Model::Date, Qt::DescendingOrder);
    EXPECT_EQ(Labels(), "payment block-2 block-1 older");
}

TEST_F(TransactionFilterProxyTest, LabelsStayInOrderWhenTheyChange)
{
    for (const char* label : {"b", "d", "a"}) Add(label, 1, 1);
    proxy.sort(Model::Label);
    EXPECT_EQ(Labels(), "a b d");
    // Source row 0 is "b"; it has to move to the end without another sort().
    rows.item(0, Model::Label)->setText("e");
    EXPECT_EQ(Labels(), "a d e");
    Add("c", 1, 1);
    EXPECT_EQ(Labels(), "a c d e");
    // Source row 2 is "a". The row of "c" moves up from 3 to 2, which the proxy must follow before
    // "b" is added.
    rows.removeRow(2);
    Add("b", 1, 1);
    EXPECT_EQ(Labels(), "b c d e");
}
