/*
 * Sets up the process when the first KernelContext is built, and checks the random number
 * generator on request.
 */
#include "kernel/context.h"

#include "crypto/sha256.h"
#include "logging/logger.h"
#include "system/random.h"
#include "util/translation.h"

#include <mutex>

KernelContext::KernelContext()
{
    // Contexts built meanwhile in other threads wait in call_once until the set-up is done.
    static std::once_flag once;
    std::call_once(once, [] {
        LOG_INFO("Using the '%s' SHA256 implementation\n", SelectSha256Implementation());
        ReportHardwareRand();
    });
}

util::Outcome<void> RNGSanityCheck(const KernelContext&)
{
    if (RandomSelfTest()) return {};
    return UntranslatedString("OS cryptographic RNG sanity check failure. Aborting.");
}
