#include "qt/wallet/address_book_page.h"

#include "qt/forms/ui_address_book_page.h"

#include <QSortFilterProxyModel>

AddressBookPage::AddressBookPage(const PlatformStyle* platform_style, Mode mode, Tabs tab, QWidget* parent)
    : QDialog(parent), m_form{std::make_unique<Ui_AddressBookPage>()},
      m_platform_style{platform_style}, m_mode{mode}, m_tab{tab}, m_proxy{new QSortFilterProxyModel(this)}
{
    m_form->setupUi(this);
}

AddressBookPage::~AddressBookPage() = default;

void AddressBookPage::setModel(AddressTableModel*) {}
