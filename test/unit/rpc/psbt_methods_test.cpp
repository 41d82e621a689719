/*
 * Takes partially signed transactions (PSBTs) through the RPC methods that create, update, sign,
 * combine, join and finish them. PendingFunding puts a payment to a descriptor into the mempool,
 * SpendOf makes an unsigned PSBT that spends it, and Process builds the arguments that let the
 * descriptor sign. Decoded turns a reply back into a PSBT, so a test can alter it and hand it on.
 * Several tests spoil one copy and check that combining it with a sound one still gives a usable
 * result.
 */
#include "codec/json_encoding.h"
#include "keys/private_key.h"
#include "psbt/psbt.h"
#include "rpc/framework/address_description.h"
#include "test/unit/rpc/rpc_node_fixture.h"

#include <ctime>

class PsbtMethodsTest : public RpcNodeTest
{
protected:
    // Pays to the private key 1 behind a script hash.
    static constexpr const char* DESCRIPTOR = "sh(pk(cMahea7zqjxrtgAbB7LSGbcQUr1uX1ojuat9jZodMN87JcbXMTcA))";
    // A version 2 transaction without inputs and outputs.
    static constexpr const char* EMPTY_PSBT = "cHNidP8BAAoCAAAAAAAAAAAAAA==";

    // An unconfirmed transaction that pays to the descriptor.
    CTransaction PendingFunding(size_t coin, const char* descriptor = DESCRIPTOR)
    {
        FlatSigningProvider provider;
        const CScript script =
            EvalDescriptorStringOrObjectValue(UniValue{descriptor}, provider, RPCServer{})[0];
        CMutableTransaction tx = RegtestChain::Spend(*coins[coin], 1'000);
        tx.vout[0].scriptPubKey = script;
        // Being accepted is what lets the methods find the funding later, as it is in no block.
        EXPECT_EQ(Verdict(tx), "accepted");
        return CTransaction{tx};
    }
    // The amount comes from output 0 whatever output is spent, so an index that does not exist can
    // be tried too. The 1,000 left over are the fee.
    static Psbt SpendOf(const CTransaction& funding, uint32_t output = 0)
    {
        CMutableTransaction tx;
        tx.vin.emplace_back(COutPoint{funding.GetHash(), output});
        tx.vout.emplace_back(funding.vout[0].nValue - 1'000, AnyoneCanSpendScript());
        return Psbt{tx};
    }
    static std::string TextOf(const Psbt& psbt) { return Quoted(PsbtToBase64(psbt)); }
    // A failed parse is reported but does not stop the test; the caller then gets what was read so
    // far.
    Psbt Decoded(const UniValue& text)
    {
        Psbt psbt;
        std::string error;
        EXPECT_TRUE(PsbtFromBase64(psbt, text.get_str(), error)) << error;
        return psbt;
    }
    // The PSBT and the list of descriptors. More arguments are added as text with a leading comma,
    // in the order of hash type, key paths and whether to finalize.
    std::string Process(const Psbt& psbt, const std::string& more = "")
    {
        return "[" + TextOf(psbt) + ", " + ArrayOf(DESCRIPTOR) + more + "]";
    }

    const SigningContext context;
};

TEST_F(PsbtMethodsTest, PsbtsBeginWithoutKnowledge)
{
    // The same byte throughout, so the reversed order in which ids are displayed makes no
    // difference.
    const std::string txid(64, '1');
    const std::string text = "cHNidP8BAEICAAAAARERERERERERERERERERERERERERERERERERERERERERAAAAAAD9////"
                             "AQAAAAAAAAAABmoEAAECAwAAAAAAAAA=";
    EXPECT_EQ(
        Call("createpsbt", R"([[{"txid":")" + txid + R"(","vout":0}], [{"data":"00010203"}]])").get_str(),
        text);
    EXPECT_EQ(Call("createpsbt", "[[], []]").get_str(), EMPTY_PSBT);
    EXPECT_EQ(Call("converttopsbt", R"(["02000000000000000000"])").get_str(), EMPTY_PSBT);

    UniValue decoded = Call("decodepsbt", ArrayOf(text));
    EXPECT_EQ(decoded["tx"]["vin"][0]["txid"].get_str(), txid);
    // Blanked after its id has been checked, so that the remaining members can be compared as one
    // text.
    decoded.Set("tx", {});
    EXPECT_EQ(decoded.Write(),
              R"({"tx":null,"global_xpubs":[],"psbt_version":0,"proprietary":[],"unknown":{},)"
              R"("inputs":[{}],"outputs":[{}]})");
    EXPECT_EQ(ErrorOf("decodepsbt", R"(["?"])"), "-22 TX decode failed invalid base64");
    // Nothing is known of the coin being spent, so the next step is to add it.
    EXPECT_EQ(Call("analyzepsbt", ArrayOf(text)).Write(),
              R"({"inputs":[{"has_utxo":false,"is_final":false,"next":"updater"}],"next":"updater"})");

    const std::string spend = TransactionToHex(CTransaction{RegtestChain::Spend(*coins[0], 1'000)});
    EXPECT_EQ(ErrorOf("converttopsbt", ArrayOf(spend)),
              "-22 Inputs must not have scriptSigs and scriptWitnesses");
    // With true the signatures are dropped instead of refused.
    EXPECT_TRUE(Decoded(Call("converttopsbt", "[" + Quoted(spend) + ", true]")).tx->vin[0].scriptSig.empty());
}

TEST_F(PsbtMethodsTest, DescriptorsSignAndFinish)
{
    const CTransaction funding = PendingFunding(0);
    const Psbt psbt = SpendOf(funding);

    const UniValue updated = Call("utxoupdatepsbt", "[" + TextOf(psbt) + "]");
    const UniValue decoded = Call("decodepsbt", "[" + updated.Write() + "]");
    EXPECT_EQ(decoded["inputs"][0]["non_witness_utxo"]["txid"].get_str(), funding.GetHash().ToString());
    EXPECT_EQ(decoded["fee"].Write(), "0.00001000");
    // The coin is now known but not the script behind its hash, since no descriptor was given. So
    // an updater is still needed.
    EXPECT_EQ(Call("analyzepsbt", "[" + updated.Write() + "]")["next"].get_str(), "updater");

    // The last argument leaves the signature as a partial one instead of building the final
    // script.
    const UniValue unfinished = Call("descriptorprocesspsbt", Process(psbt, ", null, true, false"));
    EXPECT_FALSE(unfinished["complete"].get_bool());
    EXPECT_EQ(
        Call("decodepsbt", "[" + unfinished["psbt"].Write() + "]")["inputs"][0]["partial_signatures"].size(),
        1u);
    const UniValue analysis = Call("analyzepsbt", "[" + unfinished["psbt"].Write() + "]");
    EXPECT_EQ(analysis["next"].get_str(), "finalizer");

    const UniValue finished = Call("descriptorprocesspsbt", Process(psbt));
    EXPECT_TRUE(finished["complete"].get_bool());
    EXPECT_TRUE(Call("testmempoolaccept", "[[" + finished["hex"].Write() + "]]")[0]["allowed"].get_bool());
    // An input that is already final passes through unchanged, so both lead to the same
    // transaction.
    for (const UniValue& given : {finished["psbt"], unfinished["psbt"]}) {
        EXPECT_EQ(Call("finalizepsbt", "[" + given.Write() + "]").Write(),
                  R"({"hex":)" + finished["hex"].Write() + R"(,"complete":true})");
    }
    // With false the finished PSBT is returned instead of the extracted transaction.
    EXPECT_EQ(Call("finalizepsbt", "[" + unfinished["psbt"].Write() + ", false]")["psbt"], finished["psbt"]);
    // The unsigned copy adds nothing and takes nothing away.
    EXPECT_EQ(Call("combinepsbt", "[[" + TextOf(psbt) + ", " + unfinished["psbt"].Write() + "]]"),
              unfinished["psbt"]);
}

TEST_F(PsbtMethodsTest, TheWantedHashTypeIsRespected)
{
    Psbt psbt = SpendOf(PendingFunding(0));
    const std::string mismatch = "-22 Specified sighash value does not match value stored in PSBT";
    // The type stored in the input has to match the one asked for. Naming none counts as the
    // default, which does not match SINGLE but does match ALL further down.
    psbt.inputs[0].sighash = SIGHASH_SINGLE;
    EXPECT_EQ(ErrorOf("descriptorprocesspsbt", Process(psbt)), mismatch);
    EXPECT_EQ(ErrorOf("descriptorprocesspsbt", Process(psbt, ", \"ALL\"")), mismatch);
    EXPECT_TRUE(Call("descriptorprocesspsbt", Process(psbt, ", \"SINGLE\""))["complete"].get_bool());
    // Updating does not sign, so the stored type is no obstacle.
    EXPECT_TRUE(Call("utxoupdatepsbt", Process(psbt)).IsString());
    psbt.inputs[0].sighash = SIGHASH_ALL;
    EXPECT_TRUE(Call("descriptorprocesspsbt", Process(psbt))["complete"].get_bool());
}

TEST_F(PsbtMethodsTest, FinalScriptsThatDoNotVerifyCompleteNothing)
{
    const CTransaction funding = PendingFunding(0);
    Psbt psbt = SpendOf(funding);
    // The coin is supplied so that the final script can be run. OP_0 does not satisfy it, so the
    // input must not count as complete just because a final script is there.
    psbt.inputs[0].non_witness_utxo = MakeTransactionRef(funding);
    psbt.inputs[0].final_scriptSig = ScriptFromParts(OP_0);
    const UniValue result = Call("descriptorprocesspsbt", Process(psbt));
    EXPECT_FALSE(result["complete"].get_bool());
    EXPECT_FALSE(result.Find("hex"));
}

TEST_F(PsbtMethodsTest, AForgedSignatureTakesNoOthersPlace)
{
    const Psbt psbt = SpendOf(PendingFunding(0));
    const UniValue text = Call("descriptorprocesspsbt", Process(psbt, ", null, true, false"))["psbt"];
    Psbt forged = Decoded(text);
    // The value is a pair of public key and signature. One flipped bit spoils the signature, but
    // the entry keeps its key and so competes with the sound one.
    forged.inputs[0].partial_signatures.begin()->second.second[20] ^= 1;
    // The forged copy comes first: keeping whichever signature is seen first would lose the sound
    // one.
    const UniValue combined = Call("combinepsbt", "[[" + TextOf(forged) + ", " + text.Write() + "]]");
    EXPECT_TRUE(Call("finalizepsbt", "[" + combined.Write() + "]")["complete"].get_bool());
}

TEST_F(PsbtMethodsTest, CombiningLosesNoSignatureThatOnlyOnePartyHas)
{
    const char* const descriptor = "sh(multi(2,cMahea7zqjxrtgAbB7LSGbcQUr1uX1ojuat9jZodMN87JcbXMTcA,"
                                   "cMahea7zqjxrtgAbB7LSGbcQUr1uX1ojuat9jZodMN87K7XCyj5v))";
    const Psbt psbt = SpendOf(PendingFunding(0, descriptor));
    const std::string arguments = "[" + TextOf(psbt) + ", " + ArrayOf(descriptor) + ", null, true, false]";
    Psbt first = Decoded(Call("descriptorprocesspsbt", arguments)["psbt"]);
    // Copied before the signatures of the first are spoilt, so what the second keeps is sound.
    Psbt second = first;
    for (auto& [id, signature] : first.inputs[0].partial_signatures) signature.second[20] ^= 1;
    auto& signatures = second.inputs[0].partial_signatures;
    // Now the first party has two bad signatures and the second a good one for the second key
    // only. The bad one for the first key has no rival and is kept, hence two in the result.
    signatures.erase(signatures.begin());
    const UniValue combined = Call("combinepsbt", "[[" + TextOf(first) + ", " + TextOf(second) + "]]");
    EXPECT_EQ(Decoded(combined).inputs[0].partial_signatures.size(), 2);
}

TEST_F(PsbtMethodsTest, WhatOnePartySpoilsHidesNothingOfTheOthers)
{
    const CTransaction funding = PendingFunding(0);
    const UniValue sound =
        Call("descriptorprocesspsbt", Process(SpendOf(funding), ", null, true, false"))["psbt"];
    Psbt wrong_script = SpendOf(funding);
    // This script does not have the hash that the coin pays to.
    wrong_script.inputs[0].redeem_script = ScriptFromParts(OP_7);
    Psbt forged_end = SpendOf(funding);
    // Round brackets matter: this is a script of 150,000 OP_NOP bytes, not one of two elements.
    forged_end.inputs[0].final_scriptSig = CScript(150'000, OP_NOP);
    for (const Psbt& spoilt : {wrong_script, forged_end}) {
        // The spoilt copy is first here too, so it has the chance to get in the way.
        const UniValue combined = Call("combinepsbt", "[[" + TextOf(spoilt) + ", " + sound.Write() + "]]");
        EXPECT_TRUE(Call("finalizepsbt", "[" + combined.Write() + "]")["complete"].get_bool());
    }
}

TEST_F(PsbtMethodsTest, SmallInputsDoNotCollectLargeTransactionsWithoutEnd)
{
    CMutableTransaction large = RegtestChain::Spend(*coins[0], 10'000'000);
    large.vout.resize(2'500, {1'000, AnyoneCanSpendScript()});
    ASSERT_EQ(Verdict(large), "accepted");
    CMutableTransaction tx;
    // Each input spends another output of the same transaction, and each would carry a full copy
    // of it.
    for (uint32_t i = 0; i < 2'500; ++i) tx.vin.emplace_back(COutPoint{large.GetHash(), i});
    const UniValue updated = Call("utxoupdatepsbt", "[" + TextOf(Psbt{tx}) + "]");
    // An output takes at least 9 bytes, so a copy has over 22,500. For 2,500 inputs that makes
    // more than 56 million bytes, or 75 million characters of base64. The result has to stay well
    // below that.
    EXPECT_LT(updated.get_str().size(), 45'000'000);
    // Copies are added up to the limit, not left out altogether.
    EXPECT_GT(updated.get_str().size(), 40'000'000);
}

TEST_F(PsbtMethodsTest, AnOutputThatIsNotThereAddsNothing)
{
    // The transaction is found, but it has no output 99, so the input stays empty.
    const UniValue updated = Call("utxoupdatepsbt", "[" + TextOf(SpendOf(PendingFunding(0), 99)) + "]");
    EXPECT_EQ(Call("decodepsbt", "[" + updated.Write() + "]")["inputs"].Write(), "[{}]");
}

TEST_F(PsbtMethodsTest, ManyInputsAreJoinedInNoTime)
{
    std::string texts;
    // Two different transaction ids, so that none of the 120,000 inputs is a duplicate.
    for (const unsigned char digit : {1, 2}) {
        const uint256 txid{std::vector<unsigned char>(32, digit)};
        CMutableTransaction tx;
        for (uint32_t i = 0; i < 60'000; ++i) tx.vin.emplace_back(txid, i);
        texts += (texts.empty() ? "" : ", ") + TextOf(Psbt{tx});
    }
    const std::clock_t start = std::clock(); // of the processor: others may want it, too
    EXPECT_EQ(Decoded(Call("joinpsbts", "[[" + texts + "]]")).inputs.size(), 120'000U);
    // Comparing each with all before it takes a minute.
    EXPECT_LT((std::clock() - start) / CLOCKS_PER_SEC, 40);
}

TEST_F(PsbtMethodsTest, DistinctPsbtsAreJoined)
{
    Psbt first = SpendOf(*coins[0]);
    Psbt second = SpendOf(*coins[1]);
    // The second has version 2 and lock time 0. Joining takes the higher version and the lower
    // lock time.
    first.tx->version = 1;
    first.tx->nLockTime = 500'000;
    // Final scripts were made for the separate transactions, so the joined one must not carry them
    // over.
    first.inputs[0].final_scriptSig = AnyoneCanSpendInput();
    second.unknown[{0x77, 1}] = {2};
    const Psbt joined = Decoded(Call("joinpsbts", "[[" + TextOf(first) + ", " + TextOf(second) + "]]"));
    EXPECT_EQ(joined.tx->version, 2u);
    EXPECT_EQ(joined.tx->nLockTime, 0u);
    EXPECT_EQ(joined.tx->vout.size(), 2u);
    EXPECT_EQ(joined.unknown, second.unknown);
    // The order of the joined inputs is not relied on, so the ids are compared as sets.
    std::set<uint256> spent;
    for (const CTxIn& input : joined.tx->vin) spent.insert(input.prevout.hash);
    EXPECT_EQ(spent, (std::set{coins[0]->GetHash(), coins[1]->GetHash()}));
    EXPECT_FALSE(joined.inputs[0].HasFinalScripts() || joined.inputs[1].HasFinalScripts());

    const std::string same = TextOf(second);
    EXPECT_EQ(ErrorOf("joinpsbts", "[[" + same + "]]"), "-8 At least two PSBTs are required to join PSBTs.");
    // The same coin cannot be spent twice in one transaction.
    EXPECT_EQ(ErrorOf("joinpsbts", "[[" + same + ", " + same + "]]"),
              "-8 Input " + coins[1]->GetHash().ToString() + ":0 exists in multiple PSBTs");
    // Combining merges copies of one transaction, so here, unlike in joining, different ones are
    // refused.
    EXPECT_EQ(ErrorOf("combinepsbt", "[[" + TextOf(first) + ", " + same + "]]"),
              "-8 PSBTs not compatible (different transactions)");
    EXPECT_EQ(ErrorOf("combinepsbt", "[[]]"), "-8 Parameter 'txs' cannot be empty");
}
