/*
 * Formats amounts in four units, parses them back, and offers the units as a list model. An amount
 * is an integer count of the smallest unit, and both directions work with integers alone, so
 * nothing is lost to rounding. All facts about a unit come from the UNITS table through FactsOf.
 * The unit's number is its position there and also what the stream functions store, so the order
 * of the table has to stay as it is.
 */
#include "qt/support/units.h"

#include "util/checks.h"

#include <QObject>
#include <QStringList>

#include <array>

namespace {

constexpr QChar THIN_SPACE{0x2009};
// More digits may not fit into 63 bits.
constexpr int MAX_PARSED_DIGITS{18};

struct UnitFacts {
    const char* long_name;
    const char* short_name;
    const char* description;
    // Must equal ten to the power of decimals: FormatAmount divides by it, while ParseAmount
    // appends that many digits.
    int64_t factor;
    int decimals;
};

// In the order of the units' numbers. The gaps within numbers are thin spaces.
constexpr std::array<UnitFacts, 4> UNITS{{
    {"ZEMT", "ZEMT", "Quorvanes", 100'000'000, 8},
    {"mZEMT", "mZEMT", "Milli-Quorvanes (1 / 1\u2009000)", 100'000, 5},
    {"\u00b5ZEMT (bits)", "bits", "Micro-Quorvanes (bits) (1 / 1\u2009000\u2009000)", 100, 2},
    {"Quark (quark)", "quark", "Quark (quark) (1 / 100\u2009000\u2009000)", 1, 0},
}};

const UnitFacts& FactsOf(QuorvaneUnits::Unit unit)
{
    const auto position = static_cast<size_t>(unit);
    FATAL_CHECK(position < UNITS.size());
    return UNITS[position];
}

// Padding blanks count as digits.
QString GroupDigits(QString digits, QuorvaneUnits::GroupingStyle grouping)
{
    const int length = digits.size();
    // The standard style leaves four digits together: "1234", but "12 345".
    const bool grouped = (grouping == QuorvaneUnits::GroupAlways && length > 3) ||
                         (grouping == QuorvaneUnits::GroupStandard && length > 4);
    if (!grouped) return digits;
    // Goes from right to left, so a gap already inserted does not shift the later places:
    // "1234567" gets one at 4, then one at 1.
    for (int i = 3; i < length; i += 3) digits.insert(length - i, THIN_SPACE);
    return digits;
}

} // namespace

QuorvaneUnits::QuorvaneUnits(QObject* parent) : QAbstractListModel(parent), m_units{AvailableUnits()} {}

int QuorvaneUnits::rowCount(const QModelIndex&) const { return m_units.size(); }

QVariant QuorvaneUnits::data(const QModelIndex& index, int role) const
{
    // An invalid index has row -1 and gets an empty value as well.
    if (index.row() < 0 || index.row() >= m_units.size()) return {};
    const Unit unit = m_units[index.row()];
    switch (role) {
    case Qt::DisplayRole:
    case Qt::EditRole: return LongName(unit);
    case Qt::ToolTipRole: return Description(unit);
    case UnitIdRole: return QVariant::fromValue(unit);
    default: return {};
    }
}

QList<QuorvaneUnits::Unit> QuorvaneUnits::AvailableUnits()
{
    return {Unit::QUORV, Unit::mQUORV, Unit::uQUORV, Unit::QUARK};
}

QString QuorvaneUnits::LongName(Unit unit) { return QString::fromUtf8(FactsOf(unit).long_name); }

QString QuorvaneUnits::ShortName(Unit unit) { return QString::fromUtf8(FactsOf(unit).short_name); }

QString QuorvaneUnits::Description(Unit unit) { return QString::fromUtf8(FactsOf(unit).description); }

int64_t QuorvaneUnits::Factor(Unit unit) { return FactsOf(unit).factor; }

int QuorvaneUnits::Decimals(Unit unit) { return FactsOf(unit).decimals; }

CAmount QuorvaneUnits::MaxAmount() { return MAX_MONEY_AMOUNT; }

QString QuorvaneUnits::FormatAmount(Unit unit, CAmount amount, bool plus, GroupingStyle grouping,
                                    bool justify)
{
    const auto factor = static_cast<uint64_t>(Factor(unit));
    const int decimals = Decimals(unit);
    // Negated as an unsigned number, which also works for the lowest 64-bit value, whose positive
    // form does not fit into CAmount.
    const uint64_t magnitude = amount < 0 ? -static_cast<uint64_t>(amount) : static_cast<uint64_t>(amount);

    QString text = QString::number(magnitude / factor);
    // Whole digits and decimals make 16 places together: 8 + 8 for the first unit, 16 + 0 for the
    // last. A longer number is not cut.
    if (justify) text = text.rightJustified(16 - decimals, ' ');
    text = GroupDigits(text, grouping);
    // Taken from the amount and not from the whole part, which is 0 for small values: -5 in the
    // first unit gives "-0.00000005". Zero never gets a plus.
    if (amount < 0) {
        text.prepend('-');
    } else if (plus && amount > 0) {
        text.prepend('+');
    }
    if (decimals == 0) return text;
    // The zeros in front matter: a rest of 5 must become "00000005".
    return text + '.' + QString::number(magnitude % factor).rightJustified(decimals, '0');
}

QString QuorvaneUnits::FormatAmountWithUnit(Unit unit, CAmount amount, bool plus, GroupingStyle grouping)
{
    return FormatAmount(unit, amount, plus, grouping) + ' ' + ShortName(unit);
}

QString QuorvaneUnits::FormatAmountHtmlWithUnit(Unit unit, CAmount amount, bool plus, GroupingStyle grouping)
{
    QString text = FormatAmountWithUnit(unit, amount, plus, grouping);
    text.replace(THIN_SPACE, QStringLiteral("<span style='white-space: nowrap; font-size: 6pt'> </span>"));
    // The outer span keeps number and unit on one line.
    return QStringLiteral("<span style='white-space: nowrap;'>%1</span>").arg(text);
}

QString QuorvaneUnits::FormatAmountWithPrivacy(Unit unit, CAmount amount, GroupingStyle grouping,
                                               bool privacy)
{
    FATAL_CHECK(amount >= 0);
    // Privacy formats 0 instead of the amount, so neither the digits nor their count depend on it.
    // The padding keeps the width of the hidden and the shown form alike.
    QString text = FormatAmount(unit, privacy ? 0 : amount, /*plus=*/false, grouping, /*justify=*/true);
    // Done before the unit is added, so the name is not touched.
    if (privacy) text.replace('0', '#');
    return text + ' ' + ShortName(unit);
}

QString QuorvaneUnits::AmountColumnTitle(Unit unit)
{
    return QObject::tr("Amount") + " (" + ShortName(unit) + ')';
}

bool QuorvaneUnits::ParseAmount(Unit unit, const QString& text, CAmount* out)
{
    if (text.isEmpty()) return false;
    QString bare = text;
    bare.remove(' ').remove(THIN_SPACE);
    // "1.5" in the first unit gives "1" and "5", then "1" + "50000000", which is 150,000,000. The
    // whole part may be empty, so ".5" is 50,000,000.
    const QStringList parts = bare.split('.');
    if (parts.size() > 2) return false;
    const QString fraction = parts.value(1);
    // Otherwise ".-5" would be a number.
    if (!fraction.isEmpty() && !fraction.front().isDigit()) return false;
    // Refuses digits smaller than the unit can express instead of cutting them off.
    if (fraction.size() > Decimals(unit)) return false;
    const QString digits = parts.front() + fraction.leftJustified(Decimals(unit), '0');
    // A leading minus counts as one of the places.
    if (digits.size() > MAX_PARSED_DIGITS) return false;
    bool valid;
    const CAmount amount = digits.toLongLong(&valid);
    // A failed conversion writes 0 here, while the earlier refusals leave the target unchanged;
    // callers have to go by the returned value.
    if (out) *out = amount;
    return valid;
}

void QuorvaneUnits::WriteUnit(QDataStream& stream, Unit unit) { stream << static_cast<qint8>(unit); }

QuorvaneUnits::Unit QuorvaneUnits::ReadUnit(QDataStream& stream)
{
    qint8 number{0};
    stream >> number;
    if (number >= 0 && static_cast<size_t>(number) < UNITS.size()) return static_cast<Unit>(number);
    // The caller learns of an unknown number from the stream's status alone, since the returned
    // unit looks like any other.
    stream.setStatus(QDataStream::ReadCorruptData);
    return Unit::QUORV;
}

QDataStream& operator<<(QDataStream& stream, const QuorvaneUnit& unit)
{
    QuorvaneUnits::WriteUnit(stream, unit);
    return stream;
}

QDataStream& operator>>(QDataStream& stream, QuorvaneUnit& unit)
{
    unit = QuorvaneUnits::ReadUnit(stream);
    return stream;
}
