/*
 * Checks texts that have an original and a translated form, the Outcome type that holds a value or
 * such a text as its error, and the version and licence texts. Translation goes through the global
 * g_translation_function; while that is null, Tr gives the same text for both forms. The fixture
 * supplies Translate as a small dictionary, which a test has to install itself.
 */
#include "util/translation.h"

#include "util/outcome.h"
#include "util/version.h"

#include <gtest/gtest.h>

#include <memory>

namespace {

class Translation : public testing::Test
{
protected:
    // Runs after a failed test too, so no function is left behind for the next one.
    ~Translation() override { g_translation_function = nullptr; }

    static std::string Translate(const char* literal)
    {
        const std::string text{literal};
        if (text == "x=%s") return "y=%s";
        if (text == "b") return "B";
        // This has one placeholder more than the original, so formatting it with one argument must
        // throw.
        if (text == "one %s") return "two %s %s";
        return text;
    }
};

TEST_F(Translation, WithoutAFunctionBothFormsAreTheSame)
{
    EXPECT_EQ(tinyformat::formatBilingual(Tr("x=%s"), 5), (bilingual_str{"x=5", "x=5"}));
    EXPECT_EQ(tinyformat::formatString("%3s|", Tr("b")), "  b|");
}

TEST_F(Translation, BothFormsAreBuiltSideBySide)
{
    g_translation_function = Translate;
    const bilingual_str text{"a", "A"};
    // A bilingual argument goes into the form it belongs to: a into the original, A into the
    // translation.
    EXPECT_EQ(tinyformat::formatBilingual(Tr("x=%s"), text), (bilingual_str{"x=a", "y=A"}));
    EXPECT_EQ(text + Tr("b"), (bilingual_str{"ab", "AB"}));
    EXPECT_EQ(Tr("b") + text, (bilingual_str{"ba", "BA"}));
    EXPECT_THROW(tinyformat::formatBilingual(Tr("one %s"), 1), tinyformat::format_error);
}

TEST(Outcome, HoldsAValueOrTheReasonWhyNot)
{
    const util::Outcome<void> success;
    EXPECT_TRUE(success.has_value());
    EXPECT_EQ(util::OutcomeErrorText(success), bilingual_str{});

    // Even an empty text makes this a failure: the type decides, not the content.
    const util::Outcome<std::unique_ptr<int>> failure{bilingual_str{}};
    EXPECT_FALSE(failure.has_value());
    EXPECT_DEATH(failure.value(), "Assertion `has_value\\(\\)' failed");

    util::Outcome<std::unique_ptr<int>> value{std::make_unique<int>(3)};
    EXPECT_EQ(**value, 3);
}

TEST(Version, TheUserAgentNamesVersionAndComments)
{
    // The two lower parts have two decimal digits each: 20100 is 2 * 10,000 + 1 * 100 + 0, or
    // 2.1.0.
    EXPECT_EQ(CLIENT_VERSION, 20100);
    EXPECT_EQ(UserAgentString("Quorvane", 20100, {}), "/Quorvane:2.1.0/");
    EXPECT_EQ(UserAgentString("Quorvane", 10203, {"a", "b"}), "/Quorvane:1.2.3(a; b)/");
    // A list that isn't empty gets its brackets, even if its one comment is empty.
    EXPECT_EQ(UserAgentString("Quorvane", 5, {""}), "/Quorvane:0.0.5()/");
}

TEST(Version, TheLicenceNoticeListsHoldersAndAddresses)
{
    EXPECT_EQ(LicenseText(), "Copyright (C) 2025-2026  Quorvane authors\n"
                             "Copyright (C) 2025-2026 The Quorvane Core developers\n"
                             "Copyright (C) 2025-2026 The Quorvane Base developers\n\n"
                             "Contributions to Quorvane Core are welcome. Visit <https://quorvane.example> "
                             "to learn more about it.\n"
                             "The source code is available at <https://quorvane.example/source>.\n\n"
                             "This software is experimental.\n"
                             "Distributed under the MIT licence, see the file COPYING or "
                             "<https://opensource.org/licenses/MIT>.\n");
}

} // namespace
