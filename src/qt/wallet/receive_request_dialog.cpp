/*
 * Shows one payment request with its link, address, QR code and details, and lets the user copy or
 * save them. The constructor moves the form's rows into a scrolling area, setModel supplies the
 * display unit, and setInfo then fills the rows, hiding those without text. The request is kept in
 * m_info, from which the amount is redrawn when the unit changes and the copy buttons take their
 * text.
 */
#include "qt/wallet/receive_request_dialog.h"

#include "address/address_text.h"
#include "qt/forms/ui_receive_request_dialog.h"
#include "qt/models/address_table_model.h"
#include "qt/models/options_model.h"
#include "qt/models/wallet_model.h"
#include "qt/support/payment_uri.h"
#include "qt/support/text_formatters.h"
#include "qt/support/window_helpers.h"
#include "qt/wallet/wallet_view.h"

#include <QEvent>
#include <QScreen>
#include <QScrollArea>
#include <QScrollBar>

namespace {

constexpr int MAX_SHOWN_LINK = 600;
constexpr int LINE_LENGTH = 64;

// A link has no place to break by itself. Its target stays whole.
QString LinkMarkup(const QString& link)
{
    QString shown = link;
    if (shown.size() > MAX_SHOWN_LINK) {
        constexpr int half = MAX_SHOWN_LINK / 2;
        // Keeps both ends: a link of 1000 characters becomes 300 + the ellipsis + 299, which is
        // exactly 600.
        shown = shown.left(half) + "…" + shown.right(half - 1);
    }
    QStringList lines;
    for (int i = 0; i < shown.size(); i += LINE_LENGTH) {
        // Cuts first and escapes each piece afterwards, so a line break cannot split an HTML
        // entity. 600 characters give nine lines of 64 and one of 24.
        lines << GUIUtil::EscapeHtml(shown.mid(i, LINE_LENGTH));
    }
    return "<a href=\"" + GUIUtil::EscapeHtml(link) + "\">" + lines.join("<br>") + "</a>";
}

// As large as its content, as long as the screen has room for that.
class ContentArea : public QScrollArea
{
public:
    ContentArea()
    {
        setFrameShape(QFrame::NoFrame);
        setWidgetResizable(true);
    }

    // Needs setWidget() to have been called. With a line spacing of 20 and 1920x1040 available,
    // free is 1880x820; content of 600x900 with a bar 15 wide then gets 615x820.
    QSize sizeHint() const override
    {
        constexpr int LINES_AROUND_IT = 11; // title bar, advice and buttons
        const QSize free =
            screen()->availableSize() - QSize{2, LINES_AROUND_IT} * fontMetrics().lineSpacing();
        const QSize wanted = widget()->sizeHint();
        // Content too tall for the screen gets a vertical bar, whose width is added so that it
        // does not take room from the content.
        const int bar = wanted.height() > free.height() ? verticalScrollBar()->sizeHint().width() : 0;
        return (wanted + QSize{bar, 0}).boundedTo(free);
    }
    // Equal to the size hint, so the layout does not squeeze the area while the content would
    // still fit.
    QSize minimumSizeHint() const override { return sizeHint(); }

protected:
    bool event(QEvent* event) override
    {
        // Rows appear and disappear after construction, so the outer layout is told to ask for the
        // size hint again.
        if (event->type() == QEvent::LayoutRequest) updateGeometry();
        return QScrollArea::event(event);
    }
};

void ShowRow(QLabel* tag, QLabel* content, const QString& text)
{
    content->setText(text);
    tag->setVisible(!text.isEmpty());
    content->setVisible(!text.isEmpty());
}

} // namespace

ReceiveRequestDialog::ReceiveRequestDialog(QWidget* parent)
    : QDialog(parent), m_form{std::make_unique<Ui_ReceiveRequestDialog>()}
{
    m_form->setupUi(this);
    // Must follow setupUi, which creates the widgets that are moved here.
    ScrollAboveButtons();
    // It would need a signing device.
    m_form->btnVerify->hide();
    connect(m_form->btnSaveAs, &QAbstractButton::clicked, m_form->qr_code, &QRImageWidget::saveImage);
}

ReceiveRequestDialog::~ReceiveRequestDialog() = default;

