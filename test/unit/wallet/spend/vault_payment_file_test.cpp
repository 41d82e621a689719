/*
 * Builds one vault payment, writes it as a JSON file and reads it back, first as it is and then
 * with single changes. MakePackage gives a package whose parts agree with each other, and
 * ErrorAfter alters its written form before it is parsed again. An error can therefore be put down
 * to the one change made.
 */
#include "wallet/spend/vault_payment_file.h"

#include "consensus/p2qr_multisig.h"
#include "kernel/chain_selection.h"
#include "script/p2qr_scripts.h"
#include "wallet/keys/p2qr_key_pair.h"
#include "json/univalue.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

using namespace wallet;

namespace {

constexpr uint256 TXID{"00000000000000000000000000000000000000000000000000000000000000a1"};

// The key comes from a fixed seed, so separate calls give the same package. The tests below
// compare the results of such calls.
VaultPaymentPackage MakePackage()
{
    P2QRKeyPair pair;
    EXPECT_TRUE(pair.SetFromSeed(SecureBytes(32, 1)));
    VaultPaymentPackage package;
    package.vault.label = "savings";
    package.vault.required = 1;
    package.vault.signer_programs = {pair.Program(), uint256{}};
    // Sorted before the policy program is computed from the list, since the signers' indexes
    // follow this order too. The pair's own program comes second, which is why the approval names
    // signer 1.
    std::sort(package.vault.signer_programs.begin(), package.vault.signer_programs.end());
    package.vault.program = ComputeP2QRSignerPolicyProgram(1, package.vault.signer_programs);
    package.vault.address_program = package.vault.program;

    const VaultInput input{{TXID, 3}, 50'000, GetScriptForP2QR(package.vault.program)};
    package.transaction.vin.emplace_back(input.outpoint);
    package.transaction.vout.emplace_back(40'000, GetScriptForP2QR(pair.Program()));
    package.inputs = {input};
    package.approvals = {{0, 1, pair.PubKey(), std::vector<unsigned char>(4'627, 5)}};
    package.complete = true;
    return package;
}

struct VaultPaymentFile : testing::Test {
    // Addresses are written and read for the chosen network, so it has to be set before a package
    // is made.
    VaultPaymentFile() { SelectChainParams(ChainType::REGTEST); }

    // The result is empty when the changed file can still be read.
    std::string ErrorAfter(const std::function<void(UniValue& root)>& change) const
    {
        UniValue root = *UniValue::Parse(WriteVaultPaymentFile(MakePackage()));
        change(root);
        return OutcomeErrorText(ParseVaultPaymentFile(root.Write())).untranslated;
    }
};

} // namespace

TEST_F(VaultPaymentFile, IsReadAsItWasWritten)
{
    const std::string text = WriteVaultPaymentFile(MakePackage());
    const auto package = ParseVaultPaymentFile(text);
    ASSERT_TRUE(package) << OutcomeErrorText(package).untranslated;
    EXPECT_EQ(package->vault.label, "savings");
    EXPECT_EQ(package->inputs[0].outpoint, MakePackage().inputs[0].outpoint);
    EXPECT_EQ(package->approvals[0].signature.size(), 4'627);
    EXPECT_TRUE(package->complete);
    // Equal text also covers the fields that are not looked at above.
    EXPECT_EQ(WriteVaultPaymentFile(*package), text);
}

TEST_F(VaultPaymentFile, OfAnotherMakeIsReadToo)
{
    // Another version number is no reason to refuse a file, and neither are approvals of null.
    EXPECT_EQ(ErrorAfter([](UniValue& root) { root.Set("version", 7); }), "");
    EXPECT_EQ(ErrorAfter([](UniValue& root) { root.Set("approvals", UniValue{}); }), "");
    // By their addresses alone.
    EXPECT_EQ(ErrorAfter([](UniValue& root) {
                  // The signers' addresses stay in the file, and the programs can be had from
                  // those.
                  std::erase_if(root.Find("vault")->get_object(),
                                [](const auto& member) { return member.name == "signer_programs"; });
              }),
              "");
}

TEST_F(VaultPaymentFile, SaysWhatIsWrongWithIt)
{
    EXPECT_EQ(OutcomeErrorText(ParseVaultPaymentFile("{")).untranslated,
              "invalid Quorvane vault payment file: JSON parse failed");
    EXPECT_EQ(OutcomeErrorText(ParseVaultPaymentFile("[]")).untranslated,
              "invalid Quorvane vault payment file: root is not an object");
    // The format has to match exactly; here it has one space too many.
    EXPECT_EQ(ErrorAfter([](UniValue& root) { root.Set("format", "quorvane-vault-tx "); }),
              "invalid Quorvane vault payment file format");

    struct Case {
        const char* error;
        std::function<void(UniValue& root)> change;
    };
    // Name and value are copied into the returned function, because it runs long after this call
    // has ended.
    const auto in_vault = [](const char* name, UniValue value) {
        return [=](UniValue& root) { root.Find("vault")->Set(name, value); };
    };
    const auto in_first = [](const char* list, const char* name, UniValue value) {
        return [=](UniValue& root) { root.Find(list)->get_array()[0].Set(name, value); };
    };
    // Large numbers have to be refused before they are narrowed. In 16 bits 65,537 would become 1,
    // a valid count of signatures and the index of the right signer, and in 32 bits 1 << 32 would
    // become 0. Signer 0 does exist, but the approval's public key belongs to signer 1. A program
    // of 64 zeros has the right length and fails only when it is compared with the signers'
    // policy.
    const std::vector<Case> cases{
        {"missing vault object", [](UniValue& root) { root.Set("vault", 1); }},
        {"vault address is not P2QR", in_vault("address", "x")},
        {"vault program must be 32 bytes", in_vault("program", "00")},
        {"vault program does not match signer address policy", in_vault("program", std::string(64, '0'))},
        {"invalid signer address policy: p2qr-multisig-required-greater-than-total",
         in_vault("required", 65'537)},
        {"invalid signer address policy: p2qr-multisig-required-greater-than-total",
         in_vault("required", -1)},
        {"missing transaction hex", [](UniValue& root) { root.Set("transaction", 1); }},
        {"transaction decode failed: DataStream::read(): end of data: iostream error",
         [](UniValue& root) { root.Find("transaction")->Set("unsigned_hex", "00"); }},
        {"invalid input txid", in_first("inputs", "txid", std::string(63, '0'))},
        {"approval pubkey has invalid size", in_first("approvals", "pubkey", "00")},
        {"approval signer index is out of range", in_first("approvals", "signer_index", 65'537)},
        {"approval signer index is out of range", in_first("approvals", "signer_index", -1)},
        {"approval pubkey does not match signer address", in_first("approvals", "signer_index", 0)},
        {"JSON integer out of range", in_first("inputs", "vout", int64_t{1} << 32)},
    };
    for (const Case& wrong : cases) {
        // Each case starts from a newly written file, so no change carries over to the next.
        EXPECT_EQ(ErrorAfter(wrong.change),
                  std::string{"invalid Quorvane vault payment file: "} + wrong.error);
    }
    // The JSON reader's own words.
    EXPECT_NE(ErrorAfter(in_vault("label", 5)), "");
    // A string is not taken for a boolean, whatever it says.
    EXPECT_NE(ErrorAfter([](UniValue& root) { root.Find("status")->Set("complete", "yes"); }), "");
}
