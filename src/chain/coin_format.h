#pragma once

#include "chain/coin_compression.h"
#include "chain/coins.h"
#include "serialize/serialize.h"

#include <cstdint>

// A coin as the coins database and snapshots keep it: `file >> FieldAs<CoinFormatter>(coin)`.
struct CoinFormatter {
    static void Write(auto& sink, const UnspentCoin& coin)
    {
        WriteVarInt(sink, coin.HeightCode());
        CompressedOutputFormatter::Write(sink, coin.out);
    }
    static void Read(auto& source, UnspentCoin& coin)
    {
        coin.SetHeightCode(ReadVarInt<uint32_t>(source));
        CompressedOutputFormatter::Read(source, coin.out);
    }
};
