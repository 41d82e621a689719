/*
 * Drives an address line edit and an amount field the way a user would, and checks the text, the
 * value and the error marking that result. Two helpers send key and focus events straight to a
 * widget, so no window has to be shown. One fixture builds an encoded address and attaches the
 * address behaviour to a line edit. The other finds the number box and the unit list inside the
 * amount field and counts its change signals. Much of the checking turns on when a wrong entry is
 * marked: after focus leaves or on an explicit check, not during typing.
 */
#include "test/support/qt_test.h"

#include "address/address_text.h"
#include "kernel/chain_selection.h"
#include "qt/support/amount_field.h"
#include "qt/support/validated_line_edit.h"
#include "qt/support/value_combo_box.h"
#include "qt/support/window_helpers.h"

#include <QAbstractSpinBox>
#include <QKeyEvent>
#include <QVBoxLayout>
#include <QWheelEvent>

#include <string>

namespace {

// Sends one key press for each UTF-16 unit, with no release. The key code comes from the
// upper-case character because Qt's codes for letters are those of the capitals, while the text
// keeps the character as given.
void Type(QWidget* widget, const QString& text)
{
    for (const QChar character : text) {
        QKeyEvent press{QEvent::KeyPress, character.toUpper().unicode(), Qt::NoModifier, QString{character}};
        QCoreApplication::sendEvent(widget, &press);
    }
}

// The event goes directly to the widget, so its handler runs although the real keyboard focus does
// not move.
void Focus(QWidget* widget, QEvent::Type type)
{
    QFocusEvent event{type, Qt::TabFocusReason};
    QCoreApplication::sendEvent(widget, &event);
}

class AddressField : public QtTest
{
protected:
    AddressField()
    {
        // The chain has to be selected before the address is encoded and the widget set up, since
        // neither call is given a chain.
        SelectChainParams(ChainType::MAIN);
        address = DestinationToAddress(QuorvaneP2QRDestination{});
        GUIUtil::SetupAddressWidget(&field, &window);
    }

    QWidget window;
    // Declared after its parent window and so destroyed before it. In the reverse order the window
    // would delete a member it does not own.
    QValidatedLineEdit field{&window};
    std::string address;
};

class AmountField : public QtTest
{
protected:
    AmountField()
    {
        // Counts signals rather than storing values, so a test can prove that an action caused
        // none.
        QObject::connect(&field, &QuorvaneAmountField::valueChanged, [this] { ++changes; });
    }

    std::string Text() const { return number->text().toStdString(); }
    bool IsValid() const
    {
        bool valid;
        field.value(&valid);
        return valid;
    }
    // Looks at the rendered widget, near the corner and away from the digits, so the test covers
    // what a person would see and not a flag.
    bool IsRed() const { return number->grab().toImage().pixelColor(1, 1) == QColor{0xff, 0x80, 0x80}; }
    void Paste(const QString& text)
    {
        // Inserting into the inner line edit delivers the whole text at once, past the key
        // handling that Type exercises. The old content goes first, so a case does not depend on
        // the one before.
        number->clear();
        number->findChild<QLineEdit*>()->insert(text);
    }

    QWidget window;
    QuorvaneAmountField field{&window};
    // Both pointers are looked up in the field, so they must be declared after it.
    QAbstractSpinBox* const number{field.findChild<QAbstractSpinBox*>()};
    QValueComboBox* const unit{field.findChild<QValueComboBox*>()};
    int changes{0};
};

} // namespace

TEST_F(AddressField, TakesAwayWhatPastedTextBringsAlong)
{
    QString pasted = QString::fromStdString(address);
    // Puts a line break and a zero-width space inside the address, as wrapped text may contain; a
    // trailing space is added at the insertion below.
    pasted.insert(20, "\n\u200b");
    field.insert(pasted + ' ');
    EXPECT_EQ(field.text().toStdString(), address);
    Type(&field, ",");
    EXPECT_EQ(field.text().toStdString(), address);
    Focus(&field, QEvent::FocusOut);
    EXPECT_TRUE(field.isValid());
}

