// What people do with the whole system, over many blocks.

#include "test/functional/node_process.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdint>
#include <map>
#include <random>
#include <set>
#include <stdexcept>
#include <string>
#include <thread>
#include <tuple>
#include <vector>

namespace {

// In the smallest unit, so that sums are exact.
int64_t Amount(const UniValue& value) { return std::llround(value.get_real() * 1e8); }

std::string NewAddress(const NodeProcess& node, const char* wallet)
{
    return node.CallWallet(wallet, "getnewaddress").get_str();
}

// In the unit of Amount, so that it can be compared exactly with the sums of Books.
int64_t Balance(const NodeProcess& node, const char* wallet)
{
    return Amount(node.CallWallet(wallet, "getbalance"));
}

// Up to a height, where they share the chain so far.
void GiveBlocks(const NodeProcess& from, const NodeProcess& to, int last_height)
{
    // Walks down from the lower of the two tips until both name the same hash. The search has no
    // bound of its own: the nodes must share at least their first block.
    int height = std::min(from.Height(), to.Height());
    while (from.Call("getblockhash", height) != to.Call("getblockhash", height)) --height;
    // The old height is compared and the next one is used: with a common block at 97 and a last
    // height of 99, blocks 98 and 99 are given. If the common block is at the last height or above
    // it, nothing is.
    while (height++ < last_height) {
        // Verbosity 0 gives the raw block, which submitblock takes. Going upwards, each block
        // finds its parent there. The answer is not looked at, since a block on a branch that is
        // still shorter is no plain success.
        to.Call("submitblock", from.Call("getblock", from.Call("getblockhash", height), 0));
    }
}

// Books that know nothing but what listsinceblock tells, and gettransaction of coins that were immature.
class Books
{
public:
    Books(const NodeProcess& node, const char* wallet) : m_node{node}, m_wallet{wallet} {}

    // Brings the books up to the present tip. Between two calls there may be several blocks and
    // reorganisations, which listsinceblock sums up in two lists.
    void Update()
    {
        const UniValue news = m_node.CallWallet(m_wallet, "listsinceblock", m_last_block);
        // Erasing has to come first: a payment whose block was lost may stand in the second list
        // too, waiting or in another block, and would otherwise be gone from the books.
        for (const UniValue& entry : news["removed"].get_array()) m_entries.erase(KeyOf(entry));
        for (const UniValue& entry : news["transactions"].get_array()) {
            // Amounts and fees keep the sign of the wallet, negative for what leaves it. Only sent
            // entries name a fee, others get 0.
            m_entries[KeyOf(entry)] = {Amount(entry["amount"]), entry.Find("fee") ? Amount(entry["fee"]) : 0,
                                       entry["confirmations"].get_int<int>(),
                                       entry["category"].get_str() == "immature"};
        }
        // This goes through all entries and not only the news, because a mined coin matures long
        // after its block was told and is not listed again for that.
        for (auto& [key, entry] : m_entries) {
            if (entry.is_immature) entry.is_immature = IsStillImmature(key);
        }
        // The next call asks from here on, so this moves only when all the news is in the books.
        m_last_block = news["lastblock"].get_str();
    }

    // The sum of all confirmed entries, which should equal getbalance. Sent amounts and fees are
    // negative and so are simply added: 2.0 received, 0.5 paid and a fee of 0.0001 give 1.4999.
    int64_t Confirmed() const
    {
        int64_t sum = 0;
        std::map<std::string, int64_t> fees; // every output of a payment names the same fee
        for (const auto& [key, entry] : m_entries) {
            // Waiting payments have 0 confirmations and conflicting ones fewer than 0.
            if (entry.confirmations < 1 || entry.is_immature) continue;
            sum += entry.amount;
            // Adding the fee per entry would count it once for each output. For a payment to
            // oneself the received entry, with fee 0, sorts before the sent one of the same
            // output, so the real fee is what stays.
            fees[std::get<std::string>(key)] = entry.fee;
        }
        for (const auto& [txid, fee] : fees) sum += fee;
        return sum;
    }

