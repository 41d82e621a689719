/*
 * Keeps one block locator under a fixed key, using a new batch for each call. Writing replaces the
 * former locator, and erasing ends the search's claim on the file.
 */
#include "wallet/records/search_records.h"

#include "primitives/block.h"
#include "serialize/streams.h"
#include "wallet/db/database.h"

#include <exception>
#include <memory>
#include <string_view>
#include <utility>

namespace wallet {
namespace {

DataStream SeenBeforeSearchKey()
{
    DataStream key;
    key << std::string_view{"seenbeforesearch"};
    return key;
}

} // namespace

bool WriteSeenBeforeSearch(WalletDatabase& database, const CBlockLocator& seen)
{
    DataStream value;
    value << seen;
    return database.NewBatch()->WriteKey(SeenBeforeSearchKey(), std::move(value), /*overwrite=*/true);
}

CBlockLocator ReadSeenBeforeSearch(WalletDatabase& database)
try {
    CBlockLocator seen;
    DataStream value;
    // Without a record the locator stays as constructed, which is null, the same answer as for a
    // damaged one.
    if (database.NewBatch()->ReadKey(SeenBeforeSearchKey(), value)) value >> seen;
    return seen;
} catch (const std::exception&) {
    return {}; // the record is damaged
}

void EraseSeenBeforeSearch(WalletDatabase& database)
{
    const std::unique_ptr<DatabaseBatch> batch = database.NewBatch();
    // Looks first, so that a file without the record is not written to.
    if (batch->KeyExists(SeenBeforeSearchKey())) batch->DeleteKey(SeenBeforeSearchKey());
}

} // namespace wallet
