/*
 * Serves four RPC methods that submit raw transactions, dry-run them, submit a child together with
 * its parents, and look up which mempool transaction spends an output. Handlers turn hex and
 * amounts into typed values and run the checks that need no node state before they reach for the
 * mempool or chainstate, so bad input fails early. Validation verdicts are maps keyed by witness
 * hash, and the JSON builders walk the caller's transaction list and look each one up, which lets
 * a transaction with no verdict still be reported. For package submission the order matters:
 * validation and its consistency checks run under cs_main, then the lock is released, and what got
 * into the mempool is announced to the network.
 */
#include "codec/hex_decoding.h"
#include "codec/json_encoding.h"
#include "mempool/mempool.h"
#include "node/node_context.h"
#include "node/transaction_broadcast.h"
#include "policy/packages.h"
#include "policy/transaction_size.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "rpc/mempool_methods.h"
#include "rpc/node_access.h"
#include "util/checks.h"
#include "util/format.h"
#include "validation/chainstate_manager.h"
#include "validation/transaction_acceptance.h"

#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace {

using Type = RPCResult::Type;
using ResultType = MempoolAcceptResult::ResultType;

// Shared by the three methods that cap fees, so their help and default cannot drift apart. The
// default is rendered from RAW_TX_DEFAULT_MAX_FEE_RATE rather than written out, so changing the
// constant changes the help text too.
RPCArg MaxFeeRateArgument()
{
    return {"maxfeerate", RPCArg::Type::AMOUNT,
            RPCArg::Default{UniValue::Number(FormatCoinAmount(RAW_TX_DEFAULT_MAX_FEE_RATE.FeePerKvB()))},
            "Reject transactions whose fee rate is higher than the specified value, expressed in " +
                std::string{COIN_NAME} + "/kvB.\nFee rates larger than 1" + COIN_NAME +
                "/kvB are rejected.\nSet to 0 to accept any fee rate."};
}

// With the default of 0, an unspendable output is refused as soon as it carries any value, while
// one of value zero passes. A caller who means to burn coins has to raise the limit explicitly.
RPCArg MaxBurnAmountArgument()
{
    return {"maxburnamount", RPCArg::Type::AMOUNT, RPCArg::Default{0},
            "Reject transactions with provably unspendable outputs (e.g. 'datacarrier' outputs that use the "
            "OP_RETURN opcode) greater than the specified value, expressed in " +
                std::string{COIN_NAME} +
                ".\nIf burning funds through unspendable outputs is desired, increase this value.\n"
                "This check is based on heuristics and does not guarantee spendability of outputs.\n"};
}

// Throws at the first offending output. Both submitting methods call this before anything reaches
// the mempool, so a refused burn leaves no trace there.
void CheckBurnedAmounts(const CTransaction& tx, CAmount max_burn)
{
    for (const CTxOut& output : tx.vout) {
        const CScript& script = output.scriptPubKey;
        // The limit holds for each output by itself, not for their sum: with a limit of 1000, two
        // OP_RETURN outputs of 600 pass, and a single one of 1001 is refused. Scripts containing
        // invalid opcodes are treated like provably unspendable ones.
        if (output.nValue > max_burn && (script.IsProvablyUnspendable() || !script.HasOnlyValidOps())) {
            throw JSONRPCTxSubmitErrorObject(TxSubmitError::MAX_BURN_EXCEEDED);
        }
    }
}

// Decodes the hex array in the caller's order, which later code relies on for topology checks and
// for the order of results. One undecodable element fails the whole call.
Package ReadTransactions(const UniValue& texts)
{
    // The lower bound is also a precondition for TestAcceptance, which reads transactions[0]
    // whenever there is no more than one element. The upper bound is tested before any decoding
    // work is done.
    if (texts.empty() || texts.size() > MAX_PACKAGE_COUNT) {
        throw JSONRPCErrorObject(
            RPC_INVALID_PARAMETER,
            tinyformat::formatString("Array must contain between 1 and %u transactions.", MAX_PACKAGE_COUNT));
    }
    Package transactions;
    for (const UniValue& text : texts.get_array()) {
        CMutableTransaction tx;
        if (!DecodeTransactionHex(tx, text.get_str(), /*permit_legacy=*/true)) {
            throw JSONRPCErrorObject(RPC_DESERIALIZATION_ERROR,
                                     "TX decode failed: " + text.get_str() +
                                         " Make sure the tx has at least one input.");
        }
        // The mutable transaction is moved into a shared immutable one, so the package, the
        // validation code and the relay can all hold the same object.
        transactions.push_back(MakeTransactionRef(std::move(tx)));
    }
    return transactions;
}

