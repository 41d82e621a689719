#pragma once

#include "primitives/script.h"

#include <cstdint>
#include <optional>

namespace wallet {

class CWallet;

enum class TimeLock {
    None,
    Open,
    // The next block could not spend the output yet.
    Closed,
};

// Looks at P2QR outputs with a time lock as the wallet's last block leaves them. Under the wallet's mutex,
// and for no longer than one holds it.
class TimeLocks
{
public:
    explicit TimeLocks(const CWallet& wallet) : m_wallet{wallet} {}

    TimeLock StateOf(const CScript& script);

private:
    int64_t MedianTimePast();

    const CWallet& m_wallet;
    std::optional<int64_t> m_median_time_past;
};

} // namespace wallet
