#include "wallet/records/wallet_descriptor.h"

#include <ios>
#include <string>
#include <utility>

namespace wallet {

namespace {

std::unique_ptr<Descriptor> ParseRecordText(const std::string& text)
{
    FlatSigningProvider ignored_keys;
    std::string error;
    auto parsed = ParseDescriptorString(text, ignored_keys, error, /*require_checksum=*/true);
    if (parsed.empty()) throw std::ios_base::failure("Invalid descriptor: " + error);
    if (parsed.size() > 1) throw std::ios_base::failure("Can't load a multipath descriptor from databases");
    return std::move(parsed.front());
}

} // namespace

// "wsh(c:pk_k(K))" is written as "wsh(pk(K))", which is read as another kind of descriptor and may have
// another id: only what the file will give back has the right one.
WalletDescriptor::WalletDescriptor(const std::shared_ptr<const Descriptor>& given, int64_t creation_time,
                                   int32_t range_start, int32_t range_end, int32_t next_index)
    : descriptor{ParseRecordText(given->PublicText())}, id{ComputeDescriptorId(*descriptor)},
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
    descriptor = ParseRecordText(text);
    id = ComputeDescriptorId(*descriptor);
}

} // namespace wallet
