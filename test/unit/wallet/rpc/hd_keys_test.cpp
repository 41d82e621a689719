/*
 * Checks how a wallet reports its HD master keys, derives new descriptors from them and, in the
 * legacy case, takes a seed. The descriptor tests add a descriptor with a known key straight to
 * the wallet and then ask gethdkeys or createwalletdescriptor about it. The last test builds its
 * own wallet and context and calls sethdseed directly, without the fixture.
 */
#include "address/address_text.h"
#include "test/unit/wallet/rpc/wallet_method_test.h"

namespace wallet {
namespace {

class HDKeyMethods : public WalletMethodTest
{
protected:
    // Repeats one byte 32 times as the seed, so the same number gives the same key in every test.
    static ExtKey MasterKey(unsigned char seed)
    {
        ExtKey key;
        key.InitFromSeed(std::vector<unsigned char>(32, seed));
        return key;
    }
};

TEST_F(HDKeyMethods, ACosignersKeyDoesNotHideTheOwnOnes)
{
    const ExtKey own = MasterKey(1);
    const std::string cosigner = ExtPubKeyToString(MasterKey(2).ToExtPubKey());
    FlatSigningProvider keys;
    // The own key is written in private form and the cosigner's in public form, so `keys` receives
    // private material for the first alone.
    auto parsed = ParseDescriptorString("wsh(multi(1," + ExtKeyToString(own) + "/*," + cosigner + "/*))",
                                        keys, error.untranslated);
    ASSERT_EQ(parsed.size(), 1u) << error.untranslated;
    ASSERT_TRUE(wallet->AddWalletDescriptor({std::move(parsed[0]), 0, 0, 2, 0}, keys, "", false));
    // This key is not derived from an extended key and must add no entry: the three listed are the
    // wallet's own master key and the two of the multisig.
    wallet->GetNewP2QRDestination("");

    const UniValue listed = Call(gethdkeys(), R"([{"private":true}])");
    ASSERT_EQ(listed.size(), 3u);
    for (const UniValue& key : listed.get_array()) {
        const bool foreign = key["xpub"].get_str() == cosigner;
        EXPECT_EQ(key["has_private"].get_bool(), !foreign);
        EXPECT_EQ(key["xprv"].IsNull(), foreign);
    }
    const UniValue active = Call(gethdkeys(), R"([{"active_only":true}])");
    // The multisig was added without being made active, so its keys drop out. Private keys were
    // not asked for, so even the remaining entry has no xprv.
    ASSERT_EQ(active.size(), 1u);
    EXPECT_EQ(active[size_t{0}]["descriptors"].size(), 8u);
    EXPECT_TRUE(active[size_t{0}]["xprv"].IsNull());
}

TEST_F(HDKeyMethods, NewDescriptorsComeFromAKnownKeyOnce)
{
    EXPECT_EQ(CallError(createwalletdescriptor(), R"(["bech32m"])"), "-4 Descriptor already exists");
    EXPECT_EQ(CallError(createwalletdescriptor(), R"(["p2qr"])"), "-5 Unknown address type 'p2qr'");
    const ExtKey own = MasterKey(1);
    const std::string xpub = ExtPubKeyToString(own.ToExtPubKey());
    const std::string params = R"(["bech32",{"hdkey":")" + xpub + R"("}])";
    // A valid xpub is not enough, since new descriptors need its private key. After the pkh
    // descriptor below brings that key in, the same parameters succeed and give two descriptors,
    // one to receive and one for change.
    EXPECT_EQ(CallError(createwalletdescriptor(), params), "-5 Private key for " + xpub + " is not known");

    FlatSigningProvider keys;
    auto parsed = ParseDescriptorString("pkh(" + ExtKeyToString(own) + "/*)", keys, error.untranslated);
    ASSERT_TRUE(wallet->AddWalletDescriptor({std::move(parsed[0]), 0, 0, 2, 0}, keys, "", false));
    EXPECT_EQ(Call(createwalletdescriptor(), params)["descs"].size(), 2u);
    const std::string address = DestinationToAddress(*wallet->GetNewDestination(OutputType::BECH32, ""));
    // The address type and key are the same as in the call that succeeded, so a repetition must
    // not create a second pair.
    EXPECT_EQ(CallError(createwalletdescriptor(), params), "-4 Descriptor already exists");
    // Active descriptors now come from two master keys, so without 'hdkey' the choice would be
    // ambiguous.
    EXPECT_EQ(
        CallError(createwalletdescriptor(), R"(["legacy"])"),
        "-5 Unable to determine which HD key to use from active descriptors. Please specify with 'hdkey'");

    ASSERT_TRUE(Reload());
    const UniqueLock lock{wallet->m_wallet_mutex};
    // Spendable after loading means that the new descriptors and their private keys were stored,
    // not just held in memory.
    EXPECT_EQ(wallet->IsMineDestination(ParseAddress(address)), ISMINE_SPENDABLE);
}

TEST(SetHDSeed, ALegacyWalletTakesASeedOnce)
{
    SelectChainParams(ChainType::REGTEST);
    const SigningContext signing;
    WalletContext context;
    context.wallets = {std::make_shared<CWallet>(nullptr, "legacy", std::make_unique<MemoryDatabase>())};
    CWallet& wallet = *context.wallets.front();
    wallet.m_settings.keypool_size = 2;
    wallet.LoadMinVersion(LATEST_WALLET_VERSION);
    CKey seed = CKey::GenerateRandom(/*compressed=*/false);
    JSONRPCRequest request;
    request.context = &context;
    request.params = UniValue::Array();
    // The first parameter asks for a new keypool from the seed, which is why an address can be had
    // right after the call.
    request.params.Append(true);
    request.params.Append(PrivKeyToWif(seed));
    sethdseed().HandleRequest(request);
    EXPECT_TRUE(wallet.GetNewDestination(OutputType::BECH32, ""));
    // The other form of the same key is no other key.
    CKey same;
    same.Set(seed, /*compressed=*/true);
    request.params = UniValue::Array();
    request.params.Append(false);
    request.params.Append(PrivKeyToWif(same));
    // The secret is the same and just the compression flag differs, so the seed counts as already
    // present. The handler is called directly, and its JSON error arrives as a thrown UniValue.
    EXPECT_THROW(sethdseed().HandleRequest(request), UniValue);
}

} // namespace
} // namespace wallet
