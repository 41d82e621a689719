#pragma once

#include "crypto/sha256.h"
#include "script/signature_checker.h"
#include "util/cuckoo_cache.h"

#include <cstddef>
#include <shared_mutex>
#include <span>
#include <vector>

// Remembers signatures found valid, so that a block does not verify again what the mempool has verified.
// Shared by all script-check threads. Entries are salted: nobody outside can aim at a place in the table.
class SignatureCache
{
public:
    explicit SignatureCache(size_t max_bytes);

    SignatureCache(const SignatureCache&) = delete;
    SignatureCache& operator=(const SignatureCache&) = delete;

    void ComputeEcdsaEntry(uint256& entry, const uint256& digest, const std::vector<unsigned char>& signature,
                           const CPubKey& public_key) const;
    void ComputeSchnorrEntry(uint256& entry, const uint256& digest, std::span<const unsigned char> signature,
                             const XOnlyKey& public_key) const;

    // With `erase`, an entry that is found may be overwritten from now on.
    bool Get(const uint256& entry, bool erase);
    void Set(const uint256& entry);

private:
    Sha256Hasher m_salted_ecdsa_hasher;
    Sha256Hasher m_salted_schnorr_hasher;
    CuckooCache m_valid;
    std::shared_mutex m_mutex;
};

// Looks signatures up before it verifies them. With `store`, valid ones are added; without, found ones are
// given up for reuse.
class CachingTransactionSignatureChecker : public TransactionSignatureChecker
{
public:
    CachingTransactionSignatureChecker(const CTransaction* tx, uint32_t input_index, const CAmount& amount,
                                       bool store, SignatureCache& cache, const PrecomputedTxData& txdata)
        : TransactionSignatureChecker(tx, input_index, amount, txdata, MissingDataBehavior::ASSERT_FAIL),
          m_store(store), m_cache(cache)
    {
    }

protected:
    bool VerifyEcdsaSignature(const std::vector<unsigned char>& signature, const CPubKey& public_key,
                              const uint256& digest) const override;
    bool VerifySchnorrSignature(std::span<const unsigned char> signature, const XOnlyKey& public_key,
                                const uint256& digest) const override;

private:
    bool m_store;
    SignatureCache& m_cache;
};