// The flag exists because the two callers differ: a dry run reports fees for accepted transactions
// alone, so the effective fields are there whenever fees are, while a submission also reports fees
// for transactions already in the mempool, which lack them.
std::vector<RPCResult> FeesDescription(bool effective_optional)
{
    return {
        {Type::AMOUNT, "base", "The transaction's own fee in " + std::string{COIN_NAME}},
        {Type::AMOUNT, "effective-feerate", effective_optional,
         "The fee rate in " + std::string{COIN_NAME} + "/kvB by which the transaction was judged"},
        {Type::ARR,
         "effective-includes",
         effective_optional,
         "The transactions whose fees and sizes make up that rate",
         {{Type::STR_HEX, "", "The transaction witness hash in hex"}}},
    };
}

// An accepted transaction, or one that was in the mempool before, which has no effective rate.
UniValue FeesToJSON(const MempoolAcceptResult& result)
{
    // The fee is dereferenced without a test, so callers must pass a result that carries one. They
    // do so by calling this just for ACCEPTED and MEMPOOL_ENTRY results.
    UniValue fees = UniValue::Object();
    fees.Add("base", AmountToUniv(*result.m_fee_paid));
    // Returning here keeps the dereferences of m_feerate_wtxids and m_feerate_used below away from
    // results that were not newly accepted.
    if (result.m_result_type != ResultType::ACCEPTED) return fees;
    UniValue includes = UniValue::Array();
    for (const uint256& wtxid : *result.m_feerate_wtxids) includes.Append(wtxid.ToString());
    // The rate can cover more than this transaction. If a parent of 200 vB paying 0 is judged with
    // a child of 200 vB paying 4000, the shared rate is 4000 over 400 vB, or 10000 per kvB, and
    // the list names both.
    fees.Add("effective-feerate", AmountToUniv(result.m_feerate_used->FeePerKvB()));
    fees.Add("effective-includes", std::move(includes));
    return fees;
}

// Runs validation in test mode, so nothing is added to the mempool. A lone transaction takes the
// single-transaction path, and its result is wrapped under its witness hash so that the caller
// reads one map in both cases.
PackageMempoolAcceptResult TestAcceptance(ChainstateManager& chainman, CTxMemPool& mempool,
                                          const Package& transactions)
{
    const UniqueLock lock{cs_main};
    if (transactions.size() > 1) {
        // No fee cap is passed down. AddTestVerdict applies it afterwards to each transaction,
        // which lets the reply tell a fee that is too high from a refusal by the mempool itself.
        return ProcessPackage(chainman.GetActiveChainstate(), mempool, transactions, /*test_accept=*/true,
                              /*client_max_feerate=*/{});
    }
    return {transactions[0]->GetWitnessHash(),
            chainman.SubmitTransaction(transactions[0], /*test_accept=*/true)};
}

// Adds the verdict. False when the transaction pays more than the caller allows.
bool AddTestVerdict(const MempoolAcceptResult& result, CFeeRatePerKvB max_feerate, UniValue& entry)
{
    // A test run must not come back with MEMPOOL_ENTRY. Without this check such a result would
    // fall through to the refusal branch and be reported as not allowed.
    NONFATAL_CHECK(result.m_result_type != ResultType::MEMPOOL_ENTRY);
    if (result.m_result_type == ResultType::ACCEPTED) {
        // The rate cap becomes an absolute fee for this size. At 10000 per kvB and 250 vB the cap
        // is 2500: a fee of 2500 is allowed, 2501 is not. A cap of 0 means no limit, so it has to
        // be tested before the comparison.
        const CAmount max_fee = max_feerate.FeeFor(*result.m_virtual_size);
        const bool allowed = max_fee == 0 || *result.m_fee_paid <= max_fee;
        entry.Add("allowed", allowed);
        if (allowed) {
            entry.Add("vsize", *result.m_virtual_size);
            entry.Add("fees", FeesToJSON(result));
        } else {
            entry.Add("reject-reason", "max-fee-exceeded");
        }
        return allowed;
    }
    entry.Add("allowed", false);
    const TxValidationState& state = result.m_tx_state;
    // Missing inputs get a fixed reason and no details, whereas other refusals pass on the
    // validation state's own wording. Clients may match on these strings, so they are part of the
    // interface.
    if (state.GetResult() == TxValidationResult::TX_INPUTS_MISSING) {
        entry.Add("reject-reason", "missing-inputs");
    } else {
        entry.Add("reject-reason", state.GetRejectReason());
        entry.Add("reject-details", state.ToString());
    }
    // True here does not mean accepted. It says that the fee cap was not the problem, so the
    // caller goes on to report the transactions that follow.
    return true;
}

