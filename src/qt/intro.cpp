/*
 * Asks at the start where the data shall be kept and whether to prune old blocks, and remembers
 * the directory in the settings. A change of the directory's text queues a check in a second
 * thread; its reply reaches setStatus, which allows or forbids OK and may suggest pruning. The
 * texts about sizes follow from the prune choice and the free space: refreshPruneTexts works out
 * requiredSpaceGB, which refreshFreeSpaceText then compares with freeBytes.
 */
#include "qt/intro.h"

#include "common/args.h"
#include "common/base_params.h"
#include "kernel/chain_selection.h"
#include "qt/forms/ui_intro.h"
#include "qt/models/options_model.h"
#include "qt/support/desktop_files.h"
#include "qt/support/free_space_checker.h"
#include "util/version.h"

#include <QDateTime>
#include <QDir>
#include <QFileDialog>
#include <QIcon>
#include <QMessageBox>
#include <QPushButton>
#include <QScreen>
#include <QSettings>
#include <QThread>

#include <algorithm>
#include <exception>
#include <filesystem>
#include <limits>
#include <system_error>

namespace {

constexpr int64_t BYTES_PER_GB = 1'000'000'000;
constexpr int64_t BYTES_PER_MIB = 1'048'576; // in which -prune counts

constexpr int32_t DEFAULT_PRUNE_TARGET_GB = 2;
constexpr int64_t BLOCK_BYTES_PER_DAY = 324'000'000;
// The program chooses to prune when less than this is left beside the whole chain.
constexpr int64_t SPARE_SPACE_GB = 10;

constexpr const char* DIRECTORY_KEY = "strDataDir";
constexpr const char* RESET_KEY = "fReset";

enum class Mood { GOOD, SCARCE, WRONG };

// For a label; lighter colours on a dark desktop.
QString StyleFor(Mood mood, const QPalette& palette)
{
    const bool is_dark = palette.color(QPalette::Window).lightness() < 128;
    switch (mood) {
    case Mood::GOOD: return {};
    case Mood::SCARCE: return is_dark ? "QLabel { color: #E0E060 }" : "QLabel { color: #999900 }";
    case Mood::WRONG: return is_dark ? "QLabel { color: #FF8080 }" : "QLabel { color: #800000 }";
    }
    return {};
}

int32_t InitialPruneTargetGB()
{
    const int wanted = OptionsModel::pruneSizeInGB(g_process_args.OptionInt("-prune", 0));
    return wanted > 0 ? wanted : DEFAULT_PRUNE_TARGET_GB;
}

// False, and the user knows why, when there is no such directory then.
bool CreateDataDirectory(const QString& text)
{
    const std::filesystem::path path = GUIUtil::TextToPath(text);
    std::error_code error;
    std::filesystem::create_directories(path, error);
    // A directory that exists already is no error, though create_directories() returns false for
    // it; hence the test of the error and not of the result.
    if (!error) return true;
    QMessageBox::critical(nullptr, PRODUCT_NAME,
                          Intro::tr("Error: Specified data directory \"%1\" cannot be created.").arg(text));
    return false;
}

// Pruning would delete the blocks of a node that is there already, and an index may need them.
bool HoldsNode(const QString& directory)
{
    std::error_code error;
    return std::filesystem::exists(
        GUIUtil::TextToPath(directory) / GetChainBaseParams().dataDir / "chainstate", error);
}

bool SelectChosenNetwork()
{
    try {
        SelectChainParams(g_process_args.SelectedChain());
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

} // namespace

bool Intro::askDataDirectoryIfNeeded(bool& did_show, int64_t& prune_MiB)
{
    did_show = false;
    if (!g_process_args.OptionString("-datadir", "").empty()) return true;

    QSettings settings;
    const QString default_directory = GUIUtil::DefaultDataDirectoryText();
    QString directory = settings.value(DIRECTORY_KEY, default_directory).toString();
    std::error_code error;
    // Asks if the directory is gone, if an option demands it, or if a reset was noted in the
    // settings. Otherwise the remembered directory is used without a dialog, and did_show and
    // prune_MiB tell the caller nothing new.
    if (!std::filesystem::exists(GUIUtil::TextToPath(directory), error) ||
        g_process_args.OptionBool("-choosedatadir", false) || settings.value(RESET_KEY, false).toBool() ||
        g_process_args.OptionBool("-resetguisettings", false)) {
        // The dialog reads the sizes and the first block's time from the chain's parameters, so
        // the network must be selected before it is made.
        if (!SelectChosenNetwork()) return false;
        const ChainParams& chain = GetChainParams();
        Intro intro{nullptr, static_cast<int64_t>(chain.assumedBlockchainSize),
                    static_cast<int64_t>(chain.assumedChainStateSize)};
        intro.showDirectory(directory);
        // On a first start no directory is remembered, so nothing can be missing and no warning is
        // due.
        if (settings.contains(DIRECTORY_KEY) &&
            !std::filesystem::exists(GUIUtil::TextToPath(directory), error)) {
            intro.tellMissing(directory);
        }
        intro.setWindowIcon(QIcon{":icons/quorvane"});
        did_show = true;
        do {
            if (intro.exec() == QDialog::Rejected) return false;
            // The next start may come from another folder.
            directory = QDir{intro.chosenDirectory()}.absolutePath();
        } while (!CreateDataDirectory(directory));

        prune_MiB = intro.pruneSizeMiB();
        // Written after the directory has been created; a user who cancels keeps the former
        // settings and is asked again under the same conditions.
        settings.setValue(DIRECTORY_KEY, directory);
        settings.setValue(RESET_KEY, false);
    }
    // For the default directory -datadir stays as it is, so that later code does not see a choice
    // the user did not make.
    if (directory != default_directory) {
        g_process_args.SetOptionIfUnset("-datadir", GUIUtil::TextToPath(directory).string());
    }
    return true;
}

Intro::Intro(QWidget* parent, int64_t chain_size_gb, int64_t chain_state_size_gb)
    : QDialog(parent, Qt::WindowSystemMenuHint | Qt::WindowTitleHint | Qt::WindowCloseButtonHint),
      m_form{std::make_unique<Ui_Intro>()}, chainSizeGB{chain_size_gb}, chainStateSizeGB{chain_state_size_gb},
      pruneTargetGB{InitialPruneTargetGB()}
{
    m_form->setupUi(this);
    completeTexts();

    m_form->pruneGB->setRange(1, std::numeric_limits<int>::max());
    m_form->pruneGB->setValue(pruneTargetGB);
    for (QWidget* widget : std::initializer_list<QWidget*>{m_form->pruneGB, m_form->lblPruneSuffix}) {
        widget->setToolTip(m_form->prune->toolTip());
    }
    // An option on the command line outranks the dialog: the box shows it and cannot be changed.
    // Even -prune=0 counts as a choice, so setStatus will not suggest another.
    if (const auto prune = g_process_args.OptionInt("-prune")) {
        pruneCheckboxUntouched = false;
        m_form->prune->setChecked(*prune >= 1);
        m_form->prune->setEnabled(false);
    }
    refreshPruneTexts(m_form->prune->isChecked());

    // Connected after the initial values are set, or those would count as a click by the user and
    // end the automatic suggestion.
    connect(m_form->prune, &QAbstractButton::toggled, this, [this](bool checked) {
        pruneCheckboxUntouched = false;
        refreshPruneTexts(checked);
        refreshFreeSpaceText();
    });
    connect(m_form->pruneGB, qOverload<int>(&QSpinBox::valueChanged), this, [this](int gigabytes) {
        pruneTargetGB = gigabytes;
        refreshPruneTexts(m_form->prune->isChecked());
        refreshFreeSpaceText();
    });
    startChecker();
}

Intro::~Intro()
{
    // The checker calls back into this object for the path, so its thread must end before the
    // members are destroyed.
    checkThread->quit();
    checkThread->wait();
}

void Intro::completeTexts()
{
    for (QLabel* label : {m_form->welcomeLabel, m_form->storageLabel, m_form->lblExplanation2}) {
        label->setText(label->text().arg(PRODUCT_NAME));
    }
    const int first_year =
        QDateTime::fromSecsSinceEpoch(GetChainParams().genesis.GetBlockTime(), Qt::UTC).date().year();
    // A call of arg() fills the lowest number left in the text, so the order here must be that of
    // the places %1 to %4.
    m_form->lblExplanation1->setText(m_form->lblExplanation1->text()
                                         .arg(PRODUCT_NAME)
                                         .arg(chainSizeGB)
                                         .arg(first_year)
                                         .arg(tr("Quorvane")));
    // The private test network has nothing to download.
    const bool has_chain = chainSizeGB + chainStateSizeGB > 0;
    for (QLabel* label : {m_form->lblExplanation1, m_form->lblExplanation2}) label->setVisible(has_chain);
}

// ---- The directory ----

void Intro::showDirectory(const QString& directory)
{
    // A changed text leads to on_dataDirectory_textChanged and so to a new check. Checking the
    // radio button below does not call the clicked slots, which react to the user, so this does
    // not call itself.
    m_form->dataDirectory->setText(directory);
    const bool is_default = directory == GUIUtil::DefaultDataDirectoryText();
    (is_default ? m_form->dataDirDefault : m_form->dataDirCustom)->setChecked(true);
    m_form->dataDirectory->setEnabled(!is_default);
    m_form->ellipsisButton->setEnabled(!is_default);
}

void Intro::tellMissing(const QString& directory)
{
    m_form->storageLabel->setTextFormat(Qt::PlainText);
    // Both values go into one arg() call: a directory with "%2" in its name would otherwise have
    // the product's name put into it.
    m_form->storageLabel->setText(
        tr("The data directory %1 is missing, and with it your wallets. If it is on another disk, cancel, "
           "connect that disk and start %2 again. If you have moved it, choose its new place. With OK for "
           "any other place you begin anew, without your wallets.")
            .arg(directory, PRODUCT_NAME));
    m_form->storageLabel->setStyleSheet(StyleFor(Mood::WRONG, palette()));
}

QString Intro::chosenDirectory() const { return m_form->dataDirectory->text(); }

// Qt connects the on_ slots by the names of the object and the signal, so they must be renamed
// together with the form's widgets. OK stays disabled until setStatus has a reply.
void Intro::on_dataDirectory_textChanged(const QString& arg1)
{
    m_form->buttonBox->button(QDialogButtonBox::Ok)->setEnabled(false);
    queueCheck(arg1);
}

void Intro::on_ellipsisButton_clicked()
{
    const QString directory = QDir::toNativeSeparators(
        QFileDialog::getExistingDirectory(nullptr, tr("Choose data directory"), chosenDirectory()));
    // Empty when the user cancels; the former directory then stays.
    if (!directory.isEmpty()) m_form->dataDirectory->setText(directory);
}

void Intro::on_dataDirDefault_clicked() { showDirectory(GUIUtil::DefaultDataDirectoryText()); }

void Intro::on_dataDirCustom_clicked()
{
    m_form->dataDirectory->setEnabled(true);
    m_form->ellipsisButton->setEnabled(true);
}

// ---- The check ----

void Intro::startChecker()
{
    checkThread = new QThread(this);
    // Has no parent, because Qt does not move an object with a parent to another thread; it is
    // deleted when the thread finishes. Signals between the two threads are queued, so setStatus
    // runs in the window's thread.
    auto* checker = new FreespaceChecker([this] { return takePendingPath(); });
    checker->moveToThread(checkThread);
    connect(checker, &FreespaceChecker::reply, this, &Intro::setStatus);
    connect(this, &Intro::requestCheck, checker, &FreespaceChecker::check);
    connect(checkThread, &QThread::finished, checker, &QObject::deleteLater);
    checkThread->start();
}

void Intro::queueCheck(const QString& path)
{
    // At most one request waits at a time. Typing "/a", "/ab", "/abc" while the checker is busy
    // sends one signal, and the checker then takes "/abc". takePendingPath clears the flag under
    // the same lock, so a path set after that sends a new signal and is not lost.
    const UniqueLock lock{pathLock};
    pendingPath = path;
    if (checkPending) return;
    checkPending = true;
    Q_EMIT requestCheck();
}

QString Intro::takePendingPath()
{
    const UniqueLock lock{pathLock};
    checkPending = false;
    return pendingPath;
}

void Intro::setStatus(int status, const QString& message, quint64 bytesAvailable)
{
    const bool failed = status == FreespaceChecker::CheckError;
    m_form->errorMessage->setText(failed ? tr("Error") + ": " + message : message);
    m_form->errorMessage->setStyleSheet(StyleFor(failed ? Mood::WRONG : Mood::GOOD, palette()));
    m_form->buttonBox->button(QDialogButtonBox::Ok)->setEnabled(!failed);
    if (failed) {
        m_form->freeSpace->clear();
        fitToTexts();
        return;
    }

    freeBytes = bytesAvailable;
    if (m_form->prune->isEnabled() && pruneCheckboxUntouched) {
        const int64_t wanted_gb = chainSizeGB + chainStateSizeGB + SPARE_SPACE_GB;
        // With a chain of 600 GB and a state of 12, pruning is suggested below 622 GB.
        // setChecked() runs the toggled handler, which clears pruneCheckboxUntouched as if the
        // user had clicked; so the flag is set again afterwards.
        m_form->prune->setChecked(freeBytes < static_cast<uint64_t>(wanted_gb * BYTES_PER_GB) &&
                                  !HoldsNode(chosenDirectory()));
        pruneCheckboxUntouched = true; // another directory may want another choice
    }
    // Needed even after setChecked(), which emits nothing when the box does not change.
    refreshFreeSpaceText();
}

// ---- Sizes ----

int64_t Intro::pruneSizeMiB() const
{
    // 2 GB give 2,000,000,000 / 1,048,576 = 1907 MiB, rounded down; 0 stands for no pruning.
    return m_form->prune->isChecked() ? pruneTargetGB * BYTES_PER_GB / BYTES_PER_MIB : 0;
}

void Intro::refreshPruneTexts(bool checked)
{
    requiredSpaceGB = chainSizeGB + chainStateSizeGB;
    QString storage =
        tr("At least %1 GB of data will be stored in this directory, and it will grow over time.");
    // Pruning saves space only if the target is not above the chain's size. With a chain of 600 GB
    // and a state of 12, a target of 2 needs 14 GB, while one of 700 needs 612, as without
    // pruning.
    if (checked && pruneTargetGB <= chainSizeGB) {
        requiredSpaceGB = pruneTargetGB + chainStateSizeGB;
        storage = tr("Approximately %1 GB of data will be stored in this directory.");
    }
    m_form->lblExplanation3->setVisible(checked);
    m_form->pruneGB->setEnabled(checked);
    // Rounded down: 2 GB last for 6 days, 10 GB for 30.
    const int64_t days = pruneTargetGB * BYTES_PER_GB / BLOCK_BYTES_PER_DAY;
    m_form->lblPruneSuffix->setText(
        tr("(sufficient to restore backups %n day(s) old)", "", static_cast<int>(days)));
    storage = requiredSpaceGB > 0 ? storage.arg(requiredSpaceGB) + ' ' : QString();
    m_form->sizeWarningLabel->setText(
        tr("%1 will download and store a copy of the Quorvane block chain.").arg(PRODUCT_NAME) + ' ' +
        storage + tr("The wallet will also be stored in this directory."));
    fitToTexts();
}

// adjustSize() would stop at two thirds of the screen and cut them.
void Intro::fitToTexts()
{
    layout()->activate();
    // The texts may have just changed, so the layout is activated first to give current sizes. The
    // minimum height also covers a layout without a height for this width, for which Qt returns
    // -1.
    resize(width(), std::max(layout()->totalHeightForWidth(width()), layout()->totalMinimumSize().height()));
    if (!isVisible()) return;
    // It was placed for the old size.
    const QRect room = screen()->availableGeometry();
    const QRect frame = frameGeometry();
    // bottom() is the last row inside, hence the 1. On a screen with rows 0 to 999, a window 700
    // high may start at 300 at the lowest. If it is higher than the screen, the top edge wins and
    // its title stays in reach.
    const int lowest = room.bottom() + 1 - frame.height();
    move(frame.left(), std::max(room.top(), std::min(frame.top(), lowest)));
}

void Intro::refreshFreeSpaceText()
{
    // Whole gigabytes, rounded down. If 14 are required, 13 free give a warning in red, 14 to 23
    // one in yellow, and from 24 on there is none.
    const int64_t free_gb = static_cast<int64_t>(freeBytes / BYTES_PER_GB);
    const int required_gb = static_cast<int>(requiredSpaceGB);
    QString text = tr("%n GB of space available", "", static_cast<int>(free_gb));
    Mood mood = Mood::GOOD;
    if (free_gb < requiredSpaceGB) {
        text += ' ' + tr("(of %n GB needed)", "", required_gb);
        mood = Mood::WRONG;
    } else if (free_gb - requiredSpaceGB < SPARE_SPACE_GB) {
        text += ' ' + tr("(%n GB needed for full chain)", "", required_gb);
        mood = Mood::SCARCE;
    }
    m_form->freeSpace->setText(text + '.');
    m_form->freeSpace->setStyleSheet(StyleFor(mood, palette()));
    fitToTexts();
}
