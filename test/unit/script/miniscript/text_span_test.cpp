/*
 * Checks how miniscript text is cut into arguments and calls, with brackets of both kinds kept in
 * pairs.
 */
#include "script/miniscript/text_span.h"

#include <gtest/gtest.h>

TEST(TextSpan, ExpressionsAreCutAtTheirBrackets)
{
    std::string_view text = "a(b,c),d";
    EXPECT_EQ(TakeArgument(text), "a(b,c)");
    EXPECT_EQ(text, ",d");
    EXPECT_TRUE(ConsumePrefix(",", text));
    EXPECT_FALSE(ConsumePrefix(",", text));
    EXPECT_EQ(TakeArgument(text), "d");
    EXPECT_EQ(text, "");

    text = "{a,b}}";
    EXPECT_EQ(TakeArgument(text), "{a,b}");

    text = "pk(x)y";
    EXPECT_FALSE(ConsumeCall("pk", text));
    text = "pk(x)";
    EXPECT_FALSE(ConsumeCall("p", text));
    EXPECT_TRUE(ConsumeCall("pk", text));
    EXPECT_EQ(text, "x");

    // The search ends at the first bracket that closes nothing, so the comma behind it is not
    // found.
    EXPECT_EQ(FindArgumentEnd("ab),c", ','), -1);
    EXPECT_EQ(FindArgumentEnd("ab),c", ')'), 2);
    EXPECT_EQ(FindArgumentEnd("a,b)", ','), 1);
    EXPECT_EQ(FindArgumentEnd("ab", ')'), -1);
}
