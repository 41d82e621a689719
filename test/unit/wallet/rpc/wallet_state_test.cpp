/*
 * Checks the methods that report or change the state of the wallet as a whole, and the one that
 * simulates raw transactions. State is set directly on the wallet or the chain, and the answer is
 * then read through the method, as a client would see it. Most steps build on earlier ones in the
 * same test: a flag has to be set before setting it again can fail.
 */
#include "codec/json_encoding.h"
#include "test/unit/wallet/rpc/wallet_method_test.h"

namespace wallet {
namespace {

class WalletStateMethods : public WalletMethodTest
{
protected:
    // The upgrade test relies on this: a lower target counts as a downgrade, and a call without a
    // target has nothing left to do.
    WalletStateMethods() { wallet->LoadMinVersion(LATEST_WALLET_VERSION); }
};

TEST_F(WalletStateMethods, TheStateFollowsTheWallet)
{
    Fund(2);
    UniValue info = Call(getwalletinfo());
    EXPECT_EQ(info["balance"].get_number_text(), "2.00000000");
    EXPECT_EQ(info["keypoolsize"].get_int<int>(), 12);
    EXPECT_EQ(info["keypoolsize_hd_internal"].get_int<int>(), 12);
    EXPECT_EQ(info["scanning"].Write(), "false");
    EXPECT_EQ(info["lastprocessedblock"]["height"].get_int<int>(), 1);
    // These keys are absent rather than zero. "unlocked_until" appears once the wallet is
    // encrypted, and its 0 then means locked.
    for (const char* key : {"keypoololdest", "hdseedid", "unlocked_until"}) {
        EXPECT_TRUE(info[key].IsNull()) << key;
    }

    // Has to outlive the second call, since "scanning" is an object only while a rescan is
    // reserved.
    RescanReserver reserver{*wallet};
    ASSERT_TRUE(reserver.tryReserve());
    ASSERT_TRUE(wallet->EncryptWithPassphrase(MakeSecureText("secret")));
    info = Call(getwalletinfo());
    EXPECT_TRUE(info["scanning"].IsObject());
    EXPECT_EQ(info["unlocked_until"].get_int<int>(), 0);
}

TEST_F(WalletStateMethods, OnlySomeFlagsChangeLater)
{
    EXPECT_FALSE(Call(setwalletflag(), R"(["avoid_reuse"])")["warnings"].get_str().empty());
    EXPECT_TRUE(wallet->IsWalletFlagSet(WALLET_FLAG_AVOID_REUSE));
    const std::pair<const char*, const char*> cases[]{
        {R"(["avoid_reuse",true])", "-8 Wallet flag is already set to true: avoid_reuse"},
        {R"(["blank"])", "-8 Wallet flag is immutable: blank"},
        {R"(["speed"])", "-8 Unknown wallet flag: speed"},
    };
    for (const auto& [params, expected] : cases) EXPECT_EQ(CallError(setwalletflag(), params), expected);
    // The whole text is compared, which also shows that switching the flag off returns no
    // warnings.
    EXPECT_EQ(CallText(setwalletflag(), R"(["avoid_reuse",false])"),
              R"({"flag_name":"avoid_reuse","flag_state":false})");
}

TEST_F(WalletStateMethods, AnUpgradeThatFailsSaysWhy)
{
    // A refused upgrade is an ordinary result with an "error" field, not a thrown error, so
    // CallError would not see it.
    EXPECT_EQ(Call(upgradewallet(), "[169900]")["error"].get_str(),
              "Cannot downgrade wallet from version 700000 to version 169900. Wallet version unchanged.");
    EXPECT_EQ(Call(upgradewallet())["result"].get_str(),
              "Already at latest version. Wallet version unchanged.");
}

TEST_F(WalletStateMethods, TransactionsAreSimulatedInTheirOrder)
{
    const COutPoint coin = Fund(10);
    chain.coins[coin] = {{10 * COIN, foreign}, 1, false};
    // Builds one array inside the parameter array, such as [["aa","bb"]]. The opening brackets
    // come with the first transaction, so the list must not be empty.
    const auto simulate = [&](const std::vector<TransactionRef>& transactions) {
        std::string params;
        for (const TransactionRef& tx : transactions) {
            params += (params.empty() ? "[[\"" : ",\"") + TransactionToHex(*tx) + "\"";
        }
        try {
            return Call(simulaterawtransaction(), params + "]]")["balance_change"].get_number_text();
        } catch (const UniValue& error) {
            return error["message"].get_str();
        }
    };
    const TransactionRef first = Pay({coin}, {{3, NewScript()}, {7, foreign}});
    const TransactionRef second = Pay({{first->GetHash(), 0}}, {{1, NewScript()}, {2, foreign}});
    // The first transaction takes 10 and returns 3, which makes -7. The second spends that 3 and
    // returns 1, so both together make -9.
    EXPECT_EQ(simulate({first}), "-7.00000000");
    EXPECT_EQ(simulate({first, second}), "-9.00000000");
    EXPECT_EQ(simulate({second, first}),
              "One or more transaction inputs are missing or have been spent already");
    EXPECT_EQ(simulate({first, Pay({coin}, {{1, foreign}})}),
              "Transaction(s) are spending the same output more than once");
    // Either output alone still fits into CAmount, but the sum of the two does not.
    const CAmount most = std::numeric_limits<CAmount>::max() / COIN;
    EXPECT_EQ(simulate({Pay({coin}, {{most, NewScript()}, {most, NewScript()}})}),
              "Balance change out of range");
}

} // namespace
} // namespace wallet
