// Descriptors on regtest over a few fixed keys.
#pragma once

#include "address/address_text.h"
#include "kernel/chain_selection.h"
#include "script/descriptor/descriptor.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <map>
#include <memory>
#include <string>
#include <vector>

class Descriptors : public testing::Test
{
protected:
    Descriptors() { SelectChainParams(ChainType::REGTEST); }

    // Puts keys in for their names: $K1 to $K3 are the public keys of the secrets 1 to 3, $X1 to $X3 the same
    // without their first byte, $W1 to $W3 the secrets, $U1 the long form of $K1. $T is the extended public
    // key of BIP32's first test seed and $P the private one.
    static std::string Fill(std::string text)
    {
        static const std::map<std::string, std::string> KEYS{
            {"$K1", "0279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798"},
            {"$K2", "02c6047f9441ed7d6d3045406e95c07cd85c778e4b8cef3ca7abac09b95c709ee5"},
            {"$K3", "02f9308a019258c31049344f85f89d5229b531c845836f99b08601f113bce036f9"},
            {"$X1", "79be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798"},
            {"$X2", "c6047f9441ed7d6d3045406e95c07cd85c778e4b8cef3ca7abac09b95c709ee5"},
            {"$X3", "f9308a019258c31049344f85f89d5229b531c845836f99b08601f113bce036f9"},
            {"$U1", "0479be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798"
                    "483ada7726a3c4655da4fbfc0e1108a8fd17b448a68554199c47d08ffb10d4b8"},
            {"$W1", "cMahea7zqjxrtgAbB7LSGbcQUr1uX1ojuat9jZodMN87JcbXMTcA"},
            {"$W2", "cMahea7zqjxrtgAbB7LSGbcQUr1uX1ojuat9jZodMN87K7XCyj5v"},
            {"$W3", "cMahea7zqjxrtgAbB7LSGbcQUr1uX1ojuat9jZodMN87KcLPVfXz"},
            {"$T", "tpubD6NzVbkrYhZ4XgiXtGrdW5XDAPFCL9h7we1vwNCpn8tGbBcgfVYjXyhWo4E1xkh56hjod1RhGjxbaTLV3X4Fy"
                   "WuejifB9jusQ46QzG87VKp"},
            {"$P", TestSeedKey()},
        };
        for (const auto& [name, key] : KEYS)
            for (size_t at; (at = text.find(name)) != text.npos;) text.replace(at, name.size(), key);
        return text;
    }

    std::unique_ptr<Descriptor> Parse(const std::string& text)
    {
        std::string error;
        auto descriptors = ParseDescriptorString(Fill(text), m_secrets, error);
        EXPECT_EQ(descriptors.size(), 1U) << text << ": " << error;
        return descriptors.empty() ? nullptr : std::move(descriptors[0]);
    }

    std::string ErrorOf(const std::string& text)
    {
        std::string error;
        FlatSigningProvider out;
        return ParseDescriptorString(Fill(text), out, error).empty() ? error : "none";
    }

    static std::string WithoutChecksum(const std::string& text) { return text.substr(0, text.find('#')); }

    // The scripts at a position, and what solves them in m_solving.
    std::vector<CScript> Expand(const Descriptor& descriptor, int position = 0)
    {
        std::vector<CScript> scripts;
        EXPECT_TRUE(descriptor.ExpandAt(position, m_secrets, scripts, m_solving));
        return scripts;
    }

    std::string AddressOf(const Descriptor& descriptor, int position = 0)
    {
        TxDestination destination;
        DestinationFromScript(Expand(descriptor, position).at(0), destination);
        return DestinationToAddress(destination);
    }

    SigningContext m_context;
    // The private keys of all texts parsed so far.
    FlatSigningProvider m_secrets;
    FlatSigningProvider m_solving;

private:
    static std::string TestSeedKey()
    {
        ExtKey key;
        key.InitFromSeed(ParseHexBytes("000102030405060708090a0b0c0d0e0f"));
        return ExtKeyToString(key);
    }
};
