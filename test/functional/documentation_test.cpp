// The commands that the pages for people show work as they stand, and their numbers are the node's.

#include "address/address_text.h"
#include "address/destination.h"
#include "codec/hex_decoding.h"
#include "consensus/limits.h"
#include "consensus/p2qr_multisig.h"
#include "consensus/p2qr_sighash.h"
#include "crypto/mldsa87.h"
#include "kernel/chain_params.h"
#include "policy/standardness.h"
#include "primitives/amount.h"
#include "primitives/block.h"
#include "script/p2qr_scripts.h"
#include "system/files.h"
#include "test/functional/build_paths.h"
#include "test/functional/node_process.h"
#include "util/arith_uint256.h"
#include "util/format.h"
#include "util/hex.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <memory>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

namespace {

using testing::ContainsRegex;
using testing::HasSubstr;

// The indented lines of a page, or of one of its chapters. What can't be tried here stands in fences.
std::string CommandsOf(const std::string& page, const std::string& chapter = "")
{
    // If the page or the chapter yields no commands, the result is empty, which OutputOf() reports
    // as a failure.
    std::istringstream text{ReadWholeFile(SOURCE_FOLDER + "/" + page).second};
    std::string commands;
    // Without a chapter the whole page counts, and the headings below are passed over.
    bool inside = chapter.empty();
    for (std::string line; std::getline(text, line);) {
        // Each heading of the second level decides anew, so a chapter ends where the next one
        // begins. A line with "### " doesn't start with "## ", so subchapters belong to their
        // chapter.
        if (line.starts_with("## ") && !chapter.empty()) inside = line == "## " + chapter;
        if (inside && line.starts_with("    ")) commands += line + "\n";
    }
    return commands;
}

// Changes each occurrence in place. The part must not be empty: it would be found again behind
// each insertion, without end.
void Replace(std::string& text, const std::string& part, const std::string& by)
{
    // The search goes on behind the inserted text, so a replacement that contains the part isn't
    // replaced again. When the replacement is empty, it goes on at the same place, where the rest
    // has moved up.
    for (size_t at = 0; (at = text.find(part, at)) != text.npos; at += by.size()) {
        text.replace(at, part.size(), by);
    }
}

// Runs the commands of a page in a home folder of their own. The constructor writes the settings
// that the first node and its client find there, and OutputOf() puts the same ports into the
// commands, so both have to use the ports in the same way: 0 and 1 for the first node, 2 and 3 for
// the other numbers on the pages.
class Documentation : public testing::Test
{
protected:
    Documentation()
    {
        std::filesystem::create_directory(home.Path() / ".quorvane");
        // Ports for a test network count only in its section. The last setting allows the old kind
        // of wallet that NoWalletIsLost creates. The stream is a temporary, so the file is
        // complete before a program reads it.
        std::ofstream{home.Path() / ".quorvane" / "quorvane.conf"} << "[regtest]\nport=" << ports[0].Number()
                                                                   << "\nrpcport=" << ports[1].Number()
                                                                   << "\ndeprecatedrpc=create_bdb\n";
    }

    // Beside a node that was started as script/run does, but with other ports, so that one of the developer's
    // may run as well.
    std::string OutputOf(std::string commands) const
    {
        EXPECT_NE(commands, "");
        // The PATH of the pages would put the programs of another folder before those under test.
        Replace(commands, "PATH=$PWD/build/run/bin:$PATH", "");
        // An address without a port would mean the network's default port, where the first node
        // doesn't listen.
        Replace(commands, "-connect=127.0.0.1", "-connect=localhost:" + std::to_string(ports[0].Number()));
        Replace(commands, "18447", std::to_string(ports[1].Number()));
        Replace(commands, "18600", std::to_string(ports[2].Number()));
        Replace(commands, "18601", std::to_string(ports[3].Number()));
        // The script ends at the first command that fails and at an unset variable. HOME leads the
        // programs to the settings above. The two lines given as standard input answer a prompt
        // for a passphrase and the one for its repetition. The last wait lets the node finish
        // before the folder is deleted.
        const std::string folder = home.Path();
        // A node that outlives a failed command would keep the test waiting.
        const std::string script =
            "set -eu\ntrap 'kill $(jobs -p) 2>/dev/null || true' EXIT\nexport HOME=" + folder +
            " TMPDIR=" + folder + " PATH=" + PROGRAM_FOLDER +
            ":$PATH\n"
            "quorvaned -regtest -printtoconsole=0 &\n"
            "quorvane-cli -regtest -rpcwait getblockcount\n"
            "exec <<< $'what a user types\\nwhat a user types'\n" +
            commands + "quorvane-cli -regtest stop\nwait\n";
        // The here-string and the $'...' quotes of the script need bash, not just any shell.
        const ProgramRun run = RunProgram("/bin/bash", {"-c", script});
        EXPECT_EQ(run.status, 0);
        // Even a warning counts, since a reader of the page would see it as well.
        EXPECT_EQ(run.errors, "");
        return run.output;
    }

