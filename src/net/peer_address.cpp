/*
 * Picks the address encoding of a file's record from the high bits of its version, and throws for
 * bits that are unknown or that the stream doesn't allow.
 */
#include "net/peer_address.h"

#include <ios>

AddrEncoding CAddress::EncodingOfDiskVersion(uint32_t version, AddrEncoding allowed)
{
    const uint32_t encoding_bits = version & ~DISK_VERSION_IGNORED;
    if (encoding_bits == 0) return AddrEncoding::V1;
    if (encoding_bits == DISK_VERSION_ADDRV2 && allowed == AddrEncoding::V2) return AddrEncoding::V2;
    throw std::ios_base::failure("Unsupported CAddress disk format version");
}
