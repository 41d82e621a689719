/*
 * Builds the descriptions of results and arguments that RPC methods for blocks, chain state and
 * output scans show in their help. The functions read no node state; each returns a fresh tree of
 * nested descriptions for a method to place in its own. Those that return a vector supply the
 * members of an object whose name and type the caller chooses. The keys, types and optional marks
 * have to agree with the JSON the methods really produce, so a change to either side needs the
 * same change on the other.
 */
#include "rpc/block_descriptions.h"

#include "primitives/amount.h"
#include "rpc/framework/address_description.h"

#include <string>

using Type = RPCResult::Type;

// Marked optional so that a block without this object still fits the description. The ELLIPSIS
// entries refer to formats described elsewhere, which saves repeating the transaction fields and
// keeps the parent header from nesting a full header description inside a header's own.
RPCResult AuxPowResultDescription()
{
    return {Type::OBJ,
            "auxpow",
            /*is_optional=*/true,
            "The auxpow object attached to this block",
            {
                {Type::OBJ,
                 "tx",
                 "The parent chain coinbase tx of this auxpow",
                 {{Type::ELLIPSIS, "", "Same format as for decoded raw transactions"}}},
                {Type::ARR,
                 "merklebranch",
                 "Merkle branch of the parent coinbase",
                 {{Type::STR_HEX, "", "The Merkle branch hash"}}},
                {Type::NUM, "chainindex", "Index in the auxpow Merkle tree"},
                {Type::ARR,
                 "chainmerklebranch",
                 "Branch in the auxpow Merkle tree",
                 {{Type::STR_HEX, "", "The Merkle branch hash"}}},
                {Type::OBJ,
                 "parentblock",
                 "The header of the parent block",
                 {{Type::ELLIPSIS, "", "Same format as for the header of this block"}}},
            }};
}

// An array is described by its element, so the single nameless object here stands for each input.
// The ELLIPSIS covers the fields known from verbosity 2, leaving "prevout" as the addition; it is
// optional because the spent output is known only from undo data.
RPCResult PrevoutInputResultDescription()
{
    return {Type::ARR,
            "vin",
            "",
            {{Type::OBJ,
              "",
              "",
              {
                  {Type::ELLIPSIS, "", "The same output as verbosity = 2"},
                  {Type::OBJ,
                   "prevout",
                   /*is_optional=*/true,
                   "(Only if undo information is available)",
                   {
                       {Type::BOOL, "generated", "Coinbase or not"},
                       {Type::NUM, "height", "The height of the prevout"},
                       {Type::AMOUNT, "value", std::string{"The value in "} + COIN_NAME},
                       {Type::OBJ, "scriptPubKey", "", ScriptPubKeyToJSON()},
                   }},
              }}}};
}

// The object and its members are optional on different grounds. With status "started" all five
// members are described; with "locked_in" the object remains but "threshold" and "possible" are
// absent; with "defined", "active" or "failed" the whole object is left out.
static RPCResult DeploymentStatisticsDescription()
{
    return {
        Type::OBJ,
        "statistics",
        /*is_optional=*/true,
        "numeric statistics about signalling for a softfork (only for \"started\" and \"locked_in\" status)",
        {
            {Type::NUM, "period", "the length in blocks of the signalling period"},
            {Type::NUM, "threshold", /*is_optional=*/true,
             "the number of blocks with the version bit set required to activate the feature (only for "
             "\"started\" status)"},
            {Type::NUM, "elapsed", "the number of blocks elapsed since the beginning of the current period"},
            {Type::NUM, "count", "the number of blocks with the version bit set in the current period"},
            {Type::BOOL, "possible", /*is_optional=*/true,
             "returns false if there are not enough blocks left in this period to pass activation threshold "
             "(only for \"started\" status)"},
        }};
}

// One list covers both deployment types, so the members that depend on type or status are
// optional. A "buried" deployment has "height" and no "bip9" object. A "bip9" one that is
// "started" has the object with its statistics but no "height", which appears once it is "active".
std::vector<RPCResult> DeploymentResultDescription()
{
    return {
        {Type::STR, "type", "one of \"buried\", \"bip9\""},
        {Type::NUM, "height", /*is_optional=*/true,
         "height of the first block which the rules are or will be enforced (only for \"buried\" type, or "
         "\"bip9\" type with \"active\" status)"},
        {Type::BOOL, "active", "true if the rules are enforced for the mempool and the next block"},
        {Type::OBJ,
         "bip9",
         /*is_optional=*/true,
         "status of bip9 softforks (only for \"bip9\" type)",
         {
             {Type::NUM, "bit", /*is_optional=*/true,
              "the bit (0-28) in the block version field used to signal this softfork (only for \"started\" "
              "and \"locked_in\" status)"},
             {Type::TIMESTAMP, "start_time",
              "the minimum median time past of a block at which the bit gains its meaning"},
             {Type::TIMESTAMP, "timeout",
              "the median time past of a block at which the deployment is considered failed if not yet "
              "locked in"},
             {Type::NUM, "min_activation_height",
              "minimum height of blocks for which the rules may be enforced"},
             {Type::STR, "status",
              "status of deployment at specified block (one of \"defined\", \"started\", \"locked_in\", "
              "\"active\", \"failed\")"},
             {Type::NUM, "since", "height of the first block to which the status applies"},
             {Type::STR, "status_next", "status of deployment at the next block"},
             DeploymentStatisticsDescription(),
             {Type::STR, "signalling", /*is_optional=*/true,
              "indicates blocks that signalled with a # and blocks that did not with a -"},
         }},
    };
}

