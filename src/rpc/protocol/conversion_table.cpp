#include "rpc/protocol/conversion_table.h"

#include "rpc/protocol/argument_conversion.h"

#include <algorithm>
#include <ranges>

static_assert(std::ranges::is_sorted(RPC_CONVERT_ROWS, {}, &RPCConvertRow::method),
              "the rows in conversion_table.h must be sorted by method");

namespace {

auto RowsOf(std::string_view method)
{
    return std::ranges::equal_range(RPC_CONVERT_ROWS, method, {}, &RPCConvertRow::method);
}

} // namespace

bool RPCConvertTable::ShouldConvertIndex(std::string_view method, int32_t position)
{
    return std::ranges::count(RowsOf(method), position, &RPCConvertRow::position) > 0;
}

bool RPCConvertTable::ShouldConvertName(std::string_view method, std::string_view name)
{
    return std::ranges::count(RowsOf(method), name, &RPCConvertRow::name) > 0;
}

UniValue RPCConvertTable::ArgToJsonByPosition(std::string_view text, std::string_view method,
                                              int32_t position)
{
    return ShouldConvertIndex(method, position) ? ParseJsonArgument(text) : UniValue{text};
}
