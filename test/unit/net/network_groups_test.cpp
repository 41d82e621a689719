/*
 * Checks how addresses are sorted into groups, first by prefix and then by a map from addresses to
 * autonomous systems. Without a map, a group is a byte for the network followed by the leading
 * bits that count there. The map is a small program of bit-packed instructions, which the tests
 * spell out as strings of 0 and 1 and turn into bytes with Pack. Such programs are checked on
 * their own, used for lookups through NetGroupManager and read back from a file.
 */
#include "net/network_groups.h"

#include "net/name_lookup.h"
#include "system/files.h"
#include "test/unit/net/captured_log.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using Bytes = std::vector<unsigned char>;

CNetAddr FirstAddress(const std::string& text) { return *LookupHostFirst(text, false); }

// Packs bits, given in the order in which they are read, as the file of a map does.
AsmapProgram Pack(const std::string& bits)
{
    AsmapProgram program;
    size_t position = 0;
    for (const char bit : bits) {
        if (bit == ' ') continue;
        if (position % 8 == 0) program.push_back(0);
        // The first bit read is the lowest of its byte, so a 1 followed by seven zeros packs to
        // 0x01, not 0x80. Unfilled bits of the last byte stay zero, as valid padding must.
        if (bit == '1') program.back() |= 1 << (position % 8);
        ++position;
    }
    return program;
}

// One bit names the instruction, one the width of the number, and fifteen hold the system's number
// less one: zero stands for 1 here, and binary 10 stands for 3 below.
const std::string RETURN_AS_1{"0"
                              "0"
                              "000000000000000 "};
const std::string RETURN_AS_3{"0"
                              "0"
                              "000000000000010 "};
const std::string DEFAULT_AS_2{"111"
                               "0"
                               "000000000000001 "};
// The five last bits are added to 17, the shortest distance, which is also the length of a return.
const std::string JUMP_17{"10"
                          "0"
                          "00000 "}; // over one return
const std::string JUMP_18{"10"
                          "0"
                          "00001 "};
const std::string MATCH_0{"110"
                          "0"
                          "0 "};
const std::string MATCH_EIGHT_ZEROS{"110"
                                    "1111111"
                                    "00000000 "};

TEST(NetworkGroupsTest, AddressesAreGroupedByPrefix)
{
    const NetGroupManager groups{{}};
    struct Case {
        std::string text;
        Bytes group;
    };
    // Bits beyond the prefix are set to ones in its last byte: of abcd only the first four bits
    // count, which gives 0xAF. The 6to4 address 2002:102:304:: shares the group of the IPv4
    // address inside it.
    for (const auto& [text, group] : std::vector<Case>{
             {"1.2.3.4", {1, 1, 2}},
             {"2002:102:304::", {1, 1, 2}},
             {"2a01:4f8:1:2::", {2, 0x2A, 0x01, 0x04, 0xF8}},
             {"2001:470:abcd::", {2, 0x20, 0x01, 0x04, 0x70, 0xAF}},
             {"127.0.0.1", {0}},
             {"10.0.0.1", {0}},
             {"aaaqeayeaudaocajbifqydiob4ibceqtcqkrmfyydenbwha5dyp3kead.onion", {3, 0x0F}},
             {"aaaqeayeaudaocajbifqydiob4ibceqtcqkrmfyydenbwha5dypq.b32.i2p", {4, 0x0F}},
         }) {
        EXPECT_EQ(groups.GetGroup(FirstAddress(text)), group) << text;
    }
    EXPECT_EQ(groups.GetGroup(ToCJDNSIfReachable({FirstAddress("fc12:3456::"), 0})), (Bytes{5, 0xFC, 0x1F}));
    CNetAddr internal;
    internal.SetInternal("seed.example");
    EXPECT_EQ(groups.GetGroup(internal),
              (Bytes{6, 0x7F, 0x3B, 0x46, 0x08, 0x0F, 0x04, 0xC1, 0xC1, 0xA0, 0x91}));
    EXPECT_EQ(groups.GetMappedAS(FirstAddress("1.2.3.4")), 0U);
    EXPECT_TRUE(groups.GetAsmapChecksum().IsNull());
}

