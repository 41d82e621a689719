#include "qt/payment_server.h"

void PaymentServer::rememberLinks(int, char*[]) {}

bool PaymentServer::handOverLinks() { return false; }

PaymentServer::PaymentServer(QObject* parent, bool) : QObject(parent) {}

void PaymentServer::setOptionsModel(OptionsModel*) {}

void PaymentServer::uiReady() {}

void PaymentServer::handleURIOrFile(const QString&) {}

void PaymentServer::handleConnection() {}
