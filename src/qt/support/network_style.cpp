#include "qt/support/network_style.h"

#include "qt/support/icon_colors.h"

#include <utility>

namespace {

// Test money must not look like money.
QIcon TestNetworkIcon(int hue_turn, double saturation)
{
    return RecolorIcon(QIcon{QStringLiteral(":/icons/quorvane")}, [=](const QColor& pixel) {
        if (pixel.hslHue() < 0) return pixel;
        return QColor::fromHsl((pixel.hslHue() + hue_turn) % 360,
                               static_cast<int>(pixel.hslSaturation() * saturation), pixel.lightness());
    });
}

} // namespace

std::unique_ptr<const NetworkStyle> NetworkStyle::Create(ChainType chain)
{
    const auto make = [](const char* name, const QIcon& icon, const char* suffix) {
        return std::unique_ptr<const NetworkStyle>{new NetworkStyle{name, icon, suffix}};
    };
    switch (chain) {
    case ChainType::MAIN: return make("Quorvane-Qt", QIcon{QStringLiteral(":/icons/quorvane")}, "");
    case ChainType::TESTNET5: return make("Quorvane-Qt-testnet5", TestNetworkIcon(70, 1), "[testnet5]");
    case ChainType::SIGNET: return make("Quorvane-Qt-signet", TestNetworkIcon(35, 1), "[signet]");
    case ChainType::REGTEST: return make("Quorvane-Qt-regtest", TestNetworkIcon(160, 0.5), "[regtest]");
    }
    return nullptr;
}

NetworkStyle::NetworkStyle(QString application_name, QIcon icon, QString title_suffix)
    : m_application_name{std::move(application_name)}, m_icon{std::move(icon)}, m_title_suffix{
                                                                                    std::move(title_suffix)}
{
}
