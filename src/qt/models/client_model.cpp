#include "qt/models/client_model.h"

#include "node/node_interface.h"

ClientModel::ClientModel(interfaces::Node& node, OptionsModel* options_model, QObject* parent)
    : QObject(parent), m_node{node}, m_options{options_model}
{
}

ClientModel::~ClientModel() = default;

void ClientModel::stopPolling() {}

int ClientModel::connectionCount(ConnectionDirection direction) const
{
    return static_cast<int>(m_node.getConnectionCount(direction));
}

std::map<CNetAddr, LocalServiceInfo> ClientModel::localAddresses() const { return {}; }

bool ClientModel::proxyAddress(QString&) const { return false; }

int ClientModel::headerTipHeight() const { return 0; }

int64_t ClientModel::headerTipTime() const { return 0; }

int ClientModel::blockCount() const { return 0; }

uint256 ClientModel::bestBlockHash() const { return {}; }

BlockSourceKind ClientModel::blockSource() const { return {}; }

QString ClientModel::warningsText() const { return {}; }

QString ClientModel::versionText() const { return {}; }

QString ClientModel::userAgentText() const { return {}; }

QString ClientModel::startupTimeText() const { return {}; }

QString ClientModel::dataDirectoryText() const { return {}; }

QString ClientModel::blocksDirectoryText() const { return {}; }

void ClientModel::subscribeToCoreSignals() {}

void ClientModel::onTipChanged(SyncState, const interfaces::BlockTip&, double, SyncType) {}
