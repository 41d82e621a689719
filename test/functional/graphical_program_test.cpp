/*
 * Drives quorvane-qt through its windows and checks the effects through RPC. The fixture's node
 * first makes a chain and stops; then the program runs on the same folder and ports, so the calls
 * of the node object reach the program. WindowHands presses, fills and reads what is on the
 * screen, and WaitForOutput() follows the log. The steps within a test build on each other,
 * because the program keeps its wallets, its settings and the open page.
 */
#include "test/functional/node_process.h"
#include "test/functional/window_hands.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <fstream>
#include <thread>

#include <signal.h>

using namespace std::chrono_literals;

namespace {

// Its windows are drawn nowhere.
class GraphicalProgramTest : public ::testing::Test
{
protected:
    // The environment has to be set before a program starts, since a child process inherits it at
    // that moment.
    GraphicalProgramTest()
    {
        setenv("QT_QPA_PLATFORM", "offscreen", /*overwrite=*/1);
        // Qt keeps settings below this folder. With one for each test, neither the developer's
        // settings nor those of another test play a part. setenv() copies the text, so the
        // temporary path may go.
        setenv("XDG_CONFIG_HOME", (node.DataDirectory() / "config").c_str(), 1);
        setenv("XDG_RUNTIME_DIR", node.DataDirectory().c_str(), 1);
        node.Mine(3);
        // Two processes can't use one data folder at the same time, so the daemon has to be gone
        // before the program starts.
        node.Stop();
    }

    std::vector<std::string> Arguments() const
    {
        std::vector<std::string> arguments = node.BaseArguments();
        // The windowed program answers RPC only with -server. The other two options bring the
        // "GUI:" lines to the output, where WaitForOutput() looks for them.
        arguments.insert(arguments.end(), {"-server", "-debug=qt", "-printtoconsole"});
        return arguments;
    }

