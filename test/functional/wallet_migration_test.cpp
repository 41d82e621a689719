/*
 * Kills the node while an old wallet is being migrated to descriptors, then checks that balance,
 * labels and spending survive. A second thread makes the call while the first watches the log for
 * the moment to kill.
 */
#include "test/functional/node_process.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

TEST(WalletMigration, AnInterruptedMigrationIsRepeatedAndTheCoinsAreSpent)
{
    NodeProcess node{{"-deprecatedrpc=create_bdb"}};
    node.CallWithParams("createwallet",
                        Json(R"({"wallet_name":"old","descriptors":false,"load_on_startup":true})"));
    const auto call = [&node](const char* method, const auto&... arguments) {
        return node.CallWallet("old", method, arguments...);
    };
    node.Mine(1, call("getnewaddress", "savings").get_str().c_str());
    node.Mine(100);
    call("setlabel", ANYONE_CAN_SPEND_ADDRESS, "landlord");

    // So that the blocks are on the disk.
    node.Stop();
    node.Start();

    // Wherever the node dies, the wallet is the old one or the new one.
    std::thread migration{[&] { EXPECT_ANY_THROW(call("migratewallet")); }};
    // The log line shows that the migration is under way, so the kill does not come before it.
    while (node.Log().find("Migrating wallet storage database") == std::string::npos)
        std::this_thread::yield();
    node.Kill();
    migration.join();
    node.Start();
    EXPECT_EQ(call("getbalance").get_number_text(), "50.00000000");
    // Either outcome of the kill is fine. Only a wallet that is still old is migrated again.
    if (!call("getwalletinfo")["descriptors"].get_bool()) {
        EXPECT_EQ(call("migratewallet")["wallet_name"].get_str(), "old");
    }

    node.Stop();
    node.Start();
    EXPECT_TRUE(call("getwalletinfo")["descriptors"].get_bool());
    EXPECT_TRUE(call("getaddressesbylabel", "landlord").Find(ANYONE_CAN_SPEND_ADDRESS));
    call("sendtoaddress", ANYONE_CAN_SPEND_ADDRESS, 20);
    node.Mine(1);
    // 50 less 20 and a small fee is 29.99 and something.
    EXPECT_EQ(call("getbalance").get_number_text().substr(0, 3), "29.");
}

} // namespace
