#include "qt/support/network_style.h"

#include <utility>

std::unique_ptr<const NetworkStyle> NetworkStyle::Create(ChainType chain)
{
    const QIcon icon{QStringLiteral(":/icons/quorvane")};
    const auto make = [&](const char* name, const char* suffix) {
        return std::unique_ptr<const NetworkStyle>{new NetworkStyle{name, icon, suffix}};
    };
    switch (chain) {
    case ChainType::MAIN: return make("Quorvane-Qt", "");
    case ChainType::TESTNET5: return make("Quorvane-Qt-testnet5", "[testnet5]");
    case ChainType::SIGNET: return make("Quorvane-Qt-signet", "[signet]");
    case ChainType::REGTEST: return make("Quorvane-Qt-regtest", "[regtest]");
    }
    return nullptr;
}

NetworkStyle::NetworkStyle(QString application_name, QIcon icon, QString title_suffix)
    : m_application_name{std::move(application_name)}, m_icon{std::move(icon)}, m_title_suffix{
                                                                                    std::move(title_suffix)}
{
}
