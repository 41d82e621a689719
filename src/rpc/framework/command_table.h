// RPC methods by name, and how a request reaches its method.
#pragma once

#include "rpc/framework/method_description.h"
#include "rpc/protocol/request.h"
#include "json/univalue.h"

#include <any>
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

// A method in the table.
struct CRPCCommand {
    // Sets the result and returns true, or returns false to leave the request to the next command of the same
    // name. Throws to refuse it.
    using Actor = std::function<bool(const JSONRPCRequest& request, UniValue& result, bool last_handler)>;
    using Factory = RPCHelpMan (*)();

    // Its heading in the list that "help" gives; "hidden" for none.
    std::string category;
    std::string name;
    Actor actor;
    RPCArgNames arg_names;
    // "help" lists a method once, whatever its names.
    intptr_t owner_id;

    CRPCCommand(std::string category, std::string name, Actor actor, RPCArgNames arg_names,
                intptr_t owner_id);
    // Keeps the description that the factory makes now.
    CRPCCommand(std::string category, Factory factory);

    // The same command, whose method finds this context in its requests.
    CRPCCommand WithContext(std::any context) const;
};

// Without a lock: once it is filled, any thread may use it.
class RPCCommandTable
{
public:
    // The command stays the caller's and must outlive its place here.
    void appendCommand(const std::string& name, const CRPCCommand* command);
    // False when it is not there.
    bool dropCommand(const std::string& name, const CRPCCommand* command);

    // Throws an error object when the call fails.
    UniValue execute(const JSONRPCRequest& request) const;
    std::vector<std::string> listCommands() const;
    // What a log may say of a request's method: its name when it is one, as a secret may have been typed
    // there.
    std::string loggableName(const std::string& method) const;
    // One method's help, or a line for each method when the name is empty.
    std::string help(std::string_view command, const JSONRPCRequest& request) const;
    // How the arguments of every method are converted.
    UniValue collectArgumentMaps(const JSONRPCRequest& request) const;

private:
    std::map<std::string, std::vector<const CRPCCommand*>, std::less<>> m_commands;
};
