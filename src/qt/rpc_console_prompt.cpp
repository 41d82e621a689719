// The node window's console page.
#include "node/node_interface.h"
#include "qt/console_commands.h"
#include "qt/forms/ui_rpc_console.h"
#include "qt/models/client_model.h"
#include "qt/models/wallet_model.h"
#include "qt/rpc_console.h"
#include "qt/support/platform_style.h"
#include "qt/support/window_helpers.h"
#include "rpc/protocol/argument_conversion.h"
#include "util/cleanse.h"
#include "util/text.h"
#include "util/version.h"
#include "json/univalue.h"

#include <QKeyEvent>
#include <QScrollBar>
#include <QSettings>
#include <QTextBlock>
#include <QTime>
#include <QUrl>

#include <algorithm>
#include <exception>
#include <utility>
#include <vector>

namespace {

constexpr const char* FONT_SIZE_KEY = "ConsoleFontSize";
constexpr int LEAST_FONT_SIZE = 4;
constexpr int MOST_FONT_SIZE = 40;
constexpr int MOST_LINES = 5'000;
constexpr int MOST_CHARACTERS = 1'000'000; // of one command or result
constexpr int MOST_HISTORY = 200;
constexpr int LONG_WORD = 5'000;

const QColor TIME_COLOR{128, 128, 128}; // can be read on light and on dark backgrounds

void Wipe(std::string& text) { CleanseMemory(text.data(), text.size()); }

// Results of imports hold errors, too.
void HideInErrors(UniValue& result, const std::vector<std::string>& arguments)
{
    // Goes down to any depth and changes just strings under the key message. In
    // [{"error":{"message":"bad x"}}] the array leads to the object, that to error, and there the
    // text is replaced.
    if (result.IsArray()) {
        for (UniValue& element : result.get_array()) HideInErrors(element, arguments);
    } else if (result.IsObject()) {
        for (auto& [name, value] : result.get_object()) {
            if (name == "message" && value.IsString()) value = WithoutArguments(value.get_str(), arguments);
            HideInErrors(value, arguments);
        }
    }
}

// {"code":-8,"message":"Bad"} becomes "Bad (code -8)"; an error of another shape is shown as its
// JSON. Both texts go into one arg() call, so a %2 inside the message is not taken for a
// placeholder.
QString ErrorText(const UniValue& error)
{
    const UniValue& code = error["code"];
    const UniValue& message = error["message"];
    if (!code.IsNumber() || !message.IsString()) return QString::fromStdString(error.Write());
    return RPCConsole::tr("%1 (code %2)")
        .arg(QString::fromStdString(message.get_str()), QString::fromStdString(code.get_number_text()));
}

// Without an answer all arguments count as secret.
std::map<std::string, size_t> ReadOpenArguments(interfaces::Node& node)
{
    // An error may come as a UniValue or as an exception. Either ends in the empty map, for which
    // openArguments() returns 0, so a single argument already makes a command secret.
    try {
        UniValue parameters = UniValue::Array();
        parameters.Append("dump_all_command_conversions");
        return CountOpenArguments(node.executeRpcRequest("help", parameters, /*uri=*/""));
    } catch (const UniValue&) {
    } catch (const std::exception&) {
    }
    return {};
}

QString Hidden() { return QString::fromUtf8(HIDDEN_ARGUMENTS.data(), HIDDEN_ARGUMENTS.size()); }

struct Answer {
    QString text;
    bool failed{false};
};

// A text of 1,000,500 characters is cut to its first 1,000,000, and a line telling of the 500
// others follows.
Answer ReadResult(const UniValue& result)
{
    QString text = QString::fromStdString(FormatCommandResult(result));
    const int more = text.size() - MOST_CHARACTERS;
    if (more > 0) {
        text.truncate(MOST_CHARACTERS);
        text += '\n' + RPCConsole::tr("(%1 more characters)").arg(more);
    }
    return {text};
}

// What the arguments of a call hold does not come back in its errors when they are secret.
struct Command {
    std::string method;
    std::vector<std::string> arguments;
    bool is_secret{false};

