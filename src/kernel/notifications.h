#pragma once

#include "consensus/validation_state.h"

#include <cstdint>

class CBlockIndex;
struct bilingual_str;

enum class SyncState {
    REINDEXING, // the block files are not all indexed yet
    INITIAL_DOWNLOAD,
    POST_INITIAL,
};

SyncState SyncStateFor(bool in_initial_download, bool block_files_indexed);

// INTERRUPTED asks the caller to stop as if the node's interrupt had been raised, and still to succeed.
enum class TipNotifyResult { CONTINUE, INTERRUPTED };

enum class KernelWarningId {
    UNKNOWN_NEW_RULES_ACTIVATED = 0,
    LARGE_WORK_INVALID_CHAIN = 1,
};

namespace kernel {

// What validation and storage tell the application that runs them. It overrides what it needs.
//
// blockTip and the warnings come with cs_main held: no operation may take it, or wait for a thread that does.
class Notifications
{
public:
    virtual ~Notifications() = default;

    virtual TipNotifyResult blockTip(SyncState, const CBlockIndex& /*tip*/)
    {
        return TipNotifyResult::CONTINUE;
    }
    virtual void headerTipChanged(SyncState, int64_t /*height*/, int64_t /*time*/, bool /*presync*/) {}
    virtual void reportProgress(const bilingual_str& /*title*/, int /*percent*/, bool /*resume_possible*/) {}
    virtual void warningRaised(KernelWarningId, const bilingual_str& /*message*/) {}
    virtual void warningCleared(KernelWarningId) {}
    virtual void flushFailed(const bilingual_str& /*message*/) {}
    virtual void fatalErrorRaised(const bilingual_str& /*message*/) {}
};

} // namespace kernel

// Reports an unrecoverable error met while validating and puts the state into its error mode. Always false.
bool ReportFatalError(kernel::Notifications& notifications, BlockValidationState& state,
                      const bilingual_str& message);
