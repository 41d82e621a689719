/*
 * Checks the lookup of fee modes by name and the texts for codes and option errors. Messages meant
 * for users come as a pair, untranslated and translated, and the last test installs a translation
 * function to tell the two apart.
 */
#include "common/messages.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using testing::EndsWith;
using testing::StartsWith;

TEST(MessagesTest, FeeModesAreNamedInAnyCase)
{
    FeeMode mode = FeeMode::CONSERVATIVE;
    // Names must match in full apart from case: a leading blank or a shortened word is refused,
    // and the caller's mode is left as it was.
    for (const char* name : {"", " economical", "economic", "per_kvb"}) {
        EXPECT_FALSE(common::ParseFeeMode(name, mode)) << name;
        EXPECT_EQ(mode, FeeMode::CONSERVATIVE);
    }
    EXPECT_TRUE(common::ParseFeeMode("Economical", mode));
    EXPECT_EQ(mode, FeeMode::ECONOMICAL);
    EXPECT_EQ(common::InvalidFeeModeError(),
              "Invalid estimate_mode parameter, must be one of: \"unset\", \"economical\", \"conservative\"");
    const std::string help = common::FeeModesHelp("D");
    EXPECT_THAT(help,
                StartsWith("unset, economical, conservative \nunset means no mode set (D). \neconomical "));
    EXPECT_THAT(help, EndsWith("potentially returns a higher fee rate estimate.\n"));
}

TEST(MessagesTest, CodesHaveTheirTexts)
{
    EXPECT_EQ(common::FeeReasonText(FeeEstimateReason::REQUIRED), "Minimum Required Fee");
    // Numbers without a text, above or below the known ones, must fall back instead of reading
    // past a table.
    EXPECT_EQ(common::FeeReasonText(FeeEstimateReason{9}), "Unknown");
    EXPECT_EQ(common::FeeReasonText(FeeEstimateReason{-1}), "Unknown");
    EXPECT_EQ(common::TransactionErrorText(TxSubmitError::INVALID_PACKAGE).translated,
              "Transaction rejected due to invalid package");
    EXPECT_EQ(common::PsbtErrorText(PsbtErrorCode::P2QR_UNSUPPORTED).untranslated.size(), 176u);
}

TEST(MessagesTest, OptionMessagesAreTranslated)
{
    EXPECT_EQ(common::InvalidAmountError("maxtxfee", "abc").untranslated,
              "Invalid amount for -maxtxfee=<amount>: 'abc'");
    EXPECT_EQ(common::InvalidPortError("-rpcbind", "x").untranslated,
              "Invalid port specified in -rpcbind: 'x'");
    // The translation replaces the pattern before the option's name is filled in, so %s has to
    // survive in it. The function is global and is taken out again at once, or later tests would
    // see it.
    g_translation_function = [](const char*) { return std::string{"%s ist sehr hoch!"}; };
    const bilingual_str warning = common::AmountTooHighWarning("-paytxfee");
    g_translation_function = nullptr;
    EXPECT_EQ(warning.untranslated, "-paytxfee is set very high!");
    EXPECT_EQ(warning.translated, "-paytxfee ist sehr hoch!");
}

} // namespace