    // Runs when the last shared pointer from runCommand() goes, so the arguments last as long as
    // the worker may need them.
    ~Command() { std::ranges::for_each(arguments, Wipe); }

    // Called in the worker's task, so it touches no widget. Errors become a failed Answer here,
    // where the arguments to hide are at hand.
    Answer Run(interfaces::Node& node, const UniValue& parameters, const std::string& uri) const
    {
        try {
            UniValue result = node.executeRpcRequest(method, parameters, uri);
            if (is_secret) HideInErrors(result, arguments);
            return ReadResult(result);
        } catch (UniValue& error) {
            if (is_secret) HideInErrors(error, arguments);
            return {ErrorText(error), /*failed=*/true};
        } catch (const std::exception& exception) {
            const std::string text = exception.what();
            return {QString::fromStdString(is_secret ? WithoutArguments(text, arguments) : text),
                    /*failed=*/true};
        }
    }
};

bool HasLongWord(const QString& text)
{
    int length = 0;
    return std::ranges::any_of(text, [&length](QChar character) {
        length = character.isSpace() ? 0 : length + 1;
        return length > LONG_WORD;
    });
}

// What all of them begin with.
std::string CommonStart(const std::vector<std::string>& sorted_words)
{
    // The words must be sorted, and there must be at least one. No word between the first and the
    // last can differ earlier than these two do, so comparing them is enough: getbalance,
    // getblock, getblockhash give getb.
    const std::string& first = sorted_words.front();
    const std::string& last = sorted_words.back();
    return {first.begin(), std::ranges::mismatch(first, last).in1};
}

} // namespace

void RPCConsole::setupConsole()
{
    // The document drops its oldest blocks beyond this number. Each line of a result is a block of
    // its own, so one long result can push out earlier entries.
    m_form->messagesWidget->document()->setMaximumBlockCount(MOST_LINES);
    setFontSize(QSettings{}.value(FONT_SIZE_KEY, font().pointSize()).toInt());

    m_form->lineEdit->installEventFilter(this);
    m_form->lineEdit->setMaxLength(MOST_CHARACTERS);
    for (QToolButton* button : {m_form->clearButton, m_form->fontBiggerButton, m_form->fontSmallerButton}) {
        m_platform_style->KeepTinted(button);
    }
    m_platform_style->KeepTinted(m_form->promptIcon);
    connect(m_form->clearButton, &QAbstractButton::clicked, this, &RPCConsole::clear);
    connect(m_form->fontBiggerButton, &QAbstractButton::clicked, this, &RPCConsole::fontBigger);
    connect(m_form->fontSmallerButton, &QAbstractButton::clicked, this, &RPCConsole::fontSmaller);
    GUIUtil::AddClickShortcut(m_form->fontBiggerButton, QKeySequence{tr("Ctrl++")});
    GUIUtil::AddClickShortcut(m_form->fontSmallerButton, QKeySequence{tr("Ctrl+-")});

    m_form->WalletSelector->setMinimumWidth(100); // a long name does not widen the window
    m_form->WalletSelector->hide();
    m_form->WalletSelectorLabel->hide();
    GUIUtil::ShowTextsAsTyped(m_form->WalletSelector);
    connect(m_form->WalletSelector, QOverload<int>::of(&QComboBox::currentIndexChanged), this,
            &RPCConsole::announceWallet);
    clear();
}

// While m_commands is null, on_lineEdit_returnPressed() does nothing. The open arguments are read
// before the field is enabled, because without them a command with arguments counts as secret.
void RPCConsole::startConsole()
{
    m_timers = std::make_unique<GuiTimerInterface>();
    m_node.setRpcTimerInterfaceIfUnset(m_timers.get());
    m_commands = std::make_unique<BackgroundWorker>("qt-rpcconsole", this);
    m_open_arguments = ReadOpenArguments(m_node);
    m_form->lineEdit->setEnabled(true);
}

// Undoes startConsole() in reverse order. The node was given a bare pointer to the timers, so it
// must let go of it before they are destroyed. If startConsole() never ran, both pointers are null
// and nothing happens to them.
void RPCConsole::endConsole()
{
    m_form->lineEdit->setEnabled(false);
    m_commands.reset();
    if (m_timers) m_node.clearRpcTimerInterface(m_timers.get());
    m_timers.reset();
}