    // Sent payments that were in no block at the last Update. Those that conflict with the chain
    // have a negative count and are left out.
    std::set<std::string> UnconfirmedPayments() const
    {
        std::set<std::string> txids;
        for (const auto& [key, entry] : m_entries) {
            if (entry.amount < 0 && entry.confirmations == 0) txids.insert(std::get<std::string>(key));
        }
        return txids;
    }

private:
    // A payment to oneself is both sent and received.
    using Key = std::tuple<std::string, int, bool>;
    // The confirmations are those of the last time the entry was told and then grow old. That does
    // no harm, as only the difference between none and some is used.
    struct Entry {
        int64_t amount;
        int64_t fee;
        int confirmations;
        bool is_immature;
    };

    static Key KeyOf(const UniValue& entry)
    {
        return {entry["txid"].get_str(), entry["vout"].get_int<int>(), entry["category"].get_str() == "send"};
    }

    // The details of gettransaction have one item per output, so the one with the same number is
    // looked for. A payment may have other outputs in the wallet.
    bool IsStillImmature(const Key& key) const
    {
        const auto& [txid, vout, is_sent] = key;
        const UniValue payment = m_node.CallWallet(m_wallet, "gettransaction", txid);
        return std::ranges::any_of(payment["details"].get_array(), [&](const UniValue& output) {
            return output["vout"].get_int<int>() == vout && output["category"].get_str() == "immature";
        });
    }

    // The node and the name are not copied and have to outlive the books.
    const NodeProcess& m_node;
    const char* m_wallet;
    std::string m_last_block;
    std::map<Key, Entry> m_entries;
};

} // namespace

// A hundred rounds of dice mix payments, called-off payments, blocks and lost branches. The books
// hear of it only now and then, and must still end with the balance that the wallet reports.
TEST(Stories, AShopsBooksAgreeWithItsWallet)
{
    const NodeProcess node{{"-fallbackfee=0.0001"}};
    // Nothing connects it to the first node. Blocks pass between them only through GiveBlocks.
    const NodeProcess rival;
    for (const char* wallet : {"shop", "customer"}) node.Call("createwallet", wallet);
    // Thirty coins for the customer, and a hundred blocks on top that make the last of them
    // mature.
    node.Mine(30, NewAddress(node, "customer").c_str());
    node.Mine(100);

    Books books{node, "shop"};
    // With a fixed seed the dice fall the same way in each run with the same standard library.
    std::mt19937 dice{2026};
    const auto once_in = [&dice](int times) { return std::uniform_int_distribution{1, times}(dice) == 1; };
    std::vector<std::string> open_payments;
    const auto call_off = [&] {
        const std::string own = NewAddress(node, "customer");
        for (const std::string& txid : open_payments) {
            if (once_in(2)) continue;
            try {
                // The replacement spends the same coins but pays the customer, so the shop's
                // incoming payment can no longer confirm beside it.
                node.CallWallet("customer", "bumpfee", txid, Json(R"({"outputs":[{")" + own + R"(":0.5}]})"));
            } catch (const RpcError&) {
                // It is confirmed, or its change is spent.
            }
        }
        // Payments that the dice passed over are forgotten too: each has one chance to be called
        // off.
        open_payments.clear();
    };
    for (int i = 0; i < 100; ++i) {
        // From 0.01 to 3.00, handed over as text: 137 becomes "1.370000".
        const std::string amount = std::to_string(std::uniform_int_distribution{1, 300}(dice) / 100.0);
        open_payments.push_back(
            node.CallWallet("customer", "sendtoaddress", NewAddress(node, "shop"), amount).get_str());
        // More than one whole coin is asked for, which leaves enough for the fee on top of the
        // 0.5.
        if (once_in(6) && Balance(node, "shop") > 100'000'000) {
            node.CallWallet("shop", "sendtoaddress", NewAddress(node, "customer"), 0.5);
        }
        if (once_in(5)) call_off();
        if (once_in(3)) node.Mine(1);
        // Such a coin is immature at first, the case for which the books ask gettransaction.
        if (once_in(10)) node.Mine(1, NewAddress(node, "shop").c_str());
        if (once_in(10)) {
            // Somebody else's branch wins.
            const int depth = std::uniform_int_distribution{1, 4}(dice);
            // With the node at 140 and a depth of 3 the rival follows up to 137. If it shares more
            // already from an earlier round, nothing is given and the branch is shorter.
            GiveBlocks(node, rival, node.Height() - depth);
            if (once_in(2)) call_off();
            // One block more than the node has: from 137 to 141 against 140, so that the node
            // gives up its own last three.
            rival.Mine(node.Height() - rival.Height() + 1);
            GiveBlocks(rival, node, rival.Height());
        }
        if (once_in(4)) books.Update();
    }
    while (node.Call("getmempoolinfo")["size"].get_int<int>() > 0) {
        node.Mine(1);
        // A block may bring payments back that wait in a wallet.
        node.Call("syncwithvalidationinterfacequeue");
    }
    books.Update();
    // Payments out of coins that never came keep other coins busy until they are given up.
    for (const std::string& txid : books.UnconfirmedPayments()) {
        // The books have left these payments out all along. Giving them up frees the coins they
        // would have spent, which the wallet's balance then counts again.
        node.CallWallet("shop", "abandontransaction", txid);
    }
    // Two empty sides would agree as well.
    EXPECT_GT(books.Confirmed(), 0);
    EXPECT_EQ(books.Confirmed(), Balance(node, "shop"));

    // The shop has mined, too.
    const int64_t before = books.Confirmed();
    // Enough for even the last coin the shop has mined to mature, which the books learn only by
    // asking again.
    node.Mine(100);
    books.Update();
    EXPECT_GT(books.Confirmed(), before);
    EXPECT_EQ(books.Confirmed(), Balance(node, "shop"));

    // What the wallet finds anew in the blocks is the same.
    node.CallWallet("shop", "rescanblockchain");
    EXPECT_EQ(books.Confirmed(), Balance(node, "shop"));
}

