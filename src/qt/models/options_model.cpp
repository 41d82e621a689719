#include "qt/models/options_model.h"

OptionsModel::OptionsModel(interfaces::Node& node, QObject* parent) : QObject(parent), m_node{node} {}

bool OptionsModel::LoadSettings(bilingual_str&) { return true; }

void OptionsModel::ResetSettings() {}

QVariant OptionsModel::value(Option) const { return {}; }

bool OptionsModel::setValue(Option, const QVariant&) { return false; }

bool OptionsModel::isOverridden(Option) const { return false; }

QStringList OptionsModel::overridingOptions() const { return {}; }

bool OptionsModel::needsRestart() const { return false; }

void OptionsModel::setPruneTargetGB(int) {}

QuorvaneUnit OptionsModel::displayUnit() const { return {}; }

void OptionsModel::setDisplayUnit(const QVariant&) {}

QFont OptionsModel::moneyFont() const { return {}; }