// ---- Wallets ----

void RPCConsole::addWallet(WalletModel* wallet_model)
{
    QComboBox* selector = m_form->WalletSelector;
    selector->addItem(wallet_model->displayName(), QVariant::fromValue(wallet_model));
    selector->show();
    m_form->WalletSelectorLabel->show();
    // Index 0 is the choice of no wallet, so a count of 2 means that this is the sole wallet. It
    // is chosen at once; further ones leave the choice as it is.
    if (selector->count() == 2) setCurrentWallet(wallet_model);
}

void RPCConsole::removeWallet(WalletModel* wallet_model)
{
    QComboBox* selector = m_form->WalletSelector;
    const int index = selector->findData(QVariant::fromValue(wallet_model));
    if (index < 0) return;
    // Never another wallet in its place.
    if (index == selector->currentIndex()) selector->setCurrentIndex(0);
    selector->removeItem(index);
    selector->setVisible(selector->count() > 1);
    m_form->WalletSelectorLabel->setVisible(selector->count() > 1);
}

void RPCConsole::setCurrentWallet(WalletModel* wallet_model)
{
    const int index = m_form->WalletSelector->findData(QVariant::fromValue(wallet_model));
    if (index > 0) m_form->WalletSelector->setCurrentIndex(index);
}

void RPCConsole::announceWallet()
{
    const QComboBox* selector = m_form->WalletSelector;
    addEntry(Entry::RESULT,
             selector->currentIndex() > 0
                 ? tr("Commands now go to the wallet %1.").arg(selector->currentText())
                 : tr("Commands now name no wallet. If just one is open, they still go to it."));
}

// ---- Commands ----

void RPCConsole::on_lineEdit_returnPressed()
{
    if (!m_commands) return;
    QString typed = m_form->lineEdit->text();
    m_form->lineEdit->setText({}); // unlike clear() it cannot be undone
    // From here on the input lives in line and in words. line is wiped at the end of this method,
    // words in the failure branch below or, once moved, in runCommand().
    std::string line = typed.toStdString();
    CleanseMemory(typed.data(), typed.size() * sizeof(QChar));

    std::vector<std::string> words;
    std::string error;
    const bool complete = SplitCommandLine(line, words, error);
    if (!complete || !words.empty()) {
        const std::string method =
            words.empty() ? std::string{} : ShownMethod(words.front(), m_node.listRpcCommands());
        // A complete "name a b" has 3 words and 2 arguments. In an incomplete line the open
        // argument may be missing from the words, so nothing is subtracted and the count errs
        // towards secrecy.
        const size_t arguments = complete ? words.size() - 1 : words.size(); // the last one may be open
        const bool is_one = !holdsSeveralCommands(line);
        // A line is shown whole if there is a method name to show, it is one command and it has no
        // more arguments than openArguments() allows. With 1 allowed, "name a" is noted as typed,
        // "name a b" as the name and the marker.
        const bool is_secret = method.empty() || !is_one || arguments > openArguments(method);
        noteCommand(QString::fromStdString(is_secret ? method : line).trimmed(), is_secret);
        if (complete && !is_one) {
            error = tr("Nothing was run: type one command at a time.").toStdString();
        } else if (complete && is_secret && line.find(HIDDEN_ARGUMENTS) != line.npos) {
            // The marker can get into the field when a line is copied from the record; it would be
            // passed on as a real argument.
            error = tr("Nothing was run: %1 stands for what was typed there.").arg(Hidden()).toStdString();
        }
        if (error.empty()) {
            runCommand(std::move(words), is_secret);
        } else {
            std::ranges::for_each(words, Wipe);
            addEntry(Entry::FAILURE, QString::fromStdString(error));
        }
    }
    Wipe(line);
}

size_t RPCConsole::openArguments(const std::string& method) const
{
    const auto found = m_open_arguments.find(method);
    return found == m_open_arguments.end() ? 0 : found->second;
}

