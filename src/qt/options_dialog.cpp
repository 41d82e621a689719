/*
 * Shows the program's options, checks them while they are edited and saves them on OK. The
 * constructor prepares the controls, and setModel() then binds each option to its controls through
 * a Field, which knows how to show and read a value. Once the values stand there, controls that
 * must not change are disabled and signals are connected, so that each edit runs enableDependent()
 * and updateStatus(). Saving goes through chosenValue(), which hands back the stored value for a
 * field that was left alone. The model is set to null when the client model is destroyed, and the
 * slots that save or reset check for that.
 */
#include "qt/options_dialog.h"

#include "common/args.h"
#include "net/name_lookup.h"
#include "node/node_interface.h"
#include "qt/forms/ui_options_dialog.h"
#include "qt/models/client_model.h"
#include "qt/support/desktop_files.h"
#include "qt/support/units.h"
#include "qt/support/variants.h"
#include "qt/support/window_helpers.h"
#include "util/text.h"
#include "util/version.h"

#include <QDir>
#include <QIntValidator>
#include <QLocale>
#include <QSystemTrayIcon>
#include <QThread>

#include <algorithm>
#include <array>
#include <exception>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include <arpa/inet.h>
#include <unistd.h>

namespace {

constexpr int MOST_PRUNE_SIZE_GB = 99'999;
// Stands in the size box while pruning is off, so that ticking the box starts from a usable size.
constexpr int PROPOSED_PRUNE_SIZE_GB = 2;
constexpr int MOST_SCRIPT_THREADS = 15;
constexpr int LEAST_DATABASE_CACHE = 4; // MiB, as is the next
constexpr int USUAL_MOST_DATABASE_CACHE = 16'384;
constexpr uint16_t USUAL_PROXY_PORT = 9050;
// Has to be numeric, because ProxyAddressValidator refuses a name such as "localhost" unless it
// was the stored one.
const QString USUAL_PROXY_ADDRESS = QStringLiteral("127.0.0.1");

int MostDatabaseCache()
{
    // With 32 GiB, 32,768 MiB * 3 / 4 gives a limit of 24,576 MiB. With 16 GiB the result of
    // 12,288 is below the usual limit, so 16,384 stands. Should one sysconf() call fail with -1,
    // the small negative product divides to 0, and the usual limit stands as well.
    const int64_t memory = int64_t{sysconf(_SC_PHYS_PAGES)} * sysconf(_SC_PAGESIZE);
    return std::max(USUAL_MOST_DATABASE_CACHE, static_cast<int>(memory / 1'048'576 * 3 / 4));
}

// What the user has chosen. None when nothing was, even if other options have decided it for this run.
std::optional<bool> ChosenFlag(std::string_view name)
{
    // The forced layer holds names without the dash, while the lookup needs it. A name found there
    // counts as not chosen, whatever its value.
    const bool derived = g_process_args.WithSettings(
        [&](const common::SettingsLayers& layers) { return layers.forced.contains(name); });
    return derived ? std::nullopt : g_process_args.OptionBool("-" + std::string{name});
}

// A control's text without mnemonic mark and colon.
QString PlainName(QString text)
{
    // "&Language:" becomes "Language", which can be used in a list of settings that could not be
    // saved.
    text.remove('&');
    return text.endsWith(':') ? text.chopped(1) : text;
}

struct ProxyAddress {
    QString host;
    QString port;
};

ProxyAddress SplitProxy(const QString& proxy)
{
    uint16_t port = USUAL_PROXY_PORT;
    std::string host;
    SplitHostAndPort(proxy.toStdString(), port, host);
    return {QString::fromStdString(host), QString::number(port)};
}

QString JoinProxy(const QString& host, const QString& port)
{
    // An IPv6 address has colons of its own and needs brackets to be told from the port: "::1" and
    // "9050" become "[::1]:9050".
    return (host.contains(':') ? '[' + host + ']' : host) + ':' + port;
}

// Numeric, or the stored one: a configuration file may name a host.
class ProxyAddressValidator : public QValidator
{
public:
    ProxyAddressValidator(QString stored, QObject* parent) : QValidator(parent), m_stored{std::move(stored)}
    {
    }

