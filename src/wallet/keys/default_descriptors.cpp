#include "wallet/keys/default_descriptors.h"

#include "address/address_text.h"
#include "kernel/chain_selection.h"
#include "script/descriptor/descriptor.h"
#include "util/checks.h"
#include "util/clock.h"

#include <stdexcept>
#include <string>

namespace wallet {

namespace {

// The descriptor's text with "$" in the place of the key and its path.
std::string DescriptorPattern(OutputType type, std::string& purpose)
{
    switch (type) {
    case OutputType::LEGACY: purpose = "44h"; return "pkh($)";
    case OutputType::P2SH_SEGWIT: purpose = "49h"; return "sh(wpkh($))";
    case OutputType::BECH32: purpose = "84h"; return "wpkh($)";
    case OutputType::BECH32M: purpose = "86h"; return "tr($)";
    case OutputType::P2QR:
    case OutputType::UNKNOWN: break;
    }
    throw std::runtime_error{"There are no descriptors for addresses of this type"};
}

} // namespace

WalletDescriptor GenerateDefaultDescriptor(const ExtPubKey& master_key, OutputType type, bool internal)
{
    const int64_t creation_time = GetMockableTimeSeconds();
    std::string purpose;
    std::string text = DescriptorPattern(type, purpose);
    const std::string coin_type = GetChainParams().chainType == ChainType::MAIN ? "0h" : "1h";
    text.replace(text.find('$'), 1,
                 ExtPubKeyToString(master_key) + "/" + purpose + "/" + coin_type + "/0h/" +
                     (internal ? "1" : "0") + "/*");

    FlatSigningProvider keys;
    std::string error;
    auto descriptors = ParseDescriptorString(text, keys, error);
    // at() throws if parsing gave no descriptor. The range starts out empty; the key manager's
    // first top-up fills it.
    return {std::move(descriptors.at(0)), creation_time, 0, 0, 0};
}

} // namespace wallet
