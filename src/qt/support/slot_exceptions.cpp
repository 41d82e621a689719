/*
 * Runs the body of a slot and keeps its exceptions from reaching Qt's event loop, which does not
 * support them. RunSlot catches, ReportSlotException records the two classes involved, and
 * TellApplication then hands the escaped message to a slot of the application on the GUI thread.
 */
#include "qt/support/slot_exceptions.h"

#include "qt/support/text_formatters.h"
#include "system/exception_report.h"
#include "util/checks.h"

#include <QCoreApplication>
#include <QMetaObject>
#include <QThread>

#include <exception>
#include <string>

namespace GUIUtil {
namespace {

// The application stands later in the house: it is known by the names of its slots.
void TellApplication(const char* slot, const std::string& text)
{
    const bool invoked = QMetaObject::invokeMethod(qApp, slot, GuiThreadConnectionType(),
                                                   Q_ARG(QString, EscapeHtml(text, /*multi_line=*/true)));
    // Fails if the application has no invokable method of that name taking one QString, such as
    // after a slot was renamed.
    FATAL_CHECK(invoked);
}

} // namespace

Qt::ConnectionType GuiThreadConnectionType()
{
    // A blocking call to one's own thread would deadlock, and a direct call from another thread
    // would run GUI code outside the GUI thread.
    return QThread::currentThread() == qApp->thread() ? Qt::DirectConnection : Qt::BlockingQueuedConnection;
}

void ReportSlotException(const QObject* sender, const QObject* receiver)
{
    PrintExceptionContinue(std::string{sender->metaObject()->className()} + "->" +
                           receiver->metaObject()->className());
}

void RunSlot(const QObject* sender, const QObject* receiver, const std::function<void()>& slot)
{
    try {
        slot();
    } catch (const NonFatalCheckError& error) {
        ReportSlotException(sender, receiver);
        TellApplication("handleNonFatalException", error.what());
    } catch (const std::exception& error) {
        ReportSlotException(sender, receiver);
        TellApplication("handleRunawayException", error.what());
    } catch (...) {
        ReportSlotException(sender, receiver);
        TellApplication("handleRunawayException", "Unknown failure occurred.");
    }
}

} // namespace GUIUtil
