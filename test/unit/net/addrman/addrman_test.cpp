/*
 * Drives the address manager through the life of an address: it is heard of from a source and
 * placed in the new table, moves to the tried table after a connection, may clash with another
 * there, and is at last selected or told to others. The clock is mocked, and the fixture's manager
 * is deterministic, so ages and places can be stated exactly. The last tests write the filled
 * tables to a stream and read them back, intact and with bytes replaced.
 */
#include "net/addrman/addrman.h"

#include "net/name_lookup.h"
#include "net/network_groups.h"
#include "serialize/streams.h"
#include "util/clock.h"
#include "util/format.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <set>

namespace {

using namespace std::chrono_literals;
using std::chrono::seconds;
using testing::HasSubstr;

constexpr seconds NOW{1'700'000'000};

// Unless told otherwise, an address was last seen two hours ago, well within the age at which
// entries go bad.
CAddress Address(const std::string& text, seconds last_seen = NOW - 2h, ServiceFlags services = NODE_NETWORK)
{
    return {LookupNumericService(text), services, last_seen};
}

// The port 1 merely completes the lookup; the conversion to CNetAddr drops it.
CNetAddr Source(const char* text) { return LookupNumericService(text, 1); }

class AddrManTest : public testing::Test
{
protected:
    AddrManTest() { SetMockTime(NOW); }
    // Ends the mocked time, which would otherwise carry over into later tests.
    ~AddrManTest() override { SetMockTime(0s); }

    // Searches the new table and then the tried one, comparing address and port but not time or
    // services. It returns a copy, so it must be called again after each change; an unknown
    // address gives a default entry.
    AddrInfo Entry(const CService& service) const
    {
        for (const bool tried : {false, true}) {
            for (const auto& [info, position] : m_addrman.GetEntries(tried)) {
                if (static_cast<const CService&>(info) == service) return info;
            }
        }
        return {};
    }
    // Adds addresses and connects to them until two of them want one place; gives the one that stands there
    // and the one that waits.
    static std::pair<CAddress, CAddress> Collide(AddrMan& addrman)
    {
        std::vector<CAddress> tried;
        // Has no upper bound: it ends when Good refuses an address because its place in the tried
        // table is taken.
        for (int i = 0;; ++i) {
            const CAddress address{Address(tinyformat::formatString("24.%d.%d.1:7", i / 250, i % 250))};
            // An address that Add did not take is passed over, so only those just added reach
            // Good.
            if (!addrman.Add({address}, Source("80.5.1.1"))) continue;
            if (addrman.Good(address)) {
                tried.push_back(address);
                continue;
            }
            // The candidate is the entry holding the disputed place, so it must be one of those
            // moved to the tried table above.
            const CAddress present{addrman.SelectCollisionCandidate().first};
            EXPECT_THAT(tried, testing::Contains(present));
            return {present, address};
        }
    }

    // Must be declared before m_addrman, which is constructed from it.
    const NetGroupManager m_groups{{}};
    AddrMan m_addrman{m_groups, /*deterministic=*/true, /*check_ratio=*/1};
};

TEST_F(AddrManTest, AnAddressHasItsPlaces)
{
    const CAddress address{Address("24.1.2.3:18448")};
    EXPECT_EQ(m_addrman.FindEntry(address), std::nullopt);
    EXPECT_TRUE(m_addrman.Add({address}, Source("80.5.1.1")));
    // The bucket and place follow from the deterministic key and the group map. A change to the
    // hashing changes these numbers, and places in stored tables with them.
    EXPECT_EQ(m_addrman.FindEntry(address), (TablePosition{false, 1, 340, 58}));
    EXPECT_TRUE(m_addrman.Good(address));
    EXPECT_EQ(m_addrman.FindEntry(address), (TablePosition{true, 1, 83, 27}));
    // It is already in the tried table, so nothing is moved.
    EXPECT_FALSE(m_addrman.Good(address));
}

TEST_F(AddrManTest, OneGroupReachesFewBuckets)
{
    AddrMan addrman{m_groups, /*deterministic=*/true, /*check_ratio=*/0};
    const auto count_buckets = [&](bool tried) {
        std::set<int> buckets;
        for (const auto& [info, position] : addrman.GetEntries(tried)) buckets.insert(position.nBucket);
        return buckets.size();
    };
    for (int i = 0; i < 4000; ++i) {
        addrman.Add({Address(tinyformat::formatString("%d.%d.1.1:7", 20 + i % 50, i / 50))},
                    Source("80.5.1.1"));
    }
    // Of 64, some may be the same.
    EXPECT_THAT(count_buckets(false), testing::AllOf(testing::Gt(55u), testing::Le(64u)));
    // Here the addresses share one group while each has a source in a group of its own, so the
    // limit on tried buckets comes from the address's group.
    for (int i = 0; i < 200; ++i) {
        const CAddress address{Address(tinyformat::formatString("90.1.1.%d:7", i))};
        addrman.Add({address}, Source(tinyformat::formatString("100.%d.1.1", i).c_str()));
        addrman.Good(address);
    }
    EXPECT_THAT(count_buckets(true), testing::AllOf(testing::Gt(5u), testing::Le(8u)));
}

TEST_F(AddrManTest, WhatIsHeardAgainIsUpdated)
{
    // Private and loopback addresses are not taken.
    EXPECT_FALSE(m_addrman.Add({Address("192.168.1.1:7"), Address("127.0.0.1:7")}, Source("80.5.1.1")));
    const CAddress address{Address("24.1.2.3:7", NOW - 3h)};
    // The penalty is subtracted from the reported time: three hours ago becomes five.
    m_addrman.Add({address}, Source("80.5.1.1"), 2h);
    EXPECT_EQ(Entry(address).nLastSeen, NOW - 5h);
    EXPECT_FALSE(m_addrman.Add({address}, Source("80.5.1.1"), 2h)); // no newer
    EXPECT_EQ(Entry(address).nLastSeen, NOW - 5h);
    // Of itself, and with a further service. The service is added, and later replaced.
    m_addrman.Add({Address("24.1.2.3:7", NOW - 1h, NODE_WITNESS)}, address, 2h);
    // The address was its own source, so the penalty of two hours was not applied.
    EXPECT_EQ(Entry(address).nLastSeen, NOW - 1h);
    EXPECT_EQ(Entry(address).nServiceFlags, NODE_NETWORK | NODE_WITNESS);
    // Replaces the flags, whereas Add merges them.
    m_addrman.SetServices(address, NODE_BLOOM);
    EXPECT_EQ(Entry(address).nServiceFlags, NODE_BLOOM);

    // Exactly 20 minutes newer is not enough to move the recorded time; one second more is.
    m_addrman.MarkConnected(address, NOW - 1h + 20min);
    EXPECT_EQ(Entry(address).nLastSeen, NOW - 1h);
    m_addrman.MarkConnected(address, NOW - 1h + 20min + 1s);
    EXPECT_EQ(Entry(address).nLastSeen, NOW - 1h + 20min + 1s);

    // The clock has been set back since.
    const CAddress early{Address("24.1.2.4:7", NOW + 5h)};
    m_addrman.Add({early}, Source("80.5.1.1"));
    m_addrman.Add({Address("24.1.2.4:7", NOW - 1h)}, Source("80.5.1.1"));
    // The stored time lay in the future, so the earlier report replaced it.
    EXPECT_EQ(Entry(early).nLastSeen, NOW - 1h);
    // Goes back an hour from the recorded time and is accepted as well.
    m_addrman.MarkConnected(early, NOW - 2h);
    EXPECT_EQ(Entry(early).nLastSeen, NOW - 2h);
}

TEST_F(AddrManTest, AnAddressHasEightPlacesAtMost)
{
    int most = 0;
    // Every report comes from another source group and is a minute newer than the one before, so
    // none is dismissed as old news. With 3,000 of them, the limit and not a lack of sources ends
    // the growth.
    for (int i = 0; i < 3000; ++i) {
        m_addrman.Add({Address("24.1.2.3:7", NOW - 20 * 24h + seconds{i * 60})},
                      Source(tinyformat::formatString("%d.%d.1.1", 60 + i % 50, i / 50 % 200).c_str()), 1h);
        most = std::max(most, m_addrman.FindEntry(Address("24.1.2.3:7"))->nMultiplicity);
    }
    EXPECT_EQ(most, 8);
    // Size counts the address once, while GetEntries lists each of its eight places.
    EXPECT_EQ(m_addrman.Size(), 1u);
    EXPECT_EQ(m_addrman.GetEntries(false).size(), 8u);
}

TEST_F(AddrManTest, EntriesGoBadByAgeAndFailures)
{
    // Each case changes a healthy entry, and neighbours stand on either side of a limit. Bad is a
    // time more than 10 minutes ahead or over 720 hours (30 days) old, three failures without any
    // success, or ten when the last success is over 168 hours (a week) ago. A try within the last
    // 60 seconds protects an entry, even one dated 11 minutes ahead.
    const struct {
        std::function<void(AddrInfo&)> change;
        bool is_bad;
    } cases[]{
        {[](AddrInfo&) {}, false},
        {[](AddrInfo& e) { e.nLastSeen = NOW + 10min; }, false},
        {[](AddrInfo& e) { e.nLastSeen = NOW + 10min + 1s; }, true},
        {[](AddrInfo& e) { e.nLastSeen = NOW + 11min, e.nLastTry = NOW - 60s; }, false},
        {[](AddrInfo& e) { e.nLastSeen = NOW + 11min, e.nLastTry = NOW - 61s; }, true},
        {[](AddrInfo& e) { e.nLastSeen = NOW - 720h; }, false},
        {[](AddrInfo& e) { e.nLastSeen = NOW - 720h - 1s; }, true},
        {[](AddrInfo& e) { e.nFailedAttempts = 2; }, false},
        {[](AddrInfo& e) { e.nFailedAttempts = 3; }, true},
        {[](AddrInfo& e) { e.nFailedAttempts = 9, e.nLastSuccess = NOW - 169h; }, false},
        {[](AddrInfo& e) { e.nFailedAttempts = 10, e.nLastSuccess = NOW - 169h; }, true},
        {[](AddrInfo& e) { e.nFailedAttempts = 10, e.nLastSuccess = NOW - 168h; }, false},
    };
    for (const auto& test : cases) {
        AddrInfo entry{Address("24.1.2.3:7"), CNetAddr{}};
        test.change(entry);
        // Prints the index of the failing case, which works because test is a reference into the
        // array.
        EXPECT_EQ(entry.IsBadEntry(NOW), test.is_bad) << &test - cases;
    }
    AddrInfo entry;
    EXPECT_DOUBLE_EQ(entry.SelectionChance(NOW), 1);
    entry.nFailedAttempts = 12;
    entry.nLastTry = NOW - 5min;
    // The recent try multiplies the chance by 0.01 and each failure by 0.66, but no more than
    // eight failures count, so 12 weigh as 8.
    EXPECT_DOUBLE_EQ(entry.SelectionChance(NOW), 0.01 * std::pow(0.66, 8));
}

TEST_F(AddrManTest, OneFailureCountsBetweenTwoSuccesses)
{
    const CAddress address{Address("24.1.2.3:7")};
    const CAddress other{Address("25.1.2.3:7")};
    m_addrman.Add({address, other}, Source("80.5.1.1"));
    m_addrman.Good(other, NOW);
    // Sets no failure, so the next attempt is still the first that can count.
    m_addrman.Attempt(address, /*count_failure=*/false, NOW + 1s);
    EXPECT_EQ(Entry(address).nFailedAttempts, 0);
    m_addrman.Attempt(address, true, NOW + 2s);
    // No success came between this failure and the last one counted, so the count stays at 1,
    // though the time of the last try advances.
    m_addrman.Attempt(address, true, NOW + 3s);
    EXPECT_EQ(Entry(address).nFailedAttempts, 1);
    EXPECT_EQ(Entry(address).nLastTry, NOW + 3s);
    // A success with any address allows one more failure to be counted, also for a different
    // address.
    m_addrman.Good(other, NOW + 4s);
    m_addrman.Attempt(address, true, NOW + 5s);
    EXPECT_EQ(Entry(address).nFailedAttempts, 2);
}

TEST_F(AddrManTest, ATriedAddressIsTestedBeforeItGivesWay)
{
    const struct {
        // Both are ages at the moment of decision, ten hours after the clash. The present entry
        // stays if it succeeded less than four hours ago. Otherwise it gives way once an attempt
        // made after that success is more than 60 seconds old.
        seconds success, attempt; // before the decision
        bool was_successful_lately;
        // If neither holds, the clash stays pending and can still be selected for a test.
        bool gives_way, goes_on;
    } cases[]{
        {4h - 1s, 4h - 1s, true, false, false}, // still alive
        {5h, 61s, true, true, false},           // failed the test
        {5h, 60s, true, false, true},           // is being tested
        {5h, 5h, true, false, true},            // to be tested
        {5h, 5h, false, true, false},           // could not be tested for too long
    };
    for (const auto& test : cases) {
        // The previous case moved the clock ten hours on.
        SetMockTime(NOW);
        AddrMan addrman{m_groups, true, 1};
        const auto [present, waiting] = Collide(addrman);
        EXPECT_FALSE(addrman.FindEntry(waiting)->fTried);

        // Far enough ahead that even the oldest event below, five hours back, falls after the
        // clash.
        SetMockTime(NOW + 10h);
        addrman.Good(present, NOW + 10h - test.success);
        addrman.Attempt(present, true, NOW + 10h - test.attempt);
        // After 41 minutes without a new success of the waiting address, it takes the place
        // although no test was made.
        addrman.Good(waiting, NOW + 10h - (test.was_successful_lately ? 40min : 41min));
        addrman.ResolveCollisions();
        EXPECT_EQ(addrman.FindEntry(waiting)->fTried, test.gives_way) << &test - cases;
        // The entry that gives way is not forgotten: it is still found, now in the new table.
        EXPECT_EQ(addrman.FindEntry(present)->fTried, !test.gives_way);
        EXPECT_EQ(addrman.SelectCollisionCandidate().first.IsValid(), test.goes_on);
    }
}

TEST_F(AddrManTest, AddressesAreChosenByTableAndNetwork)
{
    EXPECT_FALSE(m_addrman.Select().first.IsValid());
    EXPECT_EQ(m_addrman.Select().first.nLastSeen, CAddress::LAST_SEEN_UNKNOWN);
    const CAddress ipv4{Address("24.1.2.3:7")};
    const CAddress ipv6{Address("[2a00::1]:7")};
    m_addrman.Add({ipv4, ipv6}, Source("80.5.1.1"));
    m_addrman.Good(ipv6);
    // Selection is random, so one correct answer would prove little.
    for (int i = 0; i < 20; ++i) {
        EXPECT_EQ(m_addrman.Select(/*new_only=*/true).first, ipv4);
        // Several networks may be asked for; the one without addresses does not prevent a find in
        // the other.
        EXPECT_EQ(m_addrman.Select(false, {NET_IPV6, NET_ONION}).first, ipv6);
    }
    // The IPv6 address has moved to the tried table, which this call leaves out.
    EXPECT_FALSE(m_addrman.Select(true, {NET_IPV6}).first.IsValid());
    EXPECT_FALSE(m_addrman.Select(false, {NET_ONION}).first.IsValid());
    EXPECT_EQ(m_addrman.Size(NET_IPV6), 1u);
    EXPECT_EQ(m_addrman.Size(NET_IPV6, /*in_new=*/true), 0u);
    EXPECT_EQ(m_addrman.Size({}, true), 1u);
}

TEST_F(AddrManTest, OthersAreToldAShareOfTheGoodOnes)
{
    // The even half was seen an hour ago; the odd half is 31 days old and thus past the limit of
    // 30.
    for (int i = 0; i < 100; ++i) {
        m_addrman.Add(
            {Address(tinyformat::formatString("%d.1.1.1:7", 20 + i), i % 2 == 0 ? NOW - 1h : NOW - 31 * 24h)},
            Source(tinyformat::formatString("80.%d.1.1", i).c_str()));
    }
    const size_t size = m_addrman.Size();
    // A few addresses may lose their place to another, so the exact number is left open.
    EXPECT_GT(size, 95u);
    // The share is taken from all entries, including bad ones, and rounded down: 98 entries would
    // give 22. A zero count sets no maximum.
    EXPECT_EQ(m_addrman.GetAddr(0, 23, {}).size(), size * 23 / 100);
    EXPECT_EQ(m_addrman.GetAddr(5, 23, {}).size(), 5u);
    // Unfiltered, the bad ones are told too, and a share above 100 percent gives no more than
    // everything.
    EXPECT_EQ(m_addrman.GetAddr(0, 250, {}, /*filtered=*/false).size(), size);
    EXPECT_TRUE(m_addrman.GetAddr(0, 0, NET_IPV6).empty());
    // Zero for both count and share means no limit, so all the good ones come back.
    const auto good = m_addrman.GetAddr(0, 0, NET_IPV4);
    EXPECT_LE(good.size(), 50u);
    EXPECT_GT(good.size(), 45u);
    EXPECT_TRUE(std::ranges::all_of(good, [](const CAddress& a) { return a.nLastSeen == NOW - 1h; }));
}

TEST_F(AddrManTest, FalseAddressesDoNotHideTheNodesThatWeMet)
{
    const CAddress called_us{Address("25.1.1.1:7")};
    // The second time the address reports itself, which counts as having met it even though it
    // never reaches the tried table.
    for (const CNetAddr& source : {Source("80.5.1.1"), CNetAddr{called_us}})
        m_addrman.Add({called_us}, source);
    std::set<CService> met{called_us};
    for (const char* text : {"26.1.1.1:7", "27.1.1.1:7"}) {
        m_addrman.Add({Address(text)}, Source("80.5.1.1"));
        ASSERT_TRUE(m_addrman.Good(Address(text)));
        met.insert(Address(text));
    }
    // A flood of addresses that we never met, from ten source groups.
    for (int i = 0; i < 1'000; ++i) {
        m_addrman.Add({Address(tinyformat::formatString("24.%d.%d.1:7", i / 250, i % 250))},
                      Source(tinyformat::formatString("80.%d.1.1", i % 10).c_str()));
    }
    // Met nodes get up to half of the answer: two of four, but of ten only the three that exist.
    for (const auto& [wanted, expected] : {std::pair{10, 3}, {4, 2}}) {
        const auto told = m_addrman.GetAddr(wanted, 23, {});
        const std::set<CService> services(told.begin(), told.end());
        // The set drops repeats, so the full count shows that no address was told twice.
        EXPECT_EQ(services.size(), static_cast<size_t>(wanted));
        EXPECT_EQ(std::ranges::count_if(services, [&](const CService& s) { return met.contains(s); }),
                  expected);
    }
}

// ---- The stored form ----

class StoredTablesTest : public AddrManTest
{
protected:
    StoredTablesTest()
    {
        for (int i = 0; i < 300; ++i) {
            const CAddress address{Address(tinyformat::formatString("%d.%d.1.1:7", 20 + i % 50, i))};
            m_addrman.Add({address}, Source(tinyformat::formatString("80.%d.1.1", i % 7).c_str()));
            // Moves every third address on, so that both tables have content to be stored.
            if (i % 3 == 0) m_addrman.Good(address);
        }
        m_stream << m_addrman;
    }

    // What reading says of the stream, with bytes replaced.
    std::string ReadingError(size_t position, std::vector<unsigned char> bytes) const
    {
        // Works on a copy, so one test can damage the stream in several ways. The bytes overwrite
        // what is there and the length stays the same.
        DataStream changed{m_stream};
        std::ranges::copy(bytes, changed.begin() + position);
        // A new manager for each attempt, since a failed read may leave it half filled.
        AddrMan read{m_groups, true, 1};
        try {
            changed >> read;
            return "";
        } catch (const std::ios_base::failure& e) {
            return e.what();
        }
    }

    DataStream m_stream;
};

TEST_F(StoredTablesTest, TablesComeBackAsTheyWere)
{
    AddrMan read{m_groups, /*deterministic=*/false, 1}; // the key comes with the tables
    // Reading consumes the stream, so the shared one is left alone.
    DataStream copy{m_stream};
    copy >> read;
    EXPECT_TRUE(copy.empty());
    for (const bool tried : {false, true}) {
        const auto before = m_addrman.GetEntries(tried);
        const auto after = read.GetEntries(tried);
        ASSERT_EQ(before.size(), after.size());
        for (size_t i = 0; i < before.size(); ++i) {
            // Includes bucket and place, which agree only if the reader took over the stored key.
            EXPECT_EQ(before[i].second, after[i].second);
            EXPECT_EQ(static_cast<const CAddress&>(before[i].first), after[i].first);
            EXPECT_EQ(before[i].first.addrSource, after[i].first.addrSource);
            EXPECT_EQ(before[i].first.nLastSuccess, after[i].first.nLastSuccess);
        }
    }
}

TEST_F(StoredTablesTest, DamageIsToldFromAnotherVersion)
{
    // The first byte is the format, the second 32 plus the oldest format whose readers still
    // understand it. So 36 stands for 4, which can be read even though format 9 is unknown, and 37
    // stands for 5, which cannot.
    EXPECT_EQ(ReadingError(0, {9, 36}), "");
    EXPECT_THAT(ReadingError(0, {9, 37}),
                HasSubstr("Unsupported format of addrman database: 9. It is compatible with formats >=5, but "
                          "the maximum supported by this version of Quorvane Core is 4."));
    EXPECT_THAT(ReadingError(0, {4, 31}),
                HasSubstr("The compat value (31) is lower than the expected minimum value 32."));
    // The two format bytes and the 32 of the key put the count of new entries at 34. Its lowest
    // byte comes first: 1 + 65,536 = 65,537.
    EXPECT_THAT(ReadingError(34, {1, 0, 1, 0}), HasSubstr("nNew=65537, should be in [0, 65536]"));
    // The next count follows four bytes later and is signed, so all bits set read as -1.
    EXPECT_THAT(ReadingError(38, {255, 255, 255, 255}), HasSubstr("nTried=-1, should be in [0, 16384]"));
    EXPECT_THAT(ReadingError(2, std::vector<unsigned char>(32)), HasSubstr("failed with code -16"));
    EXPECT_THAT(ReadingError(42, {0, 4, 0, 0x41}), HasSubstr("end of data")); // more buckets than there are
}

} // namespace
