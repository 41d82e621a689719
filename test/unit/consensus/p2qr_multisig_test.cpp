/*
 * Checks how the pushes of a multisig spend are read, which policies are accepted and which
 * program a policy hashes to. The parsing tests share one example vault of three keys, two of
 * which sign. Its pushes are first read as they are, then damaged in one way per case, so that
 * each refusal can be tied to its reason. A reason comes back through a string that stays empty on
 * success, which lets the tables compare text alone.
 */
#include "consensus/p2qr_multisig.h"

#include "test/unit/consensus/p2qr_example.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

TEST(P2QRMultisig, PushesMustHaveTheirOneForm)
{
    // 05 announces five bytes but two follow. 51 is OP_1, which yields a number without carrying
    // any bytes. 4c adds a separate length byte where a plain 03 would do. 010101020103 holds
    // three pushes of one byte, so it fails a limit of 2 and passes 3. The last script, an empty
    // push and then ff, passes with 0, so a limit of 0 does not forbid pushes.
    struct {
        const char* script;
        size_t limit;
        const char* reason;
    } const cases[]{
        {"", 0, "p2qr-script-empty"},
        {"61", 0, "p2qr-script-not-push-only"},
        {"05aabb", 0, "p2qr-script-not-push-only"},
        {"51", 0, "p2qr-script-non-push-opcode"},
        {"4c03aabbcc", 0, "p2qr-script-non-canonical-push"},
        {"010101020103", 2, "p2qr-script-too-many-pushes"},
        {"010101020103", 3, nullptr},
        {"0001ff", 0, nullptr},
    };
    for (const auto& test : cases) {
        const Bytes script{ParseHexBytes(test.script)};
        std::vector<Bytes> pushes;
        std::string reason;
        EXPECT_EQ(ParseP2QRScriptPushes(CScript(script.begin(), script.end()), pushes, &reason, test.limit),
                  test.reason == nullptr);
        EXPECT_EQ(reason, test.reason ? test.reason : "") << test.script;
    }
}

TEST(P2QRMultisig, SpendsAreTakenApart)
{
    // Two signatures, two indexes, two keys, three programs and two counts make 11 pushes.
    const TwoOfThree vault;
    const P2QRSpendExample spend{GetScriptForP2QR(vault.Program())};
    P2QRMultisigPolicy policy;
    ASSERT_TRUE(ParseP2QRMultisigSpend(vault.Pushes(spend), policy));
    EXPECT_EQ(policy.required, 2);
    EXPECT_EQ(policy.total, 3);
    EXPECT_EQ(policy.signer_indexes, (std::vector<uint16_t>{0, 2}));
    EXPECT_EQ(policy.signer_programs, vault.programs);
    // Signing keys stand in the order of the signers: entry 1 belongs to index 2, the vault's
    // third key.
    EXPECT_EQ(policy.signing_pubkeys[1], vault.keys[2].public_key);
    EXPECT_TRUE(policy.pubkeys.empty());
}