// Both wallets pay while they are cut off from each other. The longer branch is Anna's, so Ben's
// payment must go back to waiting and be mined again, with no coin lost or doubled.
TEST(Stories, TwoPeoplePayEachOtherThroughAReorganisation)
{
    const std::vector<std::string> options{"-fallbackfee=0.0001", "-listen=1"};
    const NodeProcess anna{options};
    const NodeProcess ben{options};
    // "onetry" makes a single attempt and does not repeat it, so this is called again after the
    // network was off.
    const auto connect = [&] { ben.Call("addnode", anna.PeerAddress(), "onetry"); };
    connect();
    anna.Call("createwallet", "w");
    ben.Call("createwallet", "w");
    anna.Mine(2, NewAddress(anna, "w").c_str());
    anna.Mine(2, NewAddress(anna, "w").c_str());
    ben.WaitForTip(anna.Mine(100));
    // Taken before the first payment, when the four coins mined to Anna are mature and Ben has
    // none.
    const int64_t all = Balance(anna, "w");
    anna.Call("sendtoaddress", NewAddress(ben, "w"), 60);
    ben.WaitForTip(anna.Mine(1));
    EXPECT_EQ(Balance(ben, "w"), 60'0000'0000);

    // Each pays the other on a branch of their own. Ben's will be given up.
    for (const NodeProcess* node : {&anna, &ben}) node->Call("setnetworkactive", false);
    const std::string to_ben = anna.Call("sendtoaddress", NewAddress(ben, "w"), 5).get_str();
    const std::string to_anna = ben.Call("sendtoaddress", NewAddress(anna, "w"), 20).get_str();
    // One block against Anna's three decides which branch will be given up.
    ben.Mine(1);
    EXPECT_EQ(ben.Call("gettransaction", to_anna)["confirmations"].get_int<int>(), 1);
    const std::string tip = anna.Mine(3);
    for (const NodeProcess* node : {&anna, &ben}) node->Call("setnetworkactive", true);
    connect();
    ben.WaitForTip(tip);

    // Waiting and not in conflict: it spends what Ben got in a block that both branches share.
    EXPECT_EQ(ben.Call("gettransaction", to_anna)["confirmations"].get_int<int>(), 0);
    EXPECT_EQ(ben.Call("gettransaction", to_ben)["confirmations"].get_int<int>(), 3);
    anna.WaitForTip(ben.Mine(1)); // with Ben's payment, which waits again
    EXPECT_EQ(anna.Call("gettransaction", to_anna)["confirmations"].get_int<int>(), 1);
    EXPECT_EQ(anna.Call("gettransaction", to_ben)["confirmations"].get_int<int>(), 4);

    // Nothing but the fees is gone.
    int64_t fees = 0;
    for (const NodeProcess* node : {&anna, &ben}) {
        const UniValue payments = node->Call("listtransactions", "*", 100);
        for (const UniValue& entry : payments.get_array()) {
            // The wallet reports fees as negative numbers. Each payment here has one recipient, so
            // its fee is listed once.
            if (entry.Find("fee")) fees -= Amount(entry["fee"]);
        }
    }
    EXPECT_GT(fees, 0);
    EXPECT_EQ(Balance(anna, "w") + Balance(ben, "w"), all - fees);
}

