/*
 * Holds the value of each option in m_values and keeps it in step with where it is stored: the
 * node's settings, QSettings or the system's startup entry. The table in Settings() names the
 * place, key and default, and the other functions follow it. LoadSettings fills the values and
 * notes those in force for options that wait for a restart. setValue stores a change, reads node
 * settings back, updates m_values and announces it. needsRestart compares the current values with
 * those in force.
 */
#include "qt/models/options_model.h"

#include "common/args.h"
#include "node/node_interface.h"
#include "qt/support/autostart.h"
#include "qt/support/network_style.h"
#include "qt/support/variants.h"
#include "qt/support/window_helpers.h"
#include "util/checks.h"
#include "util/translation.h"
#include "json/univalue.h"

#include <QCoreApplication>
#include <QSettings>

#include <algorithm>
#include <array>
#include <exception>
#include <limits>
#include <map>
#include <string>

namespace {

// The node counts the prune target in MiB, the option in GB of a thousand million bytes, hence
// both constants.
constexpr int64_t BYTES_PER_MIB = 1'048'576;
constexpr int64_t BYTES_PER_GB = 1'000'000'000;
constexpr int64_t PRUNED_BY_HAND = 1; // a value of "prune", which counts MiB else

constexpr int LEAST_DATABASE_CACHE = 4;
constexpr int MOST_SCRIPT_THREADS = 15;

// Says where an option is stored, and so which branch LoadSettings and setValue take.
enum class Home { NODE, GUI, STARTUP_ENTRY };

struct Setting {
    OptionsModel::Option option;
    Home home;
    const char* name;
    // ReadGuiSetting checks stored values against this type, so an option without a text has an
    // empty QString and not an empty QVariant.
    QVariant default_value; // of the option's type
    // If set, LoadSettings records the loaded value as the one in force, and later changes count
    // as waiting for a restart.
    bool waits_for_restart{false};
};

// In the order of the options.
const auto& Settings()
{
    using Options = OptionsModel;
    static const std::array settings{
        Setting{Options::StartAtLogin, Home::STARTUP_ENTRY, "", false},
        Setting{Options::PruneSizeGB, Home::NODE, "prune", 0, true},
        Setting{Options::DatabaseCache, Home::NODE, "dbcache", 450, true},
        Setting{Options::ScriptThreads, Home::NODE, "par", 0, true},
        Setting{Options::RpcServer, Home::NODE, "server", false, true},
        Setting{Options::SubtractFee, Home::GUI, "SubtractFeeFromAmount", false},
        Setting{Options::CoinControl, Home::GUI, "CoinControlFeatures", false},
        Setting{Options::SpendUnconfirmedChange, Home::NODE, "spendzeroconfchange", true, true},
        Setting{Options::PsbtControls, Home::GUI, "PsbtControls", false},
        Setting{Options::MapPort, Home::NODE, "natpmp", false},
        Setting{Options::AcceptIncoming, Home::NODE, "listen", true, true},
        Setting{Options::Proxy, Home::NODE, "proxy", QString(), true},
        Setting{Options::TorProxy, Home::NODE, "onion", QString(), true},
        Setting{Options::ShowTrayIcon, Home::GUI, "ShowTrayIcon", true},
        Setting{Options::MinimizeToTray, Home::GUI, "MinimizeToTray", false},
        Setting{Options::MinimizeOnClose, Home::GUI, "MinimizeOnClose", false},
        Setting{Options::Language, Home::GUI, "language", QString(), true},
        Setting{Options::DisplayUnit, Home::GUI, "DisplayQuorvaneUnit",
                QVariant::fromValue(QuorvaneUnit::QUORV)},
        Setting{Options::ThirdPartyTxUrls, Home::GUI, "ThirdPartyTxUrls", QString()},
        Setting{Options::MoneyFont, Home::GUI, "MoneyFont", QStringLiteral("embedded")},
        Setting{Options::MaskValues, Home::GUI, "MaskValues", false},
    };
    return settings;
}

const Setting& SettingOf(OptionsModel::Option option)
{
    // The option serves as index into the table. The check below stops the program if an entry was
    // added out of order, before a wrong key is read or written.
    const Setting& setting = Settings().at(option);
    FATAL_CHECK(setting.option == option);
    return setting;
}

int ClampToInt(int64_t number, int least, int most)
{
    // Clamps in 64 bits before narrowing: 5,000,000,000 with the largest int as limit gives
    // 2,147,483,647 instead of a wrapped number.
    return static_cast<int>(std::clamp<int64_t>(number, least, most));
}

// Throws when the value has another type.
QVariant ReadNodeSetting(const Setting& setting, const UniValue& stored)
{
    // Nothing stored means the default, which need not equal the fallback passed to the
    // conversions below.
    if (stored.IsNull()) return setting.default_value;
    switch (setting.option) {
    case OptionsModel::PruneSizeGB: return OptionsModel::pruneSizeInGB(SettingAsInt(stored, 0));
    case OptionsModel::DatabaseCache:
        // A stored 1 reads as 4.
        return ClampToInt(SettingAsInt(stored, 0), LEAST_DATABASE_CACHE, std::numeric_limits<int>::max());
    case OptionsModel::ScriptThreads:
        // Only the upper end is limited: 32 reads as 15, while negative numbers pass unchanged.
        return ClampToInt(SettingAsInt(stored, 0), std::numeric_limits<int>::min(), MOST_SCRIPT_THREADS);
    case OptionsModel::Proxy:
    case OptionsModel::TorProxy: {
        const std::string address = SettingAsString(stored, "");
        // The text "0" reads as no proxy, which the option expresses as an empty text.
        return address == "0" ? QString() : QString::fromStdString(address);
    }
    default: return SettingAsBool(stored, false);
    }
}

// The counterpart of ReadNodeSetting: turns an option's value into what the node stores.
UniValue NodeSettingToStore(OptionsModel::Option option, const QVariant& value)
{
    switch (option) {
    // Rounds down: 2 GB become 1907 MiB. pruneSizeInGB rounds up, so reading 1907 gives 2 again.
    case OptionsModel::PruneSizeGB: return UniValue{value.toInt() * BYTES_PER_GB / BYTES_PER_MIB};
    case OptionsModel::DatabaseCache:
    case OptionsModel::ScriptThreads: return UniValue{value.toInt()};
    case OptionsModel::Proxy:
        // Outweighs a proxy of the configuration file.
        if (value.toString().isEmpty()) return UniValue{false};
        break;
    case OptionsModel::TorProxy:
        // False would cut the node off from onion peers.
        if (value.toString().isEmpty()) return UniValue{};
        break;
    default: return UniValue{value.toBool()};
    }
    return UniValue{value.toString().toStdString()};
}

bool StoreGuiSetting(const Setting& setting, const QVariant& value)
{
    QSettings settings;
    settings.setValue(setting.name, value);
    // Writes at once, so that the status below already reflects this change.
    settings.sync();
    return settings.status() != QSettings::AccessError;
}

// What has another type counts as absent.
QVariant ReadGuiSetting(const Setting& setting)
{
    const QVariant stored = QSettings{}.value(setting.name);
    if (setting.default_value.type() == QVariant::Bool) {
        // The file knows only texts.
        const QString text = stored.toString();
        // Text other than these two words, an absent key included, gives the default.
        return text == "true" || text == "false" ? QVariant{text == "true"} : setting.default_value;
    }
    // userType tells registered types such as QuorvaneUnit apart, where type() reports them all as
    // user types.
    return stored.userType() == setting.default_value.userType() ? stored : setting.default_value;
}

} // namespace

