#pragma once

#include "primitives/amount.h"
#include "util/locks.h"

#include <vector>

class FastRandomGenerator;

// Coarsens the minimum fee rate that peers are told, so that it does not tell nodes apart.
class FeeFilterQuantizer
{
public:
    // The generator must outlive the quantizer, and nobody else may draw from it meanwhile.
    FeeFilterQuantizer(CAmount min_feerate, FastRandomGenerator& random);

    // Rates are quarks per 1,000 virtual bytes. Mostly rounds down, sometimes up.
    CAmount Round(CAmount feerate);

private:
    const std::vector<double> m_boundaries;
    Mutex m_random_mutex;
    FastRandomGenerator& m_random GUARDED_BY(m_random_mutex);
};
