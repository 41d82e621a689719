/*
 * Checks that the wallet's key managers and what is stored about them stay in step. The tests set
 * up, import, move and deactivate managers, make a chosen write or the commit fail, and then look
 * at the wallet both in memory and after Reload. After a failure nothing may be left in either
 * place, so that the same step can simply be repeated. The tests at the end apply this to single
 * addresses: one that was not kept is lent again, and one whose key could not be stored is not
 * shown.
 */
#include "stored_wallet.h"

#include "script/descriptor/descriptor.h"
#include "test/unit/script/signing/known_keys.h"
#include "wallet/address_handout.h"

#include <stdexcept>

namespace wallet {

namespace {

// The types for which a new wallet sets up descriptor managers. P2QR is not among them, and asking
// for a plain destination of that type gives an error.
constexpr std::array TYPES{OutputType::LEGACY, OutputType::P2SH_SEGWIT, OutputType::BECH32,
                           OutputType::BECH32M};

} // namespace

class WalletKeyManagers : public StoredWallet
{
protected:
    std::set<uint256> ActiveIds(bool internal)
    {
        const UniqueLock lock{wallet->m_wallet_mutex};
        std::set<uint256> ids;
        for (const OutputType type : TYPES) {
            const ScriptPubKeyMan* manager = wallet->ActiveKeyManagerFor(type, internal);
            // A type without an active manager adds nothing, and a manager that serves several
            // types counts once, so four ids mean four different managers.
            if (manager) ids.insert(manager->ManagerId());
        }
        return ids;
    }

