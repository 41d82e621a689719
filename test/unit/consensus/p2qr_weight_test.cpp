/*
 * Checks how much lighter single-key P2QR spends are counted and how many signature verifications
 * a transaction is charged for. Both answers come from the transaction together with a coins view,
 * which supplies the script that each input spends. The weight table compares the discount, the
 * adjusted weight, the virtual size and the fee size for one script at a time.
 */
#include "consensus/p2qr_weight.h"

#include "chain/coins.h"
#include "test/unit/consensus/p2qr_example.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

// Filler is enough: the discount goes by the form of the scripts, without verifying the signature
// or matching the key to a native program.
const Bytes SIGNATURE(MLDSA87_SIGNATURE_SIZE, 1);
const Bytes PUBLIC_KEY(MLDSA87_PUBLIC_KEY_SIZE, 2);
const uint256 PROGRAM{Bytes(32, 3)};
// Equal to the whole input script of a native spend: 4,627 + 2,592 bytes and three bytes of push
// header for each.
constexpr int64_t DISCOUNT = 7'225;

Bytes BytesOf(const CScript& script) { return Bytes(script.begin(), script.end()); }

// The same push behind a length of four bytes.
void AppendLongPush(CScript& script, const Bytes& data)
{
    script << OP_PUSHDATA4;
    // The length goes low byte first: 4,627 is 0x1213 and becomes 13 12 00 00.
    for (int i = 0; i < 4; ++i) script.push_back(static_cast<unsigned char>(data.size() >> (8 * i)));
    script.insert(script.end(), data.begin(), data.end());
}

} // namespace

TEST(P2QRWeight, SingleKeySpendsAreChargedLess)
{
    const Bytes redeem_script{BytesOf(GetScriptForP2QR(PROGRAM))};
    CScript long_native, long_carried;
    for (const Bytes& data : {SIGNATURE, PUBLIC_KEY}) AppendLongPush(long_native, data);
    for (const Bytes& data : {SIGNATURE, PUBLIC_KEY, redeem_script}) AppendLongPush(long_carried, data);

    // Discount and fee size follow separate rules: a carried spend with long pushes keeps the
    // discount, yet its fee size stays as passed in.
    struct {
        const char* what;
        CScript spent;
        CScript script_sig;
        int64_t discount;
        bool cheaper;
    } const cases[]{
        {"native", GetScriptForP2QR(PROGRAM), ScriptFromParts(SIGNATURE, PUBLIC_KEY), DISCOUNT, true},
        {"native, long pushes", GetScriptForP2QR(PROGRAM), long_native, 0, false},
        {"carried", GetScriptForP2SHCarriedP2QR(PROGRAM),
         ScriptFromParts(SIGNATURE, PUBLIC_KEY, redeem_script), DISCOUNT, true},
        {"carried, long pushes", GetScriptForP2SHCarriedP2QR(PROGRAM), long_carried, DISCOUNT, false},
        {"carried, four pushes", GetScriptForP2SHCarriedP2QR(PROGRAM),
         ScriptFromParts(Bytes{}, SIGNATURE, PUBLIC_KEY, redeem_script), 0, false},
        {"carried, another program", GetScriptForP2SHCarriedP2QR(uint256{}),
         ScriptFromParts(SIGNATURE, PUBLIC_KEY, redeem_script), 0, false},
        {"time lock", GetScriptForP2QRTimeLock(PROGRAM, {}), ScriptFromParts(SIGNATURE, PUBLIC_KEY), 0,
         false},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        P2QRSpendExample spend{test.spent};
        spend.tx.vin[0].scriptSig = test.script_sig;
        spend.tx.vin.emplace_back(uint256{Bytes(32, 9)}, 9); // its coin is unknown
        const CTransaction tx{spend.tx};
        // Declared before the cache that takes its address, so that it outlives it.
        CCoinsView nothing;
        CCoinsViewCache coins{&nothing};
        coins.InsertCoin(tx.vin[0].prevout, UnspentCoin{spend.spent[0], 1, false}, false);

        EXPECT_EQ(GetP2QRWeightDiscount(tx, coins), test.discount);
        // A byte of an input script weighs four units. Taking off three charges the discounted
        // bytes one unit each, here 3 * 7,225 = 21,675 less.
        const int64_t weight = TransactionWeight(tx) - 3 * test.discount;
        EXPECT_EQ(GetP2QRAdjustedTransactionWeight(tx, coins), weight);
        // Adding 3 rounds the division up, so a weight of 401 gives 101.
        EXPECT_EQ(GetP2QRAdjustedVirtualSize(tx, coins), (weight + 3) / 4);
        EXPECT_EQ(GetP2QRFeeSize(tx, coins, 7'400), test.cheaper ? 243 : 7'400);
    }
}

TEST(P2QRWeight, VerificationsAreCounted)
{
    const TwoOfThree vault;
    P2QRSpendExample spend{GetScriptForP2QR(vault.Program())};
    spend.SetPushes(vault.Pushes(spend));
    // This input adds one verification to the vault's two. Its filler signature counts like a real
    // one, as counting verifies nothing.
    spend.tx.vin.emplace_back(uint256{Bytes(32, 9)}, 0, ScriptFromParts(SIGNATURE, PUBLIC_KEY));
    const CTransaction tx{spend.tx};
    CCoinsView nothing;
    CCoinsViewCache coins{&nothing};
    coins.InsertCoin(tx.vin[0].prevout, UnspentCoin{spend.spent[0], 1, false}, false);
    coins.InsertCoin(tx.vin[1].prevout, UnspentCoin{{5, GetScriptForP2QR(PROGRAM)}, 1, false}, false);
    EXPECT_EQ(GetTransactionMLDSAVerificationCount(tx, coins, true), 3);
}
