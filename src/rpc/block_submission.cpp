/*
 * Takes blocks and headers in over RPC and hands them to validation, and passes merge-mining
 * requests on to the merged miner. A submitted block is decoded, completed and processed while a
 * temporary listener waits for the verdict on its hash, which then becomes the reply. A header
 * goes a shorter way: its parent must be known, and a failure is thrown instead of returned. For
 * merged mining, createauxblock comes first, and submitauxblock later names the block by its hash.
 */
#include "address/address_text.h"
#include "codec/hex_decoding.h"
#include "interfaces/aux_block_description.h"
#include "kernel/validation_signals.h"
#include "node/node_context.h"
#include "rpc/framework/help_text.h"
#include "rpc/merged_mining.h"
#include "rpc/mining.h"
#include "rpc/node_access.h"
#include "util/checks.h"
#include "validation/chainstate_manager.h"

#include <memory>
#include <optional>
#include <string>

namespace {

using Type = RPCResult::Type;

// Hears what validation thinks of one block.
class submitblock_StateCatcher final : public CValidationInterface
{
public:
    explicit submitblock_StateCatcher(const uint256& hash) : m_hash{hash} {}

    void BlockChecked(const CBlock& block, const BlockValidationState& state) override
    {
        // Other blocks may be checked while this listener is registered; their verdicts are
        // dropped.
        if (block.GetHash() != m_hash) return;
        // After a failure, a later verdict on the same hash still replaces the stored one, while a
        // success stays.
        const UniqueLock lock{m_mutex};
        // A spoilt copy that a peer sends afterwards says nothing about the block.
        if (!m_state || !m_state->IsValid()) m_state = state;
    }
    // None when the block was not checked.
    std::optional<BlockValidationState> State() const
    {
        // The caller gets a copy made under the lock and can read it without holding m_mutex.
        const UniqueLock lock{m_mutex};
        return m_state;
    }

private:
    const uint256 m_hash;
    mutable Mutex m_mutex; // a peer may send the same block
    std::optional<BlockValidationState> m_state GUARDED_BY(m_mutex);
};

// Gives the reply in the terms of BIP 22. Text that cannot be decoded throws, while a rejected
// block is an ordinary return value.
UniValue SubmitBlock(ChainstateManager& chainman, const std::string& hex)
{
    const auto block = std::make_shared<CBlock>();
    if (!DecodeBlockHex(*block, hex)) {
        throw JSONRPCErrorObject(RPC_DESERIALIZATION_ERROR, "Block decode failed");
    }
    // Has to happen before processing, while the block may still be changed. It needs the parent's
    // index entry; with an unknown parent the step is skipped and ProcessNewBlock judges the block
    // as it came.
    if (const CBlockIndex* parent = FindBlock(chainman, block->hashPrevBlock))
        chainman.AddWitnessNonce(*block, parent);

    const auto catcher = std::make_shared<submitblock_StateCatcher>(block->GetHash());
    ValidationSignals& signals = *NONFATAL_CHECK(chainman.GetSignals());
    // Registered before processing starts, or the verdict could be missed, and removed once the
    // call is over. The signals share ownership of the catcher, so it does not vanish under a
    // callback.
    signals.RegisterSharedValidationInterface(catcher);
    bool new_block = false;
    const bool accepted =
        chainman.ProcessNewBlock(block, /*force_processing=*/true, /*min_pow_checked=*/true, &new_block);
    signals.UnregisterSharedValidationInterface(catcher);

    // Comes before the look at the verdict, because a block that was already there may not be
    // checked again and then leaves no state.
    if (accepted && !new_block) return "duplicate";
    if (const std::optional<BlockValidationState> state = catcher->State()) return BlockStateToJSON(*state);
    // No verdict came for this hash, so neither success nor a reason can be reported.
    return "inconclusive";
}

void SubmitHeader(ChainstateManager& chainman, const std::string& hex)
{
    CBlockHeader header;
    if (!DecodeBlockHeaderHex(header, hex)) {
        throw JSONRPCErrorObject(RPC_DESERIALIZATION_ERROR, "Block header decode failed");
    }
    // Tested ahead of validation so that the message can name the missing parent.
    if (!FindBlock(chainman, header.hashPrevBlock)) {
        throw JSONRPCErrorObject(RPC_VERIFY_ERROR, "Must submit previous header (" +
                                                       header.hashPrevBlock.ToString() + ") first");
    }
    BlockValidationState state;
    chainman.ProcessNewBlockHeaders({&header, 1}, /*min_pow_checked=*/true, state);
    // The state alone decides; the return value of the call above is not used.
    if (state.IsValid()) return;
    // An error state means that processing itself failed, so its full text is given. Otherwise the
    // header broke a rule and the reject reason says which.
    throw JSONRPCErrorObject(RPC_VERIFY_ERROR, state.IsError() ? state.ToString() : state.GetRejectReason());
}

} // namespace