    const TemporaryDirectory home;
    // Held as long as the fixture lives, so that each test has four ports of its own.
    const ClaimedPort ports[4];
};

TEST_F(Documentation, TheFirstWalkEndsWithARestoredWallet)
{
    const std::string output = OutputOf(CommandsOf("README.md", "A first walk"));
    // The line ends on both sides matter: without the first, 150.00000000 would match too.
    EXPECT_THAT(output, HasSubstr("\n50.00000000\n"));
    // In the first node, and restored in the second.
    EXPECT_THAT(output, ContainsRegex("\n12.50000000\n(.*\n)+12.50000000\n"));
    // The kind of connection that -connect makes: outward and by hand.
    EXPECT_THAT(output, HasSubstr("\nout manual "));
}

TEST_F(Documentation, NoWalletIsLost)
{
    // As it comes from another machine.
    const std::string old_wallet =
        "quorvane-cli -regtest -named createwallet wallet_name=old descriptors=false "
        "passphrase='what a user types'\n"
        "quorvane-cli -regtest -rpcwallet=old backupwallet ~/old-wallet.dat\n"
        "quorvane-cli -regtest unloadwallet old\n";
    // All of this runs in one shell, so the address that the page's commands stored in a variable
    // can still be used after them.
    const std::string output =
        OutputOf(old_wallet + CommandsOf("doc/wallets.md") +
                 "quorvane-cli -regtest generatetoaddress 1 \"$address\"\nquorvane-cli -regtest -getinfo\n");
    // The backup finds what came after it.
    EXPECT_THAT(output, HasSubstr("\n50.00000000\n"));
    EXPECT_THAT(output, HasSubstr(".legacy.bak"));
    // One reward of 50 less a small fee, in the line for the wallet "fresh". The spaces allow for
    // the alignment of the numbers.
    EXPECT_THAT(output, ContainsRegex("\n *49\\.99[0-9]* fresh\n"));
}

TEST_F(Documentation, AllSignersGetTheSameVault)
{
    const std::string output = OutputOf(CommandsOf("doc/vaults.md"));
    // Three addresses have to follow each other, with any lines between them.
    EXPECT_THAT(output, ContainsRegex("(\"address\": \"zdrtqr1[a-z0-9]*\"(.|\n)*){3}"));
    // The comma belongs to the check, as 10 or 12 would otherwise pass for 1.
    EXPECT_THAT(output, HasSubstr("\"local_signer_seeds\": 1,"));
}

TEST_F(Documentation, MinersGetTemplatesAndAuxiliaryBlocks)
{
    // The answers have to come in this order: first the template, then the auxiliary block, and
    // after them a line with nothing but true.
    EXPECT_THAT(OutputOf(CommandsOf("doc/mining.md")),
                ContainsRegex("\"longpollid\"(.|\n)*\"chainid\": 86(.|\n)*\ntrue\n"));
}

TEST_F(Documentation, ProgramsCallTheInterface)
{
    const std::string output = OutputOf(CommandsOf("doc/json-rpc.md"));
    // The next check alone would also pass if no call had been answered.
    EXPECT_THAT(output, HasSubstr("\"lastblock\""));
    // In JSON-RPC 2.0 an answer has this key only if the call failed. Not is found through the
    // namespace of its argument, though no using declaration names it.
    EXPECT_THAT(output, Not(HasSubstr("\"error\"")));
}

// ---- The rules of the network ----

std::string WithCommas(int64_t number)
{
    // Meant for numbers from 0 up, as a minus sign would count as a digit.
    std::string text = std::to_string(number);
    // Goes from right to left, so an inserted comma doesn't move the places still to come. 1234567
    // gets commas at 4 and then at 1, which gives 1,234,567; for 100 the loop begins at 0 and
    // inserts nothing. The index is signed because it falls below 0 for shorter numbers.
    for (ptrdiff_t at = std::ssize(text) - 3; at > 0; at -= 3) text.insert(at, ",");
    return text;
}

std::string Code(const std::string& text) { return "`" + text + "`"; }

std::string FromBlock(int32_t height)
{
    // NEVER is a mark, not a height, so the page has a word for it.
    return height == Consensus::ConsensusParams::NEVER ? "never" : WithCommas(height);
}

// Compares the tables of a page with the constants and functions that the node is built from.
// ExpectRow() goes from the code to the page, Value() from the page to the code.
class NetworkRules : public testing::Test
{
protected:
    void ExpectRow(const std::string& name, const std::vector<std::string>& cells) const
    {
        // Holds the whole line, from the line end before it to the one behind it: "port" with the
        // cells 1 and 2 becomes "| port | 1 | 2 |". A cell too many on the page, or other spacing,
        // is therefore a failure.
        std::string row = "\n| " + name + " |";
        for (const std::string& cell : cells) row += " " + cell + " |";
        EXPECT_NE(page.find(row + "\n"), page.npos) << "The page lacks the row" << row;
    }

