#include "qt/support/payment_uri.h"

namespace GUIUtil {

QString FormatPaymentURI(const SendCoinsRecipient&) { return {}; }

bool ParsePaymentURI(const QUrl&, SendCoinsRecipient*) { return false; }

bool ParsePaymentURI(const QString&, SendCoinsRecipient*) { return false; }

} // namespace GUIUtil
