/*
 * Checks the text forms of paths, the joining of a path to an absolute base and the opening of
 * files.
 */
#include "util/paths.h"

#include <gtest/gtest.h>

#include <fcntl.h>

namespace {

TEST(Paths, TextsAndJoining)
{
    EXPECT_EQ(QuotedPathText("/a\"b&c\\d"), "\"/a&\"b&&c\\d\"");
    EXPECT_EQ(PathToUtf8String(PathFromUtf8String("/ä")), "/ä");
    EXPECT_EQ(AbsolutePathJoin("/base", "").native(), "/base");
    EXPECT_EQ(AbsolutePathJoin("/base", "x").native(), "/base/x");
    // An absolute second path replaces the base.
    EXPECT_EQ(AbsolutePathJoin("/base", "/x").native(), "/x");
    EXPECT_DEATH(AbsolutePathJoin("base", "x"), "base\\.is_absolute\\(\\)");
}

TEST(Paths, OpenedFilesStayWithTheProcess)
{
    std::FILE* file = OpenFileAtPath("/dev/null", "r");
    ASSERT_NE(file, nullptr);
    // With FD_CLOEXEC set, a program started by exec doesn't inherit the descriptor.
    EXPECT_EQ(fcntl(fileno(file), F_GETFD), FD_CLOEXEC);
    std::fclose(file);
    EXPECT_EQ(OpenFileAtPath("/no/such/file", "r"), nullptr);
}

} // namespace
