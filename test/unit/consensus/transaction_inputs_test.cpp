/*
 * Checks the rules that need the spent coins or the chain: amounts, the weight limit for ordinary
 * inputs, maturity of coinbases, time locks, lock times and signature costs. A typical test takes
 * UsualPayment, pairs it with a OneCoin view and lets ReasonAgainst turn the outcome into one
 * line, either the fee or the reason. The activation height passed along decides whether the newer
 * rules apply, and its default of 0 makes them active throughout. Scripts are not run in these
 * checks, so the inputs go unsigned.
 */
#include "consensus/transaction_inputs.h"

#include "chain/block_index.h"
#include "chain/coins.h"
#include "consensus/limits.h"
#include "primitives/transaction.h"
#include "script/p2qr_scripts.h"
#include "script/verify_flags.h"

#include <gmock/gmock.h>

#include <string>
#include <vector>

using testing::StartsWith;

namespace {

const uint256 PROGRAM{std::vector<unsigned char>(32, 0x22)};
const COutPoint SPENT{uint256{std::vector<unsigned char>(32, 1)}, 0};

CMutableTransaction UsualPayment(CAmount value = 1'000)
{
    CMutableTransaction tx;
    tx.vin.emplace_back(SPENT);
    tx.vout.emplace_back(value, GetScriptForP2QR(PROGRAM));
    return tx;
}

// The order differs from that of the descriptor, whose version comes first, so that the version
// can have a default.
CScript TimeLock(uint8_t type, uint64_t value, uint8_t version = 1)
{
    return GetScriptForP2QRTimeLock(PROGRAM, {version, type, value});
}

// A coins view with the one coin that the payments spend.
class OneCoin
{
public:
    OneCoin(CAmount value, CScript script, int32_t height = 1, bool coinbase = false)
    {
        m_coins.InsertCoin(
            SPENT, UnspentCoin{{value, std::move(script)}, static_cast<uint32_t>(height), coinbase}, false);
    }

    // Lets a OneCoin be passed where a view is expected. A temporary one lives until the call that
    // uses it has ended.
    operator const CCoinsViewCache&() const { return m_coins; }

private:
    // Must stay above the cache: members are built in this order, and the cache takes its address.
    CCoinsView m_nothing;
    CCoinsViewCache m_coins{&m_nothing};
};

std::string ReasonAgainst(const CMutableTransaction& tx, const CCoinsViewCache& coins, int32_t height,
                          int32_t zeip3_height = 0, int64_t median_time = 0)
{
    TxValidationState state;
    // No real fee is negative, so -7 shows whether the fee was written. It must be on success and
    // must not be on failure.
    CAmount fee = -7;
    const bool valid =
        Consensus::CheckTxInputs(CTransaction{tx}, state, coins, height, fee, zeip3_height, median_time);
    EXPECT_EQ(valid, state.IsValid());
    EXPECT_EQ(valid, fee != -7);
    return valid ? "fee " + std::to_string(fee) : state.ToString();
}

} // namespace

TEST(TransactionInputs, ValuesMustCoverTheOutputs)
{
    const CScript script{GetScriptForP2QR(PROGRAM)};
    EXPECT_EQ(ReasonAgainst(UsualPayment(), OneCoin{1'500, script}, 10), "fee 500");
    EXPECT_EQ(ReasonAgainst(UsualPayment(), OneCoin{1'000, script}, 10), "fee 0");
    // One unit short: 999 and 1,000 units are printed as parts of a coin of 100,000,000.
    EXPECT_EQ(ReasonAgainst(UsualPayment(), OneCoin{999, script}, 10),
              "bad-txns-in-belowout, value in (0.00000999) < value out (0.00001)");
    EXPECT_EQ(ReasonAgainst(UsualPayment(), OneCoin{MAX_MONEY_AMOUNT + 1, script}, 10),
              "bad-txns-inputvalues-outofrange");
    CMutableTransaction unknown{UsualPayment()};
    // The view knows output 0 of that transaction alone, so output 5 counts as missing or spent.
    unknown.vin[0].prevout.n = 5;
    EXPECT_EQ(ReasonAgainst(unknown, OneCoin{1'000, script}, 10),
              "bad-txns-inputs-missingorspent, CheckTxInputs: inputs missing/spent");
}

TEST(TransactionInputs, LargeTransactionsSpendP2QRCoinsAlone)
{
    const auto p2sh = [](const CScript& redeem_script) {
        return (CScript{} << OP_HASH160).AppendPushData(ScriptId{redeem_script}) << OP_EQUAL;
    };
    const CScript p2qr = GetScriptForP2QR(PROGRAM);
    CMutableTransaction tx{UsualPayment()};
    // The input pushes the P2QR script for every coin. It fits the hash in the carried coin but
    // not the one made from OP_1, which is how an ordinary P2SH coin is told apart.
    tx.vin[0].scriptSig = CScript{}.AppendPushData(std::vector<unsigned char>{p2qr.begin(), p2qr.end()});
    const CScript carried = p2sh(p2qr);
    const CScript refused_scripts[]{p2sh(CScript{} << OP_1), CScript{} << OP_1};
    const auto reason = [&](const CScript& coin) { return ReasonAgainst(tx, OneCoin{10'000'000, coin}, 10); };

    // An output has 8 bytes of value, one byte of script length and the script, and each byte
    // weighs 4. With a script of 34 bytes that is 4 * 43 = 172.
    const int64_t output_weight = 4 * (8 + 1 + p2qr.size());
    const int64_t room = 400'000 - TransactionWeight(CTransaction{tx});
    // One output is there already, so room / output_weight more would fit. One fewer is added
    // because the count of outputs grows from one byte to three, which costs 8 units of weight.
    tx.vout.resize(1 + room / output_weight - 1, tx.vout[0]);
    ASSERT_LE(TransactionWeight(CTransaction{tx}), 400'000);
    for (const CScript& script : refused_scripts) EXPECT_THAT(reason(script), StartsWith("fee"));
    // Two more outputs are sure to pass the limit, since the first already uses up the number that
    // fitted the room.
    tx.vout.resize(tx.vout.size() + 2, tx.vout[0]);
    ASSERT_GT(TransactionWeight(CTransaction{tx}), 400'000);
    for (const CScript& script : refused_scripts) {
        EXPECT_THAT(reason(script), StartsWith("bad-txns-large-ordinary-input"));
    }
    for (const CScript& script : {p2qr, carried, TimeLock(0, 5)})
        EXPECT_THAT(reason(script), StartsWith("fee"));
}

TEST(TransactionInputs, CoinbasesMatureOnceTheRuleIsActive)
{
    // Mined at height 50, the coin needs a depth of 100. At height 149 it has 99 and is refused,
    // unless the rule starts at 150; at height 150 it has matured.
    const OneCoin coinbase{1'000, GetScriptForP2QR(PROGRAM), 50, true};
    EXPECT_EQ(ReasonAgainst(UsualPayment(), coinbase, 149, 149),
              "bad-txns-premature-spends-coinbase, tried to spend coinbase at depth 99");
    EXPECT_EQ(ReasonAgainst(UsualPayment(), coinbase, 149, 150), "fee 0");
    EXPECT_EQ(ReasonAgainst(UsualPayment(), coinbase, 150, 0), "fee 0");
}

TEST(TransactionInputs, TimeLocksHoldUntilTheirValueIsReached)
{
    // Type 0 counts blocks and type 1 the median time. The value itself is enough, so 1,000 opens
    // at 1,000. In each case the other clock is set so that using it by mistake would change the
    // result. The largest value must be compared without a sign, as it would otherwise turn into
    // -1 and open at once.
    struct {
        CScript script;
        int32_t height;
        int64_t median_time;
        const char* expected;
    } const cases[]{
        {TimeLock(0, 1'000), 999, 5'000,
         "bad-txns-timelock-not-met, P2QR-TIMELOCK: locked until block 1000, spend height 999"},
        {TimeLock(0, 1'000), 1'000, 0, "fee 0"},
        {TimeLock(1, 1'000), 5'000, 999,
         "bad-txns-timelock-not-met, P2QR-TIMELOCK: locked until MTP 1000, spend MTP 999"},
        {TimeLock(1, 1'000), 5, 1'000, "fee 0"},
        {TimeLock(0, UINT64_MAX), 1'000, 0,
         "bad-txns-timelock-not-met, P2QR-TIMELOCK: locked until block 18446744073709551615, spend height "
         "1000"},
        {TimeLock(2, 0), 1'000, 0, "bad-txns-timelock-bad-type, P2QR-TIMELOCK: unsupported lock_type 2"},
        {TimeLock(0, 0, 2), 1'000, 0,
         "bad-txns-timelock-bad-version, P2QR-TIMELOCK: unsupported descriptor version 2"},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(
            ReasonAgainst(UsualPayment(), OneCoin{1'000, test.script}, test.height, 0, test.median_time),
            test.expected);
        // With activation one block after the spend, even the unknown version and type are let
        // through.
        EXPECT_EQ(ReasonAgainst(UsualPayment(), OneCoin{1'000, test.script}, test.height, test.height + 1),
                  "fee 0");
    }
}

TEST(TransactionInputs, TimeLocksAreCreatedOnlyOnceTheRuleIsActive)
{
    const OneCoin coin{1'000, GetScriptForP2QR(PROGRAM)};
    CMutableTransaction tx{UsualPayment()};
    // The lock is on the output being created, while the coin is a plain one; creation has a rule
    // of its own besides spending.
    tx.vout[0].scriptPubKey = TimeLock(0, 300);
    EXPECT_EQ(
        ReasonAgainst(tx, coin, 199, 200),
        "bad-txns-timelock-output-premature, P2QR-TIMELOCK: output creation is not enabled until the ZEIP-3 "
        "activation height");
    EXPECT_EQ(ReasonAgainst(tx, coin, 200, 200), "fee 0");

    // Whoever has the block before that passes it on in good faith.
    TxValidationState state;
    CAmount fee = 0;
    EXPECT_FALSE(Consensus::CheckTxInputs(CTransaction{tx}, state, coin, 199, fee, 200, 0));
    EXPECT_EQ(state.GetResult(), TxValidationResult::TX_PREMATURE);
}

TEST(TransactionInputs, LockTimesMakeTransactionsFinal)
{
    // A lock time has to lie below the height or time, not just equal it: 100 is not final at
    // height 100 but is at 101. From LOCKTIME_THRESHOLD on the value is a time, so a huge height
    // does not help. An input with the final sequence switches the lock off.
    struct {
        uint32_t lock_time;
        uint32_t sequence;
        int32_t height;
        int64_t time;
        bool final;
    } const cases[]{
        {0, 0, 0, 0, true},
        {100, 0, 100, 0, false},
        {100, 0, 101, 0, true},
        {100, CTxIn::SEQUENCE_FINAL, 100, 0, true},
        {LOCKTIME_THRESHOLD, 0, 2'000'000'000, LOCKTIME_THRESHOLD, false},
        {LOCKTIME_THRESHOLD, 0, 0, int64_t{LOCKTIME_THRESHOLD} + 1, true},
    };
    for (const auto& test : cases) {
        CMutableTransaction tx{UsualPayment()};
        tx.nLockTime = test.lock_time;
        tx.vin[0].nSequence = test.sequence;
        EXPECT_EQ(IsFinalTransaction(CTransaction{tx}, test.height, test.time), test.final) << test.lock_time;
    }
}

TEST(TransactionInputs, RelativeLocksCountFromTheCoin)
{
    std::vector<CBlockIndex> chain(111);
    for (int i = 0; i <= 110; ++i) {
        chain[i].nHeight = i;
        chain[i].nTime = 1'000'000 + 100 * i;
        chain[i].pprev = i > 0 ? &chain[i - 1] : nullptr;
    }
    using Locks = std::pair<int32_t, int64_t>;
    // The pair holds the last height and time at which the spend is still too early, and -1 stands
    // for no lock. Ten blocks from height 100 give 100 + 10 - 1 = 109. Version 1, a missing flag
    // and the disable bit each lift the lock. Time locks count in steps of 512 seconds.
    struct {
        uint32_t version;
        int flags;
        uint32_t sequence;
        Locks locks;
        int32_t coin_height;
    } const cases[]{
        {2, LOCKTIME_ENFORCE_SEQUENCE, 10, {109, -1}, 100},
        {1, LOCKTIME_ENFORCE_SEQUENCE, 10, {-1, -1}, 100},
        {2, 0, 10, {-1, -1}, 100},
        {2, LOCKTIME_ENFORCE_SEQUENCE, CTxIn::SEQUENCE_LOCK_DISABLED | 10, {-1, -1}, 0},
        // Block 99 and the ten before it have the median time of block 94.
        {2, LOCKTIME_ENFORCE_SEQUENCE, CTxIn::SEQUENCE_LOCK_BY_TIME | 1, {-1, 1'009'400 + 512 - 1}, 100},
    };
    for (const auto& test : cases) {
        CMutableTransaction tx{UsualPayment()};
        tx.version = test.version;
        tx.vin[0].nSequence = test.sequence;
        // Filled anew for each case because the call writes to it: an input with its lock disabled
        // gets height 0.
        std::vector<int32_t> heights{100};
        EXPECT_EQ(CalculateSequenceLocks(CTransaction{tx}, test.flags, heights, chain[110]), test.locks);
        EXPECT_EQ(heights[0], test.coin_height);
    }
    // The lock must lie below the block's own height, so 109 passes in block 110 and fails in
    // block 109.
    EXPECT_TRUE(CheckSequenceLockPair(chain[110], {109, -1}));
    EXPECT_FALSE(CheckSequenceLockPair(chain[109], {109, -1}));
}

TEST(TransactionInputs, CarriedScriptsAreChargedForTheirSignatures)
{
    const CScript redeem_script{ScriptFromParts(std::vector<unsigned char>(33, 2), OP_CHECKSIG)};
    const OneCoin coin{1'000, ScriptFromParts(OP_HASH160, ScriptId{redeem_script}, OP_EQUAL)};
    CMutableTransaction tx{UsualPayment()};
    tx.vin[0].scriptSig.AppendPushData(redeem_script);
    // One OP_CHECKSIG in a carried script costs 4, as signature operations outside the witness are
    // weighted like its bytes.
    EXPECT_EQ(TransactionSigOpCost(CTransaction{tx}, coin, SCRIPT_VERIFY_P2SH), 4);
    // Without the P2SH flag the pushed script is not looked into, and the coin's own script has no
    // signature operation.
    EXPECT_EQ(TransactionSigOpCost(CTransaction{tx}, coin, SCRIPT_VERIFY_NONE), 0);
}
