/*
 * Backs a console of typed commands and the timers behind it. A line is cut into words, a result
 * becomes text, and three functions decide what may be shown: how many arguments of a method,
 * whether a word looks like a method's name, and which parts of a text repeat an argument.
 * Separately, GuiTimerInterface makes timers whose function runs in the application's thread; a
 * timer and its queued calls share one locked PendingCall.
 */
#include "qt/console_commands.h"

#include "util/locks.h"
#include "util/text.h"
#include "json/univalue.h"

#include <QCoreApplication>
#include <QTimer>

#include <algorithm>
#include <array>
#include <chrono>
#include <optional>
#include <set>
#include <string_view>
#include <utility>

using namespace std::chrono_literals;
using std::chrono::steady_clock;

namespace {

// Sorted. Passphrases and keys; descriptors may hold keys.
constexpr auto SECRET_ARGUMENTS = std::to_array<std::string_view>(
    {"descriptor", "descriptors", "newpassphrase", "oldpassphrase", "passphrase", "privkey", "privkeys",
     "requests", "scanobjects", "seed", "seed_or_backup"});
static_assert(std::ranges::is_sorted(SECRET_ARGUMENTS));

// No name of a method is as long, and no key as short.
constexpr size_t LONGEST_METHOD = 40;
constexpr size_t ALIKE_START = 3;
// A shorter run of characters may stand in an error and in an argument by chance.
constexpr size_t SHORTEST_KEY_PART = 8;

// In UTF-8, as pages and letters hold them beside the plain ones.
constexpr auto WIDE_BLANKS = std::to_array<std::string_view>(
    {"\u0085", "\u00a0", "\u1680", "\u2000", "\u2001", "\u2002", "\u2003", "\u2004", "\u2005", "\u2006",
     "\u2007", "\u2008", "\u2009", "\u200a", "\u2028", "\u2029", "\u202f", "\u205f", "\u3000"});

// The size of the white space that the text begins with; 0 for none.
size_t BlankSize(std::string_view text)
{
    constexpr std::string_view PLAIN_BLANKS = " \t\n\v\f\r";
    if (PLAIN_BLANKS.find(text.front()) != PLAIN_BLANKS.npos) return 1;
    const auto found =
        std::ranges::find_if(WIDE_BLANKS, [&](std::string_view blank) { return text.starts_with(blank); });
    // In bytes: U+00A0 takes two in UTF-8 and U+2003 three, so the caller must skip the whole
    // size.
    return found == WIDE_BLANKS.end() ? 0 : found->size();
}

bool IsQuote(char c) { return c == '\'' || c == '"'; }
bool IsDigit(char c) { return c >= '0' && c <= '9'; }
bool IsPartOfWord(char c)
{
    const bool is_wide = (c & 0x80) != 0; // of a character in UTF-8
    return is_wide || IsDigit(c) || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z');
}

// How much of the text's beginning stands in one of the arguments.
size_t RepeatedSize(std::string_view text, const std::vector<std::string>& arguments)
{
    // The size carries over from one argument to the next and can only grow: for the text "abcd",
    // the arguments "ab" and "xabc" take it from 2 to 3. Whatever holds the longer beginning holds
    // the shorter ones too.
    size_t most = 0;
    for (const std::string& argument : arguments) {
        while (most < text.size() && argument.find(text.substr(0, most + 1)) != argument.npos) ++most;
    }
    // Whole characters.
    while (most > 0 && most < text.size() && (text[most] & 0xC0) == 0x80) --most;
    return most;
}

// A function that runs once, and a lock that is held meanwhile.
struct PendingCall {
    RecursiveMutex mutex; // the function may cancel itself
    std::function<void()> function GUARDED_BY(mutex);
    steady_clock::time_point due;
};

// Sets itself again until the time has come: 30 days pass in steps of at most 24 hours. The
// lambdas share ownership of the call, so it outlives a GuiTimer destroyed meanwhile; its function
// is then empty and nothing runs.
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
    // Taken out first: a function that destroys its own timer makes ~GuiTimer clear
    // call->function, which must not destroy the function while it runs.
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
        // A QTimer needs a thread with an event loop, and the constructor may run in another, so
        // the wait starts in that of qApp. Being queued, the function does not run inside the
        // constructor even with a delay of 0.
        QMetaObject::invokeMethod(
            qApp, [call = m_call] { RunWhenDue(call); }, Qt::QueuedConnection);
    }
    // Once this returns the function will not start; if it is running in another thread, the lock
    // makes this wait for its end.
    ~GuiTimer() override
    {
        const UniqueLock lock{m_call->mutex};
        m_call->function = nullptr;
    }