TEST_F(AddressField, IsRedOnlyAfterPeopleHaveLeftAWrongAddress)
{
    // Changes the last character alone, to q, or to p if it was q already, so the result differs
    // whatever the address ends in.
    const QString wrong = QString::fromStdString(address).chopped(1) + (address.back() == 'q' ? 'p' : 'q');
    Type(&field, wrong);
    EXPECT_TRUE(field.isValid());
    Focus(&field, QEvent::FocusOut);
    EXPECT_FALSE(field.isValid());
    // A disabled field counts as valid, but its text is judged again once it is enabled.
    field.setEnabled(false);
    EXPECT_TRUE(field.isValid());
    field.setEnabled(true);
    EXPECT_FALSE(field.isValid());
    // Further typing takes the mark away until focus leaves again.
    Type(&field, "x");
    EXPECT_TRUE(field.isValid());
    // Text set by the program is judged at once, without a focus change. This one begins like the
    // SIGNET and TESTNET5 examples in the next test, while MAIN is selected.
    field.setText("tnqr1p35yvjel7srp783ztf8v6jdra7dhfzk5jaun8xz2qp6ws7z80n4tqa6qnlg");
    EXPECT_FALSE(field.isValid());
    field.clear();
    EXPECT_TRUE(field.isValid());
}

TEST_F(AddressField, ShowsAnExampleThatNobodyCanPay)
{
    for (const auto& [chain, start] :
         {std::pair{ChainType::MAIN, "zeqr1p35y"}, std::pair{ChainType::SIGNET, "tnqr1p35y"},
          std::pair{ChainType::TESTNET5, "tnqr1p35y"}, std::pair{ChainType::REGTEST, "zdrt1p35y"}}) {
        SelectChainParams(chain);
        // The same field is set up again for each chain, so a later call has to replace the
        // earlier placeholder.
        GUIUtil::SetupAddressWidget(&field, &window);
        EXPECT_TRUE(field.placeholderText().startsWith(
            QStringLiteral("Enter a Quorvane address (e.g. %1").arg(start)));
    }
    // The selected chain outlives the fixture, so it is put back for tests that follow.
    SelectChainParams(ChainType::MAIN);
}

TEST_F(AmountField, KeepsTheAmountWhenTheUnitChanges)
{
    Type(number, "1.5");
    // Typing has already raised signals; from here on the count covers the unit change alone.
    changes = 0;
    field.setDisplayUnit(QuorvaneUnit::mQUORV);
    // 1.5 of the first unit is 150,000,000 of the smallest, which at 100,000 to the milli unit
    // reads 1500.00000. The text changes but the amount does not, hence no signal.
    EXPECT_EQ(Text(), "1\u2009500.00000");
    EXPECT_EQ(field.value(), 150'000'000);
    EXPECT_EQ(changes, 0);
    EXPECT_EQ(unit->toolTip(), QuorvaneUnits::Description(QuorvaneUnit::mQUORV));

    field.clear();
    field.setDisplayUnit(QuorvaneUnit::QUARK);
    EXPECT_EQ(Text(), "");
    // The smallest unit has no decimals, so 0.5 is invalid there. The text is kept and read anew
    // after the next unit change, giving 50,000,000.
    Paste("0.5");
    EXPECT_FALSE(IsValid());
    field.setDisplayUnit(QuorvaneUnit::QUORV);
    EXPECT_EQ(field.value(), 50'000'000);
}

TEST_F(AmountField, JudgesWhatWasPastedAndKeepsIt)
{
    struct Case {
        const char* text;
        bool valid;
        CAmount amount;
        const char* kept;
    };
    // Outer white space is dropped, and Arabic digits with their decimal sign are read as 1.5. A
    // pasted comma is refused, not guessed at, and a line break in the middle gives "1 5", not 15.
    // The limit itself is accepted and one whole unit more is refused. Valid text is rewritten
    // with eight decimals when focus leaves; refused text stays for correction.
    for (const Case& c : std::initializer_list<Case>{
             {" 0.5\n", true, 50'000'000, "0.50000000"},
             {"1,5", false, 0, "1,5"},
             {"\u0661\u066b\u0665", true, 150'000'000, "1.50000000"},
             {"1\n5", false, 0, "1 5"},
             {"-1", false, 0, "-1"},
             {"0.123456789", false, 0, "0.123456789"},
             {"231000001", false, 0, "231000001"},
             {"231000000", true, QuorvaneUnits::MaxAmount(), "231\u2009000\u2009000.00000000"}}) {
        Paste(c.text);
        EXPECT_EQ(IsValid(), c.valid) << c.text;
        EXPECT_EQ(field.value(), c.amount) << c.text;
        // Also shows that new text removes the mark left by a refused case before it.
        EXPECT_FALSE(IsRed());
        Focus(number, QEvent::FocusOut);
        EXPECT_EQ(IsRed(), !c.valid) << c.text;
        EXPECT_EQ(Text(), c.kept);
    }
}

