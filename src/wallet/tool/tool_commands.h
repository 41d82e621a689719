// The commands of quorvane-wallet. What they have to say goes to the standard streams.
#pragma once

#include <string_view>

class ArgsManager;

namespace wallet {

void RegisterWalletToolOptions(ArgsManager& args);

// False when the command failed. May throw.
bool RunWalletToolCommand(ArgsManager& args, std::string_view command);

} // namespace wallet
