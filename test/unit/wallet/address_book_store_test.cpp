/*
 * Runs the address book on fake keys and a fake record store, with no wallet around it. The tests
 * change entries and receive requests through a batch, let a transaction be aborted or a write
 * fail, and check that the book answers only what was really stored. The wallet mutex is held for
 * the whole of each test.
 */
#include "wallet/address_book_store.h"

#include "kernel/chain_selection.h"
#include "test/support/fake_wallet_keys.h"

#include <gtest/gtest.h>

namespace wallet {
namespace {

class AddressBookWithoutWallet : public testing::Test
{
protected:
    AddressBookWithoutWallet() { SelectChainParams(ChainType::REGTEST); }

    // The order of these members matters: the lock and the book refer to keys, so keys is built
    // first and destroyed last.
    FakeWalletKeys keys;
    const UniqueLock<RecursiveMutex> lock{keys.m_wallet_mutex};
    AddressBookStore book{keys};
    const TxDestination friend_address = PKHash{Blob160{}};
};

TEST_F(AddressBookWithoutWallet, ALostTransactionTakesItsEntriesAlong)
{
    ASSERT_TRUE(book.StoreAddressBookEntry(friend_address, "friend", AddressPurpose::SEND));
    int events = 0;
    book.NotifyAddressBookEdited.connect([&](auto&&...) { ++events; });
    // The first round aborts and keeps "friend". The second commits, so the label becomes "foe",
    // and as its purpose is REFUND, no label is left under SEND. Listeners hear of the commit
    // alone, which makes one event after both rounds.
    for (const bool stored : {false, true}) {
        WalletBatch batch{keys.Database()};
        ASSERT_TRUE(batch.TxnBegin());
        EXPECT_TRUE(book.StoreAddressBookEntryInBatch(batch, friend_address, "foe", AddressPurpose::REFUND));
        EXPECT_EQ(events, 0);
        EXPECT_TRUE(stored ? batch.TxnCommit() : batch.TxnAbort());
        EXPECT_EQ(book.ListAddrBookLabels(AddressPurpose::SEND).size(), stored ? 0 : 1);
        EXPECT_EQ(book.LookupAddressBookEntry(friend_address)->label, stored ? "foe" : "friend");
    }
    EXPECT_EQ(events, 1);
}

TEST_F(AddressBookWithoutWallet, OwnAddressesStayInAllTheirForms)
{
    WalletBatch batch{keys.Database()};
    const auto own = *keys.GetOrCreateP2QRKeyManager().NewDestination(batch);
    const ScriptHash wrapped{ScriptForDestination(own)};
    const CScript script = ScriptForDestination(wrapped);
    // The wrapped script counts as change until its inner address has an entry.
    EXPECT_TRUE(book.IsChangeScript(script));
    ASSERT_TRUE(book.StoreAddressBookEntry(own, "own", AddressPurpose::RECEIVE));
    EXPECT_FALSE(book.IsChangeScript(script));
    EXPECT_EQ(book.FindEntryOfAnyForm(wrapped)->label, "own");
    EXPECT_FALSE(book.DelAddressBook(own));
    EXPECT_TRUE(book.LookupAddressBookEntry(own));
}

TEST_F(AddressBookWithoutWallet, ReceiveRequestsAreKeptWithTheirRecords)
{
    const size_t records = keys.Store().records.size();
    WalletBatch batch{keys.Database()};
    // Lets the next write fail, and an erasure counts as one too. The write after it works again.
    keys.Store().FailWrite(1);
    EXPECT_FALSE(book.StoreReceiveRequest(batch, friend_address, "1", "request"));
    EXPECT_TRUE(book.ListReceiveRequests().empty());
    EXPECT_TRUE(book.StoreReceiveRequest(batch, friend_address, "1", "request"));
    keys.Store().FailWrite(1);
    EXPECT_FALSE(book.EraseReceiveRequest(batch, friend_address, "1"));
    EXPECT_EQ(book.ListReceiveRequests(), std::vector<std::string>{"request"});
    EXPECT_TRUE(book.EraseReceiveRequest(batch, friend_address, "1"));
    EXPECT_TRUE(book.ListReceiveRequests().empty());
    EXPECT_EQ(keys.Store().records.size(), records);
}

} // namespace
} // namespace wallet