TEST(AsMapTest, ProgramsAreCheckedBeforeUse)
{
    struct Case {
        const char* name;
        AsmapProgram program;
        bool is_sane;
    };
    // A return takes 17 bits. Three bytes hold it with 7 bits of padding, two bytes are one bit
    // short, and four leave 15 bits, which is a whole byte too many.
    for (const Case& test : std::vector<Case>{
             {"return", {0, 0, 0}, true},
             {"empty", {}, false},
             {"number cut off", {0, 0}, false},
             {"a whole byte of padding", {0, 0, 0, 0}, false},
             {"padding that is not zero", {0, 0, 0x80}, false},
             {"fork", Pack(JUMP_17 + RETURN_AS_1 + RETURN_AS_3), true},
             {"jump into an instruction", Pack(JUMP_18 + RETURN_AS_1 + RETURN_AS_3), false},
             {"default, then match", Pack(DEFAULT_AS_2 + MATCH_0 + RETURN_AS_1), true},
             {"default, then return", Pack(DEFAULT_AS_2 + RETURN_AS_1), false},
             {"two defaults", Pack(DEFAULT_AS_2 + DEFAULT_AS_2 + MATCH_0 + RETURN_AS_1), false},
             {"two short matches", Pack(MATCH_0 + MATCH_0 + RETURN_AS_1), false},
             {"short and long match", Pack(MATCH_0 + MATCH_EIGHT_ZEROS + RETURN_AS_1), true},
         }) {
        EXPECT_EQ(CheckAsmapProgram(test.program, 128), test.is_sane) << test.name;
    }
    EXPECT_FALSE(CheckAsmapProgram(Pack(MATCH_EIGHT_ZEROS + RETURN_AS_1), 7));
    EXPECT_FALSE(CheckAsmapProgram(Pack(JUMP_17 + RETURN_AS_1 + RETURN_AS_3), 0));
}

TEST(AsMapTest, MappedAddressesAreGroupedBySystem)
{
    // Addresses whose first bit is 1 belong to system 3; of the others those that go on with 0 to system 1,
    // the rest to system 2.
    const std::string first_branch{DEFAULT_AS_2 + MATCH_0 + RETURN_AS_1};
    const std::string jump_41{"10"
                              "0"
                              "11000 "};
    // The first branch is 19 + 5 + 17 = 41 bits long, and the jump skips it (24 + 17) when the
    // first address bit is 1. 4a01::1 begins with 01, so the match fails and the default, 2, is
    // the answer.
    const NetGroupManager groups{Pack(jump_41 + first_branch + RETURN_AS_3)};
    EXPECT_EQ(groups.GetMappedAS(FirstAddress("1.2.3.4")), 1U);
    EXPECT_EQ(groups.GetMappedAS(FirstAddress("2a01::1")), 1U);
    EXPECT_EQ(groups.GetMappedAS(FirstAddress("4a01::1")), 2U);
    EXPECT_EQ(groups.GetMappedAS(FirstAddress("8a01::1")), 3U);
    EXPECT_EQ(groups.GetMappedAS(FirstAddress("64:ff9b::102:304")), 1U);
    EXPECT_EQ(
        groups.GetMappedAS(FirstAddress("aaaqeayeaudaocajbifqydiob4ibceqtcqkrmfyydenbwha5dyp3kead.onion")),
        0U);
    // The system's number follows in four bytes, lowest first. The leading 2 is the byte of IPv6
    // even for this IPv4 address, so both kinds of address in one system share a group.
    EXPECT_EQ(groups.GetGroup(FirstAddress("1.2.3.4")), (Bytes{2, 1, 0, 0, 0}));

    const CapturedLog log;
    groups.ASMapHealthCheck({FirstAddress("1.2.3.4"), FirstAddress("2a01::1"), FirstAddress("10.0.0.1")});
    EXPECT_THAT(log.Text(), HasSubstr("3 clearnet peers are mapped to 1 ASNs with 1 peers being unmapped"));
}

TEST(AsMapTest, FilesAreReadAndIdentified)
{
    const std::string path{testing::TempDir() + "asmap_" + std::to_string(getpid())};
    EXPECT_THAT(DecodeAsmap(path), IsEmpty());
    ASSERT_TRUE(WriteWholeFile(path, std::string(3, '\0')));
    const AsmapProgram program{DecodeAsmap(path)};
    EXPECT_EQ(AsmapChecksum(program).GetHex(),
              "5efeebc08d93b1b2b015c9d84bddd34aec1c86ac32d8617b4535678f8742af58");
    // Two bytes cut the return short, so the file yields an empty program, just as the absent file
    // did.
    ASSERT_TRUE(WriteWholeFile(path, std::string(2, '\0')));
    EXPECT_THAT(DecodeAsmap(path), IsEmpty());
    std::filesystem::remove(path);
}

} // namespace
