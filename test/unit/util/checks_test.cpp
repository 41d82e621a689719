#include "util/checks.h"

#include <gtest/gtest.h>

#include <memory>
#include <optional>

namespace {

TEST(Checks, AFatalCheckNamesItsPlaceAndEndsTheProcess)
{
    EXPECT_DEATH(ReportAssertionFailure("rpc/node.cpp", 12, "Stop", "count > 0"),
                 "^\\./rpc/node\\.cpp:12 Stop: Assertion `count > 0' failed\\.\n$");
    EXPECT_DEATH(FATAL_CHECK(1 + 1 == 3),
                 "checks_test\\.cpp:[0-9]+ TestBody: Assertion `1 \\+ 1 == 3' failed\\.");
}

TEST(Checks, APassedCheckGivesTheVeryObjectBack)
{
    std::optional<int> number{5};
    EXPECT_EQ(&NONFATAL_CHECK(number), &number);
    EXPECT_EQ(*NONFATAL_CHECK(std::make_unique<int>(7)), 7);
}

TEST(Checks, AFailedCheckAsksForAReport)
{
    const int* missing = nullptr;
    try {
        NONFATAL_CHECK(missing);
        FAIL();
    } catch (const NonFatalCheckError& error) {
        const std::string text{error.what()};
        EXPECT_EQ(text.find("Internal bug detected: missing\n./"), 0u) << text;
    }
    EXPECT_EQ(FormatInternalBugText("", "rpc/node.cpp", 3, "Echo"),
              "Internal bug detected: \n./rpc/node.cpp:3 (Echo)\nQuorvane Core v2.1.0\n"
              "Please report this issue here: https://quorvane.example/issues\n");
}

} // namespace
