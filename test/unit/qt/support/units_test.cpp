/*
 * Checks how amounts are written, hidden and read in the four units, how the units appear as a
 * list model, and how a unit is stored. Amounts are whole numbers of the smallest unit throughout,
 * so the unit merely decides where the decimal point goes. The tables pair a call with its exact
 * text or value, including the thin space U+2009 that separates groups of digits.
 */
#include "qt/support/units.h"

#include <QByteArray>

#include <gtest/gtest.h>

namespace {

using Unit = QuorvaneUnits::Unit;

TEST(Units, WriteAmountsInEveryUnit)
{
    struct Case {
        Unit unit;
        CAmount amount;
        bool plus;
        QuorvaneUnits::GroupingStyle grouping;
        bool justify;
        const char* text;
    };
    // Standard grouping starts at five whole digits, so 1234 stays together and 123456 is split;
    // the decimals are not grouped. 150,000,000 divided by 100,000 gives 1500.00000. Zero gets no
    // plus sign. Justified text is padded to a fixed width, with the minus sign in front of the
    // padding. The lowest 64-bit number has no positive counterpart in its type, so it must be
    // written without a plain negation.
    const Case cases[]{
        {Unit::QUORV, 123'456'789'012, false, QuorvaneUnits::GroupStandard, false, "1234.56789012"},
        {Unit::QUORV, 123'456'789'012, false, QuorvaneUnits::GroupAlways, false, "1\u2009234.56789012"},
        {Unit::QUORV, 12'345'678'900'000, false, QuorvaneUnits::GroupStandard, false,
         "123\u2009456.78900000"},
        {Unit::QUORV, 12'345'678'900'000, false, QuorvaneUnits::GroupNever, false, "123456.78900000"},
        {Unit::QUORV, -5, false, QuorvaneUnits::GroupStandard, false, "-0.00000005"},
        {Unit::QUORV, 0, true, QuorvaneUnits::GroupStandard, false, "0.00000000"},
        {Unit::mQUORV, 150'000'000, true, QuorvaneUnits::GroupStandard, false, "+1500.00000"},
        {Unit::uQUORV, 1, false, QuorvaneUnits::GroupStandard, false, "0.01"},
        {Unit::QUARK, 1'234'567, false, QuorvaneUnits::GroupStandard, false, "1\u2009234\u2009567"},
        {Unit::QUARK, 1'234, false, QuorvaneUnits::GroupStandard, false, "1234"},
        {Unit::QUORV, 0, false, QuorvaneUnits::GroupStandard, true, "  \u2009   \u2009  0.00000000"},
        {Unit::QUORV, -100'000'000, false, QuorvaneUnits::GroupStandard, true,
         "-  \u2009   \u2009  1.00000000"},
        {Unit::QUARK, std::numeric_limits<CAmount>::min(), false, QuorvaneUnits::GroupNever, false,
         "-9223372036854775808"},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(QuorvaneUnits::FormatAmount(c.unit, c.amount, c.plus, c.grouping, c.justify).toStdString(),
                  c.text);
    }
    EXPECT_EQ(QuorvaneUnits::FormatAmountWithUnit(Unit::uQUORV, 250).toStdString(), "2.50 bits");
    EXPECT_EQ(QuorvaneUnits::AmountColumnTitle(Unit::QUORV).toStdString(), "Amount (ZEMT)");
    // In markup the thin space becomes an ordinary space in a smaller font.
    EXPECT_EQ(
        QuorvaneUnits::FormatAmountHtmlWithUnit(Unit::QUARK, 12'345).toStdString(),
        "<span style='white-space: nowrap;'>12<span style='white-space: nowrap; font-size: 6pt'> </span>345 "
        "quark</span>");
}

TEST(Units, HideEveryAmountBehindTheSameMask)
{
    const auto masked = [](CAmount amount) {
        return QuorvaneUnits::FormatAmountWithPrivacy(Unit::QUORV, amount, QuorvaneUnits::GroupStandard, true)
            .toStdString();
    };
    EXPECT_EQ(masked(0), "  \u2009   \u2009  #.######## ZEMT");
    // Zero and the largest amount look alike, so not even the length of the text gives away the
    // size.
    EXPECT_EQ(masked(QuorvaneUnits::MaxAmount()), masked(0));
}

TEST(Units, ReadAmountsAsPeopleTypeThem)
{
    struct Case {
        Unit unit;
        const char* text;
        bool valid;
        CAmount amount;
    };
    // Both kinds of space are skipped, and digits may be missing on one side of the point. A comma
    // is refused here, as is a sign after the point or a ninth decimal. Eleven whole digits plus
    // eight decimals make 19 digits, one more than the longest number accepted. That 18-digit
    // number is above the money limit, so the limit has to be checked elsewhere.
    const Case cases[]{
        {Unit::QUORV, "1 234.5", true, 123'450'000'000},
        {Unit::QUORV, "1\u2009234.5", true, 123'450'000'000},
        {Unit::QUORV, ".5", true, 50'000'000},
        {Unit::QUORV, "5.", true, 500'000'000},
        {Unit::QUORV, "-1.5", true, -150'000'000},
        {Unit::QUORV, "1.123456789", false, 0},
        {Unit::QUORV, "1.2.3", false, 0},
        {Unit::QUORV, "", false, 0},
        {Unit::QUORV, "1,5", false, 0},
        {Unit::QUORV, "12345678901", false, 0},
        {Unit::QUORV, ".-5", false, 0},
        {Unit::QUARK, "123456789012345678", true, 123'456'789'012'345'678},
        {Unit::QUARK, "0.5", false, 0},
    };
    for (const Case& c : cases) {
        // Starts at zero, which is also what a refused text must leave.
        CAmount amount{0};
        EXPECT_EQ(QuorvaneUnits::ParseAmount(c.unit, QString::fromUtf8(c.text), &amount), c.valid) << c.text;
        EXPECT_EQ(amount, c.amount) << c.text;
    }
}

TEST(Units, AreAListToChooseFrom)
{
    const QuorvaneUnits units;
    ASSERT_EQ(units.rowCount(), 4);
    EXPECT_EQ(units.index(2).data().toString().toStdString(), "\u00b5ZEMT (bits)");
    EXPECT_EQ(units.index(1).data(Qt::ToolTipRole).toString().toStdString(),
              "Milli-Quorvanes (1 / 1\u2009000)");
    // The unit comes from its own role, so callers need not rely on the row number.
    EXPECT_EQ(units.index(3).data(QuorvaneUnits::UnitIdRole).value<QuorvaneUnit>(), Unit::QUARK);
}

TEST(Units, AreStoredAsOneByteAndSurviveADamagedOne)
{
    QByteArray bytes;
    QDataStream writer{&bytes, QIODevice::WriteOnly};
    writer << Unit::QUARK;
    // One byte with the value 3. Stored data depends on these numbers, so the units must keep
    // them.
    EXPECT_EQ(bytes, QByteArray(1, 3));

    // An unknown byte falls back to the first unit and also marks the stream as corrupt. 0xff is
    // negative in a signed byte, so a test of the upper bound alone would not catch it.
    for (const auto& [byte, unit, status] : {std::tuple{'\x02', Unit::uQUORV, QDataStream::Ok},
                                             std::tuple{'\x04', Unit::QUORV, QDataStream::ReadCorruptData},
                                             std::tuple{'\xff', Unit::QUORV, QDataStream::ReadCorruptData}}) {
        QDataStream reader{QByteArray(1, byte)};
        QuorvaneUnit read;
        reader >> read;
        EXPECT_EQ(read, unit);
        EXPECT_EQ(reader.status(), status);
    }
}

} // namespace
