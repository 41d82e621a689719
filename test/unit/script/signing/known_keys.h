// Keys, a payment and its signing that the tests of signing and PSBTs share.
#pragma once

#include "keys/private_key.h"
#include "primitives/transaction.h"
#include "script/signing/provider.h"
#include "test/unit/script/script_from_hex.h"

#include <initializer_list>
#include <string_view>
#include <vector>

// The key whose secret is a small number.
inline CKey KnownKey(unsigned char secret, bool compressed = true)
{
    std::vector<unsigned char> bytes(32);
    bytes.back() = secret;
    CKey key;
    key.Set(bytes, compressed);
    return key;
}

inline CPubKey KnownPubKey(unsigned char secret) { return KnownKey(secret).ComputePubKey(); }

inline FlatSigningProvider ProviderWithKeys(std::initializer_list<unsigned char> secrets)
{
    FlatSigningProvider provider;
    for (const unsigned char secret : secrets) {
        const CPubKey pubkey = KnownPubKey(secret);
        provider.pubkey_map[pubkey.ComputeKeyId()] = pubkey;
        provider.key_map[pubkey.ComputeKeyId()] = KnownKey(secret);
    }
    return provider;
}

inline void AddScriptTo(FlatSigningProvider& provider, const CScript& script)
{
    provider.script_map[ScriptId{script}] = script;
}

// Spends output 0 of a transaction 11…11 and pays 0.9 coins to a script hash 22…22.
inline CMutableTransaction KnownPayment(uint32_t sequence)
{
    CMutableTransaction tx;
    tx.vin.emplace_back(uint256{"1111111111111111111111111111111111111111111111111111111111111111"}, 0,
                        CScript{}, sequence);
    tx.vout.emplace_back(90'000'000, ScriptFromHex("a914222222222222222222222222222222222222222287"));
    return tx;
}
