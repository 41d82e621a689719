// Loaded into a program with windows, this presses its buttons, fills its fields and reads what it shows, for
// a test that cannot see it. The environment names the socket on which the test asks. A request is one line
// of words with tabs between them, and so is its answer.

#include "test/functional/preload/window_hands.h"

#include <QAbstractButton>
#include <QAction>
#include <QApplication>
#include <QComboBox>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPlainTextEdit>
#include <QTabBar>
#include <QTableView>
#include <QTextEdit>
#include <QTimer>

#include <cstdlib>
#include <string>
#include <thread>

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace {

// Where a person could click now.
QWidgetList ReachableWindows()
{
    // The order follows what Qt lets through: an open menu takes the input before a modal dialog,
    // and a modal dialog before the other windows.
    if (auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget())) return {menu};
    if (QWidget* question = QApplication::activeModalWidget()) return {question};
    QWidgetList windows;
    for (QWidget* window : QApplication::topLevelWidgets()) {
        if (window->isVisible()) windows << window;
    }
    return windows;
}

template <typename Widget>
QList<Widget*> Reachable()
{
    QList<Widget*> found;
    for (QWidget* window : ReachableWindows()) {
        for (Widget* widget : window->findChildren<Widget*>()) {
            // A dialog can be a child of the main window, and findChildren would descend into it.
            // Comparing window() keeps such widgets out of the wrong window's results and prevents
            // finding them twice.
            if (widget->window() == window && widget->isVisible() && widget->isEnabled()) found << widget;
        }
    }
    return found;
}

template <typename Thing>
bool IsCalled(const Thing* thing, const QString& name)
{
    // Qt marks the shortcut letter with '&', so "&Send" is found as "Send". text() returns a copy,
    // which leaves the widget's own text as it is.
    return thing->objectName() == name || thing->text().remove('&') == name;
}

// Later, since it may open a dialog that only returns when it is closed.
template <typename Receiver>
bool Do(Receiver* receiver, void (Receiver::*action)())
{
    // The action runs when the event loop next turns, so success means that the thing was found,
    // not that its effect can be seen yet. If the receiver is destroyed before that, the timer
    // does nothing.
    QTimer::singleShot(0, receiver, action);
    return true;
}

// A page of a dialog, or an entry of a list.
bool Select(const QString& name)
{
    for (QTabBar* tabs : Reachable<QTabBar>()) {
        for (int tab = 0; tab < tabs->count(); ++tab) {
            if (tabs->tabText(tab).remove('&') != name) continue;
            tabs->setCurrentIndex(tab);
            return true;
        }
    }
    for (QComboBox* list : Reachable<QComboBox>()) {
        // findText wants the whole text in the same case and gives -1 when no entry has it.
        const int entry = list->findText(name);
        if (entry < 0) continue;
        list->setCurrentIndex(entry);
        return true;
    }
    return false;
}

bool Choose(QMenu* menu, QAction* action)
{
    // A return key on the highlighted entry makes the menu close itself, as it would for a person;
    // triggering the action directly would leave it open. The event is posted, not sent, so that
    // an action that opens a dialog does not hold up the answer. Qt deletes the event after
    // delivery.
    menu->setActiveAction(action);
    QCoreApplication::postEvent(menu, new QKeyEvent{QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier});
    return true;
}

bool Press(const QString& name)
{
    // Where names coincide, tabs and list entries win over buttons, and buttons over actions.
    if (Select(name)) return true;
    for (QAbstractButton* button : Reachable<QAbstractButton>()) {
        if (IsCalled(button, name)) return Do(button, &QAbstractButton::click);
    }
    for (QWidget* window : ReachableWindows()) {
        for (QAction* action : window->findChildren<QAction*>()) {
            if (!action->isEnabled() || !IsCalled(action, name)) continue;
            // The window is a menu just when one is open. Actions of closed menus are found as
            // descendants of their window and triggered without opening anything.
            auto* menu = qobject_cast<QMenu*>(window);
            return menu ? Choose(menu, action) : Do(action, &QAction::trigger);
        }
    }
    return false;
}

// The field has the name, or a label in front of it has the text.
QWidget* FindField(const QString& name)
{
    // Object names are tried across the reachable widgets before labels, so a label with the same
    // text cannot hide a field.
    for (QWidget* widget : Reachable<QWidget>()) {
        if (widget->objectName() == name) return widget;
    }
    for (const QLabel* label : Reachable<QLabel>()) {
        if (label->buddy() && IsCalled(label, name)) return label->buddy();
    }
    return nullptr;
}