    DescriptorScriptPubKeyMan* Import(const std::string& text, const std::string& label = "")
    {
        FlatSigningProvider keys;
        std::string error;
        auto descriptors = ParseDescriptorString(text, keys, error);
        EXPECT_EQ(descriptors.size(), 1) << error;
        // The large number is the creation time, which BirthTime has to give back later. The
        // result is null when the descriptor could not be stored.
        return wallet->AddWalletDescriptor({std::move(descriptors.at(0)), 1'600'000'000, 0, 1, 0}, keys,
                                           label, false);
    }
};

TEST_F(WalletKeyManagers, ANewWalletHasOnesForAllTypesFromOneTransaction)
{
    const int commits = store->commits;
    wallet->SetupDescriptorScriptPubKeyMans();
    // Four types on two sides make eight managers, all stored by a single commit, so a failure
    // cannot leave only some of them.
    EXPECT_EQ(store->commits, commits + 1);
    const std::set<uint256> external = ActiveIds(false);
    const std::set<uint256> internal = ActiveIds(true);
    EXPECT_EQ(external.size(), 4);
    EXPECT_EQ(internal.size(), 4);
    std::vector<TxDestination> addresses;
    for (const OutputType type : TYPES) addresses.push_back(NewAddress(type));

    Reload();
    EXPECT_EQ(ActiveIds(false), external);
    EXPECT_EQ(ActiveIds(true), internal);
    for (const TxDestination& address : addresses) EXPECT_TRUE(IsMine(address));
    // The position in each manager is stored as well: a reloaded wallet must not hand out an
    // address for the second time.
    for (size_t i = 0; i < TYPES.size(); ++i) EXPECT_NE(NewAddress(TYPES[i]), addresses[i]);
    EXPECT_EQ(OutcomeErrorText(wallet->GetNewDestination(OutputType::P2QR, "")).untranslated,
              "Error: No p2qr addresses available.");
}

TEST_F(WalletKeyManagers, OfALostTransactionNothingStays)
{
    store->refuse_commit = true;
    // All writes are accepted here and only the commit fails; the next attempt breaks off in the
    // middle instead.
    EXPECT_THROW(wallet->SetupDescriptorScriptPubKeyMans(), std::runtime_error);
    store->refuse_commit = false;
    // In the middle of the third manager.
    store->FailWrite(10);
    EXPECT_THROW(wallet->SetupDescriptorScriptPubKeyMans(), std::runtime_error);
    {
        const UniqueLock lock{wallet->m_wallet_mutex};
        // Managers that were already made in memory have to go together with the lost transaction,
        // along with the scripts they had registered.
        EXPECT_TRUE(wallet->AllKeyManagers().empty());
        EXPECT_EQ(wallet->KnownScriptCount(), 0);
    }
    EXPECT_FALSE(wallet->CanHandOutAddresses(false));
    wallet->SetupDescriptorScriptPubKeyMans();
    EXPECT_TRUE(wallet->CanHandOutAddresses(false));
    Reload();
}

TEST_F(WalletKeyManagers, OneThatChangesSidesStaysThere)
{
    wallet->SetupDescriptorScriptPubKeyMans();
    uint256 id;
    {
        const UniqueLock lock{wallet->m_wallet_mutex};
        id = wallet->ActiveKeyManagerFor(OutputType::BECH32, true)->ManagerId();
        // Activating the manager on the external side also has to take it off the internal one,
        // which then has none for this type.
        wallet->AddActiveScriptPubKeyMan(id, OutputType::BECH32, false);
    }
    // The first round checks the wallet in memory, the second what it reads back after a restart.
    for (int restarts = 0; restarts < 2; ++restarts) {
        {
            const UniqueLock lock{wallet->m_wallet_mutex};
            EXPECT_EQ(wallet->ActiveKeyManagerFor(OutputType::BECH32, false)->ManagerId(), id);
            EXPECT_EQ(wallet->ActiveKeyManagerFor(OutputType::BECH32, true), nullptr);
        }
        Reload();
    }
    // An id that is not the active one changes nothing, so addresses of this type are still
    // available afterwards.
    wallet->DeactivateScriptPubKeyMan(uint256{}, OutputType::BECH32, false);
    EXPECT_TRUE(wallet->GetNewDestination(OutputType::BECH32, ""));
    wallet->DeactivateScriptPubKeyMan(id, OutputType::BECH32, false);
    EXPECT_FALSE(wallet->GetNewDestination(OutputType::BECH32, ""));
}

TEST_F(WalletKeyManagers, AnImportedDescriptorCanBeImportedAgainAfterAFailure)
{
    const TxDestination address = PKHash{KnownPubKey(1)};
    const std::string text = "pkh(cMahea7zqjxrtgAbB7LSGbcQUr1uX1ojuat9jZodMN87JcbXMTcA)";
    store->refuse_commit = true;
    EXPECT_FALSE(Import(text, "label"));
    EXPECT_FALSE(IsMine(address));
    store->refuse_commit = false;
    // Key, descriptor, flags, purpose and name.
    for (int write = 1; write <= 5; ++write) {
        store->FailWrite(write);
        EXPECT_FALSE(Import(text, "label"));
        EXPECT_FALSE(IsMine(address));
    }
    ASSERT_TRUE(Import(text, "label"));
    // Importing again returns the manager that is already there, and the stored wallet then has
    // just one descriptor for the script.
    EXPECT_EQ(Import(text, "label"), Import(text, "label"));
    EXPECT_EQ(wallet->BirthTime(), 1'600'000'000);

    Reload();
    const UniqueLock lock{wallet->m_wallet_mutex};
    EXPECT_EQ(wallet->IsMineDestination(address), ISMINE_SPENDABLE);
    EXPECT_TRUE(wallet->GetKey(KnownPubKey(1).ComputeKeyId()));
    EXPECT_EQ(wallet->LookupAddressBookEntry(address)->label, "label");
    EXPECT_EQ(wallet->DescriptorsForScript(ScriptForDestination(address)).size(), 1);
}

// As a damaged file may have it.
TEST_F(WalletKeyManagers, AnActiveOneWithoutAddressesOfOneTypeIsNeitherInternalNorExternal)
{
    const ScriptPubKeyMan* manager = Import("combo(cMahea7zqjxrtgAbB7LSGbcQUr1uX1ojuat9jZodMN87JcbXMTcA)");
    ASSERT_TRUE(manager);
    // This marks the manager as active in the way a loaded record does. A combo descriptor covers
    // several address types at once, so it has no single type by which a side could be told.
    wallet->LoadActiveScriptPubKeyMan(manager->ManagerId(), OutputType::LEGACY, /*internal=*/true);
    const UniqueLock lock{wallet->m_wallet_mutex};
    EXPECT_EQ(wallet->IsInternalScriptPubKeyMan(*manager), std::nullopt);
    EXPECT_FALSE(wallet->NewChangeDestination(OutputType::LEGACY));
}

// ---- Addresses ----

TEST_F(WalletKeyManagers, AnAddressThatWasNotKeptIsLentAgain)
{
    wallet->SetupDescriptorScriptPubKeyMans();
    const UniqueLock lock{wallet->m_wallet_mutex};
    TxDestination lent;
    {
        // The reservation ends with the block without being kept, which gives its address back.
        // Until then a second Reserve returns the same address.
        AddressReservation reservation{*wallet, OutputType::BECH32};
        lent = *reservation.Reserve(true);
        EXPECT_EQ(*reservation.Reserve(true), lent);
    }
    // The returned address is the next one handed out. This time it is used up, so the call after
    // it gives another.
    EXPECT_EQ(*wallet->NewChangeDestination(OutputType::BECH32), lent);
    EXPECT_NE(*wallet->NewChangeDestination(OutputType::BECH32), lent);
    EXPECT_TRUE(wallet->IsChangeScript(ScriptForDestination(lent)));
    EXPECT_FALSE(wallet->IsChangeScript(ScriptForDestination(NewAddress())));
}

TEST_F(WalletKeyManagers, NobodyIsShownAP2QRAddressWhoseKeyIsLost)
{
    store->refuse_commit = true;
    // The key is committed before the address is returned. When that fails the caller gets an
    // error instead of an address, and no label is left in the address book.
    EXPECT_EQ(
        OutcomeErrorText(wallet->GetNewP2QRDestination("label")).untranslated,
        "Error: Failed to write ZEMT P2QR key to wallet database. Is the disk full, or was the wallet's "
        "file moved or replaced?");
    EXPECT_FALSE(wallet->GetNewP2QRTimeLockDestination(false, 100, "label"));
    {
        const UniqueLock lock{wallet->m_wallet_mutex};
        EXPECT_TRUE(wallet->ListAddrBookLabels(std::nullopt).empty());
    }
    store->refuse_commit = false;
    const auto address = wallet->GetNewP2QRDestination("label");
    // With true the lock is a time in Unix seconds; the false above makes 100 a block height.
    const auto locked = wallet->GetNewP2QRTimeLockDestination(true, 1'700'000'000, "label");
    Reload();
    EXPECT_TRUE(IsMine(*address));
    EXPECT_TRUE(IsMine(*locked));
}

} // namespace wallet
