/*
 * Gives each mempool removal reason a fixed word, which the validation signals put in their log
 * lines; a value outside the enum fails the check.
 */
#include "kernel/mempool_events.h"

#include "util/checks.h"

std::string_view RemovalReasonName(MemPoolRemovalReason reason)
{
    switch (reason) {
    case MemPoolRemovalReason::EXPIRY: return "expiry";
    case MemPoolRemovalReason::SIZELIMIT: return "sizelimit";
    case MemPoolRemovalReason::REORG: return "reorg";
    case MemPoolRemovalReason::BLOCK: return "block";
    case MemPoolRemovalReason::CONFLICT: return "conflict";
    case MemPoolRemovalReason::REPLACED: return "replaced";
    }
    FATAL_CHECK(false);
    return {};
}
