#include "primitives/pure_header.h"

#include "serialize/hash.h"
#include "util/checks.h"

uint256 CPureHeader::GetHash() const
{
    HashingWriter hasher;
    FieldWriter fields{hasher};
    VisitFields(*this, fields);
    return hasher.DoubleSha256();
}

void CPureHeader::SetBaseVersion(int32_t nBaseVersion, int32_t chain_id)
{
    FATAL_CHECK(nBaseVersion >= 1 && nBaseVersion < VERSION_AUXPOW);
    FATAL_CHECK(!IsAuxpow());
    nVersion =
        static_cast<int32_t>(static_cast<uint32_t>(nBaseVersion) | static_cast<uint32_t>(chain_id) << 16);
}
