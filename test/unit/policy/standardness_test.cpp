/*
 * Judges drafts of transactions against the relay rules: dust, forms of output scripts, versions,
 * sizes and the forms an input may spend. Payment gives a draft that passes as it stands; tests
 * alter it, and Judge reports the reason both with and without the limit on input scripts.
 * SpendingInput puts a lone coin into a view and asks whether its script may spend it. Keys and
 * signatures are filler, as only their form counts here.
 */
#include "policy/standardness.h"

#include "chain/coins.h"
#include "primitives/transaction.h"
#include "test/unit/consensus/p2qr_example.h"

#include <gtest/gtest.h>

namespace {

constexpr CFeeRatePerKvB DUST_FEERATE{3'000};
const uint256 PROGRAM{Bytes(32, 3)};
const Bytes SIGNATURE(MLDSA87_SIGNATURE_SIZE, 1);
const Bytes PUBLIC_KEY(MLDSA87_PUBLIC_KEY_SIZE, 2);

Bytes BytesOf(const CScript& script) { return Bytes(script.begin(), script.end()); }

// The output holds just the hash of the redeem script, so a spender has to bring the script itself
// as the last push.
CScript PayToScript(const CScript& redeem_script)
{
    const ScriptId hash{redeem_script};
    return ScriptFromParts(OP_HASH160, Bytes(hash.begin(), hash.end()), OP_EQUAL);
}

CScript WitnessProgram(Opcode version, size_t size) { return ScriptFromParts(version, Bytes(size, 9)); }

CScript Multisig(int required, int keys)
{
    CScript script{CScript{}.AppendNumber(required)};
    for (int i = 0; i < keys; ++i) {
        // 33 bytes with a 2 in front have the shape of a compressed key; the rest holds i, so the
        // keys differ.
        Bytes key(33, static_cast<unsigned char>(i));
        key[0] = 2;
        script.AppendPushData(key);
    }
    return script.AppendNumber(keys) << OP_CHECKMULTISIG;
}

// The size is that of the whole script, so 83 leaves 80 bytes of data. Three bytes in front are
// right only for 76 to 255 bytes of data, where the push takes OP_PUSHDATA1.
CScript NullData(size_t size)
{
    CScript script{CScript{} << OP_RETURN};
    script.AppendPushData(Bytes(size - 3)); // behind OP_PUSHDATA1 and a length
    EXPECT_EQ(script.size(), size);
    return script;
}

// The default output of 1,000 lies above the P2QR dust threshold of 573.
CMutableTransaction Payment(const std::vector<CTxOut>& outputs = {{1'000, GetScriptForP2QR(PROGRAM)}})
{
    CMutableTransaction tx;
    tx.vin.emplace_back(PROGRAM, 0);
    tx.vout = outputs;
    return tx;
}

struct Verdict {
    std::string reason;           // of the transaction as it is
    std::string reason_but_sizes; // when its input scripts may be long
};

// A reason must be present exactly when a check refuses, so callers can compare strings alone and
// read an empty one as acceptance.
Verdict Judge(const CMutableTransaction& draft, const RelayPolicy& policy = {})
{
    const CTransaction tx{draft};
    Verdict verdict;
    const bool standard = IsStandardTransaction(tx, policy, verdict.reason);
    EXPECT_EQ(standard, verdict.reason.empty());
    const bool apart_from_size = IsStandardApartFromSize(tx, policy, verdict.reason_but_sizes);
    EXPECT_EQ(apart_from_size, verdict.reason_but_sizes.empty());
    return verdict;
}

// Whether an input with this script may spend the output script.
struct SpendingInput {
    CScript script_sig;
    CScript spent_script;

    bool IsStandard() const
    {
        CMutableTransaction draft{Payment()};
        draft.vin[0].scriptSig = script_sig;
        // The cache lies over an empty view, so the inserted coin is the only one it can find.
        CCoinsView nothing;
        CCoinsViewCache coins{&nothing};
        coins.InsertCoin(draft.vin[0].prevout, UnspentCoin{{1'000, spent_script}, 1, false}, false);
        return InputsAreStandard(CTransaction{draft}, coins);
    }
};

} // namespace

TEST(Standardness, DustIsWhatCostsMoreToSpend)
{
    const struct {
        const char* what;
        CScript script;
        CAmount threshold;
    } cases[]{
        {"key hash", ScriptFromParts(OP_DUP, OP_HASH160, Bytes(20), OP_EQUALVERIFY, OP_CHECKSIG), 546},
        {"witness key hash", WitnessProgram(OP_0, 20), 294},
        {"taproot", WitnessProgram(OP_1, 32), 330},
        {"anchor", ScriptFromParts(OP_1, Bytes{0x4e, 0x73}), 240},
        {"P2QR", GetScriptForP2QR(PROGRAM), 573},
        {"P2QR time lock", GetScriptForP2QRTimeLock(PROGRAM, {}), 606},
        {"null data", NullData(83), 0},
    };
    // At 3 per vbyte, a key hash output of 34 bytes and 148 to spend it cost 182 x 3 = 546; a
    // witness key hash takes 31 + 67, which gives 294. Null data can't be spent, so its threshold
    // is 0. An output exactly at the threshold is not dust.
    for (const auto& test : cases) {
        EXPECT_EQ(DustThresholdFor({0, test.script}, DUST_FEERATE), test.threshold) << test.what;
        EXPECT_FALSE(IsDustOutput({test.threshold, test.script}, DUST_FEERATE)) << test.what;
    }
}

TEST(Standardness, OutputsHaveKnownForms)
{
    const CTxOut fine{1'000, GetScriptForP2QR(PROGRAM)}, dust{1, GetScriptForP2QR(PROGRAM)};
    const CTxOut null_data{0, NullData(83)};
    const auto reason = [](const CScript& script, const RelayPolicy& policy = {}) {
        return Judge(Payment({{1'000, script}}), policy).reason;
    };
    // One dust output is let through, two are not, and dust is reported ahead of the surplus null
    // data.
    EXPECT_EQ(Judge(Payment({fine, dust})).reason, "");
    EXPECT_EQ(Judge(Payment({dust, dust, null_data, null_data})).reason, "dust");
    EXPECT_EQ(Judge(Payment({null_data, null_data})).reason, "multi-op-return");
    EXPECT_EQ(reason(NullData(83)), "");
    EXPECT_EQ(reason(NullData(84)), "scriptpubkey");
    EXPECT_EQ(reason(NullData(83), {.max_datacarrier_bytes = {}}), "scriptpubkey");
    EXPECT_EQ(reason(Multisig(2, 3)), "");
    EXPECT_EQ(reason(Multisig(2, 3), {.permit_bare_multisig = false}), "bare-multisig");
    EXPECT_EQ(reason(Multisig(1, 4)), "scriptpubkey");
    EXPECT_EQ(reason(CScript{} << OP_1), "scriptpubkey");
    EXPECT_EQ(reason(GetScriptForP2QRTimeLock(PROGRAM, {})), "");
    EXPECT_EQ(reason(GetScriptForP2QRTimeLock(PROGRAM, {.version = 2})), "scriptpubkey");
    EXPECT_EQ(reason(GetScriptForP2QRTimeLock(PROGRAM, {.lock_type = 2})), "scriptpubkey");
}

TEST(Standardness, VersionsAndSizesAreLimited)
{
    CMutableTransaction tx{Payment()};
    for (const uint32_t version : {0u, 4u}) {
        tx.version = version;
        EXPECT_EQ(Judge(tx).reason, "version");
    }
    tx.version = 3;
    EXPECT_EQ(Judge(tx).reason, "");

    // A push of 1,647 bytes behind an opcode and two bytes of length.
    tx.vin[0].scriptSig = ScriptFromParts(Bytes(1'647));
    EXPECT_EQ(Judge(tx).reason, "");
    // The script now has 1,651 bytes, one too many.
    tx.vin[0].scriptSig = ScriptFromParts(Bytes(1'648));
    EXPECT_EQ(Judge(tx).reason, SCRIPTSIG_SIZE_DEFERRED);
    EXPECT_EQ(Judge(tx).reason_but_sizes, "");
    // The script size is reported first and hides the bad output, which the check apart from size
    // brings out.
    tx.vout[0].scriptPubKey = GetScriptForP2QRTimeLock(PROGRAM, {.version = 2});
    EXPECT_EQ(Judge(tx).reason, SCRIPTSIG_SIZE_DEFERRED);
    EXPECT_EQ(Judge(tx).reason_but_sizes, "scriptpubkey");
    // A script that does more than push is in turn reported ahead of the output.
    tx.vin[0].scriptSig << OP_NOP;
    EXPECT_EQ(Judge(tx).reason, SCRIPTSIG_SIZE_DEFERRED);
    EXPECT_EQ(Judge(tx).reason_but_sizes, "scriptsig-not-pushonly");
    tx.vin[0].scriptSig = CScript{} << OP_NOP;
    EXPECT_EQ(Judge(tx).reason, "scriptsig-not-pushonly");

    CMutableTransaction large{Payment()};
    large.vout.resize(2'300, large.vout[0]);
    // 4,000 bytes already need a three-byte length, so each byte added below raises the weight by
    // exactly one and the sum lands on 400,000.
    Bytes& filling = large.vin[0].scriptWitness.stack.emplace_back(4'000);
    filling.resize(filling.size() + 400'000 - TransactionWeight(CTransaction{large}));
    ASSERT_EQ(TransactionWeight(CTransaction{large}), 400'000);
    EXPECT_EQ(Judge(large).reason, "");
    filling.push_back(0);
    EXPECT_EQ(Judge(large).reason, TX_SIZE_DEFERRED);

    // A block of 32,000,000 bytes keeps 52,000 of them for what else it needs.
    const auto reason_for_size = [](size_t bytes) {
        // Version, lock time and two counts take 10 bytes, the input 36 + 4 and twice 5 for the
        // script length and the push prefix, the output 43: 10 + 50 + 43 = 103.
        constexpr size_t all_but_pushed_data = 103;
        CMutableTransaction tx{Payment()};
        tx.vin[0].scriptSig = ScriptFromParts(Bytes(bytes - all_but_pushed_data));
        return Judge(tx).reason;
    };
    // 32,000,000 - 52,000 is 31,948,000, the first size refused outright; with a byte less, only
    // the script limit objects.
    EXPECT_EQ(reason_for_size(31'947'999), SCRIPTSIG_SIZE_DEFERRED);
    EXPECT_EQ(reason_for_size(31'948'000), "tx-size");
}

TEST(Standardness, InputsSpendKnownForms)
{
    const CScript p2qr{GetScriptForP2QR(PROGRAM)}, one{CScript{} << OP_1};
    CScript many_sigops;
    for (int i = 0; i < 16; ++i) many_sigops << OP_CHECKSIG;
    const struct {
        const char* what;
        SpendingInput spend;
        bool standard;
    } cases[]{
        {"P2QR", {ScriptFromParts(SIGNATURE, PUBLIC_KEY), p2qr}, true},
        {"P2QR, short key", {ScriptFromParts(SIGNATURE, SIGNATURE), p2qr}, false},
        {"P2QR, an operation", {ScriptFromParts(SIGNATURE, PUBLIC_KEY, OP_NOP), p2qr}, false},
        {"P2QR, carried", {ScriptFromParts(SIGNATURE, PUBLIC_KEY, BytesOf(p2qr)), PayToScript(p2qr)}, true},
        {"P2QR, another hash",
         {ScriptFromParts(SIGNATURE, PUBLIC_KEY, BytesOf(p2qr)), PayToScript(one)},
         false},
        {"P2QR time lock", {{}, GetScriptForP2QRTimeLock(PROGRAM, {})}, true},
        {"script hash", {ScriptFromParts(BytesOf(one)), PayToScript(one)}, true},
        {"script hash, no redeem script", {{}, PayToScript(one)}, false},
        {"script hash, 16 operations",
         {ScriptFromParts(BytesOf(many_sigops)), PayToScript(many_sigops)},
         false},
        {"nonstandard", {{}, one}, false},
        {"unknown witness", {{}, WitnessProgram(OP_2, 32)}, false},
    };
    // A carried P2QR script passes when the output commits to it and fails when the output commits
    // to OP_1. OP_1 is fine as a redeem script but refused as a bare output, and a time lock
    // passes even with an empty input script.
    for (const auto& test : cases) EXPECT_EQ(test.spend.IsStandard(), test.standard) << test.what;
}