// Parses the array before asking for the node, then builds one entry for each input in the given
// order. cs_main is held inside TestAcceptance and is already released when the JSON is built.
UniValue TestTransactions(const RPCCall& call, CFeeRatePerKvB max_feerate)
{
    const Package transactions = ReadTransactions(call["rawtxs"]);
    const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
    CTxMemPool& mempool = RequireMemPool(node);
    const PackageMempoolAcceptResult verdict = TestAcceptance(RequireChainman(node), mempool, transactions);

    UniValue results = UniValue::Array();
    bool too_dear = false; // what comes after it was not judged for its own sake
    for (const TransactionRef& tx : transactions) {
        UniValue entry = UniValue::Object();
        entry.Add("txid", tx->GetHash().ToString());
        entry.Add("wtxid", tx->GetWitnessHash().ToString());
        // A package failure concerns the whole list, so the same text is repeated in each entry,
        // next to whatever individual verdict exists.
        if (verdict.m_state.IsInvalid()) entry.Add("package-error", verdict.m_state.ToString());
        const auto found = verdict.m_tx_results.find(tx->GetWitnessHash());
        // Entries without a verdict keep their two hashes and have no "allowed" key. For A, B and
        // C all valid with B above the cap, A shows allowed true, B shows false with
        // max-fee-exceeded, and C shows just its hashes.
        if (!too_dear && found != verdict.m_tx_results.end()) {
            too_dear = !AddTestVerdict(found->second, max_feerate, entry);
        }
        results.Append(std::move(entry));
    }
    return results;
}

// Throws when the package did not come to a result. Gives "success", or what is wrong with it.
std::string PackageMessage(const PackageMempoolAcceptResult& verdict, const Package& transactions,
                           const CTxMemPool& mempool)
{
    // Must be called while the validation lock is still held, because the success case compares
    // the verdict with the present content of the mempool.
    switch (verdict.m_state.GetResult()) {
    case PackageValidationResult::PKG_UNSET:
        // Success is cross-checked: each transaction needs a result and must be present in the
        // mempool. The lookup is by txid, so a transaction whose twin with another witness is
        // already there also counts as present.
        NONFATAL_CHECK(verdict.m_tx_results.size() == transactions.size());
        for (const TransactionRef& tx : transactions) {
            NONFATAL_CHECK(mempool.exists(GenTxid::Txid(tx->GetHash())));
        }
        return "success";
    // Throwing here ends the call before anything is announced, unlike the policy and transaction
    // failures below, which become a message in a normal reply.
    case PackageValidationResult::PKG_POOL_ERROR:
        throw JSONRPCTxSubmitErrorObject(TxSubmitError::MEMPOOL_ERROR, verdict.m_state.GetRejectReason());
    case PackageValidationResult::PKG_POLICY:
    // These failures may be partial: some transactions can have entered the mempool while others
    // were refused. The text is returned instead of thrown so that the caller still announces and
    // reports those that got in.
    case PackageValidationResult::PKG_TX: break;
    }
    return verdict.m_state.ToString();
}

