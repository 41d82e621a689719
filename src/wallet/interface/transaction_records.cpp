/*
 * Copies what the wallet knows of a transaction into plain records that stay usable after the
 * wallet mutex is released. MakeWalletTxRecord collects amounts, ownership and addresses in lists
 * that run parallel to the inputs and outputs, and MakeWalletTxStatus collects depth, state and
 * flags. The first takes the mutex itself, although callers may hold it already, so the mutex has
 * to allow nested locking by one thread. The second takes no lock and relies on its caller for
 * that.
 */
#include "address/address_text.h"
#include "script/p2qr_scripts.h"
#include "wallet/balances.h"
#include "wallet/interface/wallet_handle.h"
#include "wallet/time_locks.h"
#include "wallet/vault_change.h"
#include "wallet/wallet.h"

#include <limits>
#include <variant>

namespace wallet {

namespace {

// With known false, no destination could be read from the script. The wrapped address is filled
// for P2QR programs of the wallet and stays empty otherwise.
struct OutputAddress {
    TxDestination destination;
    bool known{true};
    std::string wrapped_address;
};

// Payments to a P2QR address of the wallet look the same in both of its forms.
OutputAddress AddressOfOutput(const CWallet& wallet, const CScript& script)
{
    OutputAddress address;
    uint256 program;
    // The wallet is asked first, because a wrapped payment carries just a script hash. Read by
    // DestinationFromScript, it would show up as an ordinary P2SH address.
    if (wallet.GetP2QRProgramForScript(script, program)) {
        address.destination = QuorvaneP2QRDestination{program};
        address.wrapped_address = DestinationToAddress(ScriptHash{GetScriptForP2QR(program)});
    } else {
        address.known = DestinationFromScript(script, address.destination);
    }
    return address;
}

// The height of the block that confirmed the transaction or ruled it out. Other states give the
// largest int, so they sort after every block: confirmed at 120 gives 120, waiting in the mempool
// gives 2147483647.
int DecidingHeight(const TxState& state)
{
    if (const auto* confirmed = std::get_if<TxConfirmed>(&state)) return confirmed->confirmed_block_height;
    if (const auto* conflicted = std::get_if<TxBlockConflicted>(&state)) {
        return conflicted->conflicting_block_height;
    }
    return std::numeric_limits<int>::max();
}

} // namespace

interfaces::WalletTxRecord MakeWalletTxRecord(const CWallet& wallet, const CWalletTx& wtx)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    interfaces::WalletTxRecord record;
    record.tx = wtx.tx;
    // Each input adds one entry to both lists, even when its origin is unknown, so that index i
    // means input i in each of them.
    for (const CTxIn& input : wtx.tx->vin) {
        const CWalletTx* spent = wallet.GetWalletTx(input.prevout.hash);
        const bool is_known = spent && input.prevout.n < spent->tx->vout.size();
        const IsMineResult mine =
            is_known ? OwnershipOfMoney(wallet, spent->tx->vout[input.prevout.n]) : ISMINE_NO;
        record.txin_is_mine.push_back(mine);
        // Here spent cannot be null: anything but ISMINE_NO implies that is_known was true.
        record.txin_amount.push_back(mine == ISMINE_NO ? 0 : spent->tx->vout[input.prevout.n].nValue);
    }
    TimeLocks time_locks{wallet};
    for (const CTxOut& output : wtx.tx->vout) {
        OutputAddress address = AddressOfOutput(wallet, output.scriptPubKey);
        record.txout_is_mine.push_back(OwnershipOfMoney(wallet, output));
        record.txout_is_change.push_back(IsChangeOfPayment(wallet, wtx.tx->vin, output));
        record.txout_is_locked.push_back(time_locks.StateOf(output.scriptPubKey) == TimeLock::Closed);
        record.txout_address_is_mine.push_back(address.known ? wallet.IsMineDestination(address.destination)
                                                             : ISMINE_NO);
        // The moves come last, since the ownership check above still reads the destination.
        record.txout_address.push_back(std::move(address.destination));
        record.txout_wrapped_address.push_back(std::move(address.wrapped_address));
    }
    record.credit = CachedTxCredit(wallet, wtx, OWNED_ANYHOW);
    record.debit = CachedTxAmount(wallet, wtx, OWNED_ANYHOW);
    record.change = CachedTxChange(wallet, wtx);
    record.time = wtx.EffectiveTime();
    record.value_map = wtx.mapValue;
    record.is_coinbase = wtx.IsCoinBase();
    return record;
}

interfaces::WalletTxStatus MakeWalletTxStatus(const CWallet& wallet, const CWalletTx& wtx)
{
    interfaces::WalletTxStatus status;
    status.block_height = DecidingHeight(wtx.m_state);
    status.blocks_to_maturity = wallet.BlocksToMaturity(wtx);
    status.depth_in_main_chain = wallet.TxDepthInMainChain(wtx);
    status.time_received = wtx.time_received;
    status.lock_time = wtx.tx->nLockTime;
    status.is_trusted = IsTxTrusted(wallet, wtx);
    status.is_abandoned = wtx.IsAbandoned();
    status.has_rival_in_mempool = !wtx.mempool_conflicts.empty();
    status.is_coinbase = wtx.IsCoinBase();
    // Not the same as having a block height: a transaction ruled out by a block gets that block's
    // height above but is false here.
    status.is_in_main_chain = std::holds_alternative<TxConfirmed>(wtx.m_state);
    return status;
}

} // namespace wallet