RPCHelpMan submitblock()
{
    return {
        "submitblock",
        "\nSubmits a new block to the network.\n",
        {
            {"hexdata", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED, "The block, hex-encoded"},
            {"dummy", RPCArg::Type::STR, RPCArg::DefaultText{"ignored"},
             "A value that BIP 22 asks for. It is ignored."},
        },
        {
            RPCResult{"If the block was accepted", Type::NULL_VALUE, "", ""},
            RPCResult{"Otherwise", Type::STR, "", "Why it was not, according to BIP22"},
        },
        BothExamples("submitblock", "\"mydata\""),
        [](const RPCCall& call) {
            return SubmitBlock(RequireAnyChainman(call.request.context),
                               call.ArgOrDefault<std::string>("hexdata"));
        },
    };
}

RPCHelpMan submitheader()
{
    return {
        "submitheader",
        "\nAdds a header to the known ones, as a possible chain tip, if it is valid. Throws when it is "
        "not.\n",
        {
            {"hexdata", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED, "The block header, hex-encoded"},
        },
        RPCResult{Type::NULL_VALUE, "", "None"},
        BothExamples("submitheader", "\"aabbcc\""),
        [](const RPCCall& call) -> UniValue {
            SubmitHeader(RequireAnyChainman(call.request.context), call.ArgOrDefault<std::string>("hexdata"));
            return {};
        },
    };
}

RPCHelpMan createauxblock()
{
    return {
        "createauxblock",
        "\nCreates a new block and returns information required to merge-mine it.\n",
        {
            {"address", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
             "Payout address for the coinbase transaction"},
        },
        ObjectResult(interfaces::DescribeAuxBlock()),
        BothExamples("createauxblock", "\"address\""),
        [](const RPCCall& call) {
            const TxDestination destination = ParseAddress(call.ArgOrDefault<std::string>("address"));
            // Tested before the merged miner is looked up, so a bad address is reported first and
            // no block is created for it.
            if (!DestinationHasAddress(destination)) {
                throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY,
                                         "Error: Invalid coinbase payout address");
            }
            return RequireMergedMiner(EnsureAnyNodeContext(call.request.context))
                .createAuxBlock(ScriptForDestination(destination));
        },
    };
}

RPCHelpMan submitauxblock()
{
    return {
        "submitauxblock",
        "\nSubmits a solved auxpow for a block that was previously created by 'createauxblock'.\n",
        {
            {"hash", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED, "Hash of the block to submit"},
            {"auxpow", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED, "Serialised auxpow found"},
        },
        RPCResult{Type::BOOL, "", "whether the submitted block was correct"},
        RPCExampleText{FormatCliExample("submitauxblock", "\"hash\" \"serialised auxpow\"") +
                       FormatRpcCurlExample("submitauxblock", "\"hash\", \"serialised auxpow\"")},
        [](const RPCCall& call) -> UniValue {
            // Both arguments go on as hex text, undecoded here.
            return RequireMergedMiner(EnsureAnyNodeContext(call.request.context))
                .submitAuxBlock(call.ArgOrDefault<std::string>("hash"),
                                call.ArgOrDefault<std::string>("auxpow"));
        },
    };
}
