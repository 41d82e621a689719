/*
 * Searches the nonces of a block header with several threads, each stepping through its own
 * residue class. They share a flag that stops them all and one slot for the winner.
 */
#include "tools/header_grinder.h"

#include "primitives/nonce_hasher.h"
#include "util/arith_uint256.h"

#include <limits>
#include <thread>
#include <vector>

namespace {

constexpr uint32_t BATCH_TRIES = 5'000;

} // namespace

void GrindWorker(CPureHeader header, uint32_t firstNonce, uint32_t stride, std::atomic<bool>& nonceFound,
                 uint32_t& winningNonce)
{
    bool negative, overflow;
    arith_uint256 target;
    target.DecodeCompact(header.nBits, &negative, &overflow);
    if (negative || overflow || target == 0) return;

    // The last nonces are left out, so that adding the stride never wraps around.
    const uint32_t last_start = std::numeric_limits<uint32_t>::max() - stride;
    // Lies a whole number of strides above firstNonce, so the inner loop meets it exactly: stride
    // 4 and first 1 give 4294967289.
    const uint32_t limit = last_start - last_start % stride + firstNonce;
    NonceHasher hasher{header};
    uint32_t nonce = firstNonce;
    while (!nonceFound && nonce < limit) {
        const uint32_t batch = BATCH_TRIES * stride;
        // Compares the distance left, since nonce + batch could overflow. The flag is read once
        // per batch.
        const uint32_t batchEnd = limit - nonce < batch ? limit : nonce + batch;
        for (; nonce != batchEnd; nonce += stride) {
            if (hasher.HashWith(nonce) > target) continue;
            if (!nonceFound.exchange(true)) winningNonce = nonce;
            return;
        }
    }
}

std::optional<uint32_t> GrindHeader(const CPureHeader& header, uint32_t threads)
{
    std::atomic<bool> nonceFound{false};
    uint32_t winningNonce = 0;
    // Declared last, so that on a throw the threads are joined before the variables they use go.
    std::vector<std::jthread> workers;
    try {
        for (uint32_t i = 0; i < threads; ++i) {
            workers.emplace_back([&, i] { GrindWorker(header, i, threads, nonceFound, winningNonce); });
        }
    } catch (...) {
        nonceFound = true; // lets the workers that did start go
        throw;
    }
    // Joins the threads, so winningNonce is final when read.
    workers.clear();
    return nonceFound ? std::optional{winningNonce} : std::nullopt;
}