// These are the members for one chainstate, without an enclosing object, so a caller can list them
// under a name of its own. Only "snapshot_blockhash" is optional: it is missing from a chainstate
// not built on a snapshot, while "validated" is present either way and is false until the snapshot
// has been checked.
std::vector<RPCResult> ChainstateResultDescription()
{
    return {
        {Type::NUM, "blocks", "number of blocks in this chainstate"},
        {Type::STR_HEX, "bestblockhash", "blockhash of the tip"},
        {Type::STR_HEX, "bits", "nBits: compact representation of the block difficulty target"},
        {Type::STR_HEX, "target", "The difficulty target"},
        {Type::NUM, "difficulty", "difficulty of the tip"},
        {Type::NUM, "verificationprogress", "progress towards the network tip"},
        {Type::STR_HEX, "snapshot_blockhash", /*is_optional=*/true,
         "the base block of the snapshot this chainstate is based on, if any"},
        {Type::NUM, "coins_db_cache_bytes", "size of the coinsdb cache"},
        {Type::NUM, "coins_tip_cache_bytes", "size of the coinstip cache"},
        {Type::BOOL, "validated",
         "whether the chainstate is fully validated. True if all blocks in the chainstate were validated, "
         "false if the chain is based on a snapshot and the snapshot has not yet been validated."},
    };
}

// The action words are repeated in the conditions of the scan results below, "abort" in one and
// "status" in two. Renaming an action here means changing those texts too.
RPCArg ScanActionArgument()
{
    return {"action", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
            "The action to execute\n"
            "\"start\" for starting a scan\n"
            "\"abort\" for aborting the current scan (returns true when abort was successful)\n"
            "\"status\" for progress report (in %) of the current scan"};
}

// The array as a whole may be left out because aborting and asking for status need no objects;
// that "start" requires it is stated in the text, not by the presence mark.
RPCArg ScanObjectsArgument()
{
    using Arg = RPCArg::Type;
    constexpr auto OMITTED = RPCArg::Presence::OPTIONAL_NO_DEFAULT;
    // The two inner entries are alternatives for one element, not a fixed pair: a plain descriptor
    // string, or an object in which "desc" is required and "range" falls back to 1000. The
    // one-line form replaces this nesting with a short placeholder in the usage summary.
    return {"scanobjects",
            Arg::ARR,
            OMITTED,
            "Array of scan objects. Required for \"start\" action\n"
            "Every scan object is either a string descriptor or an object:",
            {
                {"descriptor", Arg::STR, OMITTED, "An output descriptor"},
                {"",
                 Arg::OBJ,
                 OMITTED,
                 "An object with output descriptor and metadata",
                 {
                     {"desc", Arg::STR, RPCArg::Presence::REQUIRED, "An output descriptor"},
                     {"range", Arg::RANGE, RPCArg::Default{1000},
                      "The range of HD chain indexes to explore (either end or [begin,end])"},
                 }},
            },
            {.oneline_description = "[scanobjects,...]"}};
}

// The first string is the condition under which this result applies, which lets one method list
// several results. True means that the abort was requested, so a client that needs the scan to
// have ended must still wait for it.
RPCResult ScanAbortResult()
{
    return {"when action=='abort'", Type::BOOL, "success",
            "True if scan will be aborted (not necessarily before this RPC returns), or false if there is no "
            "scan to abort"};
}

// Shares the "status" action with the idle result below; a client tells them apart by type, an
// object while a scan runs and null otherwise.
RPCResult ScanProgressResult()
{
    return {"when action=='status' and a scan is currently in progress",
            Type::OBJ,
            "",
            "",
            {{Type::NUM, "progress", "Approximate percent complete"}}};
}

// Null covers both a scan that has finished and one that was never started, so this reply alone
// cannot confirm completion.
RPCResult ScanIdleResult()
{
    return {"when action=='status' and no scan is in progress - possibly already completed", Type::NULL_VALUE,
            "", ""};
}
