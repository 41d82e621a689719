#pragma once

#include "primitives/transaction.h"
#include "test/support/regtest_chain.h"

#include <filesystem>
#include <vector>

// What a full block holds here: payments that each spend one coin.
inline constexpr int SPENDS_PER_BLOCK = 4'000;

RegtestChainOptions AllCores();

// Moves coins that lie on one ML-DSA-87 key.
class KeyOwner
{
public:
    KeyOwner();

    CTxOut Coin() const;
    // Makes as many coins as one block will spend.
    std::vector<TransactionRef> Fund(TransactionRef source) const;
    std::vector<TransactionRef> SpendAll(const std::vector<TransactionRef>& fundings) const;

private:
    TransactionRef Spend(const CTransaction& funding, uint32_t output) const;

    std::vector<unsigned char> m_public_key, m_secret_key;
};

// Write a regtest chain into a file for the import. The first ends in full blocks, 150 at most, and is three
// times as long and 99 blocks more.
void WriteFullBlocks(const std::filesystem::path& path, int count);
void WriteSmallBlocks(const std::filesystem::path& path, int count);
