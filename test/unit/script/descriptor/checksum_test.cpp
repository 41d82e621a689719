/*
 * Gives the verifier texts with right, wrong, absent and malformed checksums, and checks its
 * verdict, its message and what it leaves of the text.
 */
#include "script/descriptor/checksum.h"

#include <gtest/gtest.h>

TEST(DescriptorChecksum, OnlyTheRightOnePasses)
{
    // An empty error marks a text that must pass. With two mistakes the length is reported first:
    // a tab in the payload and nine characters give the message about nine.
    struct {
        std::string text;
        bool required;
        std::string error;
    } const cases[]{
        {"raw(deadbeef)#89f8spxm", true, ""},
        {"raw(deadbeef)", false, ""},
        {"raw(deadbeef)", true, "Missing checksum"},
        {"raw(deadbeef)#89f8spxn", false,
         "Provided checksum '89f8spxn' does not match computed checksum '89f8spxm'"},
        {"raw(deadbeef)#89F8SPXM", false,
         "Provided checksum '89F8SPXM' does not match computed checksum '89f8spxm'"},
        {"raw(deadbeef)##89f8spxm", false, "Multiple '#' symbols"},
        {"raw(deadbeef)#", false, "Expected 8 character checksum, not 0 characters"},
        {"raw(\tdeadbeef)#89f8spxmm", false, "Expected 8 character checksum, not 9 characters"},
        {"raw(\tdeadbeef)#89f8spxm", false, "Invalid characters in payload"},
        {"raw(\xc3\xbc)", false, "Invalid characters in payload"},
    };
    for (const auto& [whole, required, expected] : cases) {
        // Success cuts the checksum off this view and failure leaves it whole, so each case starts
        // with a new one.
        std::string_view text = whole;
        std::string error;
        EXPECT_EQ(VerifyDescriptorChecksum(text, required, error), expected.empty()) << whole;
        EXPECT_EQ(error, expected) << whole;
        EXPECT_EQ(text, expected.empty() ? "raw(deadbeef)" : whole);
    }
    EXPECT_EQ(DescriptorChecksumOf("raw(deadbeef)#89f8spxm"), "89f8spxm");
    // A wrong checksum gives an empty string and no message.
    EXPECT_EQ(DescriptorChecksumOf("raw(deadbeef)#89f8spxn"), "");
    EXPECT_EQ(AppendDescriptorChecksum("raw(deadbeef)"), "raw(deadbeef)#89f8spxm");
}
