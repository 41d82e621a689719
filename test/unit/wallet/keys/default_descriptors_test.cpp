/*
 * Derives default descriptors from one well-known seed and compares their first script, public
 * text, range and id with fixed expectations for four address types. The chain is selected before
 * each case, because the coin step of the path and the text form of the extended key depend on it.
 * One helper makes the master key and another expands a descriptor at index 0 with it, so a wrong
 * path shows up as a wrong script.
 */
#include "wallet/keys/default_descriptors.h"

#include "address/address_text.h"
#include "kernel/chain_selection.h"
#include "keys/private_key.h"
#include "script/descriptor/descriptor.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <stdexcept>

namespace wallet {

namespace {

// The seed of "abandon abandon ... about", which BIP49, BIP84 and BIP86 use for their vectors.
ExtKey MasterKeyOfWords()
{
    ExtKey key;
    key.InitFromSeed(ParseHexBytes("5eb00bbddcf069084889a8ab9155568165f5c453ccb85e70811aaed6f6da5fc1"
                                   "9a5ac40b389cd370d086206dec8aa6c43daea6690f20ad3d8d48b2d2ce9e38e4"));
    return key;
}

std::string FirstScript(const Descriptor& descriptor)
{
    // One provider is both source and target of the expansion. It must hold the master private key
    // under its public key's id, since the path begins with hardened steps such as /84h/0h/0h,
    // which a public key cannot pass.
    FlatSigningProvider keys;
    const CPubKey pubkey = MasterKeyOfWords().key.ComputePubKey();
    keys.key_map[pubkey.ComputeKeyId()] = MasterKeyOfWords().key;
    std::vector<CScript> scripts;
    EXPECT_TRUE(descriptor.ExpandAt(0, keys, scripts, keys));
    return BytesToHex(scripts.at(0));
}

} // namespace

TEST(DefaultDescriptors, FollowTheStandardOfTheirAddressType)
{
    const SigningContext context;
    const struct {
        ChainType chain;
        OutputType type;
        bool internal;
        std::string script;
        std::string before;
        std::string after;
    } CASES[]{
        {ChainType::MAIN, OutputType::LEGACY, false, "76a914d986ed01b7a22225a70edbf2ba7cfb63a15cb3aa88ac",
         "pkh(", "/44h/0h/0h/0/*)"},
        {ChainType::TESTNET5, OutputType::P2SH_SEGWIT, false,
         "a914336caa13e08b96080a32b5d818d59b4ab3b3674287", "sh(wpkh(", "/49h/1h/0h/0/*))"},
        {ChainType::MAIN, OutputType::BECH32, false, "0014c0cebcd6c3d3ca8c75dc5ec62ebe55330ef910e2", "wpkh(",
         "/84h/0h/0h/0/*)"},
        {ChainType::MAIN, OutputType::BECH32M, true,
         "5120882d74e5d0572d5a816cef0041a96b6c1de832f6f9676d9605c44d5e9a97d3dc", "tr(", "/86h/0h/0h/1/*)"},
    };
    for (const auto& [chain, type, internal, script, before, after] : CASES) {
        SelectChainParams(chain);
        const ExtPubKey master = MasterKeyOfWords().ToExtPubKey();
        const WalletDescriptor descriptor = GenerateDefaultDescriptor(master, type, internal);
        EXPECT_EQ(FirstScript(*descriptor.descriptor), script);
        const std::string text = descriptor.descriptor->PublicText();
        // The checksum after '#' is cut off before the comparison.
        EXPECT_EQ(text.substr(0, text.find('#')), before + ExtPubKeyToString(master) + after);
        // No script has been derived yet, so the range is still empty.
        EXPECT_EQ(descriptor.range_end, 0);
        EXPECT_EQ(descriptor.id, GenerateDefaultDescriptor(master, type, internal).id);
    }
    EXPECT_THROW(GenerateDefaultDescriptor(MasterKeyOfWords().ToExtPubKey(), OutputType::P2QR, false),
                 std::runtime_error);
}

} // namespace wallet