OptionsModel::OptionsModel(interfaces::Node& node, QObject* parent) : QObject(parent), m_node{node}
{
    // Until LoadSettings runs, value() answers with the defaults.
    for (const Setting& setting : Settings()) m_values[setting.option] = setting.default_value;
}

// Stops at the first node setting that cannot be read and names it in the error; options earlier
// in the table are loaded by then. GUI settings do not fail here, as a wrong type falls back to
// the default.
bool OptionsModel::LoadSettings(bilingual_str& error)
{
    for (const Setting& setting : Settings()) {
        QVariant& value = m_values[setting.option];
        switch (setting.home) {
        case Home::GUI: value = ReadGuiSetting(setting); break;
        case Home::STARTUP_ENTRY: value = GUIUtil::StartsWithSystem(); break;
        case Home::NODE: try { value = ReadNodeSetting(setting, m_node.getPersistentSetting(setting.name));
            } catch (const std::exception& exception) {
                error = tinyformat::formatBilingual(Tr("Could not read setting \"%s\", %s."), setting.name,
                                                    exception.what());
                return false;
            }
        }
        // Only loading and setPruneTargetGB write this map, so later changes through setValue show
        // up as differences.
        if (setting.waits_for_restart) m_values_in_force[setting.option] = value;
    }
    return true;
}

void OptionsModel::ResetSettings()
{
    // No wallet disappears, and a pruned node would not start without its setting.
    std::map<std::string, UniValue> kept{{"wallet", {}}, {"prune", {}}};
    // Must be read before the reset, which may discard them.
    for (auto& [name, value] : kept) value = m_node.getPersistentSetting(name);
    m_node.resetSettings();
    for (const auto& [name, value] : kept) {
        // The configuration file may say the same.
        if (m_node.getPersistentSetting(name) != value) m_node.updateRwSetting(name, value);
    }

    QSettings settings;
    // allKeys() returns a list of its own, so removing keys inside the loop does not disturb it.
    for (const QString& key : settings.allKeys()) {
        if (key != "MainWindowGeometry" && key != "strDataDir" && !key.startsWith("VaultSetupWallets")) {
            settings.remove(key);
        }
    }
    // The next start asks for the data directory before it knows its network.
    const auto main_network = NetworkStyle::Create(ChainType::MAIN);
    QSettings{QCoreApplication::organizationName(), main_network->applicationName()}.setValue("fReset", true);

    GUIUtil::SetStartWithSystem(false);
}

