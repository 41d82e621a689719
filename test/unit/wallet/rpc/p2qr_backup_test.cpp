/*
 * Moves P2QR seeds and multisig vaults between wallets through the backup methods and checks what
 * is reported, stored and refused. A single seed travels as hex text, while a vault travels as a
 * JSON package that carries the signers and those seeds the wallet holds. The same package can be
 * read from a file or passed as text to the seed import. Imports can be repeated, and a package
 * whose parts disagree leaves no trace in the wallet.
 */
#include "test/support/temporary_directory.h"
#include "test/unit/wallet/rpc/wallet_method_test.h"

#include "address/address_text.h"
#include "consensus/p2qr_multisig.h"
#include "script/p2qr_scripts.h"
#include "system/files.h"

#include <filesystem>

namespace wallet {
namespace {

// Thirty-two bytes counting up from 00 to 1f. The program and address below are what the import
// has to report for this seed.
const std::string SEED = "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f";
const std::string PROGRAM = "35e0c8d95d28eaace89cd0b3b3e61991dae60d54be6126c1a81e624b3fc2b625";
const std::string ADDRESS = "zdrtqr1xhsv3k2a9r42e6yu6zem8esej8dwvr25hesjdsdgre3yk07zkcjst3nfu4";

struct P2QRBackups : WalletMethodTest {
    // Adds a vault that any one of the signers can spend from. The signers must be P2QR addresses,
    // otherwise std::get throws.
    std::string NewVault(std::vector<std::string> signers)
    {
        std::vector<uint256> programs;
        for (const std::string& signer : signers) {
            programs.push_back(std::get<QuorvaneP2QRDestination>(ParseAddress(signer)).program);
        }
        return DestinationToAddress(QuorvaneP2QRDestination{*wallet->AddP2QRMultisig(1, programs, "vault")});
    }
};

TEST_F(P2QRBackups, ASeedMovesToAnotherWalletMoreThanOnce)
{
    EXPECT_EQ(CallError(dumpquorvanep2qrseed(), "[\"" + ADDRESS + "\"]"),
              "-4 Private seed for ZEMT P2QR address is not known");
    // Compared as text, so the order of the fields counts as well. In the script, 20 is the length
    // of the program in hex, 32 bytes.
    const std::string imported = R"({"type":"quorvane_p2qr_seed_import","address":")" + ADDRESS +
                                 R"(","seed":")" + SEED + R"(","p2qr_program":")" + PROGRAM +
                                 R"(","scriptPubKey":"5020)" + PROGRAM + "\"}";
    // The second round finds the seed already present and must give the same answer.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(CallText(importquorvanep2qrseed(), "[\"" + SEED + "\",\"s1\"]"), imported);
    }
    EXPECT_EQ(Call(dumpquorvanep2qrseed(), "[\"" + ADDRESS + "\"]")["seed"].get_str(), SEED);

    // Text that starts with a brace is taken for a vault package and not for hex, which gives the
    // two JSON errors. In the last case both arguments are bad, and the label is what gets
    // reported, so it is checked before the seed.
    const std::pair<const char*, const char*> cases[]{
        {R"(["00"])", "-8 ZEMT P2QR seed must be 32 bytes"},
        {R"(["x"])", "-8 seed must be hexadecimal string (not 'x')"},
        {R"(["{"])", "-8 Invalid vault backup JSON string"},
        {R"(["{}"])", "-8 Input JSON is not a Quorvane P2QR multisig vault backup package"},
        {R"(["","*"])", "-11 Invalid label name"},
    };
    for (const auto& [params, error] : cases) EXPECT_EQ(CallError(importquorvanep2qrseed(), params), error);
}

TEST_F(P2QRBackups, AVaultMovesInAFileWithTheSeedsOfItsSigners)
{
    // Makes the wallet hold the seed of one signer. The other signer is a stranger, so the vault
    // below has exactly one local seed.
    Call(importquorvanep2qrseed(), "[\"" + SEED + "\"]");
    const std::string stranger = DestinationToAddress(QuorvaneP2QRDestination{});
    const std::string vault = NewVault({ADDRESS, stranger});
    const UniValue summary = Call(dumpquorvanep2qrseed(), "[\"" + vault + "\"]");
    EXPECT_EQ(summary["local_signer_seeds"].get_int<int>(), 1);
    // Asked about a vault, the method gives a summary. The seed itself must not appear anywhere in
    // it.
    EXPECT_EQ(summary.Write().find(SEED), std::string::npos);

    const TemporaryDirectory directory;
    const std::string file = directory.Path() / "vault.json";
    // Lacks the opening bracket, which each caller puts in front.
    const std::string params = "\"" + vault + "\",\"" + file + "\"]";
    EXPECT_EQ(CallError(dumpquorvanevaultbackup(), "[\"" + ADDRESS + "\",\"" + file + "\"]"),
              "-5 Address is not a ZEMT P2QR multisig vault address");
    EXPECT_EQ(Call(dumpquorvanevaultbackup(), "[" + params)["vault_address"].get_str(), vault);
    // The file contains seeds, so it is for its owner only.
    EXPECT_EQ(std::filesystem::status(file).permissions(), std::filesystem::perms{0600});
    EXPECT_EQ(CallError(dumpquorvanevaultbackup(), "[" + params), "-8 Vault backup file already exists");

    // Both rounds count the one seed, although the wallet has it from the start. One signature is
    // required and one seed is local, so no outside signer is needed.
    for (int i = 0; i < 2; ++i) {
        const UniValue restored = Call(importquorvanevaultbackup(), "[\"" + file + "\",\"mine\"]");
        EXPECT_EQ(restored["vault_address"].get_str(), vault);
        EXPECT_EQ(restored["imported_local_signer_seeds"].get_int<int>(), 1);
        EXPECT_TRUE(restored["can_spend_without_external_signers"].get_bool());
    }
    // Whoever gives no names keeps those that there are.
    Call(importquorvanevaultbackup(), "[\"" + file + "\"]");
    // The seed was first imported without a name and got its label from the vault import.
    // Importing it again without a name must leave that label alone.
    Call(importquorvanep2qrseed(), "[\"" + SEED + "\"]");
    const UniqueLock lock{wallet->m_wallet_mutex};
    EXPECT_EQ(wallet->LookupAddressBookEntry(ParseAddress(vault))->label, "mine");
    EXPECT_TRUE(wallet->LookupAddressBookEntry(ParseAddress(ADDRESS))->label->starts_with("mine signer "));
}

TEST_F(P2QRBackups, WhatWasPaidIntoAVaultBeforeItsImportCounts)
{
    const uint256 signer;
    // Computed without the wallet, which therefore cannot know the vault when the payment arrives.
    const uint256 program = ComputeP2QRSignerPolicyProgram(1, {signer});
    chain.Connect({Pay({Fund(3)}, {{3, GetScriptForP2QR(program)}})});
    EXPECT_TRUE(Call(getbalances())["watchonly"].IsNull());
    const TemporaryDirectory directory;
    const std::string file = directory.Path() / "vault.json";
    const std::string address = DestinationToAddress(QuorvaneP2QRDestination{signer});
    // Type, required count and signers are enough for a package. With no seeds inside, the vault
    // can be watched but not spent from.
    ASSERT_TRUE(WriteWholeFile(file, R"({"type":"quorvane_p2qr_multisig_vault_backup","required":1,)"
                                     R"("signer_addresses":[")" +
                                         address + R"("]})"));
    Call(importquorvanevaultbackup(), "[\"" + file + "\"]");
    // The payment was confirmed before the import, so the import itself has to find it in the
    // chain.
    EXPECT_EQ(Call(getbalances())["watchonly"]["trusted"].get_number_text(), "3.00000000");
}

