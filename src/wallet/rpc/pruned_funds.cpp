// Single transactions in and out of a wallet whose node has no old blocks any more.
#include "codec/hex_decoding.h"
#include "filters/merkle_block.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "serialize/streams.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace wallet {

namespace {

using Type = RPCResult::Type;
using Presence = RPCArg::Presence;

[[noreturn]] void RefuseProof(const char* message)
{
    throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, message);
}

struct ProvenTransactions {
    uint256 block_hash;
    std::vector<uint256> txids;
    std::vector<uint32_t> positions;
};

ProvenTransactions ReadProof(const UniValue& proof)
{
    DataStream stream{ParseHexValue(proof, "proof")};
    MerkleBlock block;
    stream >> block;
    ProvenTransactions proven{block.header.GetHash(), {}, {}};
    if (block.tree.ExtractMatches(proven.txids, proven.positions) != block.header.hashMerkleRoot) {
        RefuseProof("Something wrong with merkleblock");
    }
    return proven;
}

// Where the proof's block stands in the chain that the wallet has seen.
int RequireSeenBlock(const CWallet& wallet, const uint256& block_hash)
{
    int height = 0;
    if (!wallet.HasLastBlock() ||
        !wallet.chain().findAncestorWithHash(wallet.GetLastBlockHash(), block_hash,
                                             FoundBlock().height(height)) ||
        height > wallet.GetLastBlockHeight()) {
        RefuseProof("Block not found in chain");
    }
    return height;
}

UniValue ImportPrunedFunds(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    CMutableTransaction decoded;
    if (!DecodeTransactionHex(decoded, call.ArgOrDefault<std::string>("rawtransaction"))) {
        throw JSONRPCErrorObject(RPC_DESERIALIZATION_ERROR,
                                 "TX decode failed. Make sure the tx has at least one input.");
    }
    const TransactionRef tx = MakeTransactionRef(std::move(decoded));
    const ProvenTransactions proven = ReadProof(call["txoutproof"]);

    const UniqueLock lock{wallet->m_wallet_mutex};
    const int height = RequireSeenBlock(*wallet, proven.block_hash);
    const auto match = std::ranges::find(proven.txids, tx->GetHash());
    if (match == proven.txids.end()) RefuseProof("Transaction given doesn't exist in proof");
    if (!wallet->TransactionHasOwnOutput(*tx)) {
        RefuseProof("No addresses in wallet correspond to included transaction");
    }
    const uint32_t position = proven.positions[match - proven.txids.begin()];
    if (!wallet->AddToWallet(tx, TxConfirmed{proven.block_hash, height, static_cast<int32_t>(position)})) {
        throw JSONRPCErrorObject(RPC_WALLET_ERROR, "Error adding transaction to wallet");
    }
    return {};
}

UniValue RemovePrunedFunds(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    const UniqueLock lock{wallet->m_wallet_mutex};
    const auto removed = wallet->RemoveTxs({ParseHashValue(call["txid"], "txid")});
    if (!removed) throw JSONRPCErrorObject(RPC_WALLET_ERROR, OutcomeErrorText(removed).untranslated);
    return {};
}

} // namespace

RPCHelpMan importprunedfunds()
{
    return {
        "importprunedfunds",
        "\nImports funds without rescan. Corresponding address or script must previously be included in "
        "wallet. Aimed towards pruned wallets. The end-user is responsible to import additional transactions "
        "that subsequently spend the imported outputs or rescan after the point in the blockchain the "
        "transaction is included.\n",
        {
            {"rawtransaction", RPCArg::Type::STR_HEX, Presence::REQUIRED,
             "A raw transaction in hex funding an already-existing address in wallet"},
            {"txoutproof", RPCArg::Type::STR_HEX, Presence::REQUIRED,
             "The hex output from gettxoutproof that contains the transaction"},
        },
        RPCResult{Type::NULL_VALUE, "", ""},
        RPCExampleText{""},
        ImportPrunedFunds,
    };
}

RPCHelpMan removeprunedfunds()
{
    const std::string txid = "\"" + std::string(64, '1') + "\"";
    return {
        "removeprunedfunds",
        "\nDeletes the specified transaction from the wallet. Meant for use with pruned wallets and as a "
        "companion to importprunedfunds. This will affect wallet balances.\n",
        {{"txid", RPCArg::Type::STR_HEX, Presence::REQUIRED,
          "The hex-encoded id of the transaction you are deleting"}},
        RPCResult{Type::NULL_VALUE, "", ""},
        RPCExampleText{FormatCliExample("removeprunedfunds", txid) + "\nAs a JSON-RPC call\n" +
                       FormatRpcCurlExample("removeprunedfunds", txid)},
        RemovePrunedFunds,
    };
}

} // namespace wallet
