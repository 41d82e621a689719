/*
 * Fills the node window and keeps it in step with the client model. The constructor prepares the
 * form once, without a model; setClientModel then fills the labels, connects the model's signals
 * and starts the tables and the console, and with null it takes the tables and the console down
 * again. m_client_model is the shared state: while it is null there is nothing to ask, so slots
 * that a late signal can reach and that need the model test it first. Whether the peers are
 * refreshed follows from the window being visible and the peers tab being in front.
 */
#include "qt/rpc_console.h"

#include "common/chain_type.h"
#include "kernel/chain_selection.h"
#include "node/node_interface.h"
#include "qt/console_commands.h"
#include "qt/forms/ui_rpc_console.h"
#include "qt/models/client_model.h"
#include "qt/support/desktop_files.h"
#include "qt/support/platform_style.h"
#include "qt/support/text_formatters.h"
#include "qt/support/window_helpers.h"
#include "util/version.h"

#include <QApplication>
#include <QScreen>
#include <QSettings>
#include <QShortcut>

#include <algorithm>
#include <chrono>
#include <functional>
#include <utility>
#include <vector>

namespace {

constexpr const char* GEOMETRY_KEY = "NodeWindowGeometry";
constexpr std::chrono::minutes GRAPH_RANGE_STEP{5};
constexpr QChar THIN_SPACE{0x2009};

QString GroupDigits(int number)
{
    QString text = QString::number(number);
    // Works from the right, so an inserted space does not shift the places still to come: 1234567
    // gets one at 4, then at 1, and reads 1 234 567. Three digits or fewer stay as they are.
    for (int i = text.size() - 3; i > 0; i -= 3) text.insert(i, THIN_SPACE);
    return text;
}

QString Megabytes(size_t bytes)
{
    // Decimal megabytes, so 300,000,000 bytes read "300.00 MB".
    return QString::number(static_cast<double>(bytes) / 1'000'000, 'f', 2) + " MB";
}

// One a line, the surest first.
QString AddressLines(const std::map<CNetAddr, LocalServiceInfo>& addresses)
{
    std::vector<std::pair<int, CService>> by_score;
    for (const auto& [address, info] : addresses)
        by_score.emplace_back(info.score, CService{address, info.port});
    // Stable, so addresses with equal scores keep the order of the map.
    std::ranges::stable_sort(by_score, std::greater{}, &std::pair<int, CService>::first);
    QStringList lines;
    for (const auto& [score, service] : by_score) lines << QString::fromStdString(service.ToAddrPortString());
    return lines.isEmpty() ? RPCConsole::tr("None") : lines.join('\n');
}

} // namespace

RPCConsole::RPCConsole(interfaces::Node& node, const PlatformStyle* platform_style, QWidget* parent)
    : QWidget(parent), m_node{node}, m_form{std::make_unique<Ui_RPCConsole>()}, m_platform_style{
                                                                                    platform_style}
{
    // Has to come first: the rest of the constructor works on widgets made here.
    m_form->setupUi(this);
    restoreWindowPlace();
    // The shortcuts are gathered so that showEvent can switch them on or off together.
    m_window_shortcuts = {GUIUtil::AddCloseWindowShortcut(this)};
    for (const TabType tab : {INFO, CONSOLE, GRAPH, PEERS}) {
        m_window_shortcuts << new QShortcut(tabShortcut(tab), this, [this, tab] { setTabFocus(tab); });
    }

    // The form's tool tips hold a place for one argument, which arg fills. That works once, so it
    // belongs here and not in setClientModel.
    m_form->dataDir->setToolTip(m_form->dataDir->toolTip().arg("-datadir"));
    m_form->blocksDir->setToolTip(m_form->blocksDir->toolTip().arg("-blocksdir"));
    m_form->openDebugLogfileButton->setToolTip(m_form->openDebugLogfileButton->toolTip().arg(PRODUCT_NAME));
    m_form->localAddresses->setWordWrap(false);
    m_form->label_14->setAlignment(Qt::AlignLeft | Qt::AlignTop);
    // Dates are in the desktop's language, which may run from right to left.
    for (QLabel* date : {m_form->startupTime, m_form->lastBlockTime}) {
        // Without AlignAbsolute Qt would mirror AlignLeft in a right-to-left layout.
        date->setAlignment(Qt::AlignLeft | Qt::AlignAbsolute | Qt::AlignVCenter);
    }

    connect(m_form->btnClearTrafficGraph, &QAbstractButton::clicked, m_form->trafficGraph,
            &TrafficGraphWidget::clear);
    // Called by hand, since the slider signals only a change and its first value is none. Without
    // this the graph and its label would not have the slider's range at the start.
    on_sldGraphRange_valueChanged(m_form->sldGraphRange->value());

    setupConsole();
    setupPeersPage();
}

