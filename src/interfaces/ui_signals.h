#pragma once

#include "util/translation.h"

#include <boost/signals2/connection.hpp>

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

class CBlockIndex;
enum class SyncState;

// Flags of a message box, and their usual combinations.
namespace MessageBoxStyle {

inline constexpr uint32_t WARNING_ICON = 0x00000001;
inline constexpr uint32_t ERROR_ICON = 0x00000002;
inline constexpr uint32_t OK_BUTTON = 0x00000400;
inline constexpr uint32_t ABORT_BUTTON = 0x00040000;
// The user must answer.
inline constexpr uint32_t MODAL = 0x10000000;
// The message must not be logged.
inline constexpr uint32_t SECURE = 0x40000000;

inline constexpr uint32_t WARNING = WARNING_ICON | OK_BUTTON | MODAL;
inline constexpr uint32_t ERROR = ERROR_ICON | OK_BUTTON | MODAL;
inline constexpr uint32_t ERROR_QUESTION = ERROR | ABORT_BUTTON;

} // namespace MessageBoxStyle

// What the node tells whatever user interface there is.
//
// Each event calls its connected handlers in their order, on the thread that raises it. A question is
// answered by the last handler, and with false when there is none. All objects share their handlers.
class ClientUISignals
{
public:
    using Connection = boost::signals2::connection;
    using MessageBoxHandler =
        std::function<bool(const bilingual_str& message, const std::string& caption, uint32_t style)>;
    using QuestionHandler =
        std::function<bool(const bilingual_str& message, const std::string& non_interactive_message,
                           const std::string& caption, uint32_t style)>;

    bool ThreadSafeMessageBox(const bilingual_str& message, const std::string& caption, uint32_t style);
    bool ThreadSafeQuestion(const bilingual_str& message, const std::string& non_interactive_message,
                            const std::string& caption, uint32_t style);
    void InitMessage(const std::string& message);
    void InitWallet();
    void NotifyNumConnectionsChanged(int count);
    void NotifyNetworkActiveChanged(bool active);
    void NotifyAlertChanged();
    void ShowProgress(const std::string& title, int percent, bool resume_possible);
    void NotifyBlockTip(SyncState state, const CBlockIndex* tip);
    void NotifyHeaderTip(SyncState state, int64_t height, int64_t time, bool presync);
    void BannedListChanged();

    Connection ConnectThreadSafeMessageBox(MessageBoxHandler handler);
    Connection ConnectThreadSafeQuestion(QuestionHandler handler);
    Connection ConnectInitMessage(std::function<void(const std::string& message)> handler);
    Connection ConnectInitWallet(std::function<void()> handler);
    Connection ConnectNotifyNumConnectionsChanged(std::function<void(int count)> handler);
    Connection ConnectNotifyNetworkActiveChanged(std::function<void(bool active)> handler);
    Connection ConnectNotifyAlertChanged(std::function<void()> handler);
    Connection ConnectShowProgress(
        std::function<void(const std::string& title, int percent, bool resume_possible)> handler);
    Connection ConnectNotifyBlockTip(std::function<void(SyncState state, const CBlockIndex* tip)> handler);
    Connection ConnectNotifyHeaderTip(
        std::function<void(SyncState state, int64_t height, int64_t time, bool presync)> handler);
    Connection ConnectBannedListChanged(std::function<void()> handler);
};

extern ClientUISignals g_ui_signals;

void InitWarning(const bilingual_str& message);
// Always false, so that a failing step can return it.
bool InitError(const bilingual_str& message);
// The same, with a list below the message.
bool InitErrorWithDetails(const bilingual_str& message, const std::vector<std::string>& details);
