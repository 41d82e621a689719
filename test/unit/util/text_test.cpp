/*
 * Checks text helpers with pairs of input and expected output: splitting and joining, replacing,
 * changing case, sanitizing, wrapping, and taking a host and port apart. Three smaller groups
 * follow, for the text of errno values, for the names that threads carry and for building and
 * freeing vectors. The names are set in a thread of their own, so the renaming ends with it.
 */
#include "util/text.h"

#include "util/error_text.h"
#include "util/thread_names.h"
#include "util/vectors.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <memory>
#include <thread>

namespace {

using Pieces = std::vector<std::string>;

TEST(Text, SplittingAndJoiningKeepEmptyPieces)
{
    EXPECT_EQ(SplitText("", ','), Pieces{""});
    EXPECT_EQ(SplitText("a,,b,", ','), (Pieces{"a", "", "b", ""}));
    EXPECT_EQ(SplitText("a b\tc", " \t"), (Pieces{"a", "b", "c"}));
    EXPECT_EQ(SplitText("abc", ""), Pieces{"abc"});
    const std::string text{"a,b"};
    // The views point into text, so text must outlive them.
    EXPECT_EQ(SplitText<std::string_view>(text, ",")[1].data(), text.data() + 2);
    EXPECT_EQ(JoinTexts(SplitText(",a,,b", ','), ","), ",a,,b");
}

TEST(Text, ReplacementsArePatterns)
{
    // The search is a regular expression and the substitute its format: the dot matches letters
    // too, $& stands for the match and $$ for one dollar sign. An empty search changes nothing.
    const struct {
        std::string text;
        const char* search;
        const char* substitute;
        const char* result;
    } cases[]{{"x%sy%s", "%s", "Q", "xQyQ"}, {"x", "", "Q", "x"},     {"a.c", ".", "-", "---"},
              {"ab", "b", "[$&]", "a[b]"},   {"ab", "b", "$$", "a$"}, {"a\"", "\"", "\\\"", "a\\\""}};
    for (auto [text, search, substitute, result] : cases) {
        ReplaceAllMatches(text, search, substitute);
        EXPECT_EQ(text, result);
    }
}

TEST(Text, CasesChangeOnlyInAscii)
{
    // In Latin-1 0xe4 and 0xc4 are ä and Ä, which a locale could turn into each other; here they
    // stay.
    EXPECT_EQ(UppercaseAscii("aZ9\xe4"), "AZ9\xe4");
    EXPECT_EQ(LowercaseAscii("aZ9\xc4"), "az9\xc4");
    EXPECT_EQ(CapitalizeFirst("abc"), "Abc");
    EXPECT_EQ(CapitalizeFirst(""), "");
}

TEST(Text, UnsafeCharactersGo)
{
    // The length is given because the text holds a zero byte, which would end it otherwise.
    EXPECT_EQ(SanitizeText(std::string_view{"a<b>c d\0\n\xff", 10}), "abc d");
    EXPECT_EQ(SanitizeText("x/y:z()", SafeCharRule::USER_AGENT_COMMENT), "xyz");
    EXPECT_EQ(SanitizeText("a b/../c", SafeCharRule::FILE_NAME), "ab..c");
    EXPECT_EQ(SanitizeText("/x?%41\"", SafeCharRule::URI), "/x?%41");
}

TEST(Text, ParagraphsBreakAtBlanks)
{
    EXPECT_EQ(WrapParagraph("aaa bbb ccc", 7, 2), "aaa bbb\n  ccc");
    // The indent counts towards the width: two blanks, ccc, a blank and ddd would make 9, above 7.
    EXPECT_EQ(WrapParagraph("aaa bbb ccc ddd", 7, 2), "aaa bbb\n  ccc\n  ddd");
    EXPECT_EQ(WrapParagraph("abcdefghij klm", 5, 0), "abcdefghij\nklm");
    EXPECT_EQ(WrapParagraph("ab\ncd", 10, 0), "ab\ncd");
    EXPECT_EQ(WrapParagraph("abc ", 2, 1), "abc\n ");
    EXPECT_EQ(WrapParagraph("abcdef", 2, 1), "abcdef");
}

TEST(Text, HostAndPortPart)
{
    // 7 is the port set beforehand, and it remains where none was read. Port 0 is read but
    // invalid; 65536 doesn't fit 16 bits, so the whole text stays as the host.
    const struct {
        const char* text;
        const char* host;
        uint16_t port;
        bool valid;
    } cases[]{{"1.2.3.4:8080", "1.2.3.4", 8080, true},
              {"[::1]:8080", "::1", 8080, true},
              {"::1", "::1", 7, true},
              {"[::1]", "::1", 7, true},
              {":8080", "", 8080, true},
              {"example:0", "example", 0, false},
              {"example:65536", "example:65536", 7, false},
              {"example:", "example:", 7, false},
              {"example:+80", "example", 80, true},
              {"", "", 7, true}};
    for (const auto& [text, host, port, valid] : cases) {
        uint16_t found_port = 7;
        std::string found_host{"before"};
        EXPECT_EQ(SplitHostAndPort(text, found_port, found_host), valid) << text;
        EXPECT_EQ(found_host, host) << text;
        EXPECT_EQ(found_port, port) << text;
    }
}

TEST(Text, ErrorCodesHaveAText)
{
    EXPECT_EQ(ErrnoText(ENOENT), "No such file or directory (2)");
    EXPECT_EQ(ErrnoText(99999), "Unknown error (99999)");
    EXPECT_EQ(ErrnoText(-1), "Unknown error (-1)");
}

TEST(ThreadNames, BelongToTheirThreadAndAreCut)
{
    std::thread{[] {
        EXPECT_EQ(GetThreadLogName(), "");
        RenameCurrentThread(std::string(200, 'x'));
        EXPECT_EQ(GetThreadLogName(), std::string(127, 'x'));
        SetThreadLogName("b");
        EXPECT_EQ(GetThreadLogName(), "b");
    }}.join();
    EXPECT_EQ(GetThreadLogName(), "");
}

TEST(Vectors, ValuesMoveInAndMemoryGoesBack)
{
    auto first = std::make_unique<int>(1);
    auto second = std::make_unique<int>(2);
    // An initializer list would have to copy its elements into the vector, which unique_ptr
    // doesn't allow; here they are moved in.
    const auto pointers = MakeVector(std::move(first), std::move(second));
    EXPECT_EQ(*pointers[0] + *pointers[1], 3);
    EXPECT_FALSE(first);
    EXPECT_EQ(ConcatVectors(std::vector{1, 2}, {3}), (std::vector{1, 2, 3}));
    std::vector<unsigned char> bytes(1'000'000);
    // clear() would keep the capacity.
    ReleaseVectorMemory(bytes);
    EXPECT_EQ(bytes.capacity(), 0u);
}

} // namespace
