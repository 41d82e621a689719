/*
 * Scans the three types of P2QR record through one batch and returns the least time found. Zero
 * stands for unknown and, being the least, wins over real times, so one doubtful record or a scan
 * that fails settles the whole answer.
 */
#include "wallet/records/key_ages.h"

#include "serialize/streams.h"
#include "util/clock.h"
#include "wallet/records/key_records.h"
#include "wallet/records/record_batch.h"

#include <algorithm>
#include <exception>
#include <functional>

namespace wallet {
namespace {

// Of all records of the type.
int64_t OldestTime(WalletBatch& batch, std::string_view type,
                   const std::function<int64_t(DataStream& value)>& read_time)
{
    DataStream prefix;
    prefix << type;
    const auto cursor = batch.Database().GetNewCursorForPrefix(prefix);
    if (!cursor) return 0;
    const int64_t now = GetMockableTimeSeconds();
    // A type without records yields the present time, which does not lower the minimum of the
    // three.
    int64_t oldest = now;
    DataStream key;
    DataStream value;
    CursorStatus status;
    while ((status = cursor->Next(key, value)) == CursorStatus::Found) {
        // With now at 1000, the times 900, 1200 and 950 take the result through 900, 0 and 0: a
        // later good time does not lift it again.
        const int64_t time = read_time(value);
        // One that lies ahead comes from a wrong clock.
        oldest = time > now ? 0 : std::min(oldest, time);
        key.clear();
        value.clear();
    }
    // A scan that broke off may have missed an older record.
    return status == CursorStatus::Finished ? oldest : 0;
}

template <typename Record>
int64_t ReadCreationTime(DataStream& value)
{
    Record record;
    value >> record;
    return record.create_time;
}

} // namespace

int64_t OldestP2QRKeyTime(WalletDatabase& database)
try {
    WalletBatch batch{database};
    if (!batch.HasDueRecord(P2QR_TIMES)) return 0;
    return std::min({OldestTime(batch, record_type::P2QR_KEY, ReadCreationTime<P2QRKeyRecord>),
                     OldestTime(batch, record_type::CRYPTED_P2QR_KEY, ReadCreationTime<P2QRCryptedKeyRecord>),
                     OldestTime(batch, record_type::P2QR_MULTISIG, [](DataStream&) { return 0; })});
} catch (const std::exception&) {
    return 0; // a record is damaged
}

} // namespace wallet