void ReceiveRequestDialog::ScrollAboveButtons()
{
    auto* content = new QWidget;
    auto* rows = new QGridLayout(content);
    rows->setContentsMargins(0, 0, 0, 0);
    rows->setColumnStretch(1, 1);
    QGridLayout* const all = m_form->gridLayout;
    // Runs backwards because takeAt(i) shifts the items after it; going forwards would skip some.
    for (int i = all->count() - 1; i >= 0; --i) {
        QWidget* const widget = all->itemAt(i)->widget();
        if (!widget) continue; // the buttons have a layout of their own
        int row = 0;
        int column = 0;
        int row_span = 0;
        int column_span = 0;
        // The position has to be read before takeAt, while the item is still in the grid.
        all->getItemPosition(i, &row, &column, &row_span, &column_span);
        // takeAt hands the layout item to the caller, so it is deleted here. The widget itself
        // survives and gets content as its new parent.
        const std::unique_ptr<QLayoutItem> item{all->takeAt(i)};
        rows->addWidget(widget, row, column, row_span, column_span, item->alignment());
    }
    auto* area = new ContentArea;
    area->setWidget(content);
    all->addWidget(area, 0, 0, 1, 2);
    auto* advice = new QLabel(
        tr("Back up the wallet before anybody pays here: older backups do not have this address."));
    all->addWidget(advice, 1, 0, 1, 2);
}

void ReceiveRequestDialog::setModel(WalletModel* wallet_model)
{
    m_wallet_model = wallet_model;
    if (!wallet_model) return;
    connect(wallet_model->options(), &OptionsModel::displayUnitChanged, this,
            &ReceiveRequestDialog::ShowAmount);
    // The dialog keeps a plain pointer to the model, so it goes away when the model does.
    connect(wallet_model, &QObject::destroyed, this, &QObject::deleteLater);
}

void ReceiveRequestDialog::setInfo(const SendCoinsRecipient& info)
{
    // Stored first, because ShowAmount below reads m_info.
    m_info = info;
    setWindowTitle(tr("Request payment to %1")
                       .arg(info.label.isEmpty() ? info.address : GUIUtil::WithoutControls(info.label)));
    const bool has_address = !info.address.isEmpty();
    const QString uri = has_address ? GUIUtil::FormatPaymentURI(info) : QString();
    ShowRow(m_form->uri_tag, m_form->uri_content, has_address ? LinkMarkup(uri) : QString());
    ShowRow(m_form->address_tag, m_form->address_content, info.address);
    // Uses the mining address that came with the request, or derives one from the address if there
    // is none.
    ShowRow(m_form->p2qr_mining_address_tag, m_form->p2qr_mining_address_content,
            info.mining_address.isEmpty()
                ? AddressTableModel::miningAddress(ParseAddress(info.address.toStdString()))
                : info.mining_address);
    ShowRow(m_form->label_tag, m_form->label_content, GUIUtil::BreakLongWords(info.label));
    ShowRow(m_form->message_tag, m_form->message_content, GUIUtil::BreakLongWords(info.message));
    ShowAmount();
    ShowWallet();

    // Saving is possible only if setQR reports success. Without an address the link is empty and
    // both copy buttons are off.
    m_form->btnSaveAs->setEnabled(m_form->qr_code->setQR(uri, info.address));
    m_form->btnCopyURI->setEnabled(has_address);
    m_form->btnCopyAddress->setEnabled(has_address);
}

// Also runs on each change of the display unit. Without a model there is no unit to format with,
// so the row stays hidden, as it does for an amount of 0.
void ReceiveRequestDialog::ShowAmount()
{
    const bool is_shown = m_info.amount > 0 && m_wallet_model;
    ShowRow(m_form->amount_tag, m_form->amount_content,
            is_shown
                ? QuorvaneUnits::FormatAmountWithUnit(m_wallet_model->options()->displayUnit(), m_info.amount)
                : QString());
}

void ReceiveRequestDialog::ShowWallet()
{
    // The name is looked up from the parent widget, so a dialog without a parent shows no wallet
    // row.
    ShowRow(m_form->wallet_tag, m_form->wallet_content,
            parentWidget() ? WalletView::nameAmongOthers(*parentWidget()) : QString());
}

void ReceiveRequestDialog::on_btnCopyURI_clicked()
{
    // Builds the full link again, since the one on display may be shortened.
    GUIUtil::SetClipboardText(GUIUtil::FormatPaymentURI(m_info));
}

void ReceiveRequestDialog::on_btnCopyAddress_clicked() { GUIUtil::SetClipboardText(m_info.address); }
