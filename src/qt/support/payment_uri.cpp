#include "qt/support/payment_uri.h"

#include "kernel/chain_selection.h"
#include "qt/support/units.h"

#include <QUrlQuery>

namespace GUIUtil {
namespace {

constexpr QStringView REQUIRED_PREFIX{u"req-"};

bool ReadAmount(const QString& text, CAmount& amount)
{
    return QuorvaneUnits::ParseAmount(QuorvaneUnit::QUORV, text, &amount) && MoneyRange(amount);
}

} // namespace

QString FormatPaymentURI(const SendCoinsRecipient& recipient)
{
    // Capitals make a smaller picture to scan, and mean the same in such an address.
    const bool capitals =
        recipient.address.startsWith(QString::fromStdString(GetChainParams().bech32Hrp) + '1');
    QString uri = "quorvane:" + (capitals ? recipient.address.toUpper() : recipient.address);

    QChar separator{'?'};
    const auto add = [&](const QString& name, const QString& value) {
        uri += separator + name + '=' + value;
        separator = '&';
    };
    if (recipient.amount != 0) {
        add("amount", QuorvaneUnits::FormatAmount(QuorvaneUnit::QUORV, recipient.amount, /*plus=*/false,
                                                  QuorvaneUnits::GroupNever));
    }
    const auto encode = [](const QString& text) { return QString{QUrl::toPercentEncoding(text)}; };
    if (!recipient.label.isEmpty()) add("label", encode(recipient.label));
    if (!recipient.message.isEmpty()) add("message", encode(recipient.message));
    return uri;
}

bool ParsePaymentURI(const QUrl& uri, SendCoinsRecipient* out)
{
    if (!uri.isValid() || uri.scheme() != "quorvane") return false;
    SendCoinsRecipient recipient;
    recipient.address = uri.path(QUrl::FullyDecoded);
    if (recipient.address.endsWith('/')) recipient.address.chop(1);

    for (const auto& [full_name, value] : QUrlQuery{uri}.queryItems(QUrl::FullyDecoded)) {
        const bool required = full_name.startsWith(REQUIRED_PREFIX);
        const QString name = required ? full_name.mid(REQUIRED_PREFIX.size()) : full_name;
        if (name == "label") {
            recipient.label = value;
        } else if (name == "message") {
            recipient.message = value;
        } else if (name == "amount") {
            if (!value.isEmpty() && !ReadAmount(value, recipient.amount)) return false;
        } else if (required) {
            return false;
        }
    }
    if (out) *out = recipient;
    return true;
}

bool ParsePaymentURI(const QString& uri, SendCoinsRecipient* out) { return ParsePaymentURI(QUrl{uri}, out); }

} // namespace GUIUtil
