/*
 * Checks prevector, a sequence that keeps up to 28 bytes within itself here and allocates memory
 * beyond that. One test follows its capacity through insertions, resizes and copies, and one its
 * ordering. The last applies the same random operations to it and to a std::vector, and the two
 * must agree after every step.
 */
#include "util/prevector.h"

#include <gtest/gtest.h>

#include <numeric>
#include <random>
#include <vector>

namespace {

using Sequence = prevector<28, unsigned char>;

Sequence Counting(unsigned count)
{
    Sequence sequence(count);
    std::iota(sequence.begin(), sequence.end(), 1);
    return sequence;
}

TEST(Prevector, OnlyInsertionGrowsWithRoomToSpare)
{
    Sequence sequence = Counting(28);
    EXPECT_EQ(sequence.allocated_memory(), 0U);
    sequence.push_back(29);
    EXPECT_EQ(sequence, Counting(29));
    // 29 bytes no longer fit inside, and the insertion leaves room for half as many again: 29 + 14
    // = 43. The resize below takes exactly 40.
    EXPECT_EQ(sequence.capacity(), 43U);

    Sequence resized = Counting(10);
    resized.resize(40);
    EXPECT_EQ(resized.capacity(), 40U);
    EXPECT_EQ(std::count(resized.begin() + 10, resized.end(), 0), 30);
    resized.resize(10);
    EXPECT_EQ(resized.capacity(), 40U);
    EXPECT_EQ(resized, Counting(10));
    EXPECT_EQ(Sequence{resized}.allocated_memory(), 0U);

    resized = Counting(5);
    EXPECT_EQ(resized.size(), 5U);
    // The cast makes the temporary a const lvalue, so this is the copy assignment and not the
    // move.
    resized = static_cast<const Sequence&>(Counting(50));
    EXPECT_EQ(resized.capacity(), 50U);
    resized.resize(3);
    resized.shrink_to_fit();
    EXPECT_EQ(resized.allocated_memory(), 0U);
    EXPECT_EQ(resized, Counting(3));
}

TEST(Prevector, ShorterSequencesComeFirst)
{
    // Size is compared before content, so {1} comes before {0, 0} though its first byte is
    // greater.
    const Sequence one{1}, zeros{0, 0}, zero_one{0, 1}, zero_two{0, 2};
    EXPECT_LT(one, zeros);
    EXPECT_LT(zero_one, zero_two);
    EXPECT_EQ(zero_one <=> Sequence{zero_one}, std::strong_ordering::equal);
}

TEST(Prevector, BehavesLikeAVector)
{
    std::mt19937 random{3};
    Sequence sequence;
    std::vector<unsigned char> model;
    for (int step = 0; step < 20'000; ++step) {
        // position may equal the size: the end is a valid place to insert, and erasing from there
        // to the end removes nothing.
        const size_t position = random() % (model.size() + 1);
        const auto value = static_cast<unsigned char>(random());
        switch (random() % 8) {
        case 0:
        case 1:
            sequence.insert(sequence.begin() + position, value);
            model.insert(model.begin() + position, value);
            break;
        case 2: {
            const std::vector<unsigned char> range(random() % 20, value);
            sequence.insert(sequence.begin() + position, range.begin(), range.end());
            model.insert(model.begin() + position, range.begin(), range.end());
            break;
        }
        case 3:
            sequence.erase(sequence.begin() + position, sequence.end());
            model.erase(model.begin() + position, model.end());
            break;
        case 4:
            if (position == model.size()) break;
            sequence.erase(sequence.begin() + position);
            model.erase(model.begin() + position);
            break;
        case 5:
            sequence.resize(position + 5);
            model.resize(position + 5);
            break;
        case 6: sequence.shrink_to_fit(); break;
        case 7: {
            // The content goes through copy, move and swap and ends where it began, so the model
            // has no step here. sequence is assigned to right after it was moved from, which must
            // work.
            Sequence copy = sequence;
            Sequence moved = std::move(sequence);
            sequence = copy;
            copy = std::move(moved);
            sequence.swap(copy);
            break;
        }
        }
        ASSERT_TRUE(std::equal(sequence.begin(), sequence.end(), model.begin(), model.end())) << step;
    }
}

} // namespace
