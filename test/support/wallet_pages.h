#pragma once

#include "test/support/fake_node.h"
#include "test/support/fake_wallet.h"
#include "test/support/qt_test.h"

#include "address/address_text.h"
#include "kernel/chain_selection.h"
#include "qt/models/client_model.h"
#include "qt/models/options_model.h"
#include "qt/models/wallet_model.h"
#include "qt/support/platform_style.h"

#include <memory>

// For tests of a wallet's pages and dialogs: the model of a fake wallet on a fake node.
class WalletPagesTest : public QtTest
{
protected:
    WalletPagesTest() { SelectChainParams(ChainType::REGTEST); }

    // Different addresses for different numbers.
    static TxDestination Destination(unsigned char number)
    {
        QuorvaneP2QRDestination destination;
        destination.program.data()[0] = number;
        return destination;
    }
    static QString Address(unsigned char number)
    {
        return QString::fromStdString(DestinationToAddress(Destination(number)));
    }

    // Once the test has set the wallet up.
    void OpenWallet()
    {
        model = std::make_unique<WalletModel>(std::move(m_unopened), client, style.get(), nullptr);
    }

    FakeNode node;
    OptionsModel options{node, nullptr};
    ClientModel client{node, &options};
    const std::unique_ptr<const PlatformStyle> style{PlatformStyle::Create("other")};

private:
    std::unique_ptr<FakeWallet> m_unopened{std::make_unique<FakeWallet>()};

protected:
    FakeWallet& wallet{*m_unopened}; // the model's, once there is one
    std::unique_ptr<WalletModel> model;
};
