/*
 * Checks the address book as a whole wallet offers it, together with wallet flags and locked
 * coins. Events are collected in heard and records are compared before and after a call, while
 * FailWrite(n) lets the n-th write from then on fail. The rule behind the failure tests is that
 * memory and records change together or not at all.
 */
#include "script/p2qr_scripts.h"
#include "test/unit/wallet/test_wallet.h"
#include "wallet/address_handout.h"

#include <tuple>

namespace wallet {
namespace {

class AddressBookOfWallet : public WalletTest
{
protected:
    using Heard = std::tuple<std::string, bool, AddressPurpose, ChangeType>;

    // The listener is connected before the body of a test runs, so heard holds the events from the
    // first one on, in their order.
    AddressBookOfWallet()
    {
        wallet->NotifyAddressBookEdited.connect(
            [this](const TxDestination&, const std::string& label, bool is_mine, AddressPurpose purpose,
                   ChangeType change) { heard.emplace_back(label, is_mine, purpose, change); });
    }

    const TxDestination friend_address = PKHash{Blob160{}};
    std::vector<Heard> heard;
};

TEST_F(AddressBookOfWallet, ALabelMakesChangeAnAddressLikeOthers)
{
    const TxDestination change = *wallet->NewChangeDestination(OutputType::BECH32);
    // The mark alone makes no entry, so the lookup below gives null. It is kept all the same and
    // shows as soon as a label is stored.
    wallet->LoadAddressUsedMark(change);
    const UniqueLock lock{wallet->m_wallet_mutex};
    EXPECT_EQ(wallet->LookupAddressBookEntry(change), nullptr);
    // Without a purpose the wallet picks one by ownership: RECEIVE for its own change address,
    // SEND for the foreign one.
    EXPECT_TRUE(wallet->StoreAddressBookEntry(change, "mine", {}));
    EXPECT_TRUE(wallet->StoreAddressBookEntry(friend_address, "", {}));
    EXPECT_TRUE(wallet->StoreAddressBookEntry(friend_address, "friend", AddressPurpose::SEND));
    EXPECT_TRUE(wallet->LookupAddressBookEntry(change)->used);
    EXPECT_EQ(heard, (std::vector<Heard>{{"mine", true, AddressPurpose::RECEIVE, ChangeType::NEW},
                                         {"", false, AddressPurpose::SEND, ChangeType::NEW},
                                         {"friend", false, AddressPurpose::SEND, ChangeType::UPDATED}}));
    EXPECT_EQ(wallet->ListAddrBookLabels(AddressPurpose::SEND), std::set<std::string>{"friend"});
    EXPECT_EQ(wallet->ListAddrBookAddresses(CWallet::AddrBookFilter{.label = "mine"}), std::vector{change});
}

TEST_F(AddressBookOfWallet, OtherFormsOfAnAddressAreNoChangeEither)
{
    const uint256 program = wallet->GetNewP2QRDestination("")->program;
    const CScript change = *NewWrappedP2QRChangeScript(*wallet);
    const UniqueLock lock{wallet->m_wallet_mutex};
    // Both scripts are built from a program that was handed out as an address, so they are
    // payments to it. The wrapped script made for change stays change.
    EXPECT_FALSE(wallet->IsChangeScript(GetScriptForP2SHCarriedP2QR(program)));
    EXPECT_FALSE(wallet->IsChangeScript(GetScriptForP2QRTimeLock(program, {.lock_value = 5})));
    EXPECT_TRUE(wallet->IsChangeScript(change));
}

TEST_F(AddressBookOfWallet, OnlyForeignEntriesCanGoAndOnlyAsAWhole)
{
    const TxDestination own = *wallet->GetNewDestination(OutputType::BECH32, "own");
    EXPECT_FALSE(wallet->DelAddressBook(own));

    EXPECT_TRUE(wallet->StoreAddressBookEntry(friend_address, "friend", AddressPurpose::SEND));
    const auto before = store->records;
    // The deletion gets to its third write before it fails. That the records equal those from
    // before shows that the first two were taken back.
    store->FailWrite(3);
    EXPECT_FALSE(wallet->DelAddressBook(friend_address));
    EXPECT_EQ(store->records, before);
    EXPECT_EQ(wallet->GetAddressBook().count(friend_address), 1u);

    EXPECT_TRUE(wallet->DelAddressBook(friend_address));
    // Two records belong to the entry, though the deletion makes at least three writes.
    EXPECT_EQ(store->records.size(), before.size() - 2);
    EXPECT_EQ(wallet->GetAddressBook().count(friend_address), 0u);
    EXPECT_EQ(heard.back(), (Heard{"", false, AddressPurpose::SEND, ChangeType::DELETED}));
}

TEST_F(AddressBookOfWallet, WhatCouldNotBeStoredIsNotShown)
{
    const UniqueLock lock{wallet->m_wallet_mutex};
    EXPECT_TRUE(wallet->StoreAddressBookEntry(friend_address, "friend", AddressPurpose::SEND));
    const auto before = store->records;
    // The first write of the new entry goes through and the second fails. Neither the half that
    // was written nor the new purpose may remain, so "friend" is still listed under SEND.
    store->FailWrite(2);
    EXPECT_FALSE(wallet->StoreAddressBookEntry(friend_address, "foe", AddressPurpose::REFUND));
    EXPECT_EQ(store->records, before);
    EXPECT_EQ(wallet->ListAddrBookLabels(AddressPurpose::SEND), std::set<std::string>{"friend"});

    store->FailWrite(1);
    // A flag that could not be stored is reported by an exception and must not be set in memory
    // either.
    EXPECT_THROW(wallet->SetWalletFlag(WALLET_FLAG_AVOID_REUSE), std::runtime_error);
    EXPECT_FALSE(wallet->IsWalletFlagSet(WALLET_FLAG_AVOID_REUSE));
}

TEST_F(AddressBookOfWallet, LocksLiveAsLongAsTheirRecords)
{
    const COutPoint stored = ForeignCoin();
    const COutPoint passing = ForeignCoin();
    const UniqueLock lock{wallet->m_wallet_mutex};
    const size_t records = store->records.size();
    WalletBatch batch{wallet->Database()};
    store->FailWrite(1);
    EXPECT_FALSE(wallet->LockOutput(stored, &batch));
    EXPECT_FALSE(wallet->IsOutputLocked(stored));
    // A lock taken with a batch gets a record, one taken without lives in memory alone. Two locks
    // thus add one record.
    EXPECT_TRUE(wallet->LockOutput(stored, &batch));
    EXPECT_TRUE(wallet->LockOutput(passing));
    EXPECT_EQ(store->records.size(), records + 1);
    store->FailWrite(1);
    EXPECT_FALSE(wallet->UnlockOutput(stored, &batch));
    // If the record of one lock cannot be erased, both locks stay, also the one that has no
    // record.
    store->FailWrite(1);
    EXPECT_FALSE(wallet->UnlockAllOutputs());
    EXPECT_EQ(wallet->ListLockedOutputs().size(), 2u);
    EXPECT_TRUE(wallet->UnlockAllOutputs());
    // Unlocking a coin that is no longer locked succeeds.
    EXPECT_TRUE(wallet->UnlockOutput(passing, &batch));
    EXPECT_EQ(store->records.size(), records);
}

} // namespace
} // namespace wallet
