/*
 * Drives the methods that show, save, test and fill the mempool, and those that estimate fees,
 * through their JSON interface. Transactions are spends of the fixture's coins with a chosen fee;
 * they enter the mempool directly or through the method under test, and the replies are compared
 * with values worked out from the same transactions. What would go out to the network is read from
 * the fixture's Peers(), which also supplies the orphans. Several steps depend on the mock clock
 * and on what earlier steps left in the mempool, so their order matters.
 */
#include "codec/json_encoding.h"
#include "node/mempool_file.h"
#include "test/unit/rpc/rpc_node_fixture.h"
#include "util/clock.h"

#include <filesystem>

class MempoolMethodsTest : public RpcNodeTest
{
protected:
    // Of a transaction that was accepted.
    CMutableTransaction Accepted(const CMutableTransaction& tx)
    {
        // Asking for the verdict is what submits the transaction. A refusal is reported as a
        // failure but does not stop the test, and the transaction is returned either way.
        EXPECT_EQ(Verdict(tx), "accepted");
        return tx;
    }
    // The quotes are part of the result, so it can be put straight into JSON text or compared with
    // a written reply.
    static std::string IdOf(const CMutableTransaction& tx) { return Quoted(tx.GetHash().ToString()); }
    static std::string HexOf(const CMutableTransaction& tx)
    {
        return Quoted(TransactionToHex(CTransaction{tx}));
    }
    // With a last output that pays to this script.
    static CMutableTransaction Paying(CMutableTransaction tx, CAmount amount, const CScript& script)
    {
        // The new output is paid for by the first one, so the fee stays as it was; the first
        // output must hold at least this amount.
        tx.vout[0].nValue -= amount;
        tx.vout.emplace_back(amount, script);
        return tx;
    }
};

