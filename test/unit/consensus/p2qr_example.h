#pragma once

#include "consensus/p2qr_multisig.h"
#include "consensus/p2qr_sighash.h"
#include "crypto/mldsa87.h"
#include "primitives/transaction.h"
#include "script/p2qr_scripts.h"
#include "util/uint256.h"

#include <algorithm>
#include <vector>

using Bytes = std::vector<unsigned char>;

struct P2QRTestKey {
    Bytes public_key;
    Bytes secret_key;

    // The seed is `first`, `first` + 1 and so on.
    explicit P2QRTestKey(unsigned char first)
    {
        Bytes seed(MLDSA87_SEED_SIZE);
        for (size_t i = 0; i < seed.size(); ++i) seed[i] = static_cast<unsigned char>(first + i);
        MLDSA87KeyGenFromSeed(seed, public_key, secret_key);
    }

    uint256 Program() const { return ComputeP2QRProgram(public_key); }
};

// One input that spends one coin, signed on demand.
class P2QRSpendExample
{
public:
    explicit P2QRSpendExample(CScript spent_script) : spent{{100'000'000, std::move(spent_script)}}
    {
        tx.vin.emplace_back(uint256{Bytes(32, 0x11)}, 0);
        tx.vout.emplace_back(99'987'000, spent[0].scriptPubKey);
    }

    Bytes Sign(const P2QRTestKey& key) const
    {
        const CTransaction unsigned_tx{tx};
        const uint256 digest{
            P2QRSignatureHashCore(unsigned_tx, 0, spent[0], spent, BuildSighashMidstate(unsigned_tx, spent))};
        Bytes signature;
        MLDSA87Sign(key.secret_key, digest, signature);
        return signature;
    }

    // Replaces the input's script by pushes of these items.
    void SetPushes(const std::vector<Bytes>& pushes)
    {
        tx.vin[0].scriptSig.clear();
        for (const Bytes& push : pushes) tx.vin[0].scriptSig.AppendPushData(push);
    }

    void SignWith(const P2QRTestKey& key) { SetPushes({Sign(key), key.public_key}); }

    CMutableTransaction tx;
    std::vector<CTxOut> spent;
};

// Three keys in the order of their programs, and a policy that asks for two of them.
struct TwoOfThree {
    std::vector<P2QRTestKey> keys{P2QRTestKey{1}, P2QRTestKey{2}, P2QRTestKey{3}};
    std::vector<uint256> programs;

    TwoOfThree()
    {
        std::sort(keys.begin(), keys.end(),
                  [](const auto& a, const auto& b) { return a.Program() < b.Program(); });
        for (const P2QRTestKey& key : keys) programs.push_back(key.Program());
    }

    uint256 Program() const { return ComputeP2QRSignerPolicyProgram(2, programs); }

    // What the first and the third signer push.
    std::vector<Bytes> Pushes(const P2QRSpendExample& spend) const
    {
        std::vector<Bytes> pushes{spend.Sign(keys[0]), spend.Sign(keys[2]), {0}, {2},
                                  keys[0].public_key,  keys[2].public_key};
        for (const uint256& program : programs) pushes.emplace_back(program.begin(), program.end());
        pushes.push_back({2});
        pushes.push_back({3});
        return pushes;
    }
};
