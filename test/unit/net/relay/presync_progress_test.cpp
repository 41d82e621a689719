/*
 * Checks when the progress of header presync is worth reporting: an update makes news if its peer
 * then leads by work and is still in the first phase, and TakeNews hands it out once.
 */
#include "net/relay/presync_progress.h"

#include <gtest/gtest.h>

namespace {

HeadersPresyncStats FirstPhase(uint64_t work, int64_t height)
{
    return {arith_uint256{work}, HeadersPresyncStats::Position{height, 1'700'000'000}};
}

} // namespace

class PresyncProgressTest : public testing::Test
{
protected:
    // The height that is news, or -1.
    int64_t News()
    {
        const auto news = m_progress.TakeNews();
        return news ? news->position->height : -1;
    }

    HeadersPresyncProgress m_progress;
};

TEST_F(PresyncProgressTest, OnlyTheLeaderMakesNews)
{
    EXPECT_EQ(News(), -1);
    m_progress.Update(1, FirstPhase(100, 10));
    EXPECT_EQ(News(), 10);
    EXPECT_EQ(News(), -1);
    m_progress.Update(2, FirstPhase(90, 20));
    EXPECT_EQ(News(), -1);
    m_progress.Update(2, FirstPhase(110, 21));
    EXPECT_EQ(News(), 21);
    m_progress.Update(2, {arith_uint256{200}, {}}); // its second phase
    EXPECT_EQ(News(), -1);
}

TEST_F(PresyncProgressTest, WithoutTheLeaderTheNextOneFollows)
{
    m_progress.Update(1, FirstPhase(300, 30));
    m_progress.Update(2, FirstPhase(200, 20));
    m_progress.Update(3, FirstPhase(100, 10));
    // The news of peer 1 wasn't taken yet and goes with it. Peer 2 leads from here on with 200, so
    // 110 from peer 3 stays silent, while the step to 210 is news.
    m_progress.Forget(1);
    EXPECT_EQ(News(), -1); // nobody has come further
    m_progress.Update(3, FirstPhase(110, 11));
    EXPECT_EQ(News(), -1);
    m_progress.Update(2, FirstPhase(210, 21));
    EXPECT_EQ(News(), 21);
}