RPCConsole::~RPCConsole()
{
    // Detaches while the form still exists, because hideTables reads the column widths from it to
    // save them. If the owner has already passed null there is nothing left to do.
    if (m_client_model) setClientModel(nullptr);
    // As the main window's content it has no place of its own.
    if (isWindow()) QSettings{}.setValue(GEOMETRY_KEY, saveGeometry());
}

void RPCConsole::restoreWindowPlace()
{
    // With nothing saved the array is empty and restoreGeometry returns false, which leads to the
    // default size and place below.
    if (restoreGeometry(QSettings{}.value(GEOMETRY_KEY).toByteArray())) return;
    resize(size().expandedTo(minimumSizeHint())); // as Qt does when the window is shown
    // Counts on the window still lying at the origin: with the screen's centre at (960, 520) and
    // the frame's at (400, 300) the corner goes to (560, 220).
    move(QApplication::primaryScreen()->availableGeometry().center() - frameGeometry().center());
}

void RPCConsole::setClientModel(ClientModel* model, int tip_height, int64_t tip_time, double)
{
    m_client_model = model;
    if (!model) {
        // The graph's source captures this window and reads its counters, so it goes with the
        // model.
        m_form->trafficGraph->setSource({});
        hideTables();
        endConsole();
        return;
    }

    showVersionsAndPaths();
    showConnections();
    showTip(tip_height, tip_time);
    showWarnings(model->warningsText());
    showTraffic(m_node.getTotalBytesRecv(), m_node.getTotalBytesSent());
    // Comes after showTraffic, so that the first pair the graph can read holds the node's present
    // totals.
    m_form->trafficGraph->setSource([this] { return std::pair{m_bytes_received, m_bytes_sent}; });
    followClientModel();
    showTables();
    startConsole();
    // Nothing is cut.
    if (isWindow()) resize(size().expandedTo(sizeHint()));
}

// Signals may come after the model has gone: they were on their way.
void RPCConsole::followClientModel()
{
    connect(m_client_model, &ClientModel::numConnectionsChanged, this, &RPCConsole::showConnections);
    connect(m_client_model, &ClientModel::networkActiveChanged, this, &RPCConsole::showConnections);
    connect(m_client_model, &ClientModel::numBlocksChanged, this,
            [this](int height, const QDateTime& time, double, SyncType type) {
                // Progress of other kinds, such as headers, is passed over: the labels tell of the
                // block tip.
                if (type == SyncType::BlockSync) showTip(height, time.toSecsSinceEpoch());
            });
    connect(m_client_model, &ClientModel::mempoolSizeChanged, this, &RPCConsole::showMempool);
    connect(m_client_model, &ClientModel::bytesChanged, this, &RPCConsole::showTraffic);
    connect(m_client_model, &ClientModel::alertsChanged, this, &RPCConsole::showWarnings);
}

// ---- Frame ----

QString RPCConsole::tabTitle(TabType tab) const { return m_form->tabWidget->tabText(tab).remove('&'); }

QKeySequence RPCConsole::tabShortcut(TabType tab) const
{
    // The keys go through tr, so a translation may choose others. A value outside the four gets an
    // empty sequence.
    switch (tab) {
    case INFO: return QKeySequence{tr("Ctrl+I")};
    case CONSOLE: return QKeySequence{tr("Ctrl+T")};
    case GRAPH: return QKeySequence{tr("Ctrl+N")};
    case PEERS: return QKeySequence{tr("Ctrl+P")};
    }
    return {};
}

