#pragma once

#include "kernel/notifications.h"
#include "util/locks.h"
#include "util/uint256.h"

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>

class ArgsManager;
class NodeWarnings;

namespace node {

// Hands what validation tells on to the user interface, the warnings and whoever waits for a new tip, and
// stops the node when it must.
class KernelNotifications : public kernel::Notifications
{
public:
    // All references must outlive the object.
    KernelNotifications(const std::function<bool()>& shutdown_request, std::atomic<int32_t>& exit_status,
                        NodeWarnings& warnings);

    TipNotifyResult blockTip(SyncState state, const CBlockIndex& tip) override;
    void headerTipChanged(SyncState state, int64_t height, int64_t time, bool presync) override;
    void reportProgress(const bilingual_str& title, int percent, bool resume_possible) override;
    void warningRaised(KernelWarningId id, const bilingual_str& message) override;
    void warningCleared(KernelWarningId id) override;
    void flushFailed(const bilingual_str& message) override;
    void fatalErrorRaised(const bilingual_str& message) override;

    // The block of the last notification; none before the first.
    std::optional<uint256> TipBlock() const REQUIRES(m_tip_block_mutex) { return m_tip_block; }
    // Before another chain is loaded.
    void ForgetTip();

    // A new tip and a request for shutdown wake everybody who waits here.
    Mutex m_tip_block_mutex;
    std::condition_variable m_tip_block_cv;

    // 0 for none. The node stops once the tip has this height.
    int m_stop_at_height{0};
    // Runs when the node has a new warning, with its text for "%s".
    std::string m_alert_command;
    // Off while the caller handles fatal errors itself.
    std::atomic<bool> m_shutdown_on_fatal_error{true};

private:
    const std::function<bool()>& m_shutdown_request;
    std::atomic<int32_t>& m_exit_status;
    NodeWarnings& m_warnings;
    std::optional<uint256> m_tip_block GUARDED_BY(m_tip_block_mutex);
};

// Takes -stopatheight and -alertnotify.
void ReadNotificationArgs(const ArgsManager& args, KernelNotifications& notifications);

} // namespace node