    // What the page shows in code behind the name.
    std::string Value(const std::string& name) const
    {
        // From a row "| program | `ab12` |" this takes ab12.
        const std::string start = "\n| " + name + " | `";
        const size_t at = page.find(start);
        // A missing row gives an empty text instead of an exception, so the comparison in the test
        // fails and shows what was expected.
        if (at == page.npos) return "";
        const size_t value = at + start.size();
        // Without a closing backtick the length becomes so large that substr() returns the rest of
        // the page.
        return page.substr(value, page.find('`', value) - value);
    }

    const std::string page{ReadWholeFile(SOURCE_FOLDER + "/doc/network-rules.md").second};
};

TEST_F(NetworkRules, NetworksHaveTheNumbersOnThePage)
{
    // The order is that of the columns on the page, and also that of the names for the genesis
    // blocks below.
    const std::unique_ptr<const ChainParams> networks[]{MakeMainNetParams(), MakeTestNet5Params(),
                                                        MakeSigNetParams({}), MakeRegTestParams({})};
    // Each row pairs its title on the page with a function that makes the cell for one network. A
    // new row on the page needs an entry here, as rows that aren't listed go unchecked.
    const std::pair<const char*, std::function<std::string(const ChainParams&)>> rows[]{
        {"P2QR addresses begin with", [](const auto& params) { return Code(params.p2qrHrp + "1"); }},
        {"time-locked ones with", [](const auto& params) { return Code(params.p2qrTimeLockHrp + "1"); }},
        {"version byte of P2SH addresses",
         [](const auto& params) { return std::to_string(params.base58PrefixTable[BASE58_SCRIPT_HASH].at(0)); }},
        {"port", [](const auto& params) { return std::to_string(params.defaultPort); }},
        {"messages begin with", [](const auto& params) { return Code(BytesToHex(params.messageStart)); }},
        {"P2QR coins may be spent from block",
         [](const auto& params) { return FromBlock(params.consensus.p2qrActivationHeight); }},
        {"ZEIP-3 from block",
         [](const auto& params) { return FromBlock(params.consensus.nZEIP3ActivationHeight); }},
        {"merged mining from block",
         [](const auto& params) { return FromBlock(params.consensus.auxpowStartHeight); }},
        {"heights in coinbases (BIP34) from block",
         [](const auto& params) { return FromBlock(params.consensus.bip34Height); }},
        {"BIP65 from block", [](const auto& params) { return FromBlock(params.consensus.bip65Height); }},
        {"BIP66 from block", [](const auto& params) { return FromBlock(params.consensus.bip66Height); }},
        {"BIP68, BIP112 and BIP113 from block",
         [](const auto& params) { return FromBlock(params.consensus.csvHeight); }},
        {"BIP147 from block", [](const auto& params) { return FromBlock(params.consensus.segwitHeight); }},
        {"blocks between halvings",
         [](const auto& params) { return WithCommas(params.consensus.subsidyHalvingInterval); }},
        {"seconds between blocks",
         [](const auto& params) { return WithCommas(params.consensus.targetSpacing); }},
        {"easiest target, as `bits`",
         [](const auto& params) {
             // The compact form is the one in block headers. Eight digits keep its leading zeros.
             const uint32_t bits = ToArith256(params.consensus.powTargetLimit).EncodeCompact();
             return Code(tinyformat::formatString("%08x", bits));
         }},
    };
    for (const auto& [name, cell] : rows) {
        std::vector<std::string> cells;
        for (const auto& network : networks) cells.push_back(cell(*network));
        ExpectRow(name, cells);
    }
    // Here the networks are rows, not columns. The first two share one row, so the genesis hashes
    // of both are held against the same text.
    const char* const names[]{"main, testnet5", "main, testnet5", "signet", "regtest"};
    for (size_t i = 0; i < std::size(names); ++i) {
        ExpectRow(names[i], {Code(networks[i]->consensus.hashGenesisBlock.ToString())});
    }
}

TEST_F(NetworkRules, LimitsAreThoseOnThePage)
{
    const auto dust_threshold = [](const CScript& script) {
        // Taken at the rate of a default RelayPolicy, so the page gives the numbers of a node
        // whose settings weren't changed.
        return DustThresholdFor({0, script}, RelayPolicy{}.dust_relay_feerate);
    };
    // Limits of various integer types meet here as int64_t. The most ZEMT there may be is a
    // division of integers, so it is shown in whole ZEMT.
    const std::pair<const char*, int64_t> rows[]{
        {"weight of a block", MAX_BLOCK_WEIGHT},
        {"weight of a transaction that spends anything but P2QR coins", MAX_ORDINARY_TX_WEIGHT},
        {"ML-DSA-87 signatures in a transaction, and in a block", MAX_MLDSA_VERIFICATIONS},
        {"cost of other signature operations in a block (BIP141)", MAX_BLOCK_SIGOPS_COST},
        {"signers of a vault", P2QR_MULTISIG_MAX_SIGNERS},
        {"blocks before a coinbase's coins may be spent", COINBASE_MATURITY},
        {"seconds that a block's time may be ahead of the clock", MAX_FUTURE_BLOCK_SECONDS},
        {"bytes of a merged-mining proof", MAX_AUXPOW_SIZE},
        {"quarks in a ZEMT", COIN},
        {"ZEMT that may ever be", MAX_MONEY_AMOUNT / COIN},
        {"quarks that a P2QR output needs to be relayed", dust_threshold(GetScriptForP2QR({}))},
        {"quarks that a P2SH output needs to be relayed", dust_threshold(GetScriptForP2SHCarriedP2QR({}))},
    };
    for (const auto& [name, number] : rows) ExpectRow(name, {WithCommas(number)});
}

TEST_F(NetworkRules, TheExampleIsSignedAsThePageSays)
{
    std::vector<unsigned char> public_key, secret_key;
    // The seed is fixed and the keys follow from it alone, so the page can print values derived
    // from them. ASSERT, because nothing below makes sense without the keys.
    ASSERT_TRUE(MLDSA87KeyGenFromSeed(std::vector<unsigned char>(MLDSA87_SEED_SIZE), public_key, secret_key));
    const uint256 program{ComputeP2QRProgram(public_key)};
    EXPECT_EQ(Value("program"), BytesToHex(program));

    const auto regtest = MakeRegTestParams({});
    std::string error;
    // Compares scripts instead of addresses: the text on the page has to be readable as an address
    // of regtest and lead to the right output.
    const auto script_of = [&](const std::string& name) {
        return ScriptForDestination(ParseAddressForChain(Value(name), *regtest, error));
    };
    EXPECT_EQ(script_of("address on regtest"), GetScriptForP2QR(program));
    // The same program once more, this time carried in P2SH.
    EXPECT_EQ(script_of("wrapped address on regtest"), GetScriptForP2SHCarriedP2QR(program));

    CMutableTransaction unsigned_tx;
    // The page has the transaction as hex, which is read into the mutable form. The constant form
    // that is hashed is made from it.
    ASSERT_TRUE(DecodeTransactionHex(unsigned_tx, Value("transaction before it is signed")));
    const CTransaction tx{unsigned_tx};
    // The outputs being spent, in the order of the inputs. The transaction itself names them
    // without amount or script, so both have to be given here as the page's example has them.
    const std::vector<CTxOut> spent{{50 * COIN, GetScriptForP2QR(program)}};
    // BytesToHex() keeps the bytes in the order in which they are signed, while ToString() of a
    // uint256, as used for the genesis blocks, reverses them.
    EXPECT_EQ(Value("message to sign"),
              BytesToHex(SignatureHash(tx, 0, spent[0], spent, BuildSighashMidstate(tx, spent))));
}

} // namespace
