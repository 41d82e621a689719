// Transactions that peers send, or do not have.
#include "net/peers/peer_manager_impl.h"

#include "logging/logger.h"
#include "mempool/mempool.h"
#include "net/connections/peer_connection.h"
#include "net/relay/transaction_downloads.h"
#include "util/clock.h"
#include "validation/chainstate_manager.h"
#include "validation/transaction_acceptance.h"

namespace {

// No peer was ever asked for more transactions at a time.
constexpr size_t MAX_NOTFOUND_ITEMS{5'016};

} // namespace

// Runs one transaction through the download tracker and the mempool, then hands the verdict to
// ProcessValidTx or ProcessInvalidTx.
void PeerManagerImpl::HandleTx(CNode& node, Peer& peer, DataStream& payload)
{
    if (RejectsIncomingTxs(node)) {
        LOG_DEBUG(LogCategory::NET, "transaction sent in violation of protocol, %s\n",
                  node.DisconnectLogText());
        node.m_disconnect = true;
        return;
    }
    // Without a current chain nothing can be said about it.
    if (m_chainman.IsInitialBlockDownload()) return;

    TransactionRef tx;
    payload >> WithParams(WITH_WITNESS, tx);
    // Noted before any verdict, so even a rejected transaction counts as known to its sender. The
    // hash must be of the kind this peer announces by, or the later lookup would miss it.
    MarkTxKnown(peer, peer.m_wtxid_announce ? tx->GetWitnessHash() : tx->GetHash());

    // cs_main comes first, then the download lock. Both stay held until the verdict is recorded,
    // so the tracker cannot change between its own answer and that of the mempool.
    const UniqueLock main_lock{cs_main};
    const UniqueLock download_lock{m_tx_download_lock};
    const auto [should_validate, package] = m_tx_download->ReceivedTx(peer.m_id, tx);
    // No validation of this transaction can still mean work: the tracker may hand back a package
    // to evaluate instead.
    if (!should_validate) {
        if (node.HasPermission(NetPermissionFlags::ForceRelay)) RelayAgain(peer.m_id, *tx);
        if (package) EvaluatePackage(*package);
        return;
    }

    const MempoolAcceptResult result = m_chainman.SubmitTransaction(tx);
    if (result.m_result_type == MempoolAcceptResult::ResultType::ACCEPTED) {
        ProcessValidTx(peer.m_id, tx, result.m_replaced_txs);
        node.m_last_tx_time = std::chrono::seconds{GetMockableTimeSeconds()};
    } else if (result.m_tx_state.IsInvalid()) {
        // A first failure can turn up a package worth trying, which is then evaluated under the
        // same two locks.
        const std::optional<PackageToValidate> next =
            ProcessInvalidTx(peer.m_id, tx, result.m_tx_state, /*first_time_failure=*/true);
        if (next) EvaluatePackage(*next);
    }
}

void PeerManagerImpl::RelayAgain(NodeId peer_id, const CTransaction& tx)
{
    const std::string txid = tx.GetHash().ToString();
    const std::string wtxid = tx.GetWitnessHash().ToString();
    // The lookup goes by txid, so a transaction that differs from the one in the mempool only in
    // its witness counts as present.
    if (!m_mempool.exists(GenTxid::Txid(tx.GetHash()))) {
        LOG_INFO("Not relaying non-mempool transaction %s (wtxid=%s) from forcerelay peer=%d\n", txid, wtxid,
                 peer_id);
        return;
    }
    LOG_INFO("Force relaying tx %s (wtxid=%s) from peer=%d\n", txid, wtxid, peer_id);
    AnnounceTransaction(tx.GetHash(), tx.GetWitnessHash());
}

void PeerManagerImpl::EvaluatePackage(const PackageToValidate& package)
{
    // With test_accept off, whatever is accepted really enters the mempool.
    const PackageMempoolAcceptResult result =
        ProcessPackage(m_chainman.GetActiveChainstate(), m_mempool, package.m_txns, /*test_accept=*/false,
                       /*client_max_feerate=*/std::nullopt);
    LOG_DEBUG(LogCategory::TXPACKAGES, "package evaluation for %s: %s\n", package.ToString(),
              result.m_state.IsValid() ? "package accepted" : "package rejected");
    HandlePackageOutcome(package, result);
}

void PeerManagerImpl::HandleNotFound(Peer& peer, DataStream& payload)
{
    std::vector<CInv> items;
    payload >> items;
    std::vector<uint256> tx_hashes;
    // A longer list is not read in part: 5,017 items leave tx_hashes empty, and the tracker is
    // then told of nothing missing.
    if (items.size() <= MAX_NOTFOUND_ITEMS) {
        for (const CInv& item : items) {
            if (item.IsGenTxMsg()) tx_hashes.push_back(item.hash);
        }
    }
    const UniqueLock lock{m_tx_download_lock};
    m_tx_download->ReceivedNotFound(peer.m_id, tx_hashes);
}