void RPCConsole::noteCommand(const QString& text, bool is_secret)
{
    if (!is_secret) {
        remember(text);
        addEntry(Entry::COMMAND, "> " + text);
        return;
    }
    // The space lets the user go on with the arguments after Up. Without a method no line is
    // remembered, and the record gets just the marker.
    const QString method = text.isEmpty() ? text : text + ' ';
    remember(method); // alone: whatever stood for the arguments could be run by mistake
    addEntry(Entry::COMMAND, "> " + method + Hidden());
}

bool RPCConsole::holdsSeveralCommands(const std::string& line)
{
    // Line breaks alone do not make several commands, as an argument may span lines. After "name
    // [1," a second line "2]" changes nothing, while one whose first word is a listed method makes
    // the answer true.
    if (line.find_first_of("\r\n") == line.npos) return false;
    const std::vector<std::string> methods = m_node.listRpcCommands();
    bool is_first = true;
    return std::ranges::any_of(SplitText(line, "\r\n"), [&](const std::string& part) {
        std::vector<std::string> words;
        std::string ignored;
        SplitCommandLine(part, words, ignored);
        if (words.empty() || std::exchange(is_first, false)) return false;
        return std::ranges::count(methods, words.front()) > 0;
    });
}

// Needs at least one word. The arguments are copied, so the originals are wiped here, and the
// copies when the Command is destroyed.
void RPCConsole::runCommand(std::vector<std::string> words, bool is_secret)
{
    const auto command = std::make_shared<Command>();
    command->method = words.front();
    command->arguments.assign(words.begin() + 1, words.end());
    std::ranges::for_each(words, Wipe);
    command->is_secret = is_secret;
    UniValue parameters;
    try {
        parameters = ConvertRPCArgs(command->method, command->arguments);
    } catch (const std::exception& exception) {
        // It repeats the argument.
        return addEntry(Entry::FAILURE, is_secret ? tr("An argument is no valid JSON.")
                                                  : QString::fromStdString(exception.what()));
    }

    std::string uri;
    // The entry without a wallet yields a null pointer and leaves the URI empty. The name is
    // encoded so that it stays one part of the path: a/b becomes /wallet/a%2Fb. This is read here
    // because the worker must not touch widgets.
    if (const auto* wallet = m_form->WalletSelector->currentData().value<WalletModel*>()) {
        uri = "/wallet/" + QUrl::toPercentEncoding(wallet->walletName()).toStdString();
    }
    // Shared by both functions below: the first fills it in the worker, the second reads it
    // afterwards. The field is disabled meanwhile, so the user cannot start a second command.
    const auto answer = std::make_shared<Answer>();
    setRunning(true);
    m_commands->run(
        this, [=, this] { *answer = command->Run(m_node, parameters, uri); },
        [this, answer](const QString& failure) {
            setRunning(false);
            const bool failed = answer->failed || !failure.isEmpty();
            const QString& text = failure.isEmpty() ? answer->text : failure;
            if (!text.isEmpty()) addEntry(failed ? Entry::FAILURE : Entry::RESULT, text);
        });
}

// The selector is locked, too, so the user cannot switch wallets before the answer is in. The
// focus is given back because a disabled widget loses it.
void RPCConsole::setRunning(bool running)
{
    m_form->lineEdit->setEnabled(!running);
    m_form->WalletSelector->setEnabled(!running);
    m_form->lineEdit->setPlaceholderText(running ? tr("Running…") : QString());
    if (!running) m_form->lineEdit->setFocus();
}

// ---- The field ----

bool RPCConsole::eventFilter(QObject* object, QEvent* event)
{
    if (object != m_form->lineEdit || event->type() != QEvent::KeyPress) {
        return QWidget::eventFilter(object, event);
    }
    switch (static_cast<QKeyEvent*>(event)->key()) {
    case Qt::Key_Up: walkHistory(-1); return true;
    case Qt::Key_Down: walkHistory(+1); return true;
    case Qt::Key_Tab:
        // An empty field lets the focus go on.
        if (m_form->lineEdit->text().isEmpty()) return false;
        completeMethod();
        return true;
    default: return false;
    }
}