TEST_F(P2QRBackups, ASeedThatAPackageRepeatsCountsOnce)
{
    Call(importquorvanep2qrseed(), "[\"" + SEED + "\"]");
    const std::string stranger = DestinationToAddress(QuorvaneP2QRDestination{});
    const TemporaryDirectory directory;
    const std::string file = directory.Path() / "vault.json";
    // The same entry goes into the package twice. Two signatures are required, so counting the
    // seed twice would wrongly report that the vault can be spent from without the stranger.
    const std::string signer = R"({"signer_index":1,"seed":")" + SEED + "\"}";
    ASSERT_TRUE(WriteWholeFile(file, R"({"type":"quorvane_p2qr_multisig_vault_backup","required":2,)"
                                     R"("signer_addresses":[")" +
                                         ADDRESS + "\",\"" + stranger + R"("],"local_signers":[)" + signer +
                                         "," + signer + "]}"));
    const UniValue restored = Call(importquorvanevaultbackup(), "[\"" + file + "\"]");
    EXPECT_EQ(restored["imported_local_signer_seeds"].get_int<int>(), 1);
    EXPECT_FALSE(restored["can_spend_without_external_signers"].get_bool());

    // It never ends.
    EXPECT_EQ(CallError(importquorvanevaultbackup(), R"(["/dev/zero"])"),
              "-4 Unable to open vault backup file for reading");
    // The label is bad here too, but the missing file is reported. With a file that exists, the
    // next call gets as far as the label.
    EXPECT_EQ(CallError(importquorvanevaultbackup(), R"(["missing","*"])"),
              "-8 Vault backup file does not exist");
    EXPECT_EQ(CallError(importquorvanevaultbackup(), "[\"" + file + "\",\"*\"]"), "-11 Invalid label name");
}

// Nothing of a package that does not fit together is kept.
TEST_F(P2QRBackups, AForgedPackageLeavesNothingBehind)
{
    // The quotes are escaped because the whole package is passed as one JSON string. Its signer
    // program does not belong to the seed it carries.
    const std::string package = R"({\"type\":\"quorvane_p2qr_multisig_vault_backup\",\"required\":1,)"
                                R"(\"signer_programs\":[\")" +
                                std::string(64, '0') + R"(\"],\"local_signers\":[{\"seed\":\")" + SEED +
                                R"(\"}]})";
    EXPECT_EQ(CallError(importquorvanep2qrseed(), "[\"" + package + "\"]"),
              "-8 Vault backup local signer seed does not match signer address policy");
    const UniqueLock lock{wallet->m_wallet_mutex};
    // The seed by itself is valid, so storing it before comparing it with the signers would show
    // up here as an owned address or a label.
    EXPECT_EQ(wallet->IsMineDestination(ParseAddress(ADDRESS)), ISMINE_NO);
    EXPECT_FALSE(wallet->LookupAddressBookEntry(ParseAddress(ADDRESS)));
}

} // namespace
} // namespace wallet
