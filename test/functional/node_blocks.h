// Blocks and transactions on their way between a test and a node.
#pragma once

#include "primitives/block.h"
#include "serialize/streams.h"
#include "test/functional/node_process.h"
#include "util/hex.h"
#include "util/uint256.h"
#include "json/univalue.h"

#include <cstdint>
#include <string>

template <typename Object>
std::string HexOf(const Object& object)
{
    DataStream stream;
    stream << WithParams(WITH_WITNESS, object);
    return BytesToHex(stream);
}

inline uint256 HashFrom(const UniValue& hex) { return *ParseUint256Hex(hex.get_str()); }

CBlock BlockAt(const NodeProcess& node, int height);

// On regtest, the work of another chain's header counts from height 150 on.
CBlock MakeMergedMinedBlock(const CBlockHeader& parent, int32_t height);
