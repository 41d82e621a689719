/*
 * Calls the wallet's address, label, vault and message methods with parameters as JSON text and
 * compares the results or the error text, which begins with the error code. Addresses from one
 * method are put into the parameters of the next, so the tests also show that the methods agree on
 * what an address is. The fixtures share one wallet, chain and record store per test, and differ
 * in the wallet's flags: some methods work only in a legacy wallet, while others have a test for
 * each kind.
 */
#include "test/unit/wallet/rpc/wallet_method_test.h"

#include "address/address_text.h"
#include "address/signed_message.h"
#include "codec/json_encoding.h"
#include "util/hex.h"

#include <set>
#include <string>
#include <utility>

namespace wallet {
namespace {

class NewAddresses : public WalletMethodTest
{
protected:
    std::string NewAddress(std::string_view params = "[]") { return Call(getnewaddress(), params).get_str(); }
};

class LegacyWalletAddresses : public WalletMethodTest
{
protected:
    // Without the descriptor flag this is a legacy wallet, the kind that newkeypool asks for.
    LegacyWalletAddresses() : WalletMethodTest{/*flags=*/0} {}
};

TEST_F(NewAddresses, AreNativeOnesOfNewKeys)
{
    const std::string first = NewAddress();
    EXPECT_TRUE(first.starts_with("zdrtqr1"));
    // A null type counts as one left out. The result has to differ from the first because each
    // call hands out a new key.
    EXPECT_NE(NewAddress(R"(["",null])"), first);
    EXPECT_TRUE(NewAddress(R"(["","quor_vane_p2qr"])").starts_with("zdrtqr1"));
}

TEST_F(NewAddresses, WrappedOnesAreKnownWithTheirNativeForm)
{
    const std::string wrapped = NewAddress(R"(["shop","wrapped-p2sh"])");
    const UniValue known = Call(getaddressesbylabel(), R"(["shop"])");
    // One request puts two addresses under the label, the wrapped one and its native form, so a
    // payment to either can be recognised.
    ASSERT_EQ(known.size(), 2u);
    EXPECT_EQ(known[wrapped]["purpose"].get_str(), "receive");

    const UniValue both = Call(getnewquorvanep2qrminingaddress(), R"(["pool"])");
    const auto native = std::get<QuorvaneP2QRDestination>(ParseAddress(both["native_address"].get_str()));
    // The redeem script is the native output script itself, whose 20 is the push of the 32 bytes
    // of the program. The wrapped address is the hash of that script.
    EXPECT_EQ(both["redeemScript"].get_str(), "5020" + BytesToHex(native.program));
    EXPECT_EQ(both["address"].get_str(),
              DestinationToAddress(ScriptHash{CScript{ParseHexBytes(both["redeemScript"].get_str())}}));
}

TEST_F(NewAddresses, TellWhyThereIsNone)
{
    const std::string refusal = "-5 Quorvane refuses to create non-P2QR address type 'bech32'. Use "
                                "\"p2qr\" or \"wrapped-p2sh\".";
    EXPECT_EQ(CallError(getnewaddress(), R"(["","bech32"])"), refusal);
    // Label and type are both wrong here, and the label is what gets reported, so it is checked
    // first.
    EXPECT_EQ(CallError(getnewaddress(), R"(["*","bech32"])"), "-11 Invalid label name");
    EXPECT_EQ(CallError(getnewtimelockaddress(), R"(["Height",1])"),
              "-8 Invalid lock_type 'Height': must be \"height\" or \"time\".");
    EXPECT_EQ(CallError(getnewtimelockaddress(), R"(["height",-1])"), "-8 lock_value must be non-negative.");
    // Coins on such addresses could never be spent.
    const std::string late = "-8 lock_value is later than any block can be: a time is given in seconds since "
                             "1970, up to 4294967295.";
    const std::string no_height =
        "-8 lock_value is no block height: heights are below 500000000. For a time, "
        "use lock_type \"time\".";
    // Lock times have 32 bits. 4294967296 is the first value that does not fit and would become 0
    // if it were cut down, so the check has to be made on the 64-bit number. The value below it,
    // 4294967295, is accepted further down.
    EXPECT_EQ(CallError(getnewtimelockaddress(), R"(["time",4294967296])"), late);
    EXPECT_EQ(CallError(getnewtimelockaddress(), R"(["time",9223372036854775807])"), late);
    // A lock value from 500000000 on is read as a time, so as a height it would mean something
    // else. 499999999 is the last height that is accepted.
    EXPECT_EQ(CallError(getnewtimelockaddress(), R"(["height",500000000])"), no_height);
    EXPECT_EQ(Call(getnewtimelockaddress(), R"(["time",4294967295])")["lock_value"].Write(), "4294967295");
    EXPECT_EQ(Call(getnewtimelockaddress(), R"(["height",499999999])")["lock_value"].Write(), "499999999");
    EXPECT_EQ(CallError(getrawchangeaddress(), R"(["p2sh-segwit"])"),
              "-12 Error: No p2sh-segwit addresses available.");
    EXPECT_EQ(CallError(newkeypool(), "[]"), "-4 Only legacy wallets are supported by this command");
    EXPECT_EQ(CallError(keypoolrefill(), "[2147483647]"), "-8 Invalid parameter, expected valid size.");

    // The flag stays set for the rest of the test, so this case has to be the last.
    wallet->SetWalletFlag(WALLET_FLAG_DISABLE_PRIVATE_KEYS);
    EXPECT_EQ(CallError(getnewaddress(), "[]"),
              "-4 Cannot generate ZEMT P2QR addresses in a wallet with private keys disabled");
}

TEST_F(NewAddresses, OfALockedWalletAreRefused)
{
    // Encrypting leaves the wallet locked. The parameters below are valid, so the lock is the only
    // reason for the refusals.
    ASSERT_TRUE(wallet->EncryptWithPassphrase("p"));
    const std::string locked = "-13 Error: Please enter the wallet passphrase with walletpassphrase first.";
    EXPECT_EQ(CallError(getnewaddress(), "[]"), locked);
    EXPECT_EQ(CallError(getnewtimelockaddress(), R"(["time",1])"), locked);
    EXPECT_EQ(CallError(keypoolrefill(), "[5]"), locked);
}

TEST_F(LegacyWalletAddresses, PooledKeysOutliveARefusedRenewal)
{
    ASSERT_TRUE(wallet->EncryptWithPassphrase("p") && wallet->UnlockWithPassphrase("p"));
    // The pool is filled while the keys are unlocked and then locked again, so there is something
    // to lose when newkeypool is refused.
    ASSERT_TRUE(wallet->RefillKeyPools() && wallet->LockKeys());
    const unsigned int size = wallet->KeyPoolSize();
    // With an empty pool the comparison below would hold even if the refused call had thrown the
    // keys away.
    ASSERT_GT(size, 0u);
    // The lock has to be noticed before the old keys are dropped, or the wallet would be left
    // without any until somebody unlocks it.
    EXPECT_TRUE(CallError(newkeypool(), "[]").starts_with("-13 "));
    EXPECT_EQ(wallet->KeyPoolSize(), size);
    ASSERT_TRUE(wallet->UnlockWithPassphrase("p"));
    EXPECT_EQ(CallText(newkeypool()), "null");
}

TEST_F(LegacyWalletAddresses, MultisigAddressesAreOfTypesThatCanBeSpent)
{
    // The text stops inside the last string, so that each call can add its type: with legacy" and
    // a bracket it becomes [1,["address"],"","legacy"]. The signer is given as an address, for
    // which the wallet looks up the public key itself.
    const std::string keys = R"([1,[")" + Call(getrawchangeaddress()).get_str() + R"("],"",")";
    const UniValue multisig = Call(addmultisigaddress(), keys + R"(legacy"])");
    EXPECT_TRUE(multisig["descriptor"].get_str().starts_with("sh(multi(1,"));
    // The same script serves another type.
    EXPECT_TRUE(Call(addmultisigaddress(), keys + R"(bech32"])")["descriptor"].get_str().starts_with("wsh("));
    EXPECT_TRUE(Call(getaddressinfo(), "[\"" + multisig["address"].get_str() + "\"]")["solvable"].get_bool());
    const std::pair<std::string, std::string> refusals[]{
        {"p2sh-segwit", "Unknown address type 'p2sh-segwit'"},
        {"bech32m", "Bech32m multisig addresses cannot be created with legacy wallets"},
        {"p2qr", "addmultisigaddress cannot create p2qr multisig addresses"},
    };
    for (const auto& [type, why] : refusals)
        EXPECT_EQ(CallError(addmultisigaddress(), keys + type + "\"]"), "-5 " + why);
}

TEST_F(LegacyWalletAddresses, MultisigInputsNeedAllTheirSignatures)
{
    // Each call makes a new address, so two calls give two different keys of this wallet.
    const auto own_key = [this] {
        const std::string address = Call(getrawchangeaddress()).get_str();
        return Call(getaddressinfo(), "[\"" + address + "\"]")["pubkey"].get_str();
    };
    // A valid public key whose private key the wallet does not hold.
    const std::string foreign_key = "0279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798";
    const TransactionRef tx = Pay({}, {{1, foreign}});
    const auto sign = [&](const std::string& second_key) {
        const UniValue multisig =
            Call(addmultisigaddress(), "[2,[\"" + own_key() + "\",\"" + second_key + "\"]]");
        // The wallet does not know the coin that tx spends, so its script and redeem script are
        // passed along. They claim that the coin belongs to the multisig address just made, which
        // is what the signatures are then made for.
        UniValue coin = UniValue::Object();
        coin.Add("txid", tx->vin[0].prevout.hash.ToString());
        coin.Add("vout", tx->vin[0].prevout.n);
        coin.Add("scriptPubKey",
                 BytesToHex(ScriptForDestination(ParseAddress(multisig["address"].get_str()))));
        coin.Add("redeemScript", multisig["redeemScript"]);
        coin.Add("amount", 2);
        return Call(signrawtransactionwithwallet(),
                    "[\"" + TransactionToHex(*tx) + "\",[" + coin.Write() + "]]");
    };
    // Two signatures are required and the wallet can give one. The result is returned as
    // incomplete, with one error for the one input, and the call itself does not fail.
    const UniValue half = sign(foreign_key);
    EXPECT_FALSE(half["complete"].get_bool());
    EXPECT_EQ(half["errors"].size(), 1u);
    EXPECT_TRUE(sign(own_key())["complete"].get_bool());
}

// ---- What is known of an address ----

TEST_F(NewAddresses, AreDescribedWithTheirKeys)
{
    const std::string address = NewAddress(R"(["shop"])");
    const UniValue info = Call(getaddressinfo(), "[\"" + address + "\"]");
    EXPECT_TRUE(info["ismine"].get_bool());
    EXPECT_TRUE(info["solvable"].get_bool());
    EXPECT_FALSE(info["ischange"].get_bool());
    EXPECT_EQ(info["p2qr_type"].get_str(), "single");
    // In hex this is a key of 2,592 bytes.
    EXPECT_EQ(info["p2qr_pubkey"].get_str().size(), 5184u);
    EXPECT_EQ(info["labels"].Write(), R"(["shop"])");

    // The wrapped address leads to the same key as the native one, and its redeem script is the
    // native output script.
    const UniValue wrapped = Call(getaddressinfo(), "[\"" + info["mining_address"].get_str() + "\"]");
    EXPECT_TRUE(wrapped["ismine"].get_bool());
    EXPECT_EQ(wrapped["mining_redeemScript"], info["scriptPubKey"]);
    EXPECT_EQ(wrapped["p2qr_pubkey"], info["p2qr_pubkey"]);
}

TEST_F(NewAddresses, OfOthersAreDescribedByTheirTextAlone)
{
    const UniValue info =
        Call(getaddressinfo(), "[\"" + DestinationToAddress(QuorvaneP2QRDestination{uint256{}}) + "\"]");
    EXPECT_FALSE(info["ismine"].get_bool());
    EXPECT_FALSE(info["solvable"].get_bool());
    EXPECT_TRUE(info["isquorvanep2qr"].get_bool());
    // Whether a program stands for one key or a vault cannot be told from the address, so the type
    // is left null unless the wallet knows what lies behind it.
    EXPECT_TRUE(info["p2qr_type"].IsNull());
    EXPECT_EQ(info["labels"].Write(), "[]");
    EXPECT_TRUE(CallError(getaddressinfo(), R"(["nonsense"])").starts_with("-5 "));
}

TEST_F(NewAddresses, OfDescriptorsAreDescribedWithTheirOrigin)
{
    const std::string address = Call(getrawchangeaddress(), R"(["bech32"])").get_str();
    const UniValue info = Call(getaddressinfo(), "[\"" + address + "\"]");
    EXPECT_TRUE(info["ischange"].get_bool());
    // The bracket after wpkh( opens the origin of the key, that is the path by which it was
    // derived. The public key below is a compressed one, 33 bytes or 66 hex digits.
    EXPECT_TRUE(info["desc"].get_str().starts_with("wpkh(["));
    EXPECT_TRUE(info["parent_desc"].get_str().starts_with("wpkh(["));
    EXPECT_TRUE(info["hdkeypath"].get_str().starts_with("m/84h/"));
    EXPECT_EQ(info["pubkey"].get_str().size(), 66u);
}

// ---- Vaults ----

TEST_F(NewAddresses, OfVaultsDependOnTheSetOfSignersAlone)
{
    const std::string a = DestinationToAddress(QuorvaneP2QRDestination{uint256{}});
    // This has to come before NewAddress(), which creates the key manager whose absence is tested
    // here.
    EXPECT_EQ(CallError(createp2qrmultisig(), "[1,[\"" + a + "\"]]"),
              "-4 QUORVANE_P2QR ScriptPubKeyMan not available");
    const std::string b = NewAddress();
    const auto vault = [&](const std::string& first, const std::string& second) {
        return Call(createp2qrmultisig(), "[2,[\"" + first + "\",\"" + second + "\"],\"vault\"]");
    };
    const UniValue made = vault(a, b);
    // The signers are put into one order before the address is made, so people who list them
    // differently get the same vault. Making it a second time is no error either.
    EXPECT_EQ(made, vault(b, a));
    EXPECT_EQ(made["signer_addresses"].Write(), "[\"" + a + "\",\"" + b + "\"]");
    EXPECT_EQ(made["wrapped"]["redeemScript"], made["scriptPubKey"]);
    const UniValue info = Call(getaddressinfo(), "[\"" + made["address"].get_str() + "\"]");
    EXPECT_EQ(info["p2qr_sigsrequired"].Write(), "2");
    EXPECT_EQ(info["p2qr_signer_addresses"], made["signer_addresses"]);

    const std::string policy = "-8 invalid P2QR multisig signer address policy: p2qr-multisig-";
    // The first case has two faults, and the number of signatures is reported because it is
    // checked before the list. In the last one the same signer twice gives equal neighbours after
    // sorting, which a strictly rising order does not allow.
    const std::pair<std::string, std::string> refusals[]{
        {"[0,[]]", "-8 nrequired must be between 1 and 65535"},
        {"[1,[]]", "-8 signer_addresses must not be empty"},
        {"[1,[\"" + a + "\",5]]", "-8 signer_addresses[1] must be a string"},
        {"[1,[\"nonsense\"]]", "-8 signer_addresses[0] is not a Quorvane P2QR address"},
        {"[2,[\"" + a + "\"]]", policy + "required-greater-than-total"},
        {"[1,[\"" + a + "\",\"" + a + "\"]]", policy + "signer-programs-not-strictly-sorted"},
    };
    for (const auto& [params, why] : refusals) EXPECT_EQ(CallError(createp2qrmultisig(), params), why);
}

// ---- Labels ----

TEST_F(NewAddresses, KeepTheirLabelsAfterARestart)
{
    const std::string mine = NewAddress();
    const std::string foreign_address = DestinationToAddress(QuorvaneP2QRDestination{uint256{}});
    // No purpose is given here. The wallet's own address is stored for receiving and the foreign
    // one for sending, which is why the list for "send" holds only "friend".
    EXPECT_EQ(CallText(setlabel(), "[\"" + mine + "\",\"shop\"]"), "null");
    EXPECT_EQ(CallText(setlabel(), "[\"" + foreign_address + "\",\"friend\"]"), "null");
    ASSERT_TRUE(Reload());
    EXPECT_EQ(CallText(listlabels()), R"(["friend","shop"])");
    EXPECT_EQ(CallText(listlabels(), R"(["send"])"), R"(["friend"])");
    EXPECT_EQ(CallText(getaddressesbylabel(), R"(["friend"])"),
              "{\"" + foreign_address + "\":{\"purpose\":\"send\"}}");
    EXPECT_EQ(CallError(getaddressesbylabel(), R"(["none"])"), "-11 No addresses with label none");
    EXPECT_TRUE(CallError(listlabels(), R"(["Receive"])").starts_with("-8 Invalid 'purpose' argument"));

    // The store refuses the write, and the caller has to hear of it, since a label kept in memory
    // alone would be gone after a restart.
    store->FailWrite(1);
    EXPECT_EQ(CallError(setlabel(), "[\"" + mine + "\",\"lost\"]"),
              "-4 Error adding label to the address book");
}

TEST_F(NewAddresses, SpentTogetherAreOneGroup)
{
    const COutPoint first = Fund(1);
    const COutPoint second = Fund(2);
    Fund(4);
    // Spending both coins in one transaction shows that their addresses have one owner, and the
    // change joins them. The coin of 4 is not touched and stays a group of its own.
    chain.Connect({Pay({first, second}, {{1, foreign}, {2, NewChangeScript()}})});
    const UniValue groups = Call(listaddressgroupings());
    ASSERT_EQ(groups.size(), 2u);
    // The order of the groups is not fixed, so the one with three addresses is picked. A plain 0
    // could also be taken for a null pointer in the lookup by name, hence the size_t.
    const UniValue& group = groups[groups[size_t{0}].size() == 3 ? 0 : 1];
    std::multiset<std::string> amounts;
    // Each entry becomes its amount and its number of fields. The two spent addresses have 0 left
    // and three fields, the change address has 2 and only two, as it carries no label. Equal
    // entries have to be counted, which a set would not do.
    for (const UniValue& entry : group.get_array())
        amounts.insert(entry[1].get_number_text() + " " + std::to_string(entry.size()));
    EXPECT_EQ(amounts, (std::multiset<std::string>{"0.00000000 3", "0.00000000 3", "2.00000000 2"}));
}

// ---- Messages ----

TEST_F(NewAddresses, SignMessagesWhenTheyAreKeyHashes)
{
    const std::string address = Call(getrawchangeaddress(), R"(["legacy"])").get_str();
    const std::string signature = Call(signmessage(), "[\"" + address + "\",\"hello\"]").get_str();
    EXPECT_EQ(VerifySignedMessage(address, signature, "hello"), MessageVerifyOutcome::Ok);
    // Three different refusals: an address that is no key hash, a key hash whose key the wallet
    // lacks, and a text that is no address.
    EXPECT_EQ(CallError(signmessage(), "[\"" + NewAddress() + "\",\"hello\"]"),
              "-3 Address does not refer to key");
    EXPECT_EQ(CallError(signmessage(), "[\"" + DestinationToAddress(PKHash{Blob160{}}) + "\",\"hello\"]"),
              "-4 Private key not available");
    EXPECT_EQ(CallError(signmessage(), R"(["nonsense","hello"])"), "-5 Invalid address");
}

} // namespace
} // namespace wallet
