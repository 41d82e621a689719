#pragma once

#include "common/args.h"
#include "rpc/framework/method_description.h"
#include "test/unit/wallet/test_wallet.h"
#include "wallet/loaded_wallets.h"
#include "wallet/rpc/wallet_methods.h"

#include <string>
#include <string_view>

namespace wallet {

// Calls methods on the wallet as a client would. A result that is not as the help says fails the test.
class WalletMethodTest : public WalletTest
{
protected:
    using WalletTest::WalletTest;

    // `params` is a JSON array.
    UniValue Call(const RPCHelpMan& method, std::string_view params = "[]")
    {
        g_process_args.ForceOption("-rpcdoccheck", "1");
        WalletContext context;
        context.chain = &chain;
        context.wallets = {wallet};
        JSONRPCRequest request;
        request.context = &context;
        request.params = *UniValue::Parse(params);
        request.client_watch = [this] { return has_client_given_up; };
        return method.HandleRequest(request);
    }
    std::string CallText(const RPCHelpMan& method, std::string_view params = "[]")
    {
        return Call(method, params).Write();
    }
    // The code and the text of the error.
    std::string CallError(const RPCHelpMan& method, std::string_view params)
    {
        try {
            return "no error but " + CallText(method, params);
        } catch (const UniValue& error) {
            return error["code"].get_number_text() + " " + error["message"].get_str();
        }
    }

    bool has_client_given_up{false};
};

inline std::string Quoted(const std::string& text) { return "\"" + text + "\""; }
inline std::string Quoted(const uint256& hash) { return Quoted(hash.ToString()); }

} // namespace wallet
