#include "validation/input_script_checks.h"

#include "chain/coins.h"
#include "kernel/cs_main.h"
#include "script/verify_flags.h"
#include "test/support/regtest_chain.h"
#include "test/unit/consensus/p2qr_example.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace {

constexpr uint32_t BLOCK_FLAGS = SCRIPT_VERIFY_P2SH | SCRIPT_VERIFY_WITNESS | SCRIPT_VERIFY_P2QR;

class InputScriptChecksTest : public testing::Test
{
protected:
    // Puts the coins where the transaction finds them.
    void Fund(const CMutableTransaction& tx, const std::vector<CTxOut>& spent)
    {
        for (size_t i = 0; i < spent.size(); ++i)
            coins.InsertCoin(tx.vin[i].prevout, {spent[i], 1, false}, true);
    }
    std::string Check(const CMutableTransaction& tx, uint32_t flags)
    {
        txdata.emplace();
        state = {};
        CheckInputScripts(CTransaction{tx}, state, coins, flags, true, true, *txdata, cache);
        return state.ToString();
    }
    // Whether the last check had to look at the inputs.
    bool WasExecuted() const { return txdata->HasSpentOutputs(); }

    const UniqueLock<RecursiveMutex> main_lock{cs_main};
    CCoinsView nothing;
    CCoinsViewCache coins{&nothing};
    ValidationCache cache{1 << 20, 1 << 20};
    std::optional<TxCheckData> txdata;
    TxValidationState state;
};

TEST_F(InputScriptChecksTest, P2QRInputsGoToTheirVerifiers)
{
    const P2QRTestKey key{0};
    P2QRSpendExample spend{GetScriptForP2QR(key.Program())};
    spend.SignWith(key);
    Fund(spend.tx, spend.spent);
    EXPECT_THAT(Check(spend.tx, SCRIPT_VERIFY_P2SH),
                HasSubstr("(Opcode missing or not understood), input 0 of "));
    EXPECT_THAT(state.GetDebugMessage(), HasSubstr(", native QUORVANE_P2QR inactive"));
    EXPECT_EQ(Check(spend.tx, BLOCK_FLAGS), "Valid");

    spend.tx.vin[0].scriptSig[100] ^= 1;
    EXPECT_THAT(Check(spend.tx, BLOCK_FLAGS), HasSubstr(", native QUORVANE_P2QR validation failed: "));
    const CTransaction tx{spend.tx};
    TxCheckData no_data;
    const CScriptCheck check{spend.spent[0], tx, cache.m_signature_cache, 0, BLOCK_FLAGS, false, no_data};
    const std::optional<ScriptCheckFailure> failure = check();
    ASSERT_TRUE(failure);
    EXPECT_EQ(failure->first, SCRIPT_ERROR_UNKNOWN);
    EXPECT_THAT(failure->second, HasSubstr(", missing spent outputs for native QUORVANE_P2QR validation"));
}

TEST_F(InputScriptChecksTest, OnlyRelayRefusesWhatBlocksMayHold)
{
    CMutableTransaction tx;
    tx.vin.emplace_back(uint256{std::vector<unsigned char>(32, 1)}, 0);
    tx.vout.emplace_back(1, AnyoneCanSpendScript());
    // A push of one byte that announces its length the long way.
    tx.vin[0].scriptSig = CScript{} << OP_PUSHDATA1 << Opcode{1} << OP_1;
    Fund(tx, {{1, AnyoneCanSpendScript()}});
    EXPECT_THAT(Check(tx, BLOCK_FLAGS | SCRIPT_VERIFY_MINIMAL_PUSHES),
                HasSubstr("non-mandatory-script-verify-flag ("));
    EXPECT_EQ(state.GetResult(), TxValidationResult::TX_NOT_STANDARD);
    EXPECT_EQ(Check(tx, BLOCK_FLAGS), "Valid");
}

TEST_F(InputScriptChecksTest, WhatPassedIsNotRunAgainUnderTheSameFlags)
{
    CMutableTransaction tx;
    tx.vin.emplace_back(uint256{std::vector<unsigned char>(32, 1)}, 0, AnyoneCanSpendInput());
    tx.vout.emplace_back(1, AnyoneCanSpendScript());
    Fund(tx, {{1, AnyoneCanSpendScript()}});
    for (const auto& [flags, executed] : {std::pair{BLOCK_FLAGS, true},
                                          {BLOCK_FLAGS, false},
                                          {BLOCK_FLAGS | SCRIPT_VERIFY_P2QR_TIMELOCK, true}}) {
        EXPECT_EQ(Check(tx, flags), "Valid");
        EXPECT_EQ(WasExecuted(), executed);
    }

    // Queued checks report for themselves.
    tx.vin[0].scriptSig = {};
    std::vector<CScriptCheck> checks;
    const CTransaction broken{tx};
    txdata.emplace();
    EXPECT_TRUE(CheckInputScripts(broken, state, coins, BLOCK_FLAGS, false, false, *txdata, cache, &checks));
    ASSERT_EQ(checks.size(), 1);
    EXPECT_TRUE(checks[0]());
}

} // namespace
