// What JSON-RPC requests and replies look like.
#pragma once

#include "rpc/protocol/error_codes.h"
#include "json/univalue.h"

#include <any>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The form in which a request is answered.
enum class JSONRPCDialect {
    Legacy, // "result" and "error" always, one of them null
    V2,     // JSON-RPC 2.0: only the one that applies
};

// One call on its way to its method.
struct JSONRPCRequest {
    enum class Mode {
        EXECUTE,
        GET_HELP,      // the method throws its help text
        GET_ARG_NAMES, // the method returns how its arguments are converted
    };
    static constexpr Mode EXECUTE = Mode::EXECUTE;
    static constexpr Mode GET_HELP = Mode::GET_HELP;
    static constexpr Mode GET_ARG_NAMES = Mode::GET_ARG_NAMES;

    // Absent when the request had none, which is not the same as null.
    std::optional<UniValue> id{UniValue{}};
    std::string method{};
    UniValue params{};
    Mode mode{EXECUTE};
    // "/wallet/NAME" chooses a wallet.
    std::string uri{};
    std::string auth_user{};
    std::string peer_addr{};
    // Tells, while the call runs, whether its client has given up; empty when that is not known.
    std::function<bool()> client_watch{};
    // Holds a node::NodeContext*, or what a wallet method needs.
    std::any context{};
    JSONRPCDialect dialect{JSONRPCDialect::Legacy};

    // Takes id, dialect, method and params from a request object, in this order. Throws an error object when
    // one of them is not sound; those before it are set then, so that the reply can carry them.
    void parse(UniValue request);
    // Nobody waits for the reply.
    bool IsNotification() const { return !id && dialect == JSONRPCDialect::V2; }
    bool IsAbandoned() const { return client_watch && client_watch(); }
};

// The object that RPC code throws, as it is, to refuse a call.
UniValue JSONRPCErrorObject(int code, std::string message);

// A null error means success.
UniValue BuildJSONRPCReply(UniValue result, UniValue error, const std::optional<UniValue>& id,
                           JSONRPCDialect dialect);

// For clients.
UniValue BuildJSONRPCRequestObject(std::string_view method, UniValue params, UniValue id);
// Puts the replies to a batch, whose requests have the ids 0, 1, 2 and so on, into the order of the requests.
// Where there is no reply there is a null value.
std::vector<UniValue> ProcessJSONRPCBatchReply(UniValue reply);
