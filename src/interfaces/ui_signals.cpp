/*
 * Carries events from the node's code to connected handlers, through one set of boost signals that
 * all ClientUISignals objects share. The Connect methods add a handler to a signal and return its
 * connection; the other methods run that signal's handlers on the calling thread and return when
 * the last is done. Where handlers give an answer, it is reduced to one bool. The free functions
 * at the end report start-up problems through the message box signal.
 */
#include "interfaces/ui_signals.h"

#include <boost/signals2/signal.hpp>

#include <utility>

using boost::signals2::signal;

// Has no data of its own: the signals are made on the first call of Get, so connecting does not
// depend on the order in which global objects are initialized.
ClientUISignals g_ui_signals;

namespace {

// With boost's default combiner a signal that returns bool gives an optional with the last
// handler's result, empty when nothing is connected.
struct Signals {
    signal<bool(const bilingual_str&, const std::string&, uint32_t)> message_box;
    signal<bool(const bilingual_str&, const std::string&, const std::string&, uint32_t)> question;
    signal<void(const std::string&)> init_message;
    signal<void()> init_wallet;
    signal<void(int)> connection_count;
    signal<void(bool)> network_active;
    signal<void()> alert;
    signal<void(const std::string&, int, bool)> progress;
    signal<void(SyncState, const CBlockIndex*)> block_tip;
    signal<void(SyncState, int64_t, int64_t, bool)> header_tip;
    signal<void()> banned_list;
};

// Never destroyed: threads may still report while the process exits.
Signals& Get()
{
    // Threads that race for the first call get the same object, as the language initializes a
    // local static only once.
    static Signals* const signals = new Signals;
    return *signals;
}

} // namespace

bool ClientUISignals::ThreadSafeMessageBox(const bilingual_str& message, const std::string& caption,
                                           uint32_t style)
{
    // Every handler runs, even after one has given true: the answers true, then false make false.
    return Get().message_box(message, caption, style).value_or(false);
}

bool ClientUISignals::ThreadSafeQuestion(const bilingual_str& message,
                                         const std::string& non_interactive_message,
                                         const std::string& caption, uint32_t style)
{
    // False can mean that the user declined or that nobody was there to ask.
    return Get().question(message, non_interactive_message, caption, style).value_or(false);
}

void ClientUISignals::InitMessage(const std::string& message) { Get().init_message(message); }

void ClientUISignals::InitWallet() { Get().init_wallet(); }

void ClientUISignals::NotifyNumConnectionsChanged(int count) { Get().connection_count(count); }

void ClientUISignals::NotifyNetworkActiveChanged(bool active) { Get().network_active(active); }

void ClientUISignals::NotifyAlertChanged() { Get().alert(); }

void ClientUISignals::ShowProgress(const std::string& title, int percent, bool resume_possible)
{
    Get().progress(title, percent, resume_possible);
}

void ClientUISignals::NotifyBlockTip(SyncState state, const CBlockIndex* tip) { Get().block_tip(state, tip); }

void ClientUISignals::NotifyHeaderTip(SyncState state, int64_t height, int64_t time, bool presync)
{
    Get().header_tip(state, height, time, presync);
}

void ClientUISignals::BannedListChanged() { Get().banned_list(); }

ClientUISignals::Connection ClientUISignals::ConnectThreadSafeMessageBox(MessageBoxHandler handler)
{
    // Dropping the returned connection does not disconnect the handler, so whatever it captures
    // must live until an explicit disconnect. That does not wait for a call already running on
    // another thread.
    return Get().message_box.connect(std::move(handler));
}

ClientUISignals::Connection ClientUISignals::ConnectThreadSafeQuestion(QuestionHandler handler)
{
    return Get().question.connect(std::move(handler));
}

ClientUISignals::Connection
ClientUISignals::ConnectInitMessage(std::function<void(const std::string& message)> handler)
{
    return Get().init_message.connect(std::move(handler));
}

ClientUISignals::Connection ClientUISignals::ConnectInitWallet(std::function<void()> handler)
{
    return Get().init_wallet.connect(std::move(handler));
}

ClientUISignals::Connection
ClientUISignals::ConnectNotifyNumConnectionsChanged(std::function<void(int count)> handler)
{
    return Get().connection_count.connect(std::move(handler));
}

ClientUISignals::Connection
ClientUISignals::ConnectNotifyNetworkActiveChanged(std::function<void(bool active)> handler)
{
    return Get().network_active.connect(std::move(handler));
}

ClientUISignals::Connection ClientUISignals::ConnectNotifyAlertChanged(std::function<void()> handler)
{
    // The event carries no message. A handler reads the warnings itself, for instance through
    // NodeWarnings::Messages.
    return Get().alert.connect(std::move(handler));
}

ClientUISignals::Connection ClientUISignals::ConnectShowProgress(
    std::function<void(const std::string& title, int percent, bool resume_possible)> handler)
{
    return Get().progress.connect(std::move(handler));
}

ClientUISignals::Connection
ClientUISignals::ConnectNotifyBlockTip(std::function<void(SyncState state, const CBlockIndex* tip)> handler)
{
    return Get().block_tip.connect(std::move(handler));
}

ClientUISignals::Connection ClientUISignals::ConnectNotifyHeaderTip(
    std::function<void(SyncState state, int64_t height, int64_t time, bool presync)> handler)
{
    return Get().header_tip.connect(std::move(handler));
}

ClientUISignals::Connection ClientUISignals::ConnectBannedListChanged(std::function<void()> handler)
{
    return Get().banned_list.connect(std::move(handler));
}

void InitWarning(const bilingual_str& message)
{
    // The answer is dropped, as the style offers an OK button and nothing to choose.
    g_ui_signals.ThreadSafeMessageBox(message, "", MessageBoxStyle::WARNING);
}

bool InitError(const bilingual_str& message)
{
    // Whatever a handler answers, the caller gets false, even when no handler is there to show the
    // message.
    g_ui_signals.ThreadSafeMessageBox(message, "", MessageBoxStyle::ERROR);
    return false;
}

bool InitErrorWithDetails(const bilingual_str& message, const std::vector<std::string>& details)
{
    std::string list;
    // An empty list marks the first detail, which also brings the colon after the message:
    // "Failed" with details a and b becomes "Failed:", "- a" and "- b" on three lines. Without
    // details the message stays as it is.
    for (const std::string& detail : details) list += (list.empty() ? ":\n- " : "\n- ") + detail;
    return InitError(message + UntranslatedString(list));
}