TEST_F(AmountField, TakesOnlyKeysOfANumber)
{
    struct Case {
        const char* typed;
        const char* text;
        CAmount amount;
    };
    // Typing is more lenient than pasting: the minus sign and the letter are dropped and a comma
    // becomes a point, so the first case reads 1.23 4, that is 1.234 or 123,400,000. In the last
    // case the comma turns into a second point, and the amount is 0 instead of a wrong number.
    for (const Case& c : std::initializer_list<Case>{{"-1,a23 4", "1.23 4", 123'400'000},
                                                     {"1\u066b5", "1.5", 150'000'000},
                                                     {"\u0661\u066b\u0665", "1.5", 150'000'000},
                                                     {"\u06f1\u06f5", "15", 1'500'000'000},
                                                     // No amount, rather than another one.
                                                     {"1/5", "1/5", 0},
                                                     {"1\u060c5", "1\u060c5", 0},
                                                     {"1.000,5", "1.000.5", 0}}) {
        field.clear();
        Type(number, QString::fromUtf8(c.typed));
        EXPECT_EQ(Text(), c.text);
        EXPECT_EQ(field.value(), c.amount) << c.typed;
    }
}

TEST_F(AmountField, StepsWithinItsLimits)
{
    field.setMinimumValue(50'000);
    field.setMaximumValue(220'000);
    field.setValue(150'000);
    // A step that would pass a limit stops on it: from 150,000 the maximum is only 70,000 away. A
    // further step up changes nothing, and two steps down end on the minimum.
    PressKey(*number, Qt::Key_Up);
    EXPECT_EQ(field.value(), 220'000);
    PressKey(*number, Qt::Key_Up);
    EXPECT_EQ(field.value(), 220'000);
    PressKey(*number, Qt::Key_Down);
    PressKey(*number, Qt::Key_Down);
    EXPECT_EQ(field.value(), 50'000);
}

TEST_F(AmountField, EmptyTakesTheMinimumWhereItMustNotBeEmpty)
{
    EXPECT_TRUE(IsValid());
    field.setMinimumValue(1'000);
    field.setAllowEmpty(false);
    EXPECT_FALSE(IsValid());
    // The explicit check marks the field at once, without waiting for focus to leave.
    EXPECT_FALSE(field.validate());
    EXPECT_TRUE(IsRed());
    // Leaving the empty field fills in the minimum, which makes it valid again.
    Focus(number, QEvent::FocusOut);
    EXPECT_EQ(field.value(), 1'000);
    EXPECT_TRUE(IsValid());
}

TEST_F(AmountField, LeavesTheWheelToThePage)
{
    field.setValue(150'000);
    for (QWidget* widget : {static_cast<QWidget*>(number), static_cast<QWidget*>(unit)}) {
        QWheelEvent turn{{5, 5}, {5, 5}, {}, {0, 120}, Qt::NoButton, Qt::NoModifier, Qt::NoScrollPhase,
                         false};
        QCoreApplication::sendEvent(widget, &turn);
        // Qt offers an ignored wheel event to the parent widget, so the surrounding page can
        // scroll while amount and unit stay put.
        EXPECT_FALSE(turn.isAccepted());
    }
    EXPECT_EQ(field.value(), 150'000);
    EXPECT_EQ(unit->currentIndex(), 0);
}

TEST_F(QtTest, AChooserKeepsItsSelectionWhenNoItemHasTheValue)
{
    QValueComboBox chooser;
    chooser.addItem("one", 1);
    chooser.addItem("two", "2");
    chooser.setValue("2");
    EXPECT_EQ(chooser.currentIndex(), 1);
    int changes = 0;
    QObject::connect(&chooser, &QValueComboBox::valueChanged, [&] { ++changes; });
    // No item holds 3, so the selection remains on "2" and no signal is sent.
    chooser.setValue(3);
    EXPECT_EQ(chooser.value(), QVariant{"2"});
    EXPECT_EQ(changes, 0);
}
