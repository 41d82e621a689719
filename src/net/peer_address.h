// A peer's address with what is known of the peer, as messages and files carry it.
#pragma once

#include "net/message_types.h"
#include "net/network_address.h"
#include "serialize/serialize.h"

#include <chrono>
#include <cstdint>

// Files put a format version before each record, messages do not. Also answers for the encoding of addresses.
struct CAddressParams : AddrEncodingParams {
    enum class Format { Disk, Network };
    Format fmt;
};

inline constexpr CAddressParams ADDRESS_V1_NETWORK{{AddrEncoding::V1}, CAddressParams::Format::Network};
inline constexpr CAddressParams ADDRESS_V2_NETWORK{{AddrEncoding::V2}, CAddressParams::Format::Network};
inline constexpr CAddressParams ADDRESS_V1_DISK{{AddrEncoding::V1}, CAddressParams::Format::Disk};
inline constexpr CAddressParams ADDRESS_V2_DISK{{AddrEncoding::V2}, CAddressParams::Format::Disk};

class CAddress : public CService
{
public:
    // Long past, for addresses that nobody has reported a time for.
    static constexpr std::chrono::seconds LAST_SEEN_UNKNOWN{100'000'000};

    CAddress() = default;
    CAddress(const CService& service, ServiceFlags services) : CService{service}, nServiceFlags{services} {}
    CAddress(const CService& service, ServiceFlags services, std::chrono::seconds last_seen)
        : CService{service}, nLastSeen{last_seen}, nServiceFlags{services}
    {
    }

    friend bool operator==(const CAddress&, const CAddress&) = default;

    // The stream says by a CAddressParams which form it wants.
    template <typename Sink>
    void Serialize(Sink& sink) const;
    template <typename Source>
    void Unserialize(Source& source);

    std::chrono::seconds nLastSeen{LAST_SEEN_UNKNOWN}; // since 1970
    ServiceFlags nServiceFlags{NODE_NONE};

private:
    // The format version of files: in its high bits the encoding, in the low ones a number that readers
    // ignore.
    static constexpr uint32_t DISK_VERSION = 220'000;
    static constexpr uint32_t DISK_VERSION_IGNORED = 0x0007'FFFF;
    static constexpr uint32_t DISK_VERSION_ADDRV2 = 0x2000'0000;

    // Which encoding a record of a file has, by its version and what the stream allows.
    static AddrEncoding EncodingOfDiskVersion(uint32_t version, AddrEncoding allowed);
};

template <typename Sink>
void CAddress::Serialize(Sink& sink) const
{
    const CAddressParams& params = ParamsOf<CAddressParams>(sink);
    const bool is_v2 = params.encoding == AddrEncoding::V2;
    if (params.fmt == CAddressParams::Format::Disk) {
        WriteInteger(sink, is_v2 ? DISK_VERSION | DISK_VERSION_ADDRV2 : DISK_VERSION);
    }
    WriteInteger(sink, static_cast<uint32_t>(nLastSeen.count()));
    if (is_v2) {
        WriteCompactSize(sink, nServiceFlags);
    } else {
        WriteInteger(sink, uint64_t{nServiceFlags});
    }
    ::Serialize(sink, static_cast<const CService&>(*this));
}

template <typename Source>
void CAddress::Unserialize(Source& source)
{
    const CAddressParams& params = ParamsOf<CAddressParams>(source);
    AddrEncoding encoding = params.encoding;
    if (params.fmt == CAddressParams::Format::Disk) {
        encoding = EncodingOfDiskVersion(ReadInteger<uint32_t>(source), params.encoding);
    }
    nLastSeen = std::chrono::seconds{ReadInteger<uint32_t>(source)};
    const bool is_v2 = encoding == AddrEncoding::V2;
    nServiceFlags =
        static_cast<ServiceFlags>(is_v2 ? ReadCompactSize(source, false) : ReadInteger<uint64_t>(source));
    const AddrEncodingParams service_params{encoding};
    ::Unserialize(source, WithParams(service_params, static_cast<CService&>(*this)));
}