TEST(P2QRMultisig, TheFirstFaultOfASpendGivesTheReason)
{
    const TwoOfThree vault;
    const P2QRSpendExample spend{GetScriptForP2QR(vault.Program())};
    // A change can break several rules at once, and the reason then shows which check comes first.
    // Swapping programs 6 and 7 also parts signer 0 from its key, yet the wrong order is what gets
    // reported.
    const std::vector<Bytes> good{vault.Pushes(spend)};
    // 0, 1: signatures; 2, 3: indexes; 4, 5: keys; 6 to 8: programs; 9: required; 10: total
    struct {
        const char* reason;
        std::function<void(std::vector<Bytes>&)> change;
    } const cases[]{
        {"p2qr-multisig-stack-too-small", [](auto& pushes) { pushes.resize(4); }},
        {"p2qr-multisig-bad-total-encoding", [](auto& pushes) { pushes[10] = {0}; }},
        {"p2qr-multisig-bad-total-encoding",
         [](auto& pushes) {
             // Numbers are read low byte first, so this is 5 with a needless high byte.
             pushes[10] = {5, 0};
         }},
        {"p2qr-multisig-bad-required-encoding", [](auto& pushes) { pushes[9] = {}; }},
        {"p2qr-multisig-invalid-threshold", [](auto& pushes) { pushes[9] = {4}; }},
        {"p2qr-multisig-too-many-keys",
         [](auto& pushes) {
             // 1 + 4 * 256 = 1,025, one key more than the largest policy.
             pushes[10] = {1, 4};
         }},
        {"p2qr-multisig-extra-or-missing-stack-items", [](auto& pushes) { pushes.erase(pushes.begin()); }},
        {"p2qr-multisig-bad-signature-size", [](auto& pushes) { pushes[1].pop_back(); }},
        {"p2qr-multisig-bad-signer-index-encoding",
         [](auto& pushes) {
             // Index zero is the single byte 0; a second zero byte makes it another form of the
             // same number.
             pushes[2] = {0, 0};
         }},
        {"p2qr-multisig-signer-index-out-of-range", [](auto& pushes) { pushes[3] = {3}; }},
        {"p2qr-multisig-signer-indexes-not-strictly-sorted", [](auto& pushes) { pushes[3] = {0}; }},
        {"p2qr-multisig-bad-signing-pubkey-size", [](auto& pushes) { pushes[4].pop_back(); }},
        {"p2qr-multisig-bad-signer-program-size", [](auto& pushes) { pushes[8].pop_back(); }},
        {"p2qr-multisig-signer-programs-not-strictly-sorted",
         [](auto& pushes) { std::swap(pushes[6], pushes[7]); }},
        {"p2qr-multisig-signing-pubkey-does-not-match-signer-program",
         [](auto& pushes) { std::swap(pushes[4], pushes[5]); }},
    };
    for (const auto& test : cases) {
        // Each case starts from a fresh copy, as the changes must not pile up.
        std::vector<Bytes> pushes{good};
        test.change(pushes);
        P2QRMultisigPolicy policy;
        std::string reason;
        EXPECT_FALSE(ParseP2QRMultisigSpend(pushes, policy, &reason));
        EXPECT_EQ(reason, test.reason);
    }
}

TEST(P2QRMultisig, PoliciesAreCheckedInFullWidth)
{
    std::vector<uint256> programs(1'025);
    for (size_t i = 0; i < programs.size(); ++i) {
        // The high byte goes first because programs compare from byte 0: 256 becomes 01 00 and
        // sorts after 255, which is 00 ff.
        programs[i].data()[0] = static_cast<unsigned char>(i >> 8);
        programs[i].data()[1] = static_cast<unsigned char>(i);
    }
    const auto first = [&](size_t count) {
        return std::vector<uint256>(programs.begin(), programs.begin() + count);
    };
    // 65,537 would become 1 if it were cut to 16 bits, and would then fit the single program. Two
    // equal programs are refused because the order must be strict, which rules out duplicates too.
    struct {
        size_t required;
        std::vector<uint256> programs;
        const char* reason;
    } const cases[]{
        {1, first(1), ""},
        {1'024, first(1'024), ""},
        {0, {}, "p2qr-multisig-required-zero"},
        {1, {}, "p2qr-multisig-total-zero"},
        {2, first(1), "p2qr-multisig-required-greater-than-total"},
        {65'537, first(1), "p2qr-multisig-required-greater-than-total"},
        {1, first(1'025), "p2qr-multisig-too-many-keys"},
        {1, {programs[1], programs[1]}, "p2qr-multisig-signer-programs-not-strictly-sorted"},
    };
    for (const auto& test : cases) {
        std::string reason;
        const bool valid = ValidateP2QRMultisigPolicy(test.required, test.programs, &reason);
        EXPECT_EQ(valid, reason.empty());
        EXPECT_EQ(reason, test.reason);
    }
}

// Both digests were computed apart from this code.
TEST(P2QRMultisig, ProgramsCommitToTheWholePolicy)
{
    EXPECT_EQ(BytesToHex(ComputeP2QRSignerPolicyProgram(1, {uint256{Bytes(32, 0x33)}})),
              "a4a57ba0b43a23b21f07693c7c93f84dfe4cba50c61bd24650653a31c0e87185");
    // The legacy program hashes whole public keys of 2,592 bytes, and it takes two equal ones
    // without complaint.
    EXPECT_EQ(BytesToHex(ComputeP2QRLegacyMultisigProgram(2, std::vector<Bytes>(2, Bytes(2592, 0x44)))),
              "5b28f1edc499b5ea673a9cc1a1165b7b21b1039107c8c9ca586fe586038b50bc");
}