bool Fill(const QString& name, const QString& text)
{
    QWidget* const found = FindField(name);
    // A page gains a new paragraph at its end, while a line field below has its contents replaced.
    if (auto* page = qobject_cast<QPlainTextEdit*>(found)) {
        page->appendPlainText(text);
        return true;
    }
    auto* field = qobject_cast<QLineEdit*>(found);
    // The name may belong to a compound widget, in which case the text goes into the line field
    // inside it.
    if (found && !field) field = found->findChild<QLineEdit*>();
    if (!field) return false;
    field->setFocus();
    field->selectAll();
    // insert replaces the selection and respects the field's validator, which setText would
    // bypass.
    field->insert(text);
    return true;
}

// The menu of the row that shows the text.
bool OpenMenu(const QString& text)
{
    for (QTableView* table : Reachable<QTableView>()) {
        for (int column = 0; column < table->model()->columnCount(); ++column) {
            // Looks down one column from row 0 for the first cell that contains the text, in upper
            // or lower case, so a part such as the start of an address is enough.
            const auto cells = table->model()->match(table->model()->index(0, column), Qt::DisplayRole, text,
                                                     1, Qt::MatchContains);
            if (cells.isEmpty()) continue;
            table->selectRow(cells.front().row());
            const QPoint place = table->visualRect(cells.front()).center();
            // The position is relative to the table's viewport, as the signal expects. It is
            // emitted later because a handler may run the menu and return only once that is
            // closed.
            QTimer::singleShot(0, table, [table, place] { Q_EMIT table->customContextMenuRequested(place); });
            return true;
        }
    }
    return false;
}

QString ShownText(const QWidget* widget)
{
    if (const auto* label = qobject_cast<const QLabel*>(widget)) return label->text();
    if (const auto* field = qobject_cast<const QLineEdit*>(widget)) return field->text();
    if (const auto* page = qobject_cast<const QTextEdit*>(widget)) return page->toPlainText();
    const auto* table = qobject_cast<const QTableView*>(widget);
    QStringList cells;
    // For a widget of another kind, table is null, the loop does not run and the result is empty.
    // Cells are joined row by row.
    for (int row = 0; table && row < table->model()->rowCount(); ++row) {
        for (int column = 0; column < table->model()->columnCount(); ++column) {
            cells << table->model()->index(row, column).data().toString();
        }
    }
    return cells.join(' ');
}

QString Read(const QString& name)
{
    QStringList texts;
    // Without a name, what the reachable widgets show is put together. A name that is not found
    // gives an empty text, the same as an empty field.
    if (const QWidget* field = name.isEmpty() ? nullptr : FindField(name)) texts << ShownText(field);
    if (name.isEmpty()) {
        for (const QWidget* widget : Reachable<QWidget>()) texts << ShownText(widget);
    }
    texts.removeAll("");
    // A line break inside a text would end the answer too early for the reader.
    return texts.join(' ').replace('\n', ' ');
}

QString Answer(const QStringList& words)
{
    const auto yes = [](bool done) { return done ? HANDS_DONE : ""; };
    // value() yields an empty string for a missing word, so a short request cannot reach past the
    // list. A first word that is none of these three is treated as a request to read.
    if (words.value(0) == HANDS_PRESS) return yes(Press(words.value(1)));
    if (words.value(0) == HANDS_FILL) return yes(Fill(words.value(1), words.value(2)));
    if (words.value(0) == HANDS_MENU) return yes(OpenMenu(words.value(1)));
    return Read(words.value(1));
}

void Serve(int listener)
{
    // One connection is served for the life of the process; the loop ends when the other side
    // closes it.
    const int connection = accept(listener, nullptr, nullptr);
    std::string line;
    for (char letter; read(connection, &letter, 1) == 1;) {
        if (letter != '\n') {
            line += letter;
            continue;
        }
        QString answer;
        // Widgets may be touched only on the main thread, so the work is queued there while this
        // thread waits, which also keeps the captured references valid. An open dialog runs an
        // event loop of its own, so requests are answered then too.
        QMetaObject::invokeMethod(
            qApp, [&] { answer = Answer(QString::fromStdString(line).split('\t')); },
            Qt::BlockingQueuedConnection);
        const std::string reply = answer.toStdString() + '\n';
        if (write(connection, reply.data(), reply.size()) < 0) return;
        line.clear();
    }
}

void Begin()
{
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    const char* const path = std::getenv(HANDS_SOCKET);
    if (!path) return;
    // At most one character less than the array holds is copied, so the zero at the end stays.
    std::string{path}.copy(address.sun_path, sizeof(address.sun_path) - 1);
    // A socket file left by an earlier run would make bind fail.
    unlink(path);
    const int listener = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof(address)) != 0 ||
        listen(listener, 1) != 0) {
        std::abort();
    }
    // Listening has begun before the thread starts, so a test can connect even before accept is
    // reached.
    std::thread{Serve, listener}.detach();
}

} // namespace

// A preloaded library is set up before main, when there is no application object yet. Registered
// this way, Begin runs once that object is constructed, and Serve can rely on qApp.
Q_COREAPP_STARTUP_FUNCTION(Begin)
