// What descriptions of methods are full of, in one word.
#pragma once

#include "rpc/framework/method_description.h"

using Arg = RPCArg::Type;
using Result = RPCResult::Type;
inline constexpr RPCArg::Presence REQUIRED = RPCArg::Presence::REQUIRED;
inline constexpr RPCArg::Presence OPTIONAL = RPCArg::Presence::OPTIONAL_NO_DEFAULT;