    State validate(QString& text, int&) const override
    {
        if (!text.isEmpty() && text == m_stored) return Acceptable;
        // Of the getaddrinfo() forms, "1.2.3" would be a typing error.
        in6_addr address;
        // inet_pton() takes only complete addresses. The buffer is the larger IPv6 type, so that
        // it has room for either family.
        const QByteArray typed = text.toLatin1();
        const bool numeric = inet_pton(AF_INET, typed.constData(), &address) == 1 ||
                             inet_pton(AF_INET6, typed.constData(), &address) == 1;
        return numeric ? Acceptable : Invalid;
    }

private:
    const QString m_stored;
};

class PortValidator : public QIntValidator
{
public:
    explicit PortValidator(QObject* parent) : QIntValidator(1, 65'535, parent) {}

    State validate(QString& text, int& position) const override
    {
        // The range starts at 1, and a leading zero is refused at once, so "080" cannot stand for
        // port 80.
        return text.startsWith('0') ? Invalid : QIntValidator::validate(text, position);
    }
};

// Catalogues by the name of their language.
std::map<QString, QString> Languages()
{
    const QStringList catalogues = QDir{":/translations"}.entryList();
    std::map<QString, QString> languages;
    for (const QString& catalogue : catalogues) {
        const QLocale locale{catalogue};
        const auto is_same_language = [&](const QString& other) {
            return QLocale{other}.language() == locale.language();
        };
        QString name = locale.nativeLanguageName();
        // The count includes the catalogue itself, so more than one means that there is a sibling.
        // With "pt" and "pt_BR" both names get their country; otherwise the two could share a key,
        // and the later would replace the earlier in the map.
        if (std::ranges::count_if(catalogues, is_same_language) > 1) {
            name += " (" + locale.nativeCountryName() + ')';
        }
        languages[name] = catalogue;
    }
    return languages;
}

void AlignLabels(std::initializer_list<QLabel*> labels)
{
    int width = 0;
    // The widest label has to be known before the first one is fixed, hence two passes.
    for (const QLabel* label : labels) width = std::max(width, label->sizeHint().width());
    for (QLabel* label : labels) label->setFixedWidth(width);
}

} // namespace

OptionsDialog::OptionsDialog(QWidget* parent, bool enable_wallet)
    : QDialog(parent), m_form{std::make_unique<Ui_OptionsDialog>()}
{
    m_form->setupUi(this);
    completeTexts();
    prepareControls();
    fillChoosers();
    // removeTab() takes the page out of view without deleting it, so createFields() can still bind
    // the controls on it.
    if (!enable_wallet) m_form->tabWidget->removeTab(m_form->tabWidget->indexOf(m_form->tabWallet));
    // There is nothing in these builds that would start a signer.
    m_form->groupBoxHww->hide();
    AlignLabels(
        {m_form->langLabel, m_form->unitLabel, m_form->thirdPartyTxUrlsLabel, m_form->moneyFontLabel});
}

OptionsDialog::~OptionsDialog() = default;

void OptionsDialog::completeTexts()
{
    // The form's texts contain %1 where the program's name belongs. This works once, as the mark
    // is gone afterwards.
    m_form->quorvaneAtStartup->setText(m_form->quorvaneAtStartup->text().arg(PRODUCT_NAME));
    for (QWidget* widget : std::initializer_list<QWidget*>{m_form->quorvaneAtStartup, m_form->lang,
                                                           m_form->openQuorvaneConfButton}) {
        widget->setToolTip(widget->toolTip().arg(PRODUCT_NAME));
    }
}

void OptionsDialog::prepareControls()
{
    // The ranges are set before setModel() shows the stored values, because a spin box forces a
    // value into the range it has at that moment. On a machine with 8 threads, script threads go
    // from -8 to 15.
    m_form->pruneSize->setRange(1, MOST_PRUNE_SIZE_GB);
    m_form->databaseCache->setRange(LEAST_DATABASE_CACHE, MostDatabaseCache());
    m_form->threadsScriptVerif->setRange(-QThread::idealThreadCount(), MOST_SCRIPT_THREADS);
    for (QLineEdit* port : {m_form->proxyPort, m_form->proxyPortTor})
        port->setValidator(new PortValidator(this));
    // createFields() looks at this disabled state and leaves out both tray options, so that the
    // box unticked here is not saved as the user's choice.
    if (!QSystemTrayIcon::isSystemTrayAvailable()) {
        m_form->showTrayIcon->setChecked(false);
        m_form->showTrayIcon->setEnabled(false);
    }
}

void OptionsDialog::fillChoosers()
{
    // The empty catalogue name stands for the default. The choosers have to be filled before
    // setModel(), as a stored value is shown by finding its entry.
    m_form->lang->addItem('(' + tr("default") + ')', QString());
    for (const auto& [name, catalogue] : Languages()) m_form->lang->addItem(name, catalogue);

    m_form->unit->setModel(new QuorvaneUnits(this));
    m_form->unit->setRole(QuorvaneUnits::UnitIdRole);

    const auto add_font = [this](const QString& text, const char* value) {
        // QFontInfo names the family that is really used, which may differ from the one asked for.
        // The value beside it is what gets stored.
        const QFont font = GUIUtil::MoneyFont(value == QLatin1String("embedded"));
        m_form->moneyFont->addItem(text.arg(QFontInfo{font}.family()), value);
    };
    add_font(tr("Embedded: %1"), "embedded");
    add_font(tr("System: %1"), "system");
}

void OptionsDialog::setCurrentTab(OptionsDialog::Tab tab)
{
    // Any tab other than TAB_NETWORK leads to the main page.
    m_form->tabWidget->setCurrentWidget(tab == TAB_NETWORK ? m_form->tabNetwork : m_form->tabMain);
}

void OptionsDialog::setClientModel(ClientModel* client_model)
{
    m_client_model = client_model;
    // The program ends.
    connect(client_model, &QObject::destroyed, this, [this] {
        // Both pointers are cleared before reject(), so that a slot that runs later finds no model
        // and does nothing with it.
        m_client_model = nullptr;
        m_model = nullptr;
        reject();
    });
}

// To be called once, with a model: a second call would append the fields again and double the
// connections. The values are shown first, because the steps after that read the boxes. Signals
// are connected later still, so that filling in the values does not count as editing.
void OptionsDialog::setModel(OptionsModel* model)
{
    m_model = model;
    createFields();
    for (Field& field : m_fields) {
        field.show(model->value(field.option));
        // What the controls make of a value can differ from it. A stored cache of 2 MiB is shown
        // as 4, the least allowed. As 4 is remembered here, chosenValue() sees no edit and keeps
        // the 2.
        field.shown = field.read();
    }
    disableOverridden();
    disablePruningWithTransactionIndex();
    keepNeededConnections();
    followControls();
    enableDependent();
    updateStatus();
}

// ---- What belongs to which option ----

void OptionsDialog::createFields()
{
    using Options = OptionsModel;
    const Ui_OptionsDialog& form = *m_form;
    addField(Options::StartAtLogin, form.quorvaneAtStartup);
    addPruneField();
    addField(Options::DatabaseCache, form.databaseCache, form.databaseCacheLabel->text());
    addField(Options::ScriptThreads, form.threadsScriptVerif, form.threadsScriptVerifLabel->text());
    addField(Options::RpcServer, form.enableServer);
    addField(Options::SubtractFee, form.subFeeFromAmount);
    addField(Options::CoinControl, form.coinControlFeatures);
    addField(Options::SpendUnconfirmedChange, form.spendZeroConfChange);
    addField(Options::PsbtControls, form.m_enable_psbt_controls);
    addField(Options::MapPort, form.mapPortNatpmp);
    addField(Options::AcceptIncoming, form.allowIncoming);
    // The order is that of proxies(): first the general proxy, then the one for Tor.
    addProxyField(Options::Proxy, proxies()[0]);
    addProxyField(Options::TorProxy, proxies()[1]);
    if (form.showTrayIcon->isEnabled()) {
        addField(Options::ShowTrayIcon, form.showTrayIcon);
        addField(Options::MinimizeToTray, form.minimizeToTray);
    }
    addField(Options::MinimizeOnClose, form.minimizeOnClose);
    addField(Options::Language, form.lang, form.langLabel->text());
    addField(Options::DisplayUnit, form.unit, form.unitLabel->text());
    // The lambdas refer to the form that m_form owns, not to a local object, so they can be called
    // after this function has returned. The empty last member is "shown", which setModel() fills
    // in.
    m_fields.push_back({Options::ThirdPartyTxUrls,
                        PlainName(form.thirdPartyTxUrlsLabel->text()),
                        {form.thirdPartyTxUrls},
                        [&form] { return form.thirdPartyTxUrls->text().trimmed(); },
                        [&form](const QVariant& value) { form.thirdPartyTxUrls->setText(value.toString()); },
                        {}});
    m_fields.push_back({Options::MoneyFont,
                        PlainName(form.moneyFontLabel->text()),
                        {form.moneyFont},
                        [&form] { return form.moneyFont->currentData(); },
                        [&form](const QVariant& value) {
                            // findData() gives -1 for an unknown value; the first entry, the
                            // embedded font, is taken then.
                            form.moneyFont->setCurrentIndex(std::max(0, form.moneyFont->findData(value)));
                        },
                        {}});
}

void OptionsDialog::addField(OptionsModel::Option option, QCheckBox* box)
{
    m_fields.push_back({option,
                        PlainName(box->text()),
                        {box},
                        [box] { return box->isChecked(); },
                        [box](const QVariant& value) { box->setChecked(value.toBool()); },
                        {}});
}

void OptionsDialog::addField(OptionsModel::Option option, QSpinBox* box, const QString& name)
{
    m_fields.push_back({option,
                        PlainName(name),
                        {box},
                        [box] { return box->value(); },
                        [box](const QVariant& value) { box->setValue(value.toInt()); },
                        {}});
}

void OptionsDialog::addField(OptionsModel::Option option, QValueComboBox* box, const QString& name)
{
    m_fields.push_back({option,
                        PlainName(name),
                        {box},
                        [box] { return box->value(); },
                        [box](const QVariant& value) { box->setValue(value); },
                        {}});
}

void OptionsDialog::addPruneField()
{
    QCheckBox* box = m_form->prune;
    QSpinBox* size = m_form->pruneSize;
    // One option with two controls, where 0 means off. A stored 0 unticks the box and proposes 2,
    // yet is read back as 0. A stored 50 ticks the box and shows 50.
    m_fields.push_back({OptionsModel::PruneSizeGB,
                        PlainName(box->text()),
                        {box, size},
                        [=] { return box->isChecked() ? size->value() : 0; },
                        [=](const QVariant& value) {
                            box->setChecked(value.toInt() > 0);
                            size->setValue(value.toInt() > 0 ? value.toInt() : PROPOSED_PRUNE_SIZE_GB);
                        },
                        {}});
}

void OptionsDialog::addProxyField(OptionsModel::Option option, const ProxyControls& proxy)
{
    // An unticked box is read as an empty text, whatever address and port still stand beside it.
    const auto read = [proxy] {
        return proxy.enabled->isChecked() ? JoinProxy(proxy.address->text(), proxy.port->text()) : QString();
    };
    const auto show = [this, proxy](const QVariant& value) {
        const auto [host, port] = SplitProxy(value.toString());
        proxy.enabled->setChecked(!host.isEmpty());
        // Set before the text, so that a host name from the configuration is already known as the
        // stored one when it appears. Without a host the port is emptied too, which lets a click
        // on the box propose both.
        proxy.address->setCheckValidator(new ProxyAddressValidator(host, this));
        proxy.address->setText(host);
        proxy.port->setText(host.isEmpty() ? QString() : port);
    };
    m_fields.push_back({option,
                        PlainName(proxy.enabled->text()),
                        {proxy.enabled, proxy.address, proxy.port},
                        read,
                        show,
                        {}});
}

// ---- While it is open ----

void OptionsDialog::followControls()
{
    for (const ProxyControls& proxy : proxies()) {
        // clicked() comes from the user and not from setChecked(). It follows toggled(), so the
        // status is first worked out with empty fields; the texts set here then bring it up to
        // date.
        connect(proxy.enabled, &QAbstractButton::clicked, this, [proxy] {
            if (proxy.address->text().isEmpty()) proxy.address->setText(USUAL_PROXY_ADDRESS);
            if (proxy.port->text().isEmpty()) proxy.port->setText(QString::number(USUAL_PROXY_PORT));
        });
    }
    connect(m_form->moneyFont, qOverload<int>(&QComboBox::currentIndexChanged), this,
            &OptionsDialog::previewFont);
    // The signal comes only with a change, so the font that is already chosen needs this first
    // call.
    previewFont();

    const auto changed = [this] {
        enableDependent();
        updateStatus();
    };
    // The controls are found by type, so one that is added to the form later is followed without a
    // line here.
    for (QAbstractButton* box : findChildren<QCheckBox*>())
        connect(box, &QAbstractButton::toggled, this, changed);
    for (QSpinBox* box : findChildren<QSpinBox*>())
        connect(box, qOverload<int>(&QSpinBox::valueChanged), this, changed);
    for (QComboBox* box : findChildren<QComboBox*>()) {
        connect(box, qOverload<int>(&QComboBox::currentIndexChanged), this, changed);
    }
    for (QLineEdit* edit : findChildren<QLineEdit*>()) connect(edit, &QLineEdit::textChanged, this, changed);
}

void OptionsDialog::previewFont()
{
    m_form->moneyFont_preview->setFont(GUIUtil::MoneyFont(m_form->moneyFont->currentData() != "system"));
}

void OptionsDialog::disableOverridden()
{
    for (const Field& field : m_fields) {
        // The controls are disabled but keep their values, and the label below names the options
        // that outweigh them.
        if (!m_model->isOverridden(field.option)) continue;
        for (QWidget* control : field.controls) control->setEnabled(false);
    }
    const QStringList options = m_model->overridingOptions();
    m_form->overriddenByCommandLineLabel->setText(options.isEmpty() ? tr("None") : options.join(", "));
}

void OptionsDialog::disablePruningWithTransactionIndex()
{
    // Either source is enough: the options of this run, or the setting stored for the next start.
    // A setting that cannot be read as a flag leaves pruning as it is.
    try {
        // The next start may well have the same command line.
        if (!g_process_args.OptionBool("-txindex", false) &&
            !SettingAsBool(m_model->node().getPersistentSetting("txindex"), false)) {
            return;
        }
    } catch (const std::exception&) {
        return; // the node says so when it starts
    }
    // The box is not unticked, so the stored size stays as it was. enableDependent() then disables
    // the size as well.
    m_form->prune->setEnabled(false);
    m_form->prune->setToolTip(tr("Pruning is not possible while the transaction index is on."));
}

// The node does not start with options that contradict each other.
void OptionsDialog::keepNeededConnections()
{
    QStringList options;
    for (const char* option : {"-bind", "-whitebind"}) {
        if (!g_process_args.OptionStrings(option).empty()) options << option;
    }
    // Only an explicit choice counts here, so unset means false. lacksTorProxy() takes unset as
    // true, because it asks what the node does by default.
    const bool needs_listening = ChosenFlag("listenonion").value_or(false);
    if (needs_listening) options << "-listenonion";
    if (options.isEmpty() || !m_form->allowIncoming->isChecked()) return;
    const QString reason = tr("Incoming connections are needed by: %1").arg(options.join(", "));
    m_form->allowIncoming->setEnabled(false);
    m_form->allowIncoming->setToolTip(reason);
    // With a proxy the node listens only where a setting says so. An address to listen on is such a setting.
    if (!needs_listening || options.size() > 1 || m_form->connectSocks->isChecked() || ChosenFlag("listen")) {
        return;
    }
    // Reached when -listenonion is the only reason, the proxy is off and nothing was chosen for
    // "listen". Switching the proxy on would then end the listening that the onion service needs.
    m_form->connectSocks->setEnabled(false);
    m_form->connectSocks->setToolTip(reason);
}

bool OptionsDialog::lacksTorProxy() const
{
    const std::vector<std::string> networks = g_process_args.OptionStrings("-onlynet");
    // Without onion among the -onlynet networks this question does not arise.
    if (std::ranges::none_of(networks, [](auto& name) { return ParseNetwork(name) == NET_ONION; }))
        return false;
    const auto is_left_to_node = [this](OptionsModel::Option option) {
        return m_model->isOverridden(option);
    };
    // True only when both proxy boxes are off, neither option is overridden, and the node would
    // not offer an onion service itself. For that it has to accept incoming connections, have no
    // -connect and not have "listenonion" switched off. Needs m_model, which updateStatus() checks
    // first.
    return !m_form->connectSocks->isChecked() && !m_form->connectSocksTor->isChecked() &&
           !is_left_to_node(OptionsModel::Proxy) && !is_left_to_node(OptionsModel::TorProxy) &&
           !(m_form->allowIncoming->isChecked() && g_process_args.OptionStrings("-connect").empty() &&
             ChosenFlag("listenonion").value_or(true));
}

std::array<OptionsDialog::ProxyControls, 2> OptionsDialog::proxies() const
{
    // The order matters to createFields(), which binds entry 0 to Proxy and entry 1 to TorProxy.
    return {{{m_form->connectSocks, m_form->proxyIp, m_form->proxyPort},
             {m_form->connectSocksTor, m_form->proxyIpTor, m_form->proxyPortTor}}};
}

void OptionsDialog::enableDependent()
{
    // A disabled box counts as off even when it is ticked. So the prune size and the proxy fields
    // stay disabled when their option is overridden.
    const auto is_on = [](const QCheckBox* box) { return box->isEnabled() && box->isChecked(); };
    m_form->pruneSize->setEnabled(is_on(m_form->prune));
    m_form->minimizeToTray->setEnabled(is_on(m_form->showTrayIcon));
    for (const ProxyControls& proxy : proxies()) {
        proxy.address->setEnabled(is_on(proxy.enabled));
        proxy.port->setEnabled(is_on(proxy.enabled));
    }
}

void OptionsDialog::updateStatus()
{
    // A proxy that is off may have any text in its fields; only a ticked one has to be valid.
    const bool proxies_are_right = std::ranges::all_of(proxies(), [](const ProxyControls& proxy) {
        return !proxy.enabled->isChecked() ||
               (proxy.address->isAcceptable() && proxy.port->hasAcceptableInput());
    });
    const bool lacks_proxy = m_model && lacksTorProxy();
    // OK is blocked by a wrong or a lacking proxy, but not by the need for a restart. Of several
    // messages the first that applies is shown, so an error goes before the restart hint.
    m_form->okButton->setEnabled(proxies_are_right && !lacks_proxy);
    if (!proxies_are_right) {
        m_form->statusLabel->setText(tr("This proxy address is not valid."));
    } else if (lacks_proxy) {
        m_form->statusLabel->setText(tr("With -onlynet=onion a proxy is needed."));
    } else if (m_model && std::ranges::any_of(m_fields, [this](const Field& field) {
                   return m_model->needsRestart(field.option, chosenValue(field));
               })) {
        m_form->statusLabel->setText(tr("Restart %1 to use the new settings.").arg(PRODUCT_NAME));
    } else {
        m_form->statusLabel->clear();
    }
    updateReach();
}

// Whether the proxy that stands there is the one in use.
void OptionsDialog::updateReach()
{
    if (!m_model) return;
    // Only the general proxy's fields are compared, for Tor as well. The marks go out as soon as
    // an edit makes the text differ from the node's proxy, and come back when it matches again.
    const std::string shown = JoinProxy(m_form->proxyIp->text(), m_form->proxyPort->text()).toStdString();
    for (const auto& [network, box] : {std::pair{NET_IPV4, m_form->proxyReachIPv4},
                                       {NET_IPV6, m_form->proxyReachIPv6},
                                       {NET_ONION, m_form->proxyReachTor}}) {
        Proxy proxy;
        box->setChecked(m_model->node().getProxyForNetwork(network, proxy) && proxy.ToString() == shown);
    }
}

void OptionsDialog::on_showTrayIcon_stateChanged(int state)
{
    // Without an icon there is nothing to minimize to, so the dependent choice is dropped and not
    // just disabled.
    if (state == Qt::Unchecked) m_form->minimizeToTray->setChecked(false);
}

// ---- Buttons ----

QVariant OptionsDialog::chosenValue(const Field& field) const
{
    // What was left alone keeps its own form, such as a proxy without a port.
    const QVariant value = field.read();
    return AreSameValues(value, field.shown) ? m_model->value(field.option) : value;
}

void OptionsDialog::on_okButton_clicked()
{
    if (!m_model) return;
    QStringList failed;
    bool changed = false;
    for (const Field& field : m_fields) {
        const QVariant value = chosenValue(field);
        // Has to come before setValue(), after which the model would already have the new value
        // and no change would be seen.
        changed |= !AreSameValues(value, m_model->value(field.option));
        // A failure does not stop the loop. The other settings are still saved, and the dialog
        // stays open with the names of those that were not.
        if (!m_model->setValue(field.option, value)) failed << field.name;
    }
    if (!failed.isEmpty()) {
        GUIUtil::ShowNotice(this, QMessageBox::Warning, windowTitle(),
                            tr("Some settings could not be saved: %1").arg(failed.join(", ")));
        return;
    }
    if (changed && m_model->needsRestart()) {
        QString notice = tr("Some changes take effect when %1 starts again.").arg(PRODUCT_NAME);
        // Pruning is off in the settings, yet that still waits for a restart, so the running node
        // prunes. This is the last chance to keep the pruned blocks in use.
        if (m_model->value(OptionsModel::PruneSizeGB) == 0 &&
            m_model->needsRestart(OptionsModel::PruneSizeGB, 0)) {
            notice +=
                ' ' + tr("Blocks that were deleted have to be downloaded again then, which may take days. "
                         "If you do not want that, switch pruning on again before you close %1.")
                          .arg(PRODUCT_NAME);
        }
        // Belongs to the parent window, because accept() closes this dialog right after.
        GUIUtil::ShowNotice(parentWidget(), QMessageBox::Information, windowTitle(), notice);
    }
    accept();
}

void OptionsDialog::on_cancelButton_clicked() { reject(); }

void OptionsDialog::on_resetButton_clicked()
{
    GUIUtil::AskToConfirm(this, tr("Reset options"),
                          tr("All options but pruning go back to their defaults, and %1 closes. Your wallets "
                             "and coins are not touched. Continue?")
                              .arg(PRODUCT_NAME),
                          tr("Reset and Close"), [this] {
                              // Runs when the user confirms. The client model may have been
                              // destroyed while the question stood there, so the model is checked
                              // at this point.
                              if (!m_model) return;
                              m_model->ResetSettings();
                              accept();
                              // Emitted last, when the settings are reset and the dialog is
                              // already closed, since what follows is the end of the program.
                              Q_EMIT quitOnReset();
                          });
}

void OptionsDialog::on_openQuorvaneConfButton_clicked()
{
    if (GUIUtil::OpenConfigFile()) {
        GUIUtil::ShowNotice(
            this, QMessageBox::Information, windowTitle(),
            tr("The configuration file is for settings that this window does not have. What you "
               "set here outweighs it. Changes take effect when %1 starts again.")
                .arg(PRODUCT_NAME));
    } else {
        GUIUtil::ShowNotice(this, QMessageBox::Warning, windowTitle(),
                            tr("The configuration file could not be opened."));
    }
}
