/*
 * Checks the rules CheckTransactionSanity puts on a transaction by itself, both what passes and
 * which reason is given. Payment builds a small transaction that breaks no rule, and Coinbase
 * turns it into a coinbase. A test changes one detail of such a transaction and hands it to
 * ReasonAgainst, which runs the check and returns the reject reason, empty for a sane transaction.
 */
#include "consensus/transaction_sanity.h"

#include "primitives/transaction.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

namespace {

// Fills the script with 0x11 and then overwrites the given bytes. Positions must be below the
// size, since the subscript does not grow the script.
CScript ScriptOfSize(size_t size, std::initializer_list<std::pair<size_t, unsigned char>> bytes)
{
    CScript script(size, 0x11);
    for (const auto& [position, byte] : bytes) script[position] = byte;
    return script;
}

// An opcode, the push length 0x14, 20 hash bytes and a closing opcode: 1 + 1 + 20 + 1 = 23.
const CScript P2SH{ScriptOfSize(23, {{0, 0xa9}, {1, 0x14}, {22, 0x87}})};
const CScript P2QR{ScriptOfSize(34, {{0, 0x50}, {1, 0x20}})};
// The byte at 34 pushes ten bytes, and 35 + 10 = 45, so the script ends exactly with that push.
const CScript TIME_LOCK{ScriptOfSize(45, {{0, 0x50}, {1, 0x20}, {34, 0x0a}})};

CMutableTransaction Payment()
{
    CMutableTransaction tx;
    tx.vin.emplace_back(uint256{std::vector<unsigned char>(32, 1)}, 0);
    tx.vout.emplace_back(1'000, P2SH);
    return tx;
}

CMutableTransaction Coinbase(size_t script_size)
{
    CMutableTransaction tx{Payment()};
    // A default outpoint is null, and a single input with a null outpoint is what makes a
    // coinbase.
    tx.vin = {CTxIn{COutPoint{}, CScript(script_size, 0)}};
    return tx;
}

std::string ReasonAgainst(const CMutableTransaction& tx)
{
    TxValidationState state;
    const bool sane = CheckTransactionSanity(CTransaction{tx}, state);
    // The return value, the validity and the result code must agree, whatever the calling test
    // expects.
    EXPECT_EQ(sane, state.IsValid());
    EXPECT_EQ(state.GetResult(), sane ? TxValidationResult::TX_UNSET : TxValidationResult::TX_CONSENSUS);
    return state.GetRejectReason();
}

} // namespace

TEST(TransactionSanity, OnlyThreeFormsOfOutputsExist)
{
    struct {
        const char* what;
        CScript script;
        bool allowed;
    } const cases[]{
        {"P2SH", P2SH, true},
        {"P2QR", P2QR, true},
        {"P2QR time lock", TIME_LOCK, true},
        {"nothing", {}, false},
        {"witness key hash", ScriptOfSize(22, {{0, 0x00}, {1, 0x14}}), false},
        {"key hash", ScriptOfSize(25, {{0, 0x76}, {1, 0xa9}, {2, 0x14}, {23, 0x88}, {24, 0xac}}), false},
        {"data carrier", ScriptOfSize(34, {{0, 0x6a}, {1, 0x20}}), false},
        {"P2QR and a byte", ScriptOfSize(35, {{0, 0x50}, {1, 0x20}}), false},
        {"time lock without descriptor", ScriptOfSize(45, {{0, 0x50}, {1, 0x20}}), false},
    };
    for (const auto& test : cases) {
        CMutableTransaction tx{Payment()};
        tx.vout[0].scriptPubKey = test.script;
        EXPECT_EQ(ReasonAgainst(tx), test.allowed ? "" : "bad-txns-forbidden-output") << test.what;
        // Two bytes are the shortest coinbase script that passes, so only the output can be at
        // fault here.
        CMutableTransaction coinbase{Coinbase(2)};
        coinbase.vout = tx.vout;
        EXPECT_EQ(ReasonAgainst(coinbase), test.allowed ? "" : "bad-txns-forbidden-output") << test.what;
    }
}

TEST(TransactionSanity, TheFirstBrokenRuleGivesTheReason)
{
    // Version, counts, lock time, one input, one output: with this script the transaction has exactly
    // 32,000,000 bytes.
    constexpr size_t longest_script = 32'000'000 - 4 - 1 - 36 - 5 - 4 - 1 - 8 - 1 - 23 - 4;
    // The subtracted sizes add up to 87, which leaves 31,999,913 bytes for the script; a script
    // that long has a five-byte length prefix.
    struct {
        const char* reason;
        std::function<void(CMutableTransaction&)> change;
    } const cases[]{
        {"", [](auto&) {}},
        {"bad-txns-vin-empty", [](auto& tx) { tx.vin.clear(); }},
        {"bad-txns-vout-empty", [](auto& tx) { tx.vout.clear(); }},
        {"", [](auto& tx) { tx.vin[0].scriptSig.resize(longest_script); }},
        {"bad-txns-oversize", [](auto& tx) { tx.vin[0].scriptSig.resize(longest_script + 1); }},
        {"bad-txns-vout-negative",
         [](auto& tx) {
             // The empty script is forbidden too, so this case also shows that the amount is
             // checked before the form of the script.
             tx.vout[0] = {-1, CScript{}};
         }},
        {"", [](auto& tx) { tx.vout[0].nValue = MAX_MONEY_AMOUNT; }},
        {"bad-txns-vout-toolarge", [](auto& tx) { tx.vout[0].nValue = MAX_MONEY_AMOUNT + 1; }},
        {"bad-txns-txouttotal-toolarge",
         [](auto& tx) {
             // Either amount is allowed alone; only the sum is too large.
             tx.vout.assign(2, {MAX_MONEY_AMOUNT, P2SH});
         }},
        {"bad-txns-inputs-duplicate", [](auto& tx) { tx.vin.push_back(tx.vin[0]); }},
        {"bad-txns-prevout-null", [](auto& tx) { tx.vin.emplace_back(COutPoint{}); }},
        {"",
         [](auto& tx) {
             // A zero hash with index 7 is not the null outpoint, so this counts as an ordinary
             // input.
             tx.vin[0].prevout = COutPoint{uint256{}, 7};
         }},
    };
    for (const auto& test : cases) {
        CMutableTransaction tx{Payment()};
        test.change(tx);
        EXPECT_EQ(ReasonAgainst(tx), test.reason);
    }
}

TEST(TransactionSanity, CoinbaseScriptsHaveTwoToHundredBytes)
{
    for (const auto& [size, reason] :
         {std::pair{1, "bad-cb-length"}, {2, ""}, {100, ""}, {101, "bad-cb-length"}}) {
        EXPECT_EQ(ReasonAgainst(Coinbase(size)), reason) << size;
    }
}