// Relays each package transaction that is now in the mempool, even when the package as a whole
// failed. It looks at the mempool rather than the verdict, so transactions that were there before
// the call are announced again as well.
void AnnounceAccepted(node::NodeContext& node, const Package& transactions,
                      const PackageMempoolAcceptResult& verdict, CTxMemPool& mempool)
{
    int announced = 0;
    for (const TransactionRef& tx : transactions) {
        if (!mempool.exists(GenTxid::Txid(tx->GetHash()))) continue;
        // Broadcasting does not take it for new any more.
        const auto result = verdict.m_tx_results.find(tx->GetWitnessHash());
        // New arrivals are registered as unbroadcast so that the node keeps trying until a peer
        // asks for them. Transactions that were already in the mempool are left as they were.
        if (result != verdict.m_tx_results.end() && result->second.m_result_type == ResultType::ACCEPTED) {
            mempool.AddUnbroadcastTx(tx->GetHash());
        }
        std::string error;
        // A max_fee of 0 switches off the fee check at this point, since the caller's cap was
        // already applied during validation.
        const TxSubmitError code = node::BroadcastTransaction(node, tx, error, /*max_fee=*/0, /*relay=*/true,
                                                              /*wait_for_listeners=*/true);
        // The exception replaces the whole JSON reply, so the count is the caller's sign of
        // progress: if the third broadcast fails, the message says 2 were sent. Transactions
        // already accepted stay in the mempool.
        if (code != TxSubmitError::OK) {
            throw JSONRPCTxSubmitErrorObject(
                code, tinyformat::formatString(
                          "transaction broadcast failed: %s (%d transactions were broadcast successfully)",
                          error, announced));
        }
        ++announced;
    }
}

// Takes a pointer because validation may stop before it reaches a transaction. Null gives the
// error "unevaluated", which keeps that case apart from a real rejection.
UniValue SubmissionToJSON(const CTransaction& tx, const MempoolAcceptResult* result)
{
    UniValue entry = UniValue::Object();
    entry.Add("txid", tx.GetHash().ToString());
    if (!result) {
        entry.Add("error", "unevaluated");
        return entry;
    }
    switch (result->m_result_type) {
    // The mempool holds the same txid with another witness, so the submitted version has no size
    // or fee of its own to report, just the witness hash of the one that was kept.
    case ResultType::OTHER_WITNESS_IN_MEMPOOL:
        entry.Add("other-wtxid", result->m_witness_in_pool->ToString());
        break;
    case ResultType::REJECTED: entry.Add("error", result->m_tx_state.ToString()); break;
    case ResultType::ACCEPTED:
    case ResultType::MEMPOOL_ENTRY:
        entry.Add("vsize", *result->m_virtual_size);
        entry.Add("fees", FeesToJSON(*result));
        break;
    }
    return entry;
}

UniValue PackageResultToJSON(std::string message, const PackageMempoolAcceptResult& verdict,
                             const Package& transactions)
{
    UniValue results = UniValue::Object();
    // A set, because several results may name the same replaced transaction and each txid should
    // appear once. The reply therefore lists them in hash order, not in order of replacement.
    std::set<uint256> replaced;
    for (const TransactionRef& tx : transactions) {
        const auto found = verdict.m_tx_results.find(tx->GetWitnessHash());
        // Points into the map owned by verdict, which outlives the loop, so no result is copied.
        const MempoolAcceptResult* result = found == verdict.m_tx_results.end() ? nullptr : &found->second;
        // A package that names a transaction twice is refused, and still has one result for it.
        results.Set(tx->GetWitnessHash().ToString(), SubmissionToJSON(*tx, result));
        if (!result) continue;
        for (const TransactionRef& old : result->m_replaced_txs) replaced.insert(old->GetHash());
    }
    UniValue replaced_txids = UniValue::Array();
    for (const uint256& txid : replaced) replaced_txids.Append(txid.ToString());

    UniValue reply = UniValue::Object();
    reply.Add("package_msg", std::move(message));
    reply.Add("tx-results", std::move(results));
    reply.Add("replaced-transactions", std::move(replaced_txids));
    return reply;
}

