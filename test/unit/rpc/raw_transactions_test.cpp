/*
 * Checks the calls that build, decode, look up, sign and combine raw transactions, and the one
 * that decodes a script, through the JSON text a client would send. The helpers turn transactions
 * into JSON strings that are spliced into parameter lists and compared with written results. The
 * signing and combining tests first pay a coin to the script under test, then spend it. Order
 * matters where a test mines or invalidates a block, since the same question gets another answer
 * afterwards.
 */
#include "address/destination.h"
#include "codec/json_encoding.h"
#include "keys/private_key.h"
#include "test/unit/rpc/rpc_node_fixture.h"
#include "util/hex.h"

class RawTransactionsTest : public RpcNodeTest
{
protected:
    // The private key 1, and a script that asks for it.
    static constexpr const char* KEY = "cMahea7zqjxrtgAbB7LSGbcQUr1uX1ojuat9jZodMN87JcbXMTcA";
    // As bytes, 21 pushes the 33 bytes of the public key and ac is OP_CHECKSIG, 35 bytes or 70
    // digits in all. The multisig test cuts the bare key out of it.
    static constexpr const char* REDEEM_SCRIPT =
        "210279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798ac";

    // The quotes are part of the result, so it fits into a parameter list as it is and equals what
    // Write() gives for a returned string.
    static std::string HexOf(const CMutableTransaction& tx)
    {
        return Quoted(TransactionToHex(CTransaction{tx}));
    }
    static std::string IdOf(const CTransaction& tx) { return Quoted(tx.GetHash().ToString()); }
    // Pays to the hash of the script, so a signer that sees just the output can't tell which
    // script or key it needs.
    static CScript KeyOutput()
    {
        const std::vector<unsigned char> bytes = ParseHexBytes(REDEEM_SCRIPT);
        return ScriptForDestination(ScriptHash{CScript(bytes.begin(), bytes.end())});
    }
    // Moves the first output to the open script.
    static CMutableTransaction UnsignedSpend(const CTransaction& funding)
    {
        CMutableTransaction tx = RegtestChain::Spend(funding, 10'000);
        tx.vin[0].scriptSig.clear();
        return tx;
    }

    const SigningContext context;
};

TEST_F(RawTransactionsTest, TransactionsAreBuiltAndDecoded)
{
    // A txid is shown with its bytes reversed. Equal digits read the same both ways, so this text
    // can go straight into the serialized form.
    const std::string txid(64, '1');
    const std::string described = R"([[{"txid":")" + txid + R"(","vout":0}], [{"data":"00010203"}]])";
    // Version 2, one input, the txid, output index 0, an empty script, sequence fdffffff, one
    // output of amount 0, a script of 6 bytes (6a, then a push of 4) and locktime 0. Numbers are
    // little-endian, so the sequence is 0xfffffffd, the 4294967293 that the decoder reports.
    const std::string hex =
        "0200000001" + txid + "0000000000fdffffff010000000000000000066a040001020300000000";
    EXPECT_EQ(Call("createrawtransaction", described).get_str(), hex);
    EXPECT_EQ(Call("createrawtransaction", R"([[], {}, 7, true])").get_str(), "02000000000007000000");

    const UniValue decoded = Call("decoderawtransaction", ArrayOf(hex));
    EXPECT_EQ(decoded["vin"].Write(),
              R"([{"txid":")" + txid +
                  R"(","vout":0,"scriptSig":{"asm":"","hex":""},"sequence":4294967293}])");
    EXPECT_EQ(decoded["vout"][0]["scriptPubKey"]["type"].get_str(), "nulldata");
    EXPECT_TRUE(decoded["hex"].IsNull());
    EXPECT_EQ(ErrorOf("decoderawtransaction", R"(["00"])"), "-22 TX decode failed");
    // Without inputs only the plain form makes sense.
    const std::string no_inputs = Quoted("02000000000100000000000000000007000000");
    // The true asks for the extended form, where the 00 01 after the version is marker and flag.
    // The plain form reads the same two bytes as no inputs and one output, followed by an amount
    // of 0, an empty script and the locktime 7.
    EXPECT_EQ(ErrorOf("decoderawtransaction", "[" + no_inputs + ", true]"), "-22 TX decode failed");
    EXPECT_EQ(Call("decoderawtransaction", "[" + no_inputs + "]")["locktime"].Write(), "7");
}

