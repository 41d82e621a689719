// What each kind of call asks the server, and what it makes of the reply.
#pragma once

#include "json/univalue.h"

#include <string>
#include <vector>

class BaseRequestHandler
{
public:
    virtual ~BaseRequestHandler() = default;

    // A request object, or an array of them. Throws std::runtime_error for arguments that do not fit.
    virtual UniValue BuildRequest(const std::string& method, const std::vector<std::string>& args) = 0;
    // An object with "result" and "error".
    virtual UniValue InterpretReply(UniValue reply) = 0;
};

// One method, called as the command line says.
class DefaultRequestHandler : public BaseRequestHandler
{
public:
    UniValue BuildRequest(const std::string& method, const std::vector<std::string>& args) override;
    UniValue InterpretReply(UniValue reply) override;
};

// Counts the addresses that the node knows, by network.
class AddrinfoRequestHandler : public BaseRequestHandler
{
public:
    UniValue BuildRequest(const std::string& method, const std::vector<std::string>& args) override;
    UniValue InterpretReply(UniValue reply) override;
};

// Mines blocks to an address that the arguments already name.
class GenerateToAddressRequestHandler : public BaseRequestHandler
{
public:
    UniValue BuildRequest(const std::string& method, const std::vector<std::string>& args) override;
    UniValue InterpretReply(UniValue reply) override;

private:
    std::string m_address;
};

// Completes the arguments of "-generate [blocks [tries]]" to those of generatetoaddress.
void PrepareGenerateArgs(const std::string& address, std::vector<std::string>& args);

// The reply that a handler makes up for itself.
UniValue ReplyWithResult(UniValue result);
