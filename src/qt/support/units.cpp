#include "qt/support/units.h"

QuorvaneUnits::QuorvaneUnits(QObject* parent) : QAbstractListModel(parent) {}

int QuorvaneUnits::rowCount(const QModelIndex&) const { return 0; }

QVariant QuorvaneUnits::data(const QModelIndex&, int) const { return {}; }

QList<QuorvaneUnits::Unit> QuorvaneUnits::AvailableUnits()
{
    return {Unit::QUORV, Unit::mQUORV, Unit::uQUORV, Unit::QUARK};
}

QString QuorvaneUnits::LongName(Unit) { return {}; }

QString QuorvaneUnits::ShortName(Unit) { return {}; }

QString QuorvaneUnits::Description(Unit) { return {}; }

int64_t QuorvaneUnits::Factor(Unit) { return 0; }

int QuorvaneUnits::Decimals(Unit) { return 0; }

CAmount QuorvaneUnits::MaxAmount() { return 0; }

QString QuorvaneUnits::FormatAmount(Unit, CAmount, bool, GroupingStyle, bool) { return {}; }

QString QuorvaneUnits::FormatAmountWithUnit(Unit, CAmount, bool, GroupingStyle) { return {}; }

QString QuorvaneUnits::FormatAmountHtmlWithUnit(Unit, CAmount, bool, GroupingStyle) { return {}; }

QString QuorvaneUnits::FormatAmountWithPrivacy(Unit, CAmount, GroupingStyle, bool) { return {}; }

QString QuorvaneUnits::AmountColumnTitle(Unit) { return {}; }

bool QuorvaneUnits::ParseAmount(Unit, const QString&, CAmount*) { return false; }

void QuorvaneUnits::WriteUnit(QDataStream&, Unit) {}

QuorvaneUnits::Unit QuorvaneUnits::ReadUnit(QDataStream&) { return {}; }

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
