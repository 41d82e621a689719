/*
 * Builds a fixed table of result fields, each with its type, key and help text, so that every
 * caller gets the same description; it reads no block and no node state.
 */
#include "interfaces/aux_block_description.h"

std::vector<RPCResult> interfaces::DescribeAuxBlock()
{
    using Type = RPCResult::Type;
    return {
        {Type::STR_HEX, "hash", "hash of the created block"},
        {Type::NUM, "chainid", "chain ID for this block"},
        {Type::STR_HEX, "previousblockhash", "hash of the previous block"},
        {Type::NUM, "coinbasevalue", "value of the block's coinbase"},
        {Type::STR_HEX, "bits", "compressed target of the block"},
        {Type::NUM, "height", "height of the block"},
        {Type::STR_HEX, "_target", "target in reversed byte order, deprecated"},
    };
}
