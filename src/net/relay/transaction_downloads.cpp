/*
 * Forwards the calls of TxDownloadManager to an implementation object that it owns, so that users
 * of the header need not see that class. Chain events, peers, announcements and mempool verdicts
 * go to the implementation's methods of the same name, while the questions about orphans go
 * straight to its orphanage. Nothing is locked here, which leaves serializing to the owner. The
 * code also builds and prints the pair of a parent and a child that is to be validated as a
 * package.
 */
#include "net/relay/transaction_downloads.h"

#include "net/relay/transaction_downloads_impl.h"
#include "util/format.h"

// Transactions and senders are stored in the same order, so index 0 of both is the parent and
// index 1 the child. ToString() relies on this.
PackageToValidate::PackageToValidate(TransactionRef parent, TransactionRef child, NodeId parent_sender,
                                     NodeId child_sender)
    : m_txns{std::move(parent), std::move(child)}, m_senders{parent_sender, child_sender}
{
}

std::string PackageToValidate::ToString() const
{
    const CTransaction& parent = *m_txns.front();
    const CTransaction& child = *m_txns.back();
    return tinyformat::formatString("parent %s (wtxid=%s, sender=%d) + child %s (wtxid=%s, sender=%d)",
                                    parent.GetHash().ToString(), parent.GetWitnessHash().ToString(),
                                    m_senders[0], child.GetHash().ToString(),
                                    child.GetWitnessHash().ToString(), m_senders[1]);
}

TxDownloadManager::TxDownloadManager(const TxDownloadOptions& options)
    : m_impl{std::make_unique<TxDownloadManagerImpl>(options)}
{
}
// Defined here because unique_ptr needs the complete implementation class to delete it, and the
// header merely declares that class.
TxDownloadManager::~TxDownloadManager() = default;

void TxDownloadManager::ActiveTipChange() { m_impl->ActiveTipChange(); }
void TxDownloadManager::BlockConnected(const CBlock& block) { m_impl->BlockConnected(block); }
void TxDownloadManager::BlockDisconnected() { m_impl->BlockDisconnected(); }

void TxDownloadManager::ConnectedPeer(NodeId peer, const TxDownloadConnectionInfo& info)
{
    m_impl->ConnectedPeer(peer, info);
}
void TxDownloadManager::DisconnectedPeer(NodeId peer) { m_impl->DisconnectedPeer(peer); }

bool TxDownloadManager::AddTxAnnouncement(NodeId peer, const GenTxid& gtxid, std::chrono::microseconds now)
{
    return m_impl->AddTxAnnouncement(peer, gtxid, now);
}
std::vector<GenTxid> TxDownloadManager::GetRequestsToSend(NodeId peer, std::chrono::microseconds now)
{
    return m_impl->GetRequestsToSend(peer, now);
}
bool TxDownloadManager::SendsNothing(NodeId peer) const { return m_impl->SendsNothing(peer); }
void TxDownloadManager::ReceivedNotFound(NodeId peer, std::span<const uint256> hashes)
{
    m_impl->ReceivedNotFound(peer, hashes);
}
std::pair<bool, std::optional<PackageToValidate>> TxDownloadManager::ReceivedTx(NodeId peer,
                                                                                const TransactionRef& tx)
{
    return m_impl->ReceivedTx(peer, tx);
}

void TxDownloadManager::MempoolAcceptedTx(const TransactionRef& tx) { m_impl->MempoolAcceptedTx(tx); }
RejectedTxOutcome TxDownloadManager::MempoolRejectedTx(const TransactionRef& tx,
                                                       const TxValidationState& state, NodeId peer,
                                                       bool first_time)
{
    return m_impl->MempoolRejectedTx(tx, state, peer, first_time);
}
void TxDownloadManager::MempoolRejectedPackage(const Package& package)
{
    m_impl->MempoolRejectedPackage(package);
}

// True as long as the work set names anything, even an orphan erased since; TakeFromWorkSet()
// drops such ids and may then give null.
bool TxDownloadManager::HasPendingWork(NodeId peer) const { return m_impl->m_orphanage.HasPendingWork(peer); }
TransactionRef TxDownloadManager::TakeFromWorkSet(NodeId peer)
{
    return m_impl->m_orphanage.TakeFromWorkSet(peer);
}
// The list is a copy, so it stays usable when orphans are erased later.
std::vector<OrphanInfo> TxDownloadManager::ListOrphans() const { return m_impl->m_orphanage.ListOrphans(); }

void TxDownloadManager::CheckIsEmpty() const { m_impl->CheckIsEmpty(); }
void TxDownloadManager::CheckIsEmptyForPeer(NodeId nodeid) const { m_impl->CheckIsEmptyForPeer(nodeid); }