TEST_F(MempoolMethodsTest, EntriesTellOfTheirRelatives)
{
    const CMutableTransaction parent = Accepted(Replaceable(RegtestChain::Spend(*coins[0], 1'000)));
    const CMutableTransaction child = Accepted(RegtestChain::Spend(CTransaction{parent}, 3'000));
    const CMutableTransaction loner = Accepted(RegtestChain::Spend(*coins[1], 2'000));
    // This raises only the modified fee: 1'000 + 500 = 1'500 for the parent, and 1'500 + 3'000 =
    // 4'500 with its child. The base fee below stays at 1'000.
    mempool.PrioritiseTransaction(parent.GetHash(), 500);
    mempool.AddUnbroadcastTx(parent.GetHash());

    const int64_t weight = TransactionWeight(CTransaction{parent});
    // A virtual byte is four units of weight, rounded up: a weight of 401 gives 404 / 4 = 101.
    const std::string size = std::to_string((weight + 3) / 4);
    // Parent and child have one shape and thus one size, so the size of both is twice that of the
    // parent.
    const std::string both = std::to_string((weight + 3) / 4 * 2);
    const std::string time = std::to_string(GetMockableTimeSeconds());
    // The whole text is compared, so the order of the members counts too. The txid can stand for
    // the wtxid because the transaction carries no witness.
    EXPECT_EQ(Call("getmempoolentry", "[" + IdOf(parent) + "]").Write(),
              R"({"vsize":)" + size + R"(,"weight":)" + std::to_string(weight) + R"(,"time":)" + time +
                  R"(,"height":119,"descendantcount":2,"descendantsize":)" + both +
                  R"(,"ancestorcount":1,"ancestorsize":)" + size + R"(,"wtxid":)" + IdOf(parent) +
                  R"(,"fees":{"base":0.00001000,"modified":0.00001500,"ancestor":0.00001500,)"
                  R"("descendant":0.00004500},"depends":[],"spentby":[)" +
                  IdOf(child) + R"(],"bip125-replaceable":true,"unbroadcast":true})");

    const UniValue all = Call("getrawmempool", "[true]");
    ASSERT_EQ(all.size(), 3u);
    for (const CMutableTransaction& tx : {parent, child, loner}) {
        EXPECT_EQ(all[tx.GetHash().ToString()], Call("getmempoolentry", "[" + IdOf(tx) + "]"));
    }
    // The child does not signal replaceability itself; it has it from its unconfirmed parent. The
    // loner has no such parent.
    EXPECT_TRUE(all[child.GetHash().ToString()]["bip125-replaceable"].get_bool());
    EXPECT_FALSE(all[loner.GetHash().ToString()]["bip125-replaceable"].get_bool());
    EXPECT_EQ(all[child.GetHash().ToString()]["depends"].Write(), "[" + IdOf(parent) + "]");

    EXPECT_EQ(Call("getmempoolancestors", "[" + IdOf(child) + "]").Write(), "[" + IdOf(parent) + "]");
    EXPECT_EQ(Call("getmempooldescendants", "[" + IdOf(parent) + "]").Write(), "[" + IdOf(child) + "]");
    EXPECT_EQ(Call("getmempooldescendants", "[" + IdOf(loner) + "]").Write(), "[]");
    EXPECT_EQ(Call("getmempooldescendants", "[" + IdOf(parent) + ", true]")[child.GetHash().ToString()],
              all[child.GetHash().ToString()]);
    // With 64 digits the id is well formed, so the error is about its absence and not about its
    // format.
    EXPECT_EQ(ErrorOf("getmempoolancestors", ArrayOf(std::string(64, '1'))), "-5 Transaction not in mempool");
}

TEST_F(MempoolMethodsTest, TheMempoolIsListedWithItsSequence)
{
    EXPECT_EQ(Call("getrawmempool").Write(), "[]");
    EXPECT_EQ(Call("getrawmempool", "[true]").Write(), "{}");
    const CMutableTransaction tx = Accepted(RegtestChain::Spend(*coins[0], 1'000));
    // The first argument asks for details and the second for the sequence number; the two exclude
    // each other, as the error below shows.
    EXPECT_EQ(Call("getrawmempool", "[false, true]").Write(),
              R"({"txids":[)" + IdOf(tx) + R"(],"mempool_sequence":)" +
                  std::to_string(mempool.GetSequence()) + "}");
    EXPECT_EQ(ErrorOf("getrawmempool", "[true, true]"),
              "-8 Verbose results cannot contain mempool sequence values.");

    const UniValue info = Call("getmempoolinfo");
    EXPECT_EQ(info["size"].get_int<int>(), 1);
    EXPECT_EQ(info["total_fee"].Write(), "0.00001000");
    // This is the least fee rate that the mempool takes, 1'000 quarks per 1,000 virtual bytes.
    // FeeMethodsTest meets the same floor in estimatesmartfee.
    EXPECT_EQ(info["mempoolminfee"].Write(), "0.00001000");
    EXPECT_EQ(info["maxmempool"].get_int<int64_t>(), 1'000'000'000);
}

TEST_F(MempoolMethodsTest, TheFileBringsTransactionsBack)
{
    // The mempool file must land in the directory of this chain. Paths worked out earlier are
    // cached, so they have to be dropped after the option changes, and the folder must exist
    // before anything is saved.
    g_process_args.ForceOption("-datadir", chain.directory.Path().string());
    g_process_args.ResetCachedPaths();
    std::filesystem::create_directories(node::MempoolDatPath(g_process_args).parent_path());
    EXPECT_EQ(ErrorOf("savemempool"), "-1 The mempool was not loaded yet");
    // Saving is refused until a load has been attempted, as the error above shows; otherwise a
    // file that was not read yet could be overwritten.
    mempool.MarkLoadAttempted(true);
    const CMutableTransaction tx = Accepted(RegtestChain::Spend(*coins[0], 1'000));
    // The mock clock has not moved since the transaction was accepted, so this is also its time of
    // entry.
    const int64_t entry_time = GetMockableTimeSeconds();
    const std::string file = Call("savemempool")["filename"].get_str();
    EXPECT_EQ(std::filesystem::path{file}.filename(), "mempool.dat");

    const auto empty_mempool = [&] {
        // cs_main is taken before the lock of the mempool; taking them the other way round risks a
        // deadlock with code that keeps this order.
        const UniqueLock lock{cs_main};
        const UniqueLock mempool_lock{mempool.cs_mempool};
        mempool.RemoveWithDescendants(CTransaction{tx}, MemPoolRemovalReason::EXPIRY);
    };
    const auto time_of_entry = [&] { return mempool.EntryInfo(GenTxid::Txid(tx.GetHash())).time; };
    empty_mempool();
    // The ten seconds tell the two imports apart: by default an imported transaction enters at the
    // current time, while with use_current_time off it keeps the time in the file.
    SetMockTime(entry_time + 10);
    EXPECT_EQ(Call("importmempool", ArrayOf(file)).Write(), "{}");
    EXPECT_EQ(time_of_entry(), entry_time + 10);
    // The second import needs an empty mempool again; otherwise the entry of the first would still
    // be there with its later time.
    empty_mempool();
    Call("importmempool", R"({"filepath": ")" + file + R"(", "use_current_time": false})");
    EXPECT_EQ(time_of_entry(), entry_time);
    EXPECT_EQ(ErrorOf("importmempool", R"(["/nonexistent/file"])"),
              "-1 Unable to import mempool file, see debug.log for details.");
}

TEST_F(MempoolMethodsTest, TransactionsAreSentWithinTheirLimits)
{
    const CScript burn = CScript{} << OP_RETURN;
    // An opcode without meaning makes a script as unspendable as OP_RETURN does, so both count as
    // burning in the loop below.
    const CScript no_script{CScript{} << static_cast<Opcode>(0xFF)};
    const CMutableTransaction modest = RegtestChain::Spend(*coins[0], 2'000);
    // A fee of 10'000'000 is a tenth of a coin. It breaks the limit that holds when the caller
    // names none; a limit of 1 is refused as such, and 0 lifts it.
    const CMutableTransaction dear = RegtestChain::Spend(*coins[1], 10'000'000);
    const std::string fee_error = "-25 Fee exceeds maximum configured by user (e.g. -maxtxfee, maxfeerate)";
    const std::string burn_error =
        "-25 Unspendable output exceeds maximum configured by user (maxburnamount)";

    // The reply is the bare txid, so the quotes are added for the comparison with IdOf.
    EXPECT_EQ("\"" + Call("sendrawtransaction", "[" + HexOf(modest) + "]").get_str() + "\"", IdOf(modest));
    EXPECT_EQ(Peers().announced, std::vector{modest.GetHash()});
    EXPECT_TRUE(mempool.GetUnbroadcastTxs().contains(modest.GetHash()));
    EXPECT_EQ(ErrorOf("sendrawtransaction", "[" + HexOf(dear) + "]"), fee_error);
    EXPECT_EQ(ErrorOf("sendrawtransaction", "[" + HexOf(dear) + ", 1]"),
              "-8 Fee rates larger than or equal to 1ZEMT/kvB are not accepted");
    Call("sendrawtransaction", "[" + HexOf(dear) + ", 0]");

    // Neither script gets into the mempool, so the same coin can be spent anew in each round and
    // once more after the loop.
    for (const CScript& script : {burn, no_script}) {
        const std::string hex = HexOf(Paying(RegtestChain::Spend(*coins[2], 2'000), 1'000, script));
        EXPECT_EQ(ErrorOf("sendrawtransaction", "[" + hex + "]"), burn_error);
        // The output burns 1'000 quarks, one more than the 0.00000999 allowed here. Without a
        // third argument it is refused as well.
        EXPECT_EQ(ErrorOf("sendrawtransaction", "[" + hex + ", 0.1, 0.00000999]"), burn_error);
        EXPECT_EQ(ErrorOf("submitpackage", "[[" + hex + "]]"), burn_error);
    }
    // An output without value burns nothing; that it is refused is another matter.
    const CMutableTransaction marked = Paying(RegtestChain::Spend(*coins[2], 2'000), 0, burn);
    EXPECT_EQ(ErrorOf("sendrawtransaction", "[" + HexOf(marked) + "]").substr(0, 30),
              "-26 bad-txns-forbidden-output,");
    // These 100'000 quarks pass although no burn limit is given, so an output of this kind is not
    // taken for unspendable.
    const CScript quantum_safe = GetScriptForP2QR(uint256{std::vector<unsigned char>(32, 0xFF)});
    Call("sendrawtransaction",
         "[" + HexOf(Paying(RegtestChain::Spend(*coins[2], 2'000), 100'000, quantum_safe)) + "]");
    EXPECT_EQ(ErrorOf("sendrawtransaction", R"(["00"])"),
              "-22 TX decode failed. Make sure the tx has at least one input.");
}

TEST_F(MempoolMethodsTest, AcceptanceIsTestedWithoutConsequences)
{
    const CMutableTransaction parent = RegtestChain::Spend(*coins[0], 1'000);
    const CMutableTransaction child = RegtestChain::Spend(CTransaction{parent}, 10'000'000);
    const CMutableTransaction loner = RegtestChain::Spend(*coins[1], 2'000);
    // Joins the transactions into one package in the given order, as in [["aa", "bb"], 0.1]. The
    // last value limits the fee rate, and "0" lifts the limit.
    const auto test = [&](const std::vector<CMutableTransaction>& transactions, const char* rate = "0.1") {
        std::string list;
        for (const CMutableTransaction& tx : transactions) list += (list.empty() ? "" : ", ") + HexOf(tx);
        return Call("testmempoolaccept", "[[" + list + "], " + rate + "]");
    };

    const UniValue accepted = test({parent})[0];
    const std::string size = std::to_string((TransactionWeight(CTransaction{parent}) + 3) / 4);
    // The expected rate is the fee over the rounded size: 1'000 quarks for 200 virtual bytes would
    // make 5'000 per 1,000.
    const CFeeRatePerKvB rate{1'000, static_cast<uint32_t>(std::stoul(size))};
    EXPECT_EQ(accepted.Write(), R"({"txid":)" + IdOf(parent) + R"(,"wtxid":)" + IdOf(parent) +
                                    R"(,"allowed":true,"vsize":)" + size +
                                    R"(,"fees":{"base":0.00001000,"effective-feerate":)" +
                                    AmountToUniv(rate.FeePerKvB()).Write() + R"(,"effective-includes":[)" +
                                    IdOf(parent) + "]}}");
    // What follows one that is too dear has not been judged.
    const UniValue too_dear = test({parent, child, loner});
    EXPECT_TRUE(too_dear[0]["allowed"].get_bool());
    EXPECT_EQ(too_dear[1]["reject-reason"].get_str(), "max-fee-exceeded");
    // Two members are just the ids, without a verdict. With the limit lifted, the same transaction
    // is judged and allowed.
    EXPECT_EQ(too_dear[2].size(), 2u);
    EXPECT_TRUE(test({parent, child, loner}, "0")[2]["allowed"].get_bool());

    // On its own the child has nothing to spend: the parent was allowed in the earlier calls but
    // never entered the mempool.
    EXPECT_EQ(test({child})[0]["reject-reason"].get_str(), "missing-inputs");
    EXPECT_EQ(test({child})[0].size(), 4u);
    // The same transaction twice is an error of the package as a whole, so package-error takes the
    // place of a verdict on the single transaction.
    const UniValue doubled = test({parent, parent});
    EXPECT_EQ(doubled[0]["package-error"].get_str(), "package-contains-duplicates");
    EXPECT_TRUE(doubled[0]["allowed"].IsNull());
    // This has to come before the parent is really accepted, for it shows that none of the tests
    // above left anything behind.
    EXPECT_EQ(mempool.size(), 0u);
    Accepted(parent);
    EXPECT_EQ(test({parent})[0]["reject-reason"].get_str(), "txn-already-in-mempool");

    const std::string wrong_count = "-8 Array must contain between 1 and 25 transactions.";
    // One entry here and 25 from the loop make 26, one more than allowed. None of them would
    // decode, so the error shows that they are counted before they are read.
    std::string many = "[[\"00\"";
    for (int i = 0; i < 25; ++i) many += ", \"00\"";
    for (const char* method : {"testmempoolaccept", "submitpackage"}) {
        EXPECT_EQ(ErrorOf(method, "[[]]"), wrong_count);
        EXPECT_EQ(ErrorOf(method, many + "]]"), wrong_count);
        EXPECT_EQ(ErrorOf(method, R"([["00"]])"),
                  "-22 TX decode failed: 00 Make sure the tx has at least one input.");
    }
}

TEST_F(MempoolMethodsTest, AChildPaysForItsParentsInAPackage)
{
    // Spends the same coin as the parent below, so the package can only enter by replacing it.
    const CMutableTransaction old = Accepted(Replaceable(RegtestChain::Spend(*coins[0], 300)));
    CMutableTransaction parent = RegtestChain::Spend(*coins[0], 0);
    parent.version = 3; // may pay nothing
    // The version is part of the txid, so the parent must be complete before the child is built on
    // it. The child takes version 3 as well, which a child of an unconfirmed version 3 transaction
    // needs.
    CMutableTransaction child = RegtestChain::Spend(CTransaction{parent}, 50'000);
    child.version = 3;
    const std::string package = "[[" + HexOf(parent) + ", " + HexOf(child) + "], 0]";

    // Parents must come before their child, so the reverse order fails as a whole with an error. A
    // transaction refused on its merits is reported within an ordinary reply instead, as next.
    EXPECT_EQ(ErrorOf("submitpackage", "[[" + HexOf(child) + ", " + HexOf(parent) + "]]"),
              "-25 package topology disallowed. not child-with-parents or parents depend on each other.");
    const UniValue refused = Call("submitpackage", "[[" + HexOf(parent) + "]]");
    EXPECT_EQ(refused["package_msg"].get_str(), "transaction failed");
    EXPECT_EQ(refused["tx-results"][parent.GetHash().ToString()]["error"].get_str().substr(0, 21),
              "min relay fee not met");
    EXPECT_TRUE(Peers().announced.empty());

    const UniValue reply = Call("submitpackage", package);
    EXPECT_EQ(mempool.GetUnbroadcastTxs(), (std::set{parent.GetHash(), child.GetHash()}));
    EXPECT_EQ(reply["package_msg"].get_str(), "success");
    EXPECT_EQ(reply["replaced-transactions"].Write(), "[" + IdOf(old) + "]");
    const UniValue& fees = reply["tx-results"][parent.GetHash().ToString()]["fees"];
    EXPECT_EQ(fees["base"].Write(), "0.00000000");
    // The parent pays nothing itself. Its effective rate is that of the pair, carried by the
    // 50'000 quarks of the child, which is why both ids are listed.
    EXPECT_EQ(fees["effective-includes"].Write(), "[" + IdOf(parent) + "," + IdOf(child) + "]");
    EXPECT_EQ(Peers().announced, (std::vector{parent.GetHash(), child.GetHash()}));

    // Sending what is already in the mempool counts as success too, but only the base fee is told
    // then, without an effective rate.
    const UniValue repeated = Call("submitpackage", package);
    EXPECT_EQ(repeated["package_msg"].get_str(), "success");
    EXPECT_EQ(repeated["tx-results"][child.GetHash().ToString()]["fees"].Write(), R"({"base":0.00050000})");
}

TEST_F(MempoolMethodsTest, SpendersOfOutputsAreFound)
{
    const CMutableTransaction tx = Accepted(RegtestChain::Spend(*coins[0], 1'000));
    // The closing brace is left to the caller, who can thus add a member such as spendingtxid
    // before it.
    const auto outpoint = [](const CTransaction& funding, int output) {
        return R"({"txid":")" + funding.GetHash().ToString() + R"(","vout":)" + std::to_string(output);
    };
    // The answers keep the order of the questions. An outpoint that nothing in the mempool spends
    // is returned as it was, without spendingtxid.
    EXPECT_EQ(
        Call("gettxspendingprevout", "[[" + outpoint(*coins[1], 7) + "}, " + outpoint(*coins[0], 0) + "}]]")
            .Write(),
        "[" + outpoint(*coins[1], 7) + "}," + outpoint(*coins[0], 0) + R"(,"spendingtxid":)" + IdOf(tx) +
            "}]");
    EXPECT_EQ(ErrorOf("gettxspendingprevout", "[[]]"), "-8 Invalid parameter, outputs are missing");
    EXPECT_EQ(ErrorOf("gettxspendingprevout", "[[" + outpoint(*coins[0], -1) + "}]]"),
              "-8 Invalid parameter, vout cannot be negative");
    EXPECT_EQ(ErrorOf("gettxspendingprevout", "[[" + outpoint(*coins[0], 0) + R"(,"more":1}]])"),
              "-3 Unexpected key more");
}

TEST_F(MempoolMethodsTest, OrphansAreShownWithTheirTimes)
{
    EXPECT_EQ(Call("getorphantxs", "[2]").Write(), "[]");
    const CMutableTransaction tx = RegtestChain::Spend(*coins[0], 1'000);
    Peers().orphans = {
        {.tx = MakeTransactionRef(tx), .announcers = {3, 5}, .expiry = std::chrono::seconds{2'000'000'000}}};
    EXPECT_EQ(Call("getorphantxs").Write(), "[" + IdOf(tx) + "]");
    const UniValue orphan = Call("getorphantxs", "[2]")[0];
    // Only the expiry is stored with the orphan; the entry time is worked out from it as
    // 2'000'000'000 - 1'200 seconds.
    EXPECT_EQ(orphan["entry"].get_int<int64_t>(), 1'999'998'800);
    EXPECT_EQ(orphan["expiration"].get_int<int64_t>(), 2'000'000'000);
    EXPECT_EQ(orphan["from"].Write(), "[3,5]");
    EXPECT_EQ(orphan["hex"].Write(), HexOf(tx));
    // Level 0, the default, lists ids alone, level 1 describes the orphans, and only level 2 adds
    // their hex.
    EXPECT_TRUE(Call("getorphantxs", "[1]")[0]["hex"].IsNull());
    EXPECT_EQ(ErrorOf("getorphantxs", "[3]"), "-8 Invalid verbosity value 3");
}

// Gives the node a mempool of its own, tied to the signals of the chain. It is owned by this
// fixture from construction to destruction.
class FeeMethodsTest : public RpcNodeTest
{
protected:
    FeeMethodsTest()
    {
        // release() lets go of the old mempool without deleting it; assigning over it would delete
        // it.
        node.mempool.release();
        node.mempool = std::make_unique<CTxMemPool>(MemPoolOptions{.signals = &chain.signals}, mempool_error);
    }
    // The destructor of the derived class runs before that of the base, so the mempool goes while
    // chain.signals still exists.
    ~FeeMethodsTest() override { node.mempool.reset(); }
};

TEST_F(FeeMethodsTest, WithoutExperienceThereIsNoEstimate)
{
    EXPECT_EQ(Call("estimatesmartfee", "[6]").Write(),
              R"({"errors":["Insufficient data or no feerate found"],"blocks":0})");
    EXPECT_EQ(ErrorOf("estimatesmartfee", "[1009]"), "-8 Invalid conf_target, must be between 1 and 1008");
    EXPECT_EQ(ErrorOf("estimatesmartfee", R"([6, "cheap"])"),
              R"(-8 Invalid estimate_mode parameter, must be one of: "unset", "economical", "conservative")");

    // The three horizons answer differently to a target of 13 blocks: the short one is left out,
    // the others appear but have no passing range. A threshold of 1 is the highest allowed, so
    // 1.0000001 below just misses.
    const UniValue raw = Call("estimaterawfee", "[13, 1]");
    EXPECT_TRUE(raw["short"].IsNull()); // looks 12 blocks ahead at most
    EXPECT_TRUE(raw["medium"]["pass"].IsNull());
    EXPECT_EQ(raw["long"]["errors"].Write(),
              R"(["Insufficient data or no feerate found which meets threshold"])");
    for (const char* threshold : {"-0.1", "1.0000001"}) {
        EXPECT_EQ(ErrorOf("estimaterawfee", std::string{"[6, "} + threshold + "]"), "-8 Invalid threshold");
    }
}

TEST_F(FeeMethodsTest, AnEstimateIsNeverBelowWhatTheMempoolTakes)
{
    // Ten transactions at 500 quarks per 1,000 bytes confirm at once, in each of many blocks.
    uint32_t height = chain.Tip()->nHeight;
    // The estimator learns the starting height first, so that the transactions of the first round
    // enter at the block it saw last.
    node.fee_estimator->processBlock({}, height);
    for (int i = 0; i < 100; ++i) {
        std::vector<RemovedMempoolTransactionInfo> mined;
        for (int j = 0; j < 10; ++j) {
            CMutableTransaction tx = RegtestChain::Spend(*coins[0], 1'000);
            // Runs from 0 to 999 and gives each transaction its own id; without it all of them
            // would be one and the same.
            tx.nLockTime = i * 10 + j;
            tx.vin[0].scriptSig.resize(4'000); // of which, as usual, a quarter is charged
            const NewMempoolTransactionInfo info{.tx = MakeTransactionRef(tx),
                                                 .fee = 500,
                                                 .virtual_size = 1'000,
                                                 .height = height,
                                                 .limits_bypassed = false,
                                                 .submitted_in_package = false,
                                                 .chainstate_is_current = true,
                                                 .has_no_mempool_parents = true};
            node.fee_estimator->processTransaction(info);
            mined.push_back({.tx = info.tx, .fee = 500, .virtual_size = 1'000, .height = height});
        }
        // The transactions entered at the old height and are mined at the next one, a wait of one
        // block. The following round starts from the new height.
        node.fee_estimator->processBlock(mined, ++height);
    }
    // The raw estimate below is 500 quarks, but estimatesmartfee raises it to the 1'000 that the
    // mempool demands.
    EXPECT_EQ(Call("estimatesmartfee", "[2]")["feerate"].Write(), "0.00001000");
    const UniValue raw = Call("estimaterawfee", "[2]")["short"];
    EXPECT_EQ(raw["feerate"].Write(), "0.00000500");
    EXPECT_TRUE(raw["fail"].IsNull());
    // Nothing took longer than the target, so both counts are equal and there is no failing range
    // to report.
    EXPECT_EQ(raw["pass"]["withintarget"], raw["pass"]["totalconfirmed"]);
}
