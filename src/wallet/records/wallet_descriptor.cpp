#include "wallet/records/wallet_descriptor.h"

#include <ios>
#include <string>
#include <utility>

namespace wallet {

WalletDescriptor::WalletDescriptor(std::shared_ptr<const Descriptor> descriptor, int64_t creation_time,
                                   int32_t range_start, int32_t range_end, int32_t next_index)
    : descriptor{std::move(descriptor)}, id{ComputeDescriptorId(*this->descriptor)},
      creation_time{creation_time}, range_start{range_start}, range_end{range_end}, next_index{next_index}
{
}

void WalletDescriptor::Serialize(DataStream& stream) const
{
    stream << descriptor->PublicText() << creation_time << next_index << range_start << range_end;
}

void WalletDescriptor::Unserialize(DataStream& stream)
{
    std::string text;
    stream >> text >> creation_time >> next_index >> range_start >> range_end;

    FlatSigningProvider ignored_keys;
    std::string error;
    auto parsed = ParseDescriptorString(text, ignored_keys, error, /*require_checksum=*/true);
    if (parsed.empty()) throw std::ios_base::failure("Invalid descriptor: " + error);
    if (parsed.size() > 1) throw std::ios_base::failure("Can't load a multipath descriptor from databases");
    descriptor = std::move(parsed.front());
    id = ComputeDescriptorId(*descriptor);
}

} // namespace wallet
