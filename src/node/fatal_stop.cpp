/*
 * Records a fatal error as a warning, if there is somewhere to put it, shows it to the user, and
 * then asks for shutdown.
 */
#include "node/fatal_stop.h"

#include "interfaces/node_warnings.h"
#include "interfaces/ui_signals.h"
#include "logging/logger.h"
#include "util/translation.h"

#include <cstdlib>

void AbortNode(const std::function<bool()>& shutdown_request, std::atomic<int32_t>& exit_status,
               const bilingual_str& message, NodeWarnings* warnings)
{
    if (warnings) warnings->Set(NodeWarningId::FATAL_INTERNAL_ERROR, message);
    InitError(
        Tr("A fatal internal error occurred, see debug.log for details: ") + message +
        Tr("\nThe keys of your wallets are not affected. If the disk is full, make room, and start again."));
    // Set before the request, so that a shutdown which starts at once already finds the failure.
    exit_status = EXIT_FAILURE;
    if (shutdown_request && !shutdown_request()) LOG_ERROR("Failed to send shutdown signal\n");
}
