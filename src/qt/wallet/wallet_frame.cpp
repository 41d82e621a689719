#include "qt/wallet/wallet_frame.h"

#include "interfaces/ui_signals.h"
#include "qt/models/wallet_model.h"
#include "qt/support/desktop_files.h"
#include "qt/wallet/psbt_operations_dialog.h"
#include "qt/wallet/wallet_view.h"
#include "system/files.h"

#include <QApplication>
#include <QClipboard>
#include <QLabel>
#include <QPointer>
#include <QPushButton>
#include <QStackedWidget>
#include <QVBoxLayout>

#include <utility>

namespace {

constexpr std::size_t MAX_PAYMENT_FILE_SIZE = 100'000'000;

} // namespace

WalletFrame::WalletFrame(QWidget* parent) : QFrame(parent), m_stack{new QStackedWidget(this)}
{
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(m_stack);
    m_stack->addWidget(createPageWithoutWallet());
}

QWidget* WalletFrame::createPageWithoutWallet()
{
    auto* page = new QWidget;
    auto* title = new QLabel(tr("No wallet is open."));
    QFont font = title->font();
    font.setPointSizeF(font.pointSizeF() * 1.5);
    title->setFont(font);
    auto* button = new QPushButton(tr("Create a New Wallet"));
    connect(button, &QPushButton::clicked, this, &WalletFrame::createWalletButtonClicked);

    auto* layout = new QVBoxLayout(page);
    layout->setSpacing(12);
    layout->addStretch();
    layout->addWidget(title, 0, Qt::AlignHCenter);
    layout->addWidget(new QLabel(tr("Open one from the File menu, or make a new one.")), 0, Qt::AlignHCenter);
    layout->addWidget(button, 0, Qt::AlignHCenter);
    layout->addStretch();
    return page;
}

// ---- The views ----

void WalletFrame::setClientModel(ClientModel* client_model) { m_client_model = client_model; }

bool WalletFrame::addView(WalletView* view)
{
    WalletModel* const wallet_model = view->getWalletModel();
    if (!m_client_model || m_views.contains(wallet_model)) return false;
    view->showOutOfSyncWarning(m_is_out_of_sync);
    m_stack->addWidget(view);
    m_views.insert(wallet_model, view);
    if (m_views.size() == 1) setCurrentWallet(wallet_model);
    return true;
}

void WalletFrame::setCurrentWallet(WalletModel* wallet_model)
{
    WalletView* const view = m_views.value(wallet_model);
    if (!view) return;
    const WalletView* const last = currentWalletView();
    if (last && last != view) view->setCurrentIndex(last->currentIndex());
    m_stack->setCurrentWidget(view);
    Q_EMIT currentWalletSet();
}

void WalletFrame::removeWallet(WalletModel* wallet_model)
{
    WalletView* const view = m_views.take(wallet_model);
    if (!view) return;
    if (view == currentWalletView() && !m_views.isEmpty()) setCurrentWallet(m_views.firstKey());
    delete view;
    // The window has put away what it showed of a wallet, whichever it was.
    if (currentWalletView()) Q_EMIT currentWalletSet();
}

void WalletFrame::removeAllWallets()
{
    m_stack->setCurrentIndex(0);
    qDeleteAll(std::exchange(m_views, {}));
}

WalletModel* WalletFrame::currentWalletModel() const
{
    const WalletView* const view = currentWalletView();
    return view ? view->getWalletModel() : nullptr;
}

WalletView* WalletFrame::currentWalletView() const
{
    return qobject_cast<WalletView*>(m_stack->currentWidget());
}

void WalletFrame::showOutOfSyncWarning(bool show)
{
    m_is_out_of_sync = show;
    for (WalletView* view : std::as_const(m_views)) view->showOutOfSyncWarning(show);
}

// ---- For the current wallet ----

bool WalletFrame::handlePaymentRequest(const SendCoinsRecipient& recipient)
{
    if (WalletView* const view = currentWalletView()) return view->handlePaymentRequest(recipient);
    Q_EMIT message(tr("Payment link"), tr("Open or create a wallet first, then open the link again."),
                   MessageBoxStyle::WARNING);
    return false;
}

void WalletFrame::gotoOverviewPage()
{
    if (WalletView* const view = currentWalletView()) view->gotoOverviewPage();
}

void WalletFrame::gotoHistoryPage()
{
    if (WalletView* const view = currentWalletView()) view->gotoHistoryPage();
}

void WalletFrame::gotoReceiveCoinsPage()
{
    if (WalletView* const view = currentWalletView()) view->gotoReceiveCoinsPage();
}

void WalletFrame::gotoSendCoinsPage(QString addr)
{
    if (WalletView* const view = currentWalletView()) view->gotoSendCoinsPage(addr);
}

void WalletFrame::gotoSignMessageTab(QString addr)
{
    if (WalletView* const view = currentWalletView()) view->gotoSignMessageTab(addr);
}

void WalletFrame::gotoVerifyMessageTab(QString addr)
{
    if (WalletView* const view = currentWalletView()) view->gotoVerifyMessageTab(addr);
}

void WalletFrame::encryptWallet()
{
    if (WalletView* const view = currentWalletView()) view->encryptWallet();
}

void WalletFrame::backupWallet()
{
    if (WalletView* const view = currentWalletView()) view->backupWallet();
}

void WalletFrame::changePassphrase()
{
    if (WalletView* const view = currentWalletView()) view->changePassphrase();
}

void WalletFrame::usedSendingAddresses()
{
    if (WalletView* const view = currentWalletView()) view->usedSendingAddresses();
}

void WalletFrame::usedReceivingAddresses()
{
    if (WalletView* const view = currentWalletView()) view->usedReceivingAddresses();
}

// ---- With or without a wallet ----

void WalletFrame::gotoLoadPSBT(bool from_clipboard)
{
    if (from_clipboard) return openPayment(QApplication::clipboard()->text().toUtf8());

    const QString caption = tr("Load a partly signed payment");
    const QPointer<WalletFrame> still_there{this};
    const QString file =
        GUIUtil::AskOpenFileName(this, caption, QString(), tr("Partly signed payment") + " (*.psbt *.json)");
    if (file.isEmpty() || !still_there) return;
    const auto [is_read, content] =
        ReadWholeFile(GUIUtil::TextToPath(file), /*max_size=*/MAX_PAYMENT_FILE_SIZE + 1);
    if (!is_read) {
        Q_EMIT message(caption, tr("%1 could not be read.").arg(file), MessageBoxStyle::ERROR);
    } else if (content.size() > MAX_PAYMENT_FILE_SIZE) {
        Q_EMIT message(caption, tr("%1 is larger than 100 MB.").arg(file), MessageBoxStyle::ERROR);
    } else {
        openPayment(QByteArray::fromStdString(content));
    }
}

void WalletFrame::openPayment(const QByteArray& content)
{
    if (!m_client_model) return;
    QWidget* const owner = currentWalletView() ? static_cast<QWidget*>(currentWalletView()) : this;
    auto* dialog = new PSBTOperationsDialog(owner, currentWalletModel(), m_client_model);
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    if (dialog->openWithContent(content)) {
        dialog->show();
    } else {
        delete dialog;
    }
}
