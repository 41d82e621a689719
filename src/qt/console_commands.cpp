#include "qt/console_commands.h"

#include "util/locks.h"
#include "json/univalue.h"

#include <QCoreApplication>
#include <QTimer>

#include <algorithm>
#include <array>
#include <chrono>
#include <optional>
#include <string_view>
#include <utility>

using namespace std::chrono_literals;
using std::chrono::steady_clock;

namespace {

// Sorted.
constexpr std::array<std::string_view, 15> SECRET_COMMANDS{
    "createwallet",
    "deriveaddresses",
    "descriptorprocesspsbt",
    "encryptwallet",
    "getdescriptorinfo",
    "importdescriptors",
    "importmulti",
    "importprivkey",
    "importquorvanep2qrseed",
    "migratewallet",
    "sethdseed",
    "signmessagewithprivkey",
    "signrawtransactionwithkey",
    "walletpassphrase",
    "walletpassphrasechange",
};
static_assert(std::ranges::is_sorted(SECRET_COMMANDS));

constexpr std::string_view HIDDEN_ARGUMENTS = "(…)";

constexpr bool IsBlank(char c) { return c == ' ' || c == '\t'; }

// A function that runs once, and a lock that is held meanwhile.
struct PendingCall {
    RecursiveMutex mutex; // the function may cancel itself
    std::function<void()> function;
    steady_clock::time_point due;
};

void RunWhenDue(const std::shared_ptr<PendingCall>& call)
{
    // Qt's timers end after 24 days, and those of seconds may come a little early.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(call->due - steady_clock::now());
    if (left > 0ms) {
        QTimer::singleShot(std::min<std::chrono::milliseconds>(left, 24h), qApp,
                           [call] { RunWhenDue(call); });
        return;
    }
    const UniqueLock lock{call->mutex};
    const auto function = std::exchange(call->function, nullptr);
    if (function) function();
}

class GuiTimer : public RPCTimerBase
{
public:
    GuiTimer(std::function<void()> function, std::chrono::milliseconds delay)
    {
        m_call->function = std::move(function);
        m_call->due = steady_clock::now() + delay;
        QMetaObject::invokeMethod(
            qApp, [call = m_call] { RunWhenDue(call); }, Qt::QueuedConnection);
    }
    ~GuiTimer() override
    {
        const UniqueLock lock{m_call->mutex};
        m_call->function = nullptr;
    }

private:
    const std::shared_ptr<PendingCall> m_call{std::make_shared<PendingCall>()};
};

} // namespace

bool SplitCommandLine(const std::string& line, std::vector<std::string>& words, std::string& error)
{
    words.clear();
    std::optional<std::string> word;
    char open_quote = 0;
    for (size_t i = 0; i < line.size(); ++i) {
        const char c = line[i];
        const char next = i + 1 < line.size() ? line[i + 1] : 0;
        if (!open_quote && IsBlank(c)) {
            if (word) words.push_back(*std::exchange(word, std::nullopt));
            continue;
        }
        if (!word) word.emplace();
        if (open_quote && c == open_quote) {
            open_quote = 0;
        } else if (!open_quote && (c == '"' || c == '\'')) {
            open_quote = c;
        } else if (c == '\\' && next &&
                   (!open_quote || (open_quote == '"' && (next == '"' || next == '\\')))) {
            word->push_back(next);
            ++i;
        } else {
            word->push_back(c);
        }
    }
    if (open_quote) {
        error = QCoreApplication::translate("RPCConsole", "A quotation mark is missing.").toStdString();
        return false;
    }
    if (word) words.push_back(std::move(*word));
    return true;
}

std::string FormatCommandResult(const UniValue& result)
{
    if (result.IsNull()) return {};
    return result.IsString() ? result.get_str() : result.Write(2);
}

bool IsSecretCommand(const std::string& method)
{
    return std::ranges::binary_search(SECRET_COMMANDS, method);
}

std::string LineWithoutSecrets(const std::string& line)
{
    std::vector<std::string> words;
    std::string error;
    const bool complete = SplitCommandLine(line, words, error);
    // An open quote may hide which method was meant.
    if (words.empty()) return complete ? line : std::string{HIDDEN_ARGUMENTS};
    if (!IsSecretCommand(words.front())) return line;
    return words.front() + ' ' + std::string{HIDDEN_ARGUMENTS};
}

const char* GuiTimerInterface::Name() { return "qt"; }

std::unique_ptr<RPCTimerBase> GuiTimerInterface::NewTimer(std::function<void()> function,
                                                          int64_t milliseconds)
{
    return std::make_unique<GuiTimer>(std::move(function), std::chrono::milliseconds{milliseconds});
}