QVariant OptionsModel::value(Option option) const { return m_values.value(option); }

bool OptionsModel::setValue(Option option, const QVariant& value)
{
    // An unchanged value is neither written nor announced, and counts as success.
    if (AreSameValues(m_values[option], value)) return true;

    const Setting& setting = SettingOf(option);
    QVariant stored = value;
    bool is_saved = true;
    switch (setting.home) {
    // If the file cannot be written, the value still applies to this session and is announced, but
    // the caller gets false.
    case Home::GUI: is_saved = StoreGuiSetting(setting, value); break;
    case Home::STARTUP_ENTRY:
        // A refusal here, as with a node setting below, leaves m_values unchanged and announces
        // nothing.
        if (!GUIUtil::SetStartWithSystem(value.toBool())) return false;
        break;
    case Home::NODE:
        if (!m_node.updateRwSetting(setting.name, NodeSettingToStore(option, value))) return false;
        // Where nothing is stored the configuration file decides.
        stored = ReadNodeSetting(setting, m_node.getPersistentSetting(setting.name));
    }
    m_values[option] = stored;
    announce(option);
    // False can thus also mean that the write went through but another value prevails.
    return is_saved && AreSameValues(stored, value);
}

// Reads the new value from m_values, so it must run after the assignment in setValue. Port mapping
// goes straight to the node; options without a case change silently.
void OptionsModel::announce(Option option)
{
    switch (option) {
    case MapPort: return m_node.setPortMapping(value(MapPort).toBool());
    case ShowTrayIcon: Q_EMIT showTrayIconChanged(showTrayIcon()); return;
    case CoinControl: Q_EMIT coinControlFeaturesChanged(coinControlFeatures()); return;
    case PsbtControls: Q_EMIT psbtControlsChanged(psbtControls()); return;
    case DisplayUnit: Q_EMIT displayUnitChanged(displayUnit()); return;
    case ThirdPartyTxUrls: Q_EMIT thirdPartyTxUrlsChanged(); return;
    case MoneyFont: Q_EMIT moneyFontChanged(moneyFont()); return;
    default: return;
    }
}

bool OptionsModel::isOverridden(Option option) const
{
    const Setting& setting = SettingOf(option);
    // The home is checked first, so the node is asked only about names it stores.
    return setting.home == Home::NODE && m_node.isSettingIgnored(setting.name);
}

QStringList OptionsModel::overridingOptions() const
{
    QStringList names;
    for (const Setting& setting : Settings()) {
        if (isOverridden(setting.option)) names << QStringLiteral("-") + setting.name;
    }
    return names;
}

bool OptionsModel::needsRestart() const
{
    const QList<Option> options = m_values_in_force.keys();
    return std::ranges::any_of(options,
                               [this](Option option) { return needsRestart(option, value(option)); });
}

bool OptionsModel::needsRestart(Option option, const QVariant& value) const
{
    // An option that does not wait for a restart has no entry, so the value is compared with
    // itself and never differs. A cache loaded as 450 and set to 1000 needs a restart; set back to
    // 450, it no longer does.
    return m_values_in_force.value(option, value) != value;
}

// Both 0 and the value for pruning by hand give 0, as the option has no way to tell them apart.
int OptionsModel::pruneSizeInGB(int64_t mib)
{
    if (mib <= PRUNED_BY_HAND) return 0;
    constexpr int MOST = std::numeric_limits<int>::max();
    // Rounds up, so a small target does not turn into 0: 550 MiB are 576,716,800 bytes and give 1.
    // Limiting mib first keeps the product within 64 bits.
    return ClampToInt((std::min<int64_t>(mib, MOST) * BYTES_PER_MIB + BYTES_PER_GB - 1) / BYTES_PER_GB, 0,
                      MOST);
}

void OptionsModel::setPruneTargetGB(int gigabytes)
{
    // Zero is ignored rather than turning pruning off, and an overridden setting is left alone.
    if (gigabytes == 0 || isOverridden(PruneSizeGB)) return;
    setValue(PruneSizeGB, gigabytes);
    // Takes the value setValue settled on, which may differ from the number asked for if the write
    // was refused.
    m_values_in_force[PruneSizeGB] = value(PruneSizeGB); // the node has not started yet
}

QuorvaneUnit OptionsModel::displayUnit() const { return value(DisplayUnit).value<QuorvaneUnit>(); }

void OptionsModel::setDisplayUnit(const QVariant& unit) { setValue(DisplayUnit, unit); }

// Any text but "system" selects the other font, so an unknown stored value does not fail.
QFont OptionsModel::moneyFont() const { return GUIUtil::MoneyFont(value(MoneyFont) != "system"); }