    NodeProcess node; // the folder and ports of the program
};

TEST_F(GraphicalProgramTest, GoesOnWhereTheDaemonStoppedAndStopsInOrder)
{
    ChildProcess program{"quorvane-qt", Arguments()};
    ASSERT_TRUE(program.WaitForOutput("GUI: Platform customization:")) << program.Output();
    // The height that the daemon left behind.
    EXPECT_EQ(node.Height(), 3);
    node.Mine(1);
    node.Call("stop");
    const ProcessEnd end = program.Wait();
    EXPECT_EQ(end.status, 0);
    EXPECT_EQ(end.errors, "");

    // Each search begins where the last one found its line, so the lines have to come in this
    // order. After a miss the place is npos, and the remaining lines are reported as missing too.
    size_t place = 0;
    const std::string log = node.Log();
    for (const char* line :
         {"GUI: requestInitialize : Requesting initialize\n", "GUI: Running initialization in thread\n",
          "GUI: requestShutdown : Requesting shutdown\n", "GUI: Running Shutdown in thread\n",
          "GUI: Shutdown finished\n"}) {
        place = log.find(line, place);
        EXPECT_NE(place, std::string::npos) << line;
    }
}

TEST_F(GraphicalProgramTest, DamagedDatabasesAreRebuiltOnRequest)
{
    // Opening truncates the file, so the undo data of the blocks are gone while the blocks
    // themselves remain.
    std::ofstream{node.NetworkDirectory() / "blocks/rev00000.dat"} << "damaged";
    // Declared before the program, so it is destroyed after it.
    WindowHands hands{node.DataDirectory() / "hands"};
    ChildProcess program{"quorvane-qt", Arguments()};
    hands.WaitFor("Do you want to rebuild the databases now?");
    hands.Press("OK");
    ASSERT_TRUE(program.WaitForOutput("Reindexing finished")) << program.Output();
    ASSERT_TRUE(program.WaitForOutput("Done loading"));
    // All three blocks came back from the block file, as there is no other node to ask.
    EXPECT_EQ(node.Height(), 3);
    node.Call("stop");
    EXPECT_EQ(program.Wait().status, 0);
}

TEST_F(GraphicalProgramTest, WhoStopsPruningCanFetchTheDeletedBlocksAgain)
{
    // Replaces the usual options for this one run. Arguments() has no -prune, so the program below
    // finds that blocks are missing which it would have to keep, and asks.
    node.Start({"-fastprune", "-prune=1"});
    node.Mine(1'000);
    node.Call("pruneblockchain", 700);
    node.Stop();
    WindowHands hands{node.DataDirectory() / "hands"};
    ChildProcess program{"quorvane-qt", Arguments()};
    hands.WaitFor("Do you want to rebuild the databases now?");
    hands.Press("OK");
    ASSERT_TRUE(program.WaitForOutput("Done loading")) << program.Output();
    node.Call("stop");
    EXPECT_EQ(program.Wait().status, 0);
}

TEST_F(GraphicalProgramTest, AWalletIsMadeUsedProtectedAndKept)
{
    const std::string backup = node.DataDirectory() / "backup.dat";
    WindowHands hands{node.DataDirectory() / "hands"};
    ChildProcess program{"quorvane-qt", Arguments()};
    hands.Press("Create a New Wallet");
    hands.Fill("wallet_name_line_edit", "savings");
    hands.Press("Create");
    hands.WaitFor("Your wallet is ready.");
    hands.Press("OK");

    // Mined coins come in on a request.
    hands.Press("Receive");
    hands.Fill("reqLabel", "Wages");
    hands.Press("receiveButton");
    // Taken from the window, so the coins go to the address that a user would copy.
    const std::string address = hands.Read("address_content");
    hands.Press("OK");
    node.Mine(1, address.c_str());
    // The reward of the block before can be spent after these, which is why the page below shows
    // 50.
    node.Mine(100);
    hands.Press("Overview");
    hands.WaitFor("50.00000000 ZEMT");

    // Another wallet leaves people on their page.
    hands.Press("Transactions");
    node.Call("createwallet", "friend");
    hands.Press("friend");
    hands.Press("savings");
    // The step shows that the list of transactions is still open after the change to another
    // wallet and back.
    hands.Press("Export");
    hands.Press("Cancel");

    // They pay somebody, whose fee is raised while it waits.
    const std::string friends_address = node.CallWallet("friend", "getnewaddress").get_str();
    // Stops at the button of the form. What comes next differs from call to call: a confirmation,
    // a refusal or a question for the passphrase.
    const auto fill_payment = [&](const std::string& amount) {
        hands.Press("Send");
        hands.Fill("payTo", friends_address);
        hands.Fill("addAsLabel", "Rent");
        hands.Fill("payAmount", amount);
        hands.Press("sendButton");
    };
    fill_payment("12.5");
    hands.WaitFor("(new address)");
    hands.Press("Send");
    hands.OpenMenu("Rent");
    // The one transaction in the pool. A higher fee makes another transaction with another ID in
    // its place, which is what the loop below waits for before a block is mined.
    const std::string first_payment = node.Call("getrawmempool")[0].get_str();
    hands.Press("Increase transaction fee");
    hands.WaitFor("New fee:");
    hands.Press("Increase Fee");
    while (node.Call("getrawmempool")[0].get_str() == first_payment) std::this_thread::sleep_for(10ms);
    node.Mine(1);
    // Exactly the amount: the fee is the sender's, and just one of the two versions was mined. The
    // text of the number is compared, so no rounding plays a part.
    EXPECT_EQ(node.CallWallet("friend", "getbalance").get_number_text(), "12.50000000");

    // Who wants it unsigned hears why that cannot be.
    hands.Press("Options…");
    hands.Press("Wallet");
    hands.Press("Enable PSBT controls");
    hands.Press("OK");
    fill_payment("1");
    hands.Press("Create Unsigned");
    hands.WaitFor("inputs are not supported in PSBT");
    hands.Press("OK");
    hands.Press("Overview");

    // With a passphrase, each payment asks for it and leaves the wallet locked.
    hands.Press("Encrypt Wallet…");
    // The new passphrase and its repetition; the one asked for in a payment is passEdit1.
    hands.Fill("passEdit2", "correct horse");
    hands.Fill("passEdit3", "correct horse");
    hands.Press("OK");
    hands.Press("Encrypt");
    hands.WaitFor("The wallet is encrypted.");
    hands.Press("OK");
    fill_payment("2.5");
    hands.Fill("passEdit1", "wrong horse");
    hands.Press("OK");
    hands.WaitFor("This passphrase is not right.");
    hands.Press("OK");
    // The question comes again after a wrong answer, and the payment isn't lost.
    hands.Fill("passEdit1", "correct horse");
    hands.Press("OK");
    hands.WaitFor("Transaction fee");
    // 0 means locked. The payment is confirmed further down, so the wallet was locked again as
    // soon as the passphrase had served.
    EXPECT_EQ(node.CallWallet("savings", "getwalletinfo")["unlocked_until"].get_int<int>(), 0);
    hands.Press("Send");
    // The payment has to be in the list, and so made, before the block that is to contain it.
    hands.WaitFor("-2.5");
    node.Mine(1);
    // 12.5 from the first payment and 2.5 from this one.
    EXPECT_EQ(node.CallWallet("friend", "getbalance").get_number_text(), "15.00000000");

    // Whatever happens to it, its backup has all of this.
    hands.Press("Backup Wallet…");
    EXPECT_THAT(hands.Read("fileNameEdit"), testing::StartsWith("savings 20"));
    // Replaces the suggested name with a path that the test knows and can open again below.
    hands.Fill("fileNameEdit", backup);
    hands.Press("Save");
    hands.WaitFor("The wallet was saved to");
    hands.Press("OK");
    // Read before the wallet is closed, because afterwards no call can reach it.
    const std::string balance = node.CallWallet("savings", "getbalance").get_number_text();
    hands.Press("Close Wallet…");
    // The text with the dots opens the question, the one without them answers it.
    hands.Press("Close Wallet");
    hands.Press("Restore Wallet…");
    hands.Fill("fileNameEdit", backup);
    hands.Press("Open");
    hands.Fill("Wallet Name", "restored");
    hands.Press("OK");
    hands.WaitFor("was restored.");
    hands.Press("OK");
    EXPECT_EQ(node.CallWallet("restored", "getbalance").get_number_text(), balance);

    hands.Press("Exit");
    EXPECT_EQ(program.Wait().status, 0);
}

// In a country for which there are no texts yet.
TEST_F(GraphicalProgramTest, AWalletCanBeChosenBesideOneWithALongName)
{
    node.Start();
    std::vector<std::string> arguments = Arguments();
    arguments.push_back("-lang=de_DE");
    for (const char* name : {"Savings for a long journey through the mountains of the far south", "daily"}) {
        node.Call("createwallet", name);
        // Each argument is passed on by itself, without a shell, so the spaces in the name need no
        // quotes.
        arguments.push_back(std::string{"-wallet="} + name);
    }
    node.Stop();
    WindowHands hands{node.DataDirectory() / "hands"};
    ChildProcess program{"quorvane-qt", arguments};
    hands.Press("daily");
    hands.Press("Close All Wallets…");
    hands.WaitFor("Close all 2 wallets?");
    hands.Press("Close All");
    hands.WaitFor("No wallet is open.");
    hands.Press("Exit");
    EXPECT_EQ(program.Wait().status, 0);
}

TEST_F(GraphicalProgramTest, TwoOfThreeSignersPayFromTheirVault)
{
    WindowHands hands{node.DataDirectory() / "hands"};
    ChildProcess program{"quorvane-qt", Arguments()};
    hands.Press("Create a New Wallet");
    hands.Fill("wallet_name_line_edit", "mine");
    hands.Press("Multi-Sig Vault Wallet");
    hands.Press("Create");
    hands.WaitFor("Your wallet is ready.");
    hands.Press("OK");

    // The list begins with the wallet of the window; the two others follow in the order in which
    // they are made.
    std::vector<UniValue> signers{hands.Read("Your signer address")};
    for (const char* wallet : {"partner", "heir"}) {
        node.Call("createwallet", wallet);
        signers.push_back(node.CallWallet(wallet, "getnewaddress"));
        hands.Fill("Addresses of all signers, one a line", signers.back().get_str());
    }
    // The two other signers make the vault through RPC, which also lets their wallets know it: the
    // partner has to sign for it later and the heir to list its coins. The window has to arrive at
    // the same address.
    std::string vault;
    for (const char* wallet : {"partner", "heir"}) {
        vault = node.CallWallet(wallet, "createp2qrmultisig", 2, UniValue{signers})["address"].get_str();
    }
    hands.Press("Create Vault");
    hands.WaitFor("Your vault is ready. Its address: " + vault);
    hands.Press("Close");
    node.Mine(1, vault.c_str());
    node.Mine(100);
    ASSERT_EQ(node.CallWallet("mine", "listunspent").size(), 1u); // the answer waits for the last block

    // One signer begins a payment, the other one completes it.
    hands.Press("Options…");
    hands.Press("Wallet");
    hands.Press("Enable coin control features");
    hands.Press("OK");
    hands.Press("Send");
    // The coin of the vault is chosen by hand as the input of the payment.
    hands.Press("Inputs…");
    hands.Press("(un)select all");
    hands.Press("OK");
    node.Call("createwallet", "shop");
    hands.Fill("payTo", node.CallWallet("shop", "getnewaddress").get_str());
    hands.Fill("payAmount", "7.5");
    hands.Press("sendButton");
    // Whoever begins the payment has approved it by that, so one more of the three is enough.
    hands.WaitFor("Approvals: 1 of 2 needed");
    hands.Press("Copy to Clipboard");
    hands.Press("closeButton");
    // The same program plays the second signer, and the clipboard carries the payment from one
    // wallet to the other.
    hands.Press("partner");
    hands.Press("Load PSBT from clipboard…");
    hands.Press("Sign Tx");
    hands.Press("Sign");
    hands.WaitFor("Signed. Ready to send.");
    hands.Press("Broadcast Tx");
    hands.Press("Send");
    hands.WaitFor("Sent. Transaction ID:");
    node.Mine(1);
    EXPECT_EQ(node.CallWallet("shop", "getbalance").get_number_text(), "7.50000000");
    // The coin that was spent is gone, and the change has come back to the vault, where a signer
    // who took no part sees it.
    EXPECT_EQ(node.CallWallet("heir", "listunspent").size(), 1u); // what is left in the vault

    node.Call("stop");
    EXPECT_EQ(program.Wait().status, 0);
}

TEST_F(GraphicalProgramTest, ASignalAnswersTheQuestionWhetherToRebuild)
{
    for (const auto& entry : std::filesystem::directory_iterator{node.NetworkDirectory() / "blocks/index"}) {
        // Opening with trunc replaces the whole content. LOCK is left out, as it holds no data of
        // the index.
        if (entry.path().filename() != "LOCK") std::ofstream{entry.path(), std::ios::trunc} << "nonsense";
    }
    // There are no WindowHands here, so nobody answers the question in the window.
    ChildProcess program{"quorvane-qt", Arguments()};
    ASSERT_TRUE(program.WaitForOutput("Please restart with -reindex")) << program.Output();
    // The signal has to end the program while the question is open. Status 1 tells that it never
    // came to run.
    program.Signal(SIGTERM);
    EXPECT_EQ(program.Wait().status, 1);
}

} // namespace
