/*
 * Judges a time lock by the next block's height or the last block's median time past, and opens it
 * once the lock's value is reached. The median is looked up once and kept.
 */
#include "wallet/time_locks.h"

#include "script/p2qr_scripts.h"
#include "wallet/wallet.h"

namespace wallet {

TimeLock TimeLocks::StateOf(const CScript& script)
{
    uint256 program;
    P2QRTimeLockDescriptor lock;
    if (!ExtractP2QRTimeLockProgram(script, program, lock)) return TimeLock::None;
    if (!m_wallet.HasLastBlock()) return TimeLock::Closed;
    // With the last block at 99, a lock at 100 is open and one at 101 closed.
    const uint64_t reached = lock.lock_type == P2QRTimeLockDescriptor::LOCK_HEIGHT
                                 ? static_cast<uint64_t>(m_wallet.GetLastBlockHeight()) + 1
                                 : static_cast<uint64_t>(MedianTimePast());
    return reached < lock.lock_value ? TimeLock::Closed : TimeLock::Open;
}

int64_t TimeLocks::MedianTimePast()
{
    if (!m_median_time_past) {
        // Stays zero when the block is not found, which keeps time locks closed.
        m_median_time_past = 0;
        m_wallet.chain().findBlock(m_wallet.GetLastBlockHash(), FoundBlock().mtpTime(*m_median_time_past));
    }
    return *m_median_time_past;
}

} // namespace wallet
