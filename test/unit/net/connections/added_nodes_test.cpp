/*
 * Checks a list of nodes whose Add refuses an entry if its text or the address it resolves to is
 * there already.
 */
#include "net/connections/added_nodes.h"

#include "net/name_lookup.h"

#include <gtest/gtest.h>

class AddedNodesTest : public testing::Test
{
protected:
    AddedNodes m_nodes{[](const std::string& text) { return LookupNumericService(text, 4321); }};
};

TEST_F(AddedNodesTest, AnEntryIsKnownByItsTextAndItsAddress)
{
    EXPECT_TRUE(m_nodes.IsEmpty());
    EXPECT_TRUE(m_nodes.Add({"1.2.3.4", false}));
    EXPECT_FALSE(m_nodes.Add({"1.2.3.4", true}));
    EXPECT_FALSE(m_nodes.Add({"1.2.3.4:4321", false}));
    EXPECT_TRUE(m_nodes.Add({"1.2.3.4:1", false}));
    EXPECT_TRUE(m_nodes.Add({"some.name", false}));
    EXPECT_TRUE(m_nodes.Add({"Some.name", false}));
    // Removal goes by the text alone, not by the address.
    EXPECT_FALSE(m_nodes.Remove("1.2.3.4:4321"));
    EXPECT_TRUE(m_nodes.Remove("1.2.3.4"));
    EXPECT_FALSE(m_nodes.Remove("1.2.3.4"));
    EXPECT_EQ(m_nodes.All().size(), 3u);
}

TEST_F(AddedNodesTest, AnAddressIsFoundAsItIsWritten)
{
    m_nodes.AddAll({"1.2.3.4", "5.6.7.8:99", "5.6.7.8:99"}, /*use_v2=*/true);
    // Unlike Add, AddAll keeps the repeated entry.
    EXPECT_EQ(m_nodes.All().size(), 3u);
    EXPECT_TRUE(m_nodes.Contains(LookupNumericService("1.2.3.4:77")));
    EXPECT_TRUE(m_nodes.Contains(LookupNumericService("5.6.7.8:99")));
    EXPECT_FALSE(m_nodes.Contains(LookupNumericService("5.6.7.8:98")));
}
