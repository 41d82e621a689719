// The summary that -getinfo shows.
#pragma once

#include "client/request_handlers.h"
#include "json/univalue.h"

#include <string>
#include <vector>

class GetinfoRequestHandler : public BaseRequestHandler
{
public:
    UniValue BuildRequest(const std::string& method, const std::vector<std::string>& args) override;
    // Without a wallet, its members are left out.
    UniValue InterpretReply(UniValue reply) override;
};

// Asks for the balance of each wallet when more than one is loaded.
void AddWalletBalances(UniValue& result);

// Throws std::runtime_error for an unknown -color value.
std::string FormatGetinfoReport(const UniValue& result);
