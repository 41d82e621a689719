#include "qt/intro.h"

#include "qt/forms/ui_intro.h"

bool Intro::askDataDirectoryIfNeeded(bool&, int64_t&) { return true; }

Intro::Intro(QWidget* parent, int64_t chain_size_gb, int64_t chain_state_size_gb)
    : QDialog(parent), m_form{std::make_unique<Ui_Intro>()}, chainSizeGB{chain_size_gb},
      chainStateSizeGB{chain_state_size_gb}
{
    m_form->setupUi(this);
}

Intro::~Intro() = default;

void Intro::showDirectory(const QString&) {}

QString Intro::chosenDirectory() const { return {}; }

int64_t Intro::pruneSizeMiB() const { return 0; }

void Intro::setStatus(int, const QString&, quint64) {}

void Intro::on_dataDirectory_textChanged(const QString&) {}

void Intro::on_ellipsisButton_clicked() {}

void Intro::on_dataDirDefault_clicked() {}

void Intro::on_dataDirCustom_clicked() {}

void Intro::startChecker() {}

void Intro::queueCheck(const QString&) {}

QString Intro::takePendingPath() { return {}; }

void Intro::refreshPruneTexts(bool) {}

void Intro::refreshFreeSpaceText() {}