// Runs the checks in order of cost: decoding, burn limits and topology need nothing but the
// arguments, and only then are the node and its lock involved. Nothing has been submitted if one
// of these early checks throws.
UniValue SubmitTransactions(const RPCCall& call, CFeeRatePerKvB max_feerate, CAmount max_burn)
{
    const Package transactions = ReadTransactions(call["package"]);
    for (const TransactionRef& tx : transactions) CheckBurnedAmounts(*tx, max_burn);
    // A single transaction has no topology to check and is let through as a package of one.
    if (transactions.size() > 1 && !IsChildWithParentsTreePackage(transactions)) {
        throw JSONRPCTxSubmitErrorObject(
            TxSubmitError::INVALID_PACKAGE,
            "package topology disallowed. not child-with-parents or parents depend on each other.");
    }
    node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
    CTxMemPool& mempool = RequireMemPool(node);
    Chainstate& chainstate = RequireChainman(node).GetActiveChainstate();
    // A rate of zero stands for no limit, and has to become an empty optional. Passed on as a
    // value it would be a cap of zero, which a transaction paying any fee exceeds.
    const std::optional<CFeeRatePerKvB> cap =
        max_feerate == CFeeRatePerKvB{} ? std::nullopt : std::optional{max_feerate};
    std::string message;
    // The lambda limits cs_main to validation and the consistency checks while letting verdict be
    // const. The lock must be gone before AnnounceAccepted, which waits for listeners that can
    // need cs_main themselves. If PackageMessage throws, unwinding releases the lock too.
    const PackageMempoolAcceptResult verdict = [&] {
        const UniqueLock lock{cs_main};
        PackageMempoolAcceptResult result =
            ProcessPackage(chainstate, mempool, transactions, /*test_accept=*/false, cap);
        message = PackageMessage(result, transactions, mempool);
        return result;
    }();
    AnnounceAccepted(node, transactions, verdict, mempool);
    return PackageResultToJSON(std::move(message), verdict, transactions);
}

// Strict key checking refuses unknown fields as well as missing ones, so a misspelt key gives an
// error instead of being ignored.
COutPoint ReadOutpoint(const UniValue& output)
{
    CheckObjectKeyTypes(output, {{"txid", UniValue::Type::String}, {"vout", UniValue::Type::Number}},
                        /*allow_null=*/false, /*strict=*/true);
    const uint256 txid = ParseHashField(output, "txid");
    // Read as signed so that a negative number can be named in the error. Cast straight to
    // unsigned, -1 would turn into output 4294967295 and simply find no spender.
    const int32_t index = output["vout"].get_int<int32_t>();
    if (index < 0) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Invalid parameter, vout cannot be negative");
    }
    return {txid, static_cast<uint32_t>(index)};
}

// Parses the whole list first and locks afterwards, so malformed input never holds up the mempool.
// Results follow the order of the request, and a repeated outpoint is answered twice.
UniValue FindSpenders(const UniValue& outputs, const CTxMemPool& mempool)
{
    if (outputs.empty()) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Invalid parameter, outputs are missing");
    }
    std::vector<COutPoint> outpoints;
    for (const UniValue& output : outputs.get_array()) outpoints.push_back(ReadOutpoint(output));

    UniValue results = UniValue::Array();
    // One lock covers the whole loop, so all answers describe the same state of the mempool. It
    // also keeps the pointer from FindSpender valid while its hash is read.
    const UniqueLock lock{mempool.cs_mempool};
    for (const COutPoint& outpoint : outpoints) {
        UniValue result = UniValue::Object();
        result.Add("txid", outpoint.hash.ToString());
        result.Add("vout", outpoint.n);
        // An outpoint with no spender in the mempool has no "spendingtxid" key. That does not show
        // it is unspent, because the chain is not consulted.
        if (const CTransaction* spender = mempool.FindSpender(outpoint)) {
            result.Add("spendingtxid", spender->GetHash().ToString());
        }
        results.Append(std::move(result));
    }
    return results;
}

} // namespace

