#include "qt/modal_overlay.h"

#include "qt/forms/ui_modal_overlay.h"

ModalOverlay::ModalOverlay(bool, QWidget* parent)
    : QWidget(parent), m_form{std::make_unique<Ui_ModalOverlay>()}
{
    m_form->setupUi(this);
}

ModalOverlay::~ModalOverlay() = default;

void ModalOverlay::setBestHeader(int, const QDateTime&, bool) {}

void ModalOverlay::updateTip(int, const QDateTime&, double) {}

void ModalOverlay::showHide(bool, bool) {}

void ModalOverlay::toggleVisibility() {}

bool ModalOverlay::eventFilter(QObject*, QEvent*) { return false; }
