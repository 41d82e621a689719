/*
 * Passes validation's events on: tips to waiting threads and the user interface, warnings to the
 * warning store and the alert command, fatal errors to AbortNode. The tip hash is shared with
 * other threads; blockTip and ForgetTip change it under the tip mutex, and blockTip wakes the
 * waiters. ReadNotificationArgs fills settings that are read here without a lock, so it belongs
 * before the first notification.
 */
#include "node/kernel_notifications.h"

#include "chain/block_index.h"
#include "common/args.h"
#include "interfaces/node_warnings.h"
#include "interfaces/ui_signals.h"
#include "logging/logger.h"
#include "node/fatal_stop.h"
#include "system/process.h"
#include "util/text.h"
#include "util/translation.h"

#include <string>
#include <utility>

namespace {

// Runs the command with the message in place of each "%s".
void RunAlertCommand(std::string command, const std::string& message)
{
    if (command.empty()) return;
    // The message may repeat what peers sent: nothing in it may mean anything to the shell.
    ReplaceAllMatches(command, "%s", "'" + SanitizeText(message) + "'");
    RunCommandInBackground(std::move(command));
}

} // namespace

namespace node {

KernelNotifications::KernelNotifications(const std::function<bool()>& shutdown_request,
                                         std::atomic<int32_t>& exit_status, NodeWarnings& warnings)
    : m_shutdown_request{shutdown_request}, m_exit_status{exit_status}, m_warnings{warnings}
{
}

TipNotifyResult KernelNotifications::blockTip(SyncState state, const CBlockIndex& tip)
{
    {
        // The scope releases the mutex before the signal goes out, so that listeners do not run
        // under it.
        const UniqueLock lock{m_tip_block_mutex};
        m_tip_block = tip.GetBlockHash();
        m_tip_block_cv.notify_all();
    }
    g_ui_signals.NotifyBlockTip(state, &tip);
    // With a stop height of 100, a tip at 99 continues; one at 100 or above asks for shutdown and
    // interrupts, even if the request fails.
    if (m_stop_at_height == 0 || tip.nHeight < m_stop_at_height) return TipNotifyResult::CONTINUE;
    if (!m_shutdown_request()) {
        LOG_ERROR("Failed to send shutdown signal after reaching stop height\n");
    }
    return TipNotifyResult::INTERRUPTED;
}

void KernelNotifications::ForgetTip()
{
    const UniqueLock lock{m_tip_block_mutex};
    m_tip_block.reset();
}

void KernelNotifications::headerTipChanged(SyncState state, int64_t height, int64_t time, bool presync)
{
    g_ui_signals.NotifyHeaderTip(state, height, time, presync);
}

void KernelNotifications::reportProgress(const bilingual_str& title, int percent, bool resume_possible)
{
    g_ui_signals.ShowProgress(title.translated, percent, resume_possible);
}

void KernelNotifications::warningRaised(KernelWarningId id, const bilingual_str& message)
{
    // The result of Set decides whether the command runs, so that repeating a known warning does
    // not alert again.
    if (m_warnings.Set(id, message)) RunAlertCommand(m_alert_command, message.untranslated);
}

void KernelNotifications::warningCleared(KernelWarningId id) { m_warnings.Unset(id); }

void KernelNotifications::flushFailed(const bilingual_str& message)
{
    AbortNode(m_shutdown_request, m_exit_status, message, &m_warnings);
}

void KernelNotifications::fatalErrorRaised(const bilingual_str& message)
{
    // An empty function makes AbortNode skip the request: the warning, the message and the exit
    // status are still set, but stopping is left to the caller. flushFailed has no such switch.
    AbortNode(m_shutdown_on_fatal_error ? m_shutdown_request : std::function<bool()>{}, m_exit_status,
              message, &m_warnings);
}

void ReadNotificationArgs(const ArgsManager& args, KernelNotifications& notifications)
{
    if (const auto height = args.OptionInt("-stopatheight")) notifications.m_stop_at_height = *height;
    notifications.m_alert_command = args.OptionString("-alertnotify", "");
}

} // namespace node
