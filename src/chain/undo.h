#pragma once

#include "chain/coin_compression.h"
#include "chain/coins.h"
#include "serialize/serialize.h"

#include <cstdint>
#include <vector>

// One spent coin in an undo record.
struct SpentCoinFormatter {
    static void Write(auto& sink, const UnspentCoin& coin)
    {
        WriteVarInt(sink, coin.HeightCode());
        // Files have always had a number here that says nothing.
        if (coin.nHeight > 0) WriteVarInt(sink, 0U);
        CompressedOutputFormatter::Write(sink, coin.out);
    }

    static void Read(auto& source, UnspentCoin& coin)
    {
        coin.SetHeightCode(ReadVarInt<uint32_t>(source));
        if (coin.nHeight > 0) ReadVarInt<uint32_t>(source);
        CompressedOutputFormatter::Read(source, coin.out);
    }
};

// What disconnecting a transaction needs: the coins that it spent, in the order of its inputs.
class CTxUndo
{
public:
    std::vector<UnspentCoin> spent_coins;

    static void VisitFields(auto& self, auto& fields)
    {
        fields(FieldAs<VectorFormatter<SpentCoinFormatter>>(self.spent_coins));
    }
};

// One record for each transaction of a block but the coinbase.
class CBlockUndo
{
public:
    std::vector<CTxUndo> transactions;

    static void VisitFields(auto& self, auto& fields) { fields(self.transactions); }
};