// The node is killed again and again while a thread asks for addresses and payments. Whatever it
// had answered before it died must be in the wallet afterwards, key and payment alike.
TEST(Stories, AWalletKilledAtWorkOwnsAllThatItPromised)
{
    NodeProcess node{{"-fallbackfee=0.0001"}};
    node.CallWithParams("createwallet", Json(R"({"wallet_name":"w","load_on_startup":true})"));
    node.Mine(5, NewAddress(node, "w").c_str());
    node.Mine(100);
    // So that the blocks are on the disk.
    node.Stop();
    node.Start();

    // getwalletinfo has this field only for an encrypted wallet.
    const auto is_encrypted = [&] { return node.Call("getwalletinfo").Find("unlocked_until") != nullptr; };
    const auto unlock = [&] { node.Call("walletpassphrase", "secret", 1000); };
    // Filled by the thread, and only after the node has answered. They are read here once the
    // thread is joined.
    std::vector<std::string> addresses;
    std::vector<std::string> payments;
    std::mt19937 dice{1};
    constexpr int KILLS = 8;
    for (int i = 0; i < KILLS; ++i) {
        std::thread work{[&] {
            try {
                // Rounds 5 to 7 encrypt, unless an earlier one has managed it. The kill may strike
                // in the middle of that, so the wallet is asked each time.
                if (i > KILLS / 2 && !is_encrypted()) node.Call("encryptwallet", "secret");
                if (is_encrypted()) unlock();
                while (true) {
                    addresses.push_back(NewAddress(node, "w"));
                    payments.push_back(node.Call("sendtoaddress", addresses.back(), 1).get_str());
                    node.Call("keypoolrefill");
                }
            } catch (const std::runtime_error&) {
                // The node is gone.
            }
        }};
        std::this_thread::sleep_for(std::chrono::milliseconds{std::uniform_int_distribution{0, 400}(dice)});
        // The kill comes before the join, as the loop in the thread ends only when a call fails.
        // The restart comes after it, because the thread uses the same object.
        node.Kill();
        work.join();
        node.Start();
    }

    if (!is_encrypted()) node.Call("encryptwallet", "secret");
    unlock();
    EXPECT_GT(addresses.size(), 0u);
    EXPECT_GT(payments.size(), 0u);
    for (const std::string& address : addresses) {
        // The seed can be dumped only if the wallet still has the private key of the address.
        EXPECT_EQ(node.Call("dumpquorvanep2qrseed", address)["address"].get_str(), address);
    }
    for (const std::string& txid : payments) EXPECT_NO_THROW(node.Call("gettransaction", txid)) << txid;
    node.Mine(1);
    // A rescan that changed the balance would mean that the wallet had lost or invented something.
    const std::string balance = node.Call("getbalance").get_number_text();
    node.Call("rescanblockchain");
    EXPECT_EQ(node.Call("getbalance").get_number_text(), balance);
}
