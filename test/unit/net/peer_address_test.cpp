/*
 * Pins down the bytes in which peer addresses are written and read, in the old form with a fixed
 * 16 bytes and in the newer one (BIP155) with a network number and a length. Written and Read turn
 * values into hex and back under given parameters, and ReadError gives the message when reading
 * fails. The later tests add what surrounds an address in messages and files: time, services, port
 * and the version of the file.
 */
#include "net/peer_address.h"

#include "net/name_lookup.h"
#include "serialize/streams.h"
#include "util/hex.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>

namespace {

using testing::HasSubstr;

template <typename Params, typename T>
std::string Written(const Params& params, const T& value)
{
    DataStream stream;
    stream << WithParams(params, value);
    return BytesToHex({stream.data(), stream.size()});
}

template <typename T, typename Params>
T Read(const Params& params, const std::string& hex)
{
    DataStream stream{ParseHexBytes(hex)};
    T value;
    stream >> WithParams(params, value);
    // Bytes left over would mean that the reader lost its place, which would spoil whatever
    // follows in a real message.
    EXPECT_TRUE(stream.empty());
    return value;
}

template <typename T, typename Params>
std::string ReadError(const Params& params, const std::string& hex)
{
    try {
        Read<T>(params, hex);
    } catch (const std::ios_base::failure& error) {
        return error.what();
    }
    return "none";
}

const std::string INTERNAL_HEX{"fd6b88c08724"
                               "00010203040506070809"};
const std::string ZEROS_16(32, '0');

TEST(AddressEncodingTest, EachFormHasItsBytes)
{
    // The old form puts IPv4 behind the prefix ::ffff, and the new one writes network 01 and
    // length 04 instead. The port follows with its high byte first: 1234 is 04d2.
    const CService ipv4{LookupNumericService("1.2.3.4:1234")};
    EXPECT_EQ(Written(ADDR_ENCODING_V1, ipv4), "00000000000000000000ffff0102030404d2");
    EXPECT_EQ(Written(ADDR_ENCODING_V2, ipv4), "01040102030404d2");

    const auto internal = Read<CNetAddr>(ADDR_ENCODING_V1, INTERNAL_HEX);
    EXPECT_TRUE(internal.IsInternal());
    EXPECT_EQ(Written(ADDR_ENCODING_V1, internal), INTERNAL_HEX);
    // Internal addresses have no network number of their own, so they travel as IPv6 (02) with
    // 0x10 = 16 bytes and are recognized by their prefix.
    EXPECT_EQ(Written(ADDR_ENCODING_V2, internal), "0210" + INTERNAL_HEX);
    EXPECT_EQ(Read<CNetAddr>(ADDR_ENCODING_V2, "0210" + INTERNAL_HEX), internal);

    const std::string onion_hex{"0420" + std::string(64, '7')};
    const auto onion = Read<CNetAddr>(ADDR_ENCODING_V2, onion_hex);
    EXPECT_TRUE(onion.IsOnion());
    EXPECT_EQ(Written(ADDR_ENCODING_V2, onion), onion_hex);
    // The 32 bytes of an onion address do not fit into 16, so the old form writes zeros.
    EXPECT_EQ(Written(ADDR_ENCODING_V1, onion), ZEROS_16);
    EXPECT_TRUE(Read<CNetAddr>(ADDR_ENCODING_V2, "0520" + std::string(64, '7')).IsI2P());
    EXPECT_TRUE(Read<CNetAddr>(ADDR_ENCODING_V2, "0610fc" + std::string(30, '7')).IsCJDNS());
}

TEST(AddressEncodingTest, AddressesOfUnknownOrRetiredFormsAreInvalidButReadingGoesOn)
{
    // Each value comes out as a default address, yet its bytes are consumed: Read checks that
    // nothing remains, so the next address in a list would still be found.
    for (const std::string& hex : {
             std::string{"030a00112233445566778899"},             // retired onion addresses
             std::string{"630177"},                               // a network of the future
             std::string{"021000000000000000000000ffff01020304"}, // IPv4 in IPv6
             std::string{"0210fd87d87eeb4300112233445566778899"}, // an onion address in IPv6
         }) {
        EXPECT_EQ(Read<CNetAddr>(ADDR_ENCODING_V2, hex), CNetAddr{}) << hex;
    }
    EXPECT_EQ(Read<CNetAddr>(ADDR_ENCODING_V1, "fd87d87eeb4300112233445566778899"), CNetAddr{});
}

TEST(AddressEncodingTest, MalformedAddressesFail)
{
    EXPECT_THAT(ReadError<CNetAddr>(ADDR_ENCODING_V2, "01050102030405"),
                HasSubstr("BIP155 IPv4 address with length 5 (should be 4)"));
    EXPECT_THAT(ReadError<CNetAddr>(ADDR_ENCODING_V2, "0404"),
                HasSubstr("BIP155 TORv3 address with length 4 (should be 32)"));
    // An unknown network may have any length up to 512. Here fd5802 is 0x0258 = 600 and is
    // refused, while fd0002 below is exactly 512 and passes, to fail only because there are no
    // bytes to skip.
    EXPECT_THAT(ReadError<CNetAddr>(ADDR_ENCODING_V2, "09fd5802"), HasSubstr("Address too long: 600 > 512"));
    EXPECT_THAT(ReadError<CNetAddr>(ADDR_ENCODING_V2, "09fd000200"),
                HasSubstr("DataStream::ignore(): end of data"));
    EXPECT_THAT(ReadError<CNetAddr>(ADDR_ENCODING_V2, "0104010203"),
                HasSubstr("DataStream::read(): end of data"));
}

TEST(PeerAddressTest, MessagesAndFilesHaveTheirForms)
{
    // The time is stored in 32 bits, so 2^32 + 5 is written as 05000000 and comes back as 5. The
    // services 0x409 take eight bytes in the old form, lowest first, and a compact size of three
    // bytes in the new one.
    const CAddress address{LookupNumericService("1.2.3.4:7777"), static_cast<ServiceFlags>(0x409),
                           std::chrono::seconds{(int64_t{1} << 32) + 5}};
    const std::string v1{"05000000"
                         "0904000000000000"
                         "00000000000000000000ffff01020304"
                         "1e61"};
    const std::string v2{"05000000"
                         "fd0904"
                         "010401020304"
                         "1e61"};
    struct Case {
        CAddressParams params;
        std::string hex;
    };
    for (const auto& [params, hex] :
         {Case{ADDRESS_V1_NETWORK, v1}, Case{ADDRESS_V2_NETWORK, v2}, Case{ADDRESS_V1_DISK, "605b0300" + v1},
          Case{ADDRESS_V2_DISK, "605b0320" + v2}}) {
        EXPECT_EQ(Written(params, address), hex);
        const auto read = Read<CAddress>(params, hex);
        // Only address and port are compared here, since the time has lost its high bits.
        EXPECT_EQ(static_cast<const CService&>(read), address);
        EXPECT_EQ(read.nServiceFlags, address.nServiceFlags);
        EXPECT_EQ(read.nLastSeen, std::chrono::seconds{5});
    }
    // The services fill all 64 bits, so a reader that applied the usual size limit for compact
    // sizes would refuse them.
    const CAddress all_services{address, static_cast<ServiceFlags>((uint64_t{1} << 63) + 1)};
    EXPECT_EQ(Read<CAddress>(ADDRESS_V2_NETWORK, Written(ADDRESS_V2_NETWORK, all_services)), all_services);

    // The low bits of a file's version say nothing; a reader of the old form refuses the new one.
    EXPECT_EQ(Read<CAddress>(ADDRESS_V1_DISK, "ffff0700" + v1).GetPort(), 7777);
    // The version in the file decides the form, not the parameters: a reader of the new form still
    // takes the old one.
    EXPECT_EQ(Read<CAddress>(ADDRESS_V2_DISK, "605b0300" + v1).GetPort(), 7777);
    EXPECT_EQ(Read<CAddress>(ADDRESS_V2_DISK, "ffff0720" + v2).GetPort(), 7777);
    // In turn: the flag 0x20000000 of the new form, the lowest bit above the 19 ignored ones, and
    // a high bit that belongs to neither form.
    for (const std::string& hex : {"605b0320" + v2, "00000800" + v1, "00000040" + v1}) {
        EXPECT_THAT(ReadError<CAddress>(ADDRESS_V1_DISK, hex),
                    HasSubstr("Unsupported CAddress disk format version"));
    }
}

} // namespace
