#pragma once

#include "json/univalue.h"

#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

class BaseRequestHandler;

// A failure that -rpcwait tries again after: the server cannot have carried out the call.
class CConnectionFailed : public std::runtime_error
{
public:
    using std::runtime_error::runtime_error;
};

// Sends what the handler asks and gives back what it makes of the reply; waits for the server if the options
// say so, but never repeats a call that may have been carried out. A wallet's name chooses the wallet, also
// an empty one. Throws std::runtime_error.
UniValue CallRPCServer(BaseRequestHandler& handler, const std::string& method,
                       const std::vector<std::string>& args, const std::optional<std::string>& wallet = {});
