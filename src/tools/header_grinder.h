#pragma once

#include "primitives/pure_header.h"

#include <atomic>
#include <cstdint>
#include <optional>

// Tries the nonces firstNonce, firstNonce + stride and so on, until one meets the target of the header's bits
// or another worker has found one. Only the worker that sets `nonceFound` writes `winningNonce`.
void GrindWorker(CPureHeader header, uint32_t firstNonce, uint32_t stride, std::atomic<bool>& nonceFound,
                 uint32_t& winningNonce);

// Searches with this many threads. Nothing when no nonce meets the target.
std::optional<uint32_t> GrindHeader(const CPureHeader& header, uint32_t threads);
