/*
 * Works out the sync state to report and passes fatal errors on to the application.
 */
#include "kernel/notifications.h"

#include "consensus/validation_state.h"
#include "util/translation.h"

SyncState SyncStateFor(bool in_initial_download, bool block_files_indexed)
{
    // After the initial download, block_files_indexed no longer matters.
    if (!in_initial_download) return SyncState::POST_INITIAL;
    return block_files_indexed ? SyncState::INITIAL_DOWNLOAD : SyncState::REINDEXING;
}

bool ReportFatalError(kernel::Notifications& notifications, BlockValidationState& state,
                      const bilingual_str& message)
{
    // The application gets the whole bilingual message, the state only its untranslated text.
    notifications.fatalErrorRaised(message);
    return state.Error(message.untranslated);
}
