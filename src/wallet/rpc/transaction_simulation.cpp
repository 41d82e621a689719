/*
 * Adds up what a list of raw transactions would do to the wallet's balance, without signing or
 * sending them. Simulate decodes one after the other and hands each to the same Simulation, which
 * keeps the running sum, the outputs made so far and the outputs spent so far. A later transaction
 * can therefore spend what an earlier one made, and parents have to stand before their children.
 * Hex that can't be decoded, a missing input, a double spend or an overflow ends the request with
 * an error and no partial sum.
 */
#include "codec/hex_decoding.h"
#include "codec/json_encoding.h"
#include "interfaces/chain_interface.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "wallet/balances.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/wallet.h"

#include <map>
#include <set>

namespace wallet {

namespace {

using Presence = RPCArg::Presence;

// Follows what transactions would do to the balance, one after the other. With the wallet's mutex held.
class Simulation
{
public:
    Simulation(const CWallet& wallet, OwnershipFilter filter) : m_wallet{wallet}, m_filter{filter} {}

    // Spending an output of 5 that the wallet owns, with 3 paid to a stranger and 1.9 back,
    // changes the sum by -5, 0 and +1.9, so by -3.1. The fee of 0.1 is in it without a step of its
    // own.
    void Apply(const CTransaction& tx)
    {
        std::map<COutPoint, UnspentCoin> coins;
        // These entries tell the lookup what to find, and coins.at in the next loop relies on
        // them.
        for (const CTxIn& input : tx.vin) coins[input.prevout];
        m_wallet.chain().lookUpCoins(coins);
        for (const CTxIn& input : tx.vin) Spend(input, coins.at(input.prevout));
        for (uint32_t index = 0; index < tx.vout.size(); ++index) {
            const CTxOut& output = tx.vout[index];
            // The & binds before the ?, so one kind of ownership within the filter is enough.
            // Outputs of others are noted too, with 0: a later transaction may spend them, and
            // Spend has to find them.
            const CAmount amount = m_wallet.IsMineOutput(output) & m_filter ? output.nValue : 0;
            m_new_outputs[{tx.GetHash(), index}] = amount;
            Change(amount);
        }
    }

    CAmount BalanceChange() const { return m_balance_change; }

private:
    void Spend(const CTxIn& input, const UnspentCoin& coin)
    {
        // Covers all transactions so far as well as two equal inputs in one. It has to come first:
        // an output made here is erased when spent, and a second spend would then be reported as
        // missing.
        if (!m_spent.insert(input.prevout).second) {
            throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                     "Transaction(s) are spending the same output more than once");
        }
        // Before the look at coin, since the chain may know nothing of an output that exists only
        // in this simulation. Takes back exactly what Apply added for it.
        if (const auto made = m_new_outputs.find(input.prevout); made != m_new_outputs.end()) {
            Change(-made->second);
            m_new_outputs.erase(made);
            return;
        }
        if (coin.IsSpent()) {
            throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                     "One or more transaction inputs are missing or have been spent already");
        }
        Change(-InputDebit(m_wallet, input, m_filter));
    }

    // Nobody has checked the values of the outputs.
    void Change(CAmount amount)
    {
        // On overflow the wrapped sum has already been stored, so the object can't be used after
        // the exception.
        if (!__builtin_add_overflow(m_balance_change, amount, &m_balance_change)) return;
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Balance change out of range");
    }

    const CWallet& m_wallet;
    const OwnershipFilter m_filter;
    CAmount m_balance_change{0};
    // With what each has added to the balance.
    std::map<COutPoint, CAmount> m_new_outputs;
    // Grows only, whether the output came from the chain or from m_new_outputs.
    std::set<COutPoint> m_spent;
};

UniValue Simulate(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    const UniqueLock lock{wallet->m_wallet_mutex};
    const UniValue& options = call["options"];
    // Options may be left out. The lookup below then gives null, and the default depends on the
    // wallet.
    if (options.IsObject()) {
        CheckObjectKeyTypes(options, {{"include_watchonly", UniValue::Type::Bool}}, /*allow_null=*/true,
                            /*strict=*/true);
    }
    const bool watched_too = IncludeWatchOnlyFromParam(options["include_watchonly"], *wallet);
    Simulation simulation{*wallet, watched_too ? OWNED_ANYHOW : ISMINE_SPENDABLE};
    for (const UniValue& hex : call["rawtxs"].get_array()) {
        CMutableTransaction tx;
        // Accepts hex with or without witness data.
        if (!DecodeTransactionHex(tx, hex.get_str(), /*permit_legacy=*/true, /*permit_witness=*/true)) {
            throw JSONRPCErrorObject(RPC_DESERIALIZATION_ERROR, "Transaction hex string decoding failure.");
        }
        simulation.Apply(CTransaction{std::move(tx)});
    }
    UniValue result = UniValue::Object();
    result.Add("balance_change", AmountToUniv(simulation.BalanceChange()));
    return result;
}

} // namespace

// The default of include_watchonly is given as text because it differs between wallets, so no
// fixed value could stand here.
RPCHelpMan simulaterawtransaction()
{
    return {
        "simulaterawtransaction",
        "\nCalculate the balance change resulting in the signing and broadcasting of the given "
        "transaction(s).\n",
        {
            {"rawtxs",
             RPCArg::Type::ARR,
             Presence::OPTIONAL_NO_DEFAULT,
             "An array of hex strings of raw transactions.\n",
             {{"rawtx", RPCArg::Type::STR_HEX, Presence::OPTIONAL_NO_DEFAULT, ""}}},
            {"options",
             RPCArg::Type::OBJ_NAMED_PARAMS,
             Presence::OPTIONAL_NO_DEFAULT,
             "",
             {{"include_watchonly", RPCArg::Type::BOOL,
               RPCArg::DefaultText{"true for watch-only wallets, otherwise false"},
               "Whether to include watch-only addresses (see RPC importaddress)"}}},
        },
        ObjectResult({{RPCResult::Type::AMOUNT, "balance_change",
                       "The wallet balance change (negative means decrease)."}}),
        RPCExampleText{FormatCliExample("simulaterawtransaction", R"('["myhex"]')") +
                       FormatRpcCurlExample("simulaterawtransaction", R"(["myhex"])")},
        Simulate,
    };
}

} // namespace wallet
