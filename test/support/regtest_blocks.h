#pragma once

#include "primitives/block.h"
#include "primitives/script.h"

#include <cstdint>
#include <vector>

// Blocks for regtest that come out the same every time. The network's snapshot points lie on this chain.

// Every coinbase pays to the ML-DSA-87 key of this seed: the bytes 0 to 31.
std::vector<unsigned char> RegtestPayoutSeed();
const CScript& RegtestPayoutScript();

// A solved block after `parent`, ten minutes later, with these transactions behind its coinbase.
CBlock MakeRegtestBlock(const CBlockHeader& parent, int32_t height,
                        const std::vector<TransactionRef>& transactions = {});

// The genesis block and as many blocks after it, with coinbases alone.
std::vector<CBlock> MakeRegtestChain(int32_t height);
