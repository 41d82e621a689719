// Which of our addresses a peer is told.
#pragma once

#include "net/network_address.h"

#include <optional>

class CNode;

// The address of ours that the peer reaches best; the unspecified address when there is none.
CService GetLocalAddress(const CNode& peer);

// The same, or now and then the address at which the peer says it sees us. None when neither is of use.
std::optional<CService> GetLocalAddrForPeer(const CNode& peer);