private:
    const std::shared_ptr<PendingCall> m_call{std::make_shared<PendingCall>()};
};

} // namespace

// Quotes join and do not split: send "a b"c '' gives the words send, a bc and an empty one. On
// false, words may still hold those finished before the open quote.
bool SplitCommandLine(const std::string& line, std::vector<std::string>& words, std::string& error)
{
    words.clear();
    std::optional<std::string> word;
    char open_quote = 0;
    for (size_t i = 0; i < line.size(); ++i) {
        const char c = line[i];
        const char next = i + 1 < line.size() ? line[i + 1] : 0;
        const size_t blank = open_quote ? 0 : BlankSize(std::string_view{line}.substr(i));
        if (blank > 0) {
            if (word) words.push_back(*std::exchange(word, std::nullopt));
            i += blank - 1;
            continue;
        }
        if (!word) word.emplace();
        if (open_quote && c == open_quote) {
            open_quote = 0;
        } else if (!open_quote && (c == '"' || c == '\'')) {
            open_quote = c;
        } else if (c == '\\' && next &&
                   (!open_quote || (open_quote == '"' && (next == '"' || next == '\\')))) {
            // Outside quotes a backslash makes the next character plain, even a blank. Within
            // double quotes it does so for a double quote or a backslash; within single quotes or
            // at the end of the line it stands for itself.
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

// A description is a row of method, position and argument name. The count is the highest position
// plus one, so positions 0 and 2 give 3. A secret argument makes it 0, set after the loop because
// a later row would raise it again.
std::map<std::string, size_t> CountOpenArguments(const UniValue& descriptions)
{
    std::map<std::string, size_t> counts;
    std::set<std::string> secret;
    for (const UniValue& description : descriptions.get_array()) {
        const std::string& method = description[size_t{0}].get_str();
        size_t& count = counts[method];
        count = std::max(count, description[1].get_int<size_t>() + 1);
        if (std::ranges::binary_search(SECRET_ARGUMENTS, description[2].get_str())) secret.insert(method);
    }
    for (const std::string& method : secret) counts[method] = 0;
    return counts;
}

// Gives the word back, or an empty string if it may be something else than a method's name. Case
// is ignored in the comparison: "GETblok" begins like a method if one starts with "get".
std::string ShownMethod(const std::string& word, const std::vector<std::string>& methods)
{
    const std::string start = LowercaseAscii(std::string_view{word}.substr(0, ALIKE_START));
    const bool is_alike =
        word.size() <= LONGEST_METHOD && SanitizeText(word, SafeCharRule::FILE_NAME) == word &&
        std::ranges::any_of(methods, [&](const std::string& method) { return method.starts_with(start); });
    return is_alike ? word : std::string{};
}

std::string WithoutArguments(std::string_view text, const std::vector<std::string>& arguments)
{
    std::string shown;
    while (!text.empty()) {
        const bool begins_word = shown.empty() || !IsPartOfWord(shown.back());
        const size_t size = begins_word ? RepeatedSize(text, arguments) : 0;
        const std::string_view repeated = text.substr(0, size);
        const bool is_quoted =
            size > 0 && !shown.empty() && IsQuote(shown.back()) && size < text.size() && IsQuote(text[size]);
        // Between quotes a run of whatever size is hidden, so 'ab' goes if "ab" was an argument.
        // Elsewhere it takes eight characters and a digit: "abc12345" goes, while an ordinary word
        // like "passphrase" stays.
        if (is_quoted || (size >= SHORTEST_KEY_PART && std::ranges::any_of(repeated, IsDigit))) {
            shown += HIDDEN_ARGUMENTS;
            text.remove_prefix(size);
        } else {
            shown += text.front();
            text.remove_prefix(1);
        }
    }
    return shown;
}

const char* GuiTimerInterface::Name() { return "qt"; }

std::unique_ptr<RPCTimerBase> GuiTimerInterface::NewTimer(std::function<void()> function,
                                                          int64_t milliseconds)
{
    return std::make_unique<GuiTimer>(std::move(function), std::chrono::milliseconds{milliseconds});
}
