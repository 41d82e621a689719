/*
 * Hands out merge-mining blocks that pay to the calling wallet and takes solved ones back.
 * CreateBlock asks the cache for the wallet's payout script, has the block made and notes its
 * hash; SubmitBlock reports an accepted hash to the cache. That report makes the next request for
 * a block try for a fresh address. One cache serves the whole process, keyed by wallet name, and
 * its mutex is taken before a wallet's.
 */
#include "interfaces/aux_block_description.h"
#include "interfaces/chain_interface.h"
#include "rpc/framework/help_text.h"
#include "util/locks.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/wallet.h"

#include <map>
#include <memory>
#include <set>
#include <stdexcept>
#include <string>
#include <string_view>

namespace wallet {

namespace {

using Type = RPCResult::Type;

// The wallet is held weakly, so that the cache doesn't keep an unloaded one alive. The hashes are
// those of blocks paying to this payout_script, so an accepted hash shows that this very address
// has been used.
struct MiningPayoutEntry {
    std::weak_ptr<CWallet> wallet;
    CScript payout_script;
    std::set<std::string> block_hashes;
    bool block_found{false};
};

// To which address each wallet mines: the same one until a block has been found for it. Miners ask all the
// time, so the common case must not touch the wallet.
class MiningPayoutCache
{
public:
    CScript ScriptFor(const WalletRef& wallet)
    {
        const UniqueLock lock{m_mutex};
        const auto found = m_entries.find(wallet->GetName());
        // An entry under the right name may stem from a different wallet. It then counts as
        // unknown, so that its script isn't handed out even when no new address can be made.
        const bool known = found != m_entries.end() && BelongsTo(found->second, wallet);
        if (known && !found->second.block_found) return found->second.payout_script;
        const auto destination = wallet->GetNewP2QRDestination("");
        if (destination) {
            const CScript script = ScriptForDestination(*destination);
            // The whole entry is replaced: the hashes noted for the old script go, and block_found
            // falls back to false. A late acceptance of an older block then doesn't use up the new
            // address.
            m_entries[wallet->GetName()] = {wallet, script, {}};
            return script;
        }
        // A locked wallet cannot make the next address: it goes on with the old one.
        if (known) return found->second.payout_script;
        throw JSONRPCErrorObject(RPC_WALLET_KEYPOOL_RAN_OUT, "Failed to generate mining address: " +
                                                                 OutcomeErrorText(destination).untranslated);
    }
    void NoteBlock(const CWallet& wallet, const CScript& payout_script, const std::string& hash)
    {
        const UniqueLock lock{m_mutex};
        const auto found = m_entries.find(wallet.GetName());
        // The mutex was free while the block was made, so another request may have moved the entry
        // on to a new script. The hash is then dropped.
        if (found != m_entries.end() && found->second.payout_script == payout_script)
            found->second.block_hashes.insert(hash);
    }
    void NoteAcceptedBlock(const CWallet& wallet, const std::string& hash)
    {
        const UniqueLock lock{m_mutex};
        const auto found = m_entries.find(wallet.GetName());
        if (found != m_entries.end() && found->second.block_hashes.contains(hash))
            found->second.block_found = true;
    }

private:
    // Another wallet may have got the name of one that was unloaded.
    static bool BelongsTo(MiningPayoutEntry& entry, const WalletRef& wallet)
    {
        // A mismatch doesn't settle it, since a wallet that is loaded again is a new object. If it
        // owns the script, the entry is kept and tied to that object, which spares the next call
        // the look into the wallet.
        if (entry.wallet.lock() == wallet) return true;
        const UniqueLock lock{wallet->m_wallet_mutex};
        if (wallet->IsMine(entry.payout_script) == ISMINE_NO) return false;
        entry.wallet = wallet;
        return true;
    }

    Mutex m_mutex; // before the wallets'
    std::map<std::string, MiningPayoutEntry> m_entries GUARDED_BY(m_mutex);
};

MiningPayoutCache& PayoutCache()
{
    static MiningPayoutCache cache;
    return cache;
}

UniValue CreateBlock(const WalletRef& wallet)
{
    const CScript payout_script = PayoutCache().ScriptFor(wallet);
    UniValue block = wallet->chain().mergedMiner().createAuxBlock(payout_script);
    PayoutCache().NoteBlock(*wallet, payout_script, block["hash"].get_str());
    return block;
}

UniValue SubmitBlock(const CWallet& wallet, const std::string& hash, const std::string& auxpow)
{
    const bool accepted = wallet.chain().mergedMiner().submitAuxBlock(hash, auxpow);
    // A rejected block changes nothing, so the wallet keeps its address.
    if (accepted) PayoutCache().NoteAcceptedBlock(wallet, hash);
    return accepted;
}

UniValue GetAuxBlock(const RPCCall& call)
{
    const size_t count = call.request.params.size();
    // Both arguments or neither: one alone gets the help text.
    if (count != 0 && count != 2) throw std::runtime_error{call.method.HelpText()};
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    if (wallet->IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS)) {
        throw JSONRPCErrorObject(RPC_WALLET_ERROR, "Error: Private keys are disabled for this wallet");
    }
    if (count == 0) return CreateBlock(wallet);
    return SubmitBlock(*wallet, call["hash"].get_str(), call["auxpow"].get_str());
}

} // namespace

RPCHelpMan getauxblock()
{
    return {
        "getauxblock",
        "\nCreates or submits a merge-mined block.\n"
        "\nWithout arguments, creates a new block and returns information\n"
        "required to merge-mine it.  With arguments, submits a solved\n"
        "auxpow for a previously returned block.\n",
        {
            {"hash", RPCArg::Type::STR_HEX, RPCArg::Presence::OPTIONAL_NO_DEFAULT,
             "Hash of the block to submit"},
            {"auxpow", RPCArg::Type::STR_HEX, RPCArg::Presence::OPTIONAL_NO_DEFAULT,
             "Serialised auxpow found"},
        },
        {
            RPCResult{"without arguments", Type::OBJ, "", "", interfaces::DescribeAuxBlock()},
            RPCResult{"with arguments", Type::BOOL, "", "whether the submitted block was correct"},
        },
        RPCExampleText{FormatCliExample("getauxblock", "") +
                       FormatCliExample("getauxblock", R"("hash" "serialised auxpow")") +
                       FormatRpcCurlExample("getauxblock", "")},
        GetAuxBlock,
    };
}

} // namespace wallet
