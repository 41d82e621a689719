#include "qt/splash_screen.h"

#include "common/handler.h"

SplashScreen::SplashScreen(const NetworkStyle*) {}

SplashScreen::~SplashScreen() = default;

void SplashScreen::setNode(interfaces::Node&) {}

void SplashScreen::showMessage(const QString&) {}

void SplashScreen::paintEvent(QPaintEvent*) {}

void SplashScreen::closeEvent(QCloseEvent*) {}

void SplashScreen::keyPressEvent(QKeyEvent*) {}