TEST_F(RawTransactionsTest, TransactionsAreFoundInMempoolAndBlocks)
{
    const CTransaction tx{RegtestChain::Spend(*coins[0], 1'000)};
    ASSERT_EQ(Verdict(CMutableTransaction{tx}), "accepted");
    EXPECT_EQ(Call("getrawtransaction", "[" + IdOf(tx) + "]").get_str(), TransactionToHex(tx));
    const UniValue pending = Call("getrawtransaction", "[" + IdOf(tx) + ", true]");
    EXPECT_EQ(pending["hex"].get_str(), TransactionToHex(tx));
    EXPECT_TRUE(pending["blockhash"].IsNull());
    EXPECT_EQ(Call("getrawtransaction", "[" + IdOf(tx) + ", 2]"), pending);

    // Mining takes the transaction out of the mempool, so the bare txid stops working and the
    // block hash has to be given.
    const std::shared_ptr<const CBlock> block = chain.Mine({MakeTransactionRef(tx)});
    const std::string hash = Quoted(block->GetHash().ToString());
    const std::string in_block = "[" + IdOf(tx) + ", 2, " + hash + "]";
    EXPECT_EQ(ErrorOf("getrawtransaction", "[" + IdOf(tx) + "]"),
              "-5 No such mempool transaction. Use -txindex or provide a block hash to enable blockchain "
              "transaction queries. Use gettransaction for wallet transactions.");
    const UniValue mined = Call("getrawtransaction", in_block);
    EXPECT_EQ(mined.get_object().front().name, "in_active_chain");
    EXPECT_EQ(mined["fee"].Write(), "0.00001000");
    // The spent coin comes from block 1, while the block just mined is the tip, which counts as
    // one confirmation.
    EXPECT_EQ(mined["vin"][0]["prevout"]["height"].get_int<int>(), 1);
    EXPECT_EQ(mined["confirmations"].get_int<int>(), 1);
    EXPECT_EQ(mined["blocktime"].get_int<int64_t>(), block->GetBlockTime());

    // What a block spent isn't known before it was connected.
    const std::shared_ptr<CBlock> rival = chain.MakeBlock(*chain.Tip()->pprev, {MakeTransactionRef(tx)});
    // Built on the parent of the tip, the rival has the same height and no more work, so it is
    // stored without being connected. Its transaction can be read, but no fee can be worked out.
    ASSERT_TRUE(chain.Process(rival));
    const std::string in_rival = "[" + IdOf(tx) + ", 2, " + Quoted(rival->GetHash().ToString()) + "]";
    const UniValue unconnected = Call("getrawtransaction", in_rival);
    EXPECT_EQ(unconnected["hex"].get_str(), TransactionToHex(tx));
    EXPECT_TRUE(unconnected["fee"].IsNull());

    Call("invalidateblock", "[" + hash + "]");
    // The question still names the first block, which is now off the active chain. It stays
    // readable but reports 0 confirmations and no time.
    const UniValue stale = Call("getrawtransaction", in_block);
    EXPECT_FALSE(stale["in_active_chain"].get_bool());
    EXPECT_EQ(stale["confirmations"].get_int<int>(), 0);
    EXPECT_TRUE(stale["time"].IsNull());

    EXPECT_EQ(ErrorOf("getrawtransaction", "[" + IdOf(*coins[3]) + ", 1, " + hash + "]"),
              "-5 No such transaction found in the provided block. Use gettransaction for wallet "
              "transactions.");
    EXPECT_EQ(ErrorOf("getrawtransaction", "[" + IdOf(tx) + ", 1, " + Quoted(std::string(64, '1')) + "]"),
              "-5 Block hash not found");
    EXPECT_EQ(ErrorOf("getrawtransaction", "[" + IdOf(*chain.params->genesis.vtx[0]) + "]"),
              "-5 The genesis block coinbase is not considered an ordinary transaction and cannot be "
              "retrieved");
}

TEST_F(RawTransactionsTest, GivenKeysSignWhatTheyCan)
{
    const TransactionRef funding = FundScript(*coins[0], KeyOutput());
    const CMutableTransaction tx = UnsignedSpend(*funding);
    const std::string key = ArrayOf(KEY);
    // Describes the spent output for the signer. The redeemScript is the part that matters,
    // because the chain holds just the hash of that script.
    const std::string previous = R"([{"txid":)" + IdOf(*funding) + R"(,"vout":0,"scriptPubKey":")" +
                                 BytesToHex(KeyOutput()) + R"(","redeemScript":")" + REDEEM_SCRIPT + "\"}]";

    const UniValue without_script = Call("signrawtransactionwithkey", "[" + HexOf(tx) + ", " + key + "]");
    EXPECT_FALSE(without_script["complete"].get_bool());
    EXPECT_EQ(without_script["errors"][0]["error"].get_str(),
              "Unable to sign input, invalid stack size (possibly missing key)");
    const UniValue signed_tx =
        Call("signrawtransactionwithkey", "[" + HexOf(tx) + ", " + key + ", " + previous + "]");
    EXPECT_TRUE(signed_tx["complete"].get_bool());
    const std::string signed_hex = signed_tx["hex"].Write();
    // This call checks without adding to the mempool, which leaves the coin unspent for the
    // combining after it.
    EXPECT_TRUE(Call("testmempoolaccept", "[[" + signed_hex + "]]")[0]["allowed"].get_bool());
    EXPECT_EQ(Call("combinerawtransaction", "[[" + HexOf(tx) + ", " + signed_hex + "]]").Write(), signed_hex);

    EXPECT_EQ(ErrorOf("signrawtransactionwithkey", "[" + HexOf(tx) + R"(, ["no key"]])"),
              "-5 Invalid private key");
    // The null holds the place of the previous outputs, so that the fourth argument is the
    // sighash. Its names are case-sensitive.
    EXPECT_EQ(ErrorOf("signrawtransactionwithkey", "[" + HexOf(tx) + ", " + key + R"(, null, "all"])"),
              "-8 'all' is not a valid sighash parameter.");
}

TEST_F(RawTransactionsTest, CombiningKeepsPostQuantumSignatures)
{
    const P2QRTestKey key{7};
    const CScript native = GetScriptForP2QR(key.Program());
    const TransactionRef funding = FundScript(*coins[0], native);
    const CMutableTransaction signed_tx =
        SpendWithKey(*funding, key, {COIN - 90'000, AnyoneCanSpendScript()});
    CMutableTransaction unsigned_tx = signed_tx;
    unsigned_tx.vin[0].scriptSig.clear();
    for (const std::string& variants : {HexOf(signed_tx), HexOf(unsigned_tx) + ", " + HexOf(signed_tx)}) {
        EXPECT_EQ(Call("combinerawtransaction", "[[" + variants + "]]").Write(), HexOf(signed_tx));
    }

    // The same behind a script hash.
    const TransactionRef carried = FundScript(*coins[1], GetScriptForP2SHCarriedP2QR(key.Program()));
    P2QRSpendExample spend{carried->vout[0].scriptPubKey};
    // The spent output and the outpoint have to be in place before Sign runs, because the
    // signature is made for this very spend.
    spend.spent = {carried->vout[0]};
    spend.tx.vin[0].prevout = {carried->GetHash(), 0};
    // Pay-to-script-hash takes the last push as the script and compares its hash with the output,
    // so the script must come after the signature and the public key.
    spend.SetPushes({spend.Sign(key), key.public_key, {native.begin(), native.end()}});
    EXPECT_EQ(Call("combinerawtransaction", "[[" + HexOf(spend.tx) + "]]").Write(), HexOf(spend.tx));

    EXPECT_EQ(ErrorOf("combinerawtransaction", "[[]]"), "-22 Missing transactions");
    EXPECT_EQ(ErrorOf("combinerawtransaction", "[[" + HexOf(signed_tx) + R"(, "00"]])"),
              "-22 TX decode failed for tx 1. Make sure the tx has at least one input.");
    // Combining looks up the coins that the inputs spend. Once the transaction is mined its coin
    // is gone, so this has to stay behind the other checks.
    chain.Mine({MakeTransactionRef(signed_tx)});
    EXPECT_EQ(ErrorOf("combinerawtransaction", "[[" + HexOf(signed_tx) + "]]"),
              "-25 Input not found or already spent");
}

// Puts each of three unsound inputs before and after the sound one, six calls in all. Neither
// taking the first variant nor taking the last would pass them.
TEST_F(RawTransactionsTest, CombiningFindsTheSoundSignaturesInAnyOrder)
{
    const P2QRTestKey key{7};
    const CScript native = GetScriptForP2QR(key.Program());
    const Bytes redeem_script(native.begin(), native.end());
    const TransactionRef carried = FundScript(*coins[0], GetScriptForP2SHCarriedP2QR(key.Program()));
    P2QRSpendExample spend{carried->vout[0].scriptPubKey};
    spend.spent = {carried->vout[0]};
    spend.tx.vin[0].prevout = {carried->GetHash(), 0};
    const Bytes signature = spend.Sign(key);
    spend.SetPushes({signature, key.public_key, redeem_script});
    // Serialized now, since the loop below reuses spend and overwrites its pushes.
    const std::string sound = HexOf(spend.tx);
    // What signing with other keys leaves there, a signature of nothing, and nonsense.
    Bytes forged = signature;
    forged[0] ^= 1;
    const std::vector<std::vector<Bytes>> unsound{
        {redeem_script}, {forged, key.public_key, redeem_script}, {{1}}};
    std::vector<std::string> others;
    for (const std::vector<Bytes>& pushes : unsound) {
        spend.SetPushes(pushes);
        others.push_back(HexOf(spend.tx));
    }
    for (const std::string& other : others) {
        EXPECT_EQ(Call("combinerawtransaction", "[[" + other + ", " + sound + "]]").Write(), sound);
        EXPECT_EQ(Call("combinerawtransaction", "[[" + sound + ", " + other + "]]").Write(), sound);
    }
}

// Two holders sign a 2-of-2 output separately, and the list to combine starts with a variant whose
// redeem script is wrong. Both signatures must still be found and joined, or the mempool check
// would fail.
TEST_F(RawTransactionsTest, AWrongRedeemScriptHidesNobodysSignature)
{
    const std::string second_key = "cMahea7zqjxrtgAbB7LSGbcQUr1uX1ojuat9jZodMN87K7XCyj5v";
    // The substr skips the push byte 21 and takes the 66 digits of the key, without the final ac.
    // The two public keys must belong to KEY and second_key.
    const UniValue vault = Call("createmultisig", "[2, [" + Quoted(std::string{REDEEM_SCRIPT}.substr(2, 66)) +
                                                      ", \"02c6047f9441ed7d6d3045406e95c07cd85c778e4b8cef3ca7"
                                                      "abac09b95c709ee5\"]]");
    const std::vector<unsigned char> bytes = ParseHexBytes(vault["redeemScript"].get_str());
    const CScript output = ScriptForDestination(ScriptHash{CScript(bytes.begin(), bytes.end())});
    const TransactionRef funding = FundScript(*coins[0], output);
    const std::string previous = R"([{"txid":)" + IdOf(*funding) + R"(,"vout":0,"scriptPubKey":")" +
                                 BytesToHex(output) + R"(","redeemScript":)" + vault["redeemScript"].Write() +
                                 "}]";
    CMutableTransaction tx = UnsignedSpend(*funding);
    std::string variants;
    for (const std::string& key : {std::string{KEY}, second_key}) {
        const UniValue half =
            Call("signrawtransactionwithkey", "[" + HexOf(tx) + ", " + ArrayOf(key) + ", " + previous + "]");
        variants += ", " + half["hex"].Write();
    }
    // Pushes the single byte of OP_7 where the redeem script belongs; its hash doesn't match the
    // output. This comes after the loop, because both holders have to start from the empty input.
    tx.vin[0].scriptSig = ScriptFromParts(std::vector<unsigned char>{OP_7});
    const UniValue combined = Call("combinerawtransaction", "[[" + HexOf(tx) + variants + "]]");
    EXPECT_TRUE(Call("testmempoolaccept", "[[" + combined.Write() + "]]")[0]["allowed"].get_bool());
}

TEST_F(RawTransactionsTest, ScriptsAreDecodedWithTheirWrappers)
{
    const std::string program = "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f";
    const std::string key = "0279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798";
    const std::string full_key = "0479be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798"
                                 "483ada7726a3c4655da4fbfc0e1108a8fd17b448a68554199c47d08ffb10d4b8";
    const std::string hash(40, '1');
    // The field p2sh tells whether an address behind a script hash is offered, and witness_type
    // names the segwit form. The two pubkey cases differ by key size: 21 pushes a compressed key
    // of 33 bytes, 41 an uncompressed one of 65, which version 0 witness programs don't accept. A
    // version 0 program fits behind a script hash but not inside another witness, and 6a makes an
    // output unspendable, so wrapping it is pointless.
    struct {
        std::string hex;
        std::string type;
        bool p2sh;
        std::string witness_type; // empty for none
    } const cases[]{
        {"", "nonstandard", true, "witness_v0_scripthash"},
        {"5020" + program, "quorvane_p2qr", false, ""},
        {"5020" + program + "0a01000000000000000007", "quorvane_p2qr_timelock", false, ""},
        {"21" + key + "ac", "pubkey", true, "witness_v0_keyhash"},
        {"41" + full_key + "ac", "pubkey", true, ""},
        {"76a914" + hash + "88ac", "pubkeyhash", true, "witness_v0_keyhash"},
        {"5121" + key + "51ae", "multisig", true, "witness_v0_scripthash"},
        {"a914" + hash + "87", "scripthash", false, ""},
        {"0014" + hash, "witness_v0_keyhash", true, ""},
        {"5120" + program, "witness_v1_taproot", false, ""},
        {"6a0101", "nulldata", false, ""},
        {"5150", "nonstandard", false, ""},
    };
    for (const auto& test : cases) {
        const UniValue decoded = Call("decodescript", ArrayOf(test.hex));
        EXPECT_EQ(decoded["type"].get_str(), test.type) << test.hex;
        EXPECT_EQ(decoded["p2sh"].IsString(), test.p2sh) << test.hex;
        // Without a segwit entry the chained lookup ends in a null value, which the empty
        // witness_type stands for.
        const UniValue& segwit_type = decoded["segwit"]["type"];
        EXPECT_EQ(segwit_type.IsNull() ? "" : segwit_type.get_str(), test.witness_type) << test.hex;
    }
    const UniValue empty = Call("decodescript", R"([""])");
    EXPECT_EQ(empty["p2sh"].get_str(), "2N9hLwkSqr1cPQAPxbrGVUjxyjD11G2e1he");
    EXPECT_EQ(empty["segwit"]["address"].get_str(),
              "zdrt1quwcvgs5clswpfxhm7nyfjmaeysn6us0yvjdexn9yjkv3k7zjhp2ssznncg");
    EXPECT_EQ(Call("decodescript", ArrayOf("5020" + program))["address"].get_str(),
              "zdrtqr1qqqsyqcyq5rqwzqfpg9scrgwpugpzysnzs23v9ccrydpk8qarc0sd7vhu2");
    EXPECT_EQ(ErrorOf("decodescript", R"(["123"])"), "-8 argument must be hexadecimal string (not '123')");
}
