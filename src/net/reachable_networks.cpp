/*
 * Holds the set as one bit per network in a single atomic word, so changing or reading it needs no
 * lock.
 */
#include "net/reachable_networks.h"

ReachableNetworks g_reachable_networks;

void ReachableNetworks::Add(Network network) { m_networks |= Bit(network); }

void ReachableNetworks::Remove(Network network) { m_networks &= ~Bit(network); }

void ReachableNetworks::RemoveAll() { m_networks = 0; }

bool ReachableNetworks::Contains(Network network) const { return (m_networks & Bit(network)) != 0; }