// Submits one transaction through BroadcastTransaction, which both offers it to the mempool and
// relays it. Errors come back as a code and a text, and are turned into an exception here.
RPCHelpMan sendrawtransaction()
{
    return {
        "sendrawtransaction",
        "\nSubmit a raw transaction (serialized, hex-encoded) to local node and network.\n"
        "\nThe transaction will be sent unconditionally to all peers, so using sendrawtransaction\n"
        "for manual rebroadcast may degrade privacy by leaking the transaction's origin, as\n"
        "nodes will normally not rebroadcast non-wallet transactions already in their mempool.\n"
        "\nA specific exception, RPC_TRANSACTION_ALREADY_IN_UTXO_SET, may throw if the transaction cannot be "
        "added to the mempool.\n"
        "\nRelated RPCs: createrawtransaction, signrawtransactionwithkey\n",
        {
            {"hexstring", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED,
             "The hex string of the raw transaction"},
            MaxFeeRateArgument(),
            MaxBurnAmountArgument(),
        },
        RPCResult{Type::STR_HEX, "", "The transaction hash in hex"},
        RPCExampleText{"\nCreate a transaction\n" +
                       FormatCliExample("createrawtransaction", R"("[{\"txid\" : \"mytxid\",\"vout\":0}]" )"
                                                                R"("{\"myaddress\":0.01}")") +
                       "Sign the transaction, and get back the hex\n" +
                       FormatCliExample("signrawtransactionwithwallet", "\"myhex\"") +
                       "\nSend the transaction (signed hex)\n" +
                       FormatCliExample("sendrawtransaction", "\"signedhex\"") + "\nAs a JSON-RPC call\n" +
                       FormatRpcCurlExample("sendrawtransaction", "\"signedhex\"")},
        [](const RPCCall& call) -> UniValue {
            const CAmount max_burn = AmountFromUniValue(call["maxburnamount"]);
            CMutableTransaction draft;
            if (!DecodeTransactionHex(draft, call.ArgOrDefault<std::string>("hexstring"))) {
                throw JSONRPCErrorObject(RPC_DESERIALIZATION_ERROR,
                                         "TX decode failed. Make sure the tx has at least one input.");
            }
            const TransactionRef tx = MakeTransactionRef(std::move(draft));
            CheckBurnedAmounts(*tx, max_burn);
            // The broadcast call takes an absolute fee, so the rate is multiplied by the size:
            // 20000 per kvB at 150 vB gives a limit of 3000. The two zeros leave signature
            // operations out of the size. A rate of 0 yields 0, which means no limit.
            const CAmount max_fee =
                FeeRateFromUniValue(call["maxfeerate"]).FeeFor(GetTxVirtualSize(*tx, 0, 0));
            std::string error;
            const TxSubmitError code =
                node::BroadcastTransaction(EnsureAnyNodeContext(call.request.context), tx, error, max_fee,
                                           /*relay=*/true, /*wait_for_listeners=*/true);
            if (code != TxSubmitError::OK) throw JSONRPCTxSubmitErrorObject(code, error);
            // Returns the txid, which does not cover witness data, so resubmitting the same
            // transaction with another witness gives the same value.
            return tx->GetHash().ToString();
        },
    };
}

// The optional fields follow the branches of AddTestVerdict and TestTransactions. A key added or
// dropped there must be changed in this result description as well.
RPCHelpMan testmempoolaccept()
{
    return {
        "testmempoolaccept",
        "\nTells whether the mempool would accept raw transactions (serialized, hex-encoded), without "
        "submitting them.\n"
        "\nSeveral transactions are judged as a package: parents must come before their children, and no two "
        "of them may spend the same output.\n"
        "\nSee sendrawtransaction to submit a transaction.\n",
        {
            {"rawtxs",
             RPCArg::Type::ARR,
             RPCArg::Presence::REQUIRED,
             "An array of hex strings of raw transactions.",
             {{"rawtx", RPCArg::Type::STR_HEX, RPCArg::Presence::OPTIONAL_NO_DEFAULT, ""}}},
            MaxFeeRateArgument(),
        },
        RPCResult{
            Type::ARR,
            "",
            "One result for each transaction, in the order given.",
            {{Type::OBJ,
              "",
              "",
              {
                  {Type::STR_HEX, "txid", "The transaction hash in hex"},
                  {Type::STR_HEX, "wtxid", "The transaction witness hash in hex"},
                  {Type::STR, "package-error", true, "Why the package as a whole was refused"},
                  {Type::BOOL, "allowed", true,
                   "Whether the mempool would take the transaction at no more than maxfeerate; absent when "
                   "it was not fully validated"},
                  {Type::NUM, "vsize", true, "The virtual transaction size (only when 'allowed' is true)"},
                  {Type::OBJ, "fees", true, "What it pays (only when 'allowed' is true)",
                   FeesDescription(/*effective_optional=*/false)},
                  {Type::STR, "reject-reason", true,
                   "Why the transaction is refused (only when 'allowed' is false)"},
                  {Type::STR, "reject-details", true, "The same with all that is known"},
              }}}},
        RPCExampleText{FormatCliExample("testmempoolaccept", R"('["signedhex"]')") +
                       FormatRpcCurlExample("testmempoolaccept", R"(["signedhex"])")},
        [](const RPCCall& call) { return TestTransactions(call, FeeRateFromUniValue(call["maxfeerate"])); },
    };
}

// The reply is an object keyed by witness hash, not an array, so clients look results up by wtxid
// instead of by position. A refused package still gives a normal reply, and package_msg has to be
// read to notice it.
RPCHelpMan submitpackage()
{
    return {
        "submitpackage",
        "\nOffers a transaction together with its unconfirmed parents to the mempool, so that the child can "
        "pay for them.\n"
        "\nWhatever passes stays in the mempool and is relayed, even if the rest is refused.\n",
        {
            {"package",
             RPCArg::Type::ARR,
             RPCArg::Presence::REQUIRED,
             "An array of raw transactions.\n"
             "The package must solely consist of a child transaction and all of its unconfirmed parents, if "
             "any. None of the parents may depend on each other.\n"
             "The package must be topologically sorted, with the child being the last element in the array.",
             {{"rawtx", RPCArg::Type::STR_HEX, RPCArg::Presence::OPTIONAL_NO_DEFAULT, ""}}},
            MaxFeeRateArgument(),
            MaxBurnAmountArgument(),
        },
        RPCResult{
            Type::OBJ,
            "",
            "",
            {
                {Type::STR, "package_msg",
                 "The transaction package result message. \"success\" indicates all transactions were "
                 "accepted into or are already in the mempool."},
                {Type::OBJ_MAP,
                 "tx-results",
                 "transaction results keyed by wtxid",
                 {{Type::OBJ,
                   "wtxid",
                   "transaction wtxid",
                   {
                       {Type::STR_HEX, "txid", "The transaction hash in hex"},
                       {Type::STR_HEX, "other-wtxid", true,
                        "The wtxid of a different transaction with the same txid but different witness found "
                        "in the mempool. This means the submitted transaction was ignored."},
                       {Type::NUM, "vsize", true, "Sigops-adjusted virtual transaction size."},
                       {Type::OBJ, "fees", true, "Transaction fees",
                        FeesDescription(/*effective_optional=*/true)},
                       {Type::STR, "error", true,
                        "The transaction error string, if it was rejected by the mempool"},
                   }}}},
                {Type::ARR,
                 "replaced-transactions",
                 "List of txids of replaced transactions",
                 {{Type::STR_HEX, "", "The transaction id"}}},
            }},
        RPCExampleText{FormatCliExample("submitpackage", R"('["raw-parent-tx-1", "raw-child-tx"]')") +
                       FormatRpcCurlExample("submitpackage", R"(["raw-parent-tx-1", "raw-child-tx"])")},
        [](const RPCCall& call) {
            // Both limits are converted before the package is touched, so an invalid amount is
            // reported ahead of any decoding error.
            return SubmitTransactions(call, FeeRateFromUniValue(call["maxfeerate"]),
                                      AmountFromUniValue(call["maxburnamount"]));
        },
    };
}

// Needs just the mempool, not the chainstate, so cs_main is not taken here and the lookup does not
// wait for block validation to let go of it.
RPCHelpMan gettxspendingprevout()
{
    return {
        "gettxspendingprevout",
        "\nTells for each given output which transaction in the mempool spends it.\n",
        {{"outputs",
          RPCArg::Type::ARR,
          RPCArg::Presence::REQUIRED,
          "The outputs to look for",
          {{"",
            RPCArg::Type::OBJ,
            RPCArg::Presence::OPTIONAL_NO_DEFAULT,
            "",
            {
                {"txid", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED, "The transaction id"},
                {"vout", RPCArg::Type::NUM, RPCArg::Presence::REQUIRED, "The output number"},
            }}}}},
        ListResult({
            {Type::STR_HEX, "txid", "The transaction id of the output"},
            {Type::NUM, "vout", "The output number"},
            {Type::STR_HEX, "spendingtxid", true,
             "The id of the transaction that spends the output, if there is one"},
        }),
        RPCExampleText{FormatCliExample("gettxspendingprevout", R"("[{\"txid\":\"mytxid\",\"vout\":3}]")") +
                       FormatRpcCurlExample("gettxspendingprevout", R"([{"txid":"mytxid","vout":3}])")},
        [](const RPCCall& call) {
            return FindSpenders(call["outputs"], RequireAnyMemPool(call.request.context));
        },
    };
}
