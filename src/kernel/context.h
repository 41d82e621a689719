#pragma once

#include "util/outcome.h"

// Stands for the set-up of the process that validation needs: the fastest SHA-256 and the random numbers.
// The first context of a process does it.
class KernelContext
{
public:
    KernelContext();
};

util::Outcome<void> RNGSanityCheck(const KernelContext& context);