void RPCConsole::setTabFocus(RPCConsole::TabType tab)
{
    // The enumerator is used as the page's index, so TabType and the pages in the form must keep
    // the same order.
    m_form->tabWidget->setCurrentIndex(tab);
    // If the console is already in front, the index does not change and
    // on_tabWidget_currentChanged is not called, so the focus is set here too.
    if (tab == CONSOLE) m_form->lineEdit->setFocus();
}

void RPCConsole::on_tabWidget_currentChanged(int index)
{
    if (index == CONSOLE) m_form->lineEdit->setFocus();
    // The tab can change while the window is hidden; showEvent starts the refresh later in that
    // case.
    refreshPeersWhile(isVisible() && index == PEERS);
}

void RPCConsole::showEvent(QShowEvent* event)
{
    QWidget::showEvent(event);
    // Inside the main window the keys are that one's.
    for (QShortcut* shortcut : m_window_shortcuts) shortcut->setEnabled(isWindow());
    refreshPeersWhile(m_form->tabWidget->currentIndex() == PEERS);
}

void RPCConsole::hideEvent(QHideEvent* event)
{
    QWidget::hideEvent(event);
    refreshPeersWhile(false);
}

void RPCConsole::showWarnings(const QString& markup)
{
    m_form->label_alerts->setText(markup);
    // An empty label would still take up room in the layout.
    m_form->label_alerts->setVisible(!markup.isEmpty());
}

// ---- Information ----

void RPCConsole::showVersionsAndPaths()
{
    m_form->clientVersion->setText(m_client_model->versionText());
    m_form->clientUserAgent->setText(m_client_model->userAgentText());
    m_form->dataDir->setText(m_client_model->dataDirectoryText());
    m_form->blocksDir->setText(m_client_model->blocksDirectoryText());
    m_form->startupTime->setText(m_client_model->startupTimeText());
    m_form->networkName->setText(QString::fromStdString(ChainTypeName(GetChainParams().chainType)));
}

void RPCConsole::showConnections()
{
    if (!m_client_model) return;
    QString text = tr("%1 (In: %2 / Out: %3)")
                       .arg(m_client_model->connectionCount(ConnectionDirection::Both))
                       .arg(m_client_model->connectionCount(ConnectionDirection::In))
                       .arg(m_client_model->connectionCount(ConnectionDirection::Out));
    if (!m_node.getNetworkActive()) text += ' ' + tr("(Network activity disabled)");
    m_form->numberOfConnections->setText(text);
    // The addresses have no signal of their own here; they are read again whenever the connections
    // or the network switch change.
    m_form->localAddresses->setText(AddressLines(m_client_model->localAddresses()));
}

void RPCConsole::showTip(int height, int64_t time)
{
    m_form->numberOfBlocks->setText(GroupDigits(height));
    m_form->lastBlockTime->setText(GUIUtil::DateTimeTextFromSeconds(time));
}

void RPCConsole::showMempool(size_t count, size_t used, size_t limit)
{
    m_form->mempoolNumberTxs->setText(QString::number(count));
    m_form->mempoolSize->setText(tr("%1 / %2").arg(Megabytes(used), Megabytes(limit)));
}

void RPCConsole::on_openDebugLogfileButton_clicked() { GUIUtil::OpenDebugLog(); }

// ---- Traffic ----

void RPCConsole::showTraffic(quint64 received, quint64 sent)
{
    // Kept for the graph, which fetches the totals through the source given in setClientModel.
    m_bytes_received = received;
    m_bytes_sent = sent;
    m_form->lblBytesIn->setText(GUIUtil::FormatBytes(received));
    m_form->lblBytesOut->setText(GUIUtil::FormatBytes(sent));
}

void RPCConsole::on_sldGraphRange_valueChanged(int value)
{
    // The slider counts steps of five minutes, so 12 stands for an hour.
    const std::chrono::minutes range = GRAPH_RANGE_STEP * value;
    m_form->trafficGraph->setRange(range);
    m_form->lblGraphRange->setText(GUIUtil::FormatDurationParts(range));
}