// m_history_position runs from 0, the oldest line, to m_history.size(), which stands for the draft
// being typed. A repeated line moves to the end instead of standing twice. A call adds at most one
// line, so removing one keeps the limit.
void RPCConsole::remember(const QString& line)
{
    m_draft.clear();
    if (!line.isEmpty()) {
        m_history.removeAll(line);
        m_history.append(line);
    }
    if (m_history.size() > MOST_HISTORY) m_history.removeFirst();
    m_history_position = m_history.size();
}

// With 3 lines the position starts at 3. Up keeps the typed text in m_draft and shows index 2, the
// newest; Down returns to 3, where value() finds no line and gives the draft. At either end the
// position stays put.
void RPCConsole::walkHistory(int step)
{
    if (m_history_position == m_history.size()) m_draft = m_form->lineEdit->text();
    m_history_position = std::clamp(m_history_position + step, 0, m_history.size());
    m_form->lineEdit->setText(m_history.value(m_history_position, m_draft));
}

// Takes the whole field as the start of a name, so a name followed by arguments finds no match. If
// getblock and getblockhash match, getbl becomes getblock; a sole match also gets a space.
void RPCConsole::completeMethod()
{
    const std::string start = m_form->lineEdit->text().toStdString();
    std::vector<std::string> methods = m_node.listRpcCommands();
    std::erase_if(methods, [&](const std::string& method) { return !method.starts_with(start); });
    if (methods.empty()) return;
    std::ranges::sort(methods);
    QString completed = QString::fromStdString(CommonStart(methods));
    if (methods.size() == 1) completed += ' ';
    m_form->lineEdit->setText(completed);
}

// ---- The record ----

void RPCConsole::addEntry(Entry kind, const QString& text)
{
    // Looking for its end in each line would hold up the window for minutes.
    if (HasLongWord(text)) m_form->messagesWidget->setWordWrapMode(QTextOption::WrapAnywhere);
    QTextCursor cursor{m_form->messagesWidget->document()};
    cursor.movePosition(QTextCursor::End);
    if (!m_form->messagesWidget->document()->isEmpty()) cursor.insertBlock();

    QTextCharFormat format;
    format.setForeground(TIME_COLOR);
    cursor.insertText(QTime::currentTime().toString("HH:mm:ss "), format);
    format = {};
    if (kind == Entry::COMMAND) format.setFontWeight(QFont::Bold);
    if (kind == Entry::FAILURE) format.setForeground(GUIUtil::ALARM_COLOR);
    // Inserted as plain text, so markup in a result is shown and not interpreted.
    cursor.insertText(text, format);

    QScrollBar* bar = m_form->messagesWidget->verticalScrollBar();
    bar->setValue(bar->maximum());
}

// With the long words gone, wrapping at word boundaries is affordable again, so the switch made by
// addEntry() is undone.
void RPCConsole::clear()
{
    m_form->messagesWidget->clear();
    m_form->messagesWidget->setWordWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    addEntry(Entry::RESULT, tr("Welcome to the %1 console.").arg(PRODUCT_NAME));
    addEntry(Entry::RESULT, tr("Type help to see the commands, and help with a command's name to learn more "
                               "about it. Up and Down bring back earlier lines."));
    addEntry(Entry::FAILURE, tr("Never type or paste here what a stranger tells you to. Thieves use this "
                                "console to empty wallets."));
}

void RPCConsole::fontBigger() { changeFontSize(+1); }

void RPCConsole::fontSmaller() { changeFontSize(-1); }

// Saves the size in use and not the sum: at 40 a further step up is clamped, and 40 is stored.
void RPCConsole::changeFontSize(int step)
{
    setFontSize(m_form->messagesWidget->font().pointSize() + step);
    QSettings{}.setValue(FONT_SIZE_KEY, m_form->messagesWidget->font().pointSize());
}

void RPCConsole::setFontSize(int points)
{
    QFont font = GUIUtil::MoneyFont(/*use_embedded=*/true);
    font.setPointSize(std::clamp(points, LEAST_FONT_SIZE, MOST_FONT_SIZE));
    m_form->messagesWidget->setFont(font);
}
