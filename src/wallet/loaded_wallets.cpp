/*
 * Keeps the list of loaded wallets in a WalletContext and follows a wallet from loading to the
 * closing of its file. RegisterWallet lists it under the context's mutex; UnregisterWallet takes
 * it out and enters its path in a process-wide set. The path leaves that set when ReleaseWallet
 * has deleted the wallet, which wakes whoever waits for the file. Other functions edit the
 * "wallet" setting, a JSON array of names to load on startup, and flush databases that have been
 * quiet for a while.
 */
#include "wallet/loaded_wallets.h"

#include "interfaces/chain_interface.h"
#include "util/steady_time.h"
#include "util/utf8.h"
#include "wallet/db/database.h"
#include "wallet/wallet.h"
#include "wallet/wallet_files.h"
#include "json/univalue.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <set>
#include <utility>

namespace fs = std::filesystem;

namespace wallet {

namespace {

// The paths of wallets that are no longer loaded, but still in somebody's hands.
class LeavingWallets
{
public:
    void Add(const fs::path& path)
    {
        const UniqueLock lock{m_mutex};
        m_paths.insert(path);
    }
    void Remove(const fs::path& path)
    {
        {
            const UniqueLock lock{m_mutex};
            if (m_paths.erase(path) == 0) return;
        }
        m_removed.notify_all();
    }
    void WaitFor(const fs::path& path)
    {
        UniqueLock lock{m_mutex};
        // Several threads may wait here for different paths, hence notify_all above and a check of
        // one's own path. A path that was not added passes at once.
        m_removed.wait(lock, [&]() REQUIRES(m_mutex) { return !m_paths.contains(path); });
    }

private:
    Mutex m_mutex;
    std::condition_variable m_removed;
    std::set<fs::path> m_paths GUARDED_BY(m_mutex);
};

LeavingWallets& Leaving()
{
    static LeavingWallets leaving;
    return leaving;
}

bool NamesWallet(const UniValue& entry, const std::string& name)
{
    return entry.IsString() && IsSameWallet(entry.get_str(), name);
}

} // namespace

std::vector<WalletRef> ListLoadedWallets(const WalletContext& context)
{
    const UniqueLock lock{context.mutex};
    return context.wallets;
}

// Tries the exact name first and then the path that the name resolves to, so a wallet loaded under
// another spelling is found too. Each search takes the mutex for itself; it is free while the path
// is resolved.
WalletRef FindLoadedWallet(const WalletContext& context, std::string_view name)
{
    const auto find = [&](const auto& value, auto projection) {
        const UniqueLock lock{context.mutex};
        const auto found = std::ranges::find(context.wallets, value, projection);
        return found == context.wallets.end() ? nullptr : *found;
    };
    if (const WalletRef wallet = find(name, &CWallet::GetName)) return wallet;
    const util::Outcome<fs::path> path = ResolveWalletPath(std::string{name});
    return path ? find(*path, [](const WalletRef& wallet) { return PathOfWallet(*wallet); }) : nullptr;
}

// Sets the count in every case, so that a caller who gets null can tell no wallet (0) from several
// (2 or more).
WalletRef GetSoleWallet(const WalletContext& context, size_t& count)
{
    const UniqueLock lock{context.mutex};
    count = context.wallets.size();
    return count == 1 ? context.wallets.front() : nullptr;
}

bool RegisterWallet(WalletContext& context, const WalletRef& wallet)
{
    {
        const UniqueLock lock{context.mutex};
        if (std::ranges::find(context.wallets, wallet) != context.wallets.end()) return false;
        context.wallets.push_back(wallet);
    }
    // From now on it may hold what the user adds.
    if (WalletBatch batch{wallet->Database()}; batch.HasDueRecord(record_type::MIGRATION_DUE)) {
        // With the record left in, the next migration that wants this name would take the wallet
        // for a leftover and remove it.
        batch.EraseDueRecord(record_type::MIGRATION_DUE);
    }
    wallet->ConnectKeyManagerSignals();
    wallet->NotifyAddressSupplyChanged();
    return true;
}

void AnnounceLoadedWallet(WalletContext& context, const WalletRef& wallet)
{
    // Held during the calls, so that no handler can take its function out of the list while it
    // runs.
    const UniqueLock lock{context.mutex};
    for (const LoadWalletFunction& function : context.load_functions) function(wallet);
}

std::unique_ptr<interfaces::Handler> HandleLoadWallet(WalletContext& context, LoadWalletFunction function)
{
    const UniqueLock lock{context.mutex};
    // The iterator is kept for the later erase, so it must stay valid while other functions come
    // and go, as in a std::list. The context must outlive the handler.
    const auto entry = context.load_functions.insert(context.load_functions.end(), std::move(function));
    return common::NewCleanupHandler([&context, entry] {
        const UniqueLock lock{context.mutex};
        context.load_functions.erase(entry);
    });
}

bool UnregisterWallet(WalletContext& context, const WalletRef& wallet, std::optional<bool> load_on_start,
                      std::vector<bilingual_str>& warnings)
{
    {
        // The window and a call may close it at the same time.
        const UniqueLock lock{wallet->m_wallet_mutex};
        wallet->DetachFromChain();
    }
    // The blocks that it has seen may be pruned while it is away.
    if (context.chain) {
        wallet->stateFlushed(ChainstateRole::NORMAL, {});
        wallet->StoreNextResend();
    }
    {
        const UniqueLock lock{context.mutex};
        // Of two threads that close the wallet together, only the one that erases it goes on; the
        // other gets false.
        if (std::erase(context.wallets, wallet) == 0) return false;
        // Under the same lock as the erase: whoever no longer finds the wallet in the list already
        // finds its path among the leaving ones.
        Leaving().Add(PathOfWallet(*wallet));
    }
    wallet->NotifyUnload();
    if (context.chain) {
        UpdateLoadOnStartupSetting(*context.chain, wallet->GetName(), load_on_start, warnings);
    }
    return true;
}

void WaitForWalletRelease(WalletRef&& wallet)
{
    const fs::path path = PathOfWallet(*wallet);
    // The caller's reference still keeps the wallet alive, so its release cannot have come before
    // this entry. UnregisterWallet may have added the path already; the set holds it once.
    Leaving().Add(path);
    // Moved out, so that nothing of the caller's is left.
    WalletRef{std::move(wallet)}.reset();
    // Returns after ReleaseWallet has run, thus when every other holder has let go. A thread that
    // keeps a second reference of its own would wait forever.
    Leaving().WaitFor(path);
}

void WaitForLeavingWallet(const std::string& name)
{
    if (const util::Outcome<fs::path> path = ResolveWalletPath(name)) Leaving().WaitFor(*path);
}

void ReleaseWallet(CWallet* wallet)
{
    const fs::path path = PathOfWallet(*wallet);
    wallet->WalletLogPrintf("Releasing wallet %s..\n", wallet->GetName());
    wallet->FlushDatabase();
    delete wallet;
    // Last, since a waiter may open the file as soon as the path is out.
    Leaving().Remove(path);
}

bool HasWalletSetting(interfaces::Chain& chain, const std::string& name)
{
    const UniValue names = chain.getRwSetting("wallet");
    return names.IsArray() && std::ranges::any_of(names.get_array(), [&](const UniValue& entry) {
               return NamesWallet(entry, name);
           });
}

bool AddWalletSetting(interfaces::Chain& chain, const std::string& name)
{
    // The settings are JSON.
    if (!IsValidUtf8(name)) return false;
    return chain.updateRwSetting("wallet", [&](UniValue& value) -> std::optional<interfaces::SettingsAction> {
        if (!value.IsArray()) value = UniValue::Array();
        const auto& names = value.get_array();
        if (std::ranges::any_of(names, [&](const UniValue& entry) { return NamesWallet(entry, name); })) {
            return interfaces::SettingsAction::SKIP_WRITE;
        }
        value.Append(name);
        return interfaces::SettingsAction::WRITE;
    });
}

bool RemoveWalletSetting(interfaces::Chain& chain, const std::string& name)
{
    return chain.updateRwSetting("wallet", [&](UniValue& value) -> std::optional<interfaces::SettingsAction> {
        if (!value.IsArray()) return interfaces::SettingsAction::SKIP_WRITE;
        // Collects what stays, so that repeated entries for the wallet all go: ["a", "b", "a"]
        // without "a" becomes ["b"]. When the sizes agree nothing matched, and nothing is written.
        UniValue kept = UniValue::Array();
        for (const UniValue& entry : value.get_array()) {
            if (!NamesWallet(entry, name)) kept.Append(entry);
        }
        if (kept.size() == value.size()) return interfaces::SettingsAction::SKIP_WRITE;
        value = std::move(kept);
        return interfaces::SettingsAction::WRITE;
    });
}

void UpdateLoadOnStartupSetting(interfaces::Chain& chain, const std::string& name,
                                std::optional<bool> load_on_start, std::vector<bilingual_str>& warnings)
{
    if (!load_on_start) return;
    if (*load_on_start && !AddWalletSetting(chain, name)) {
        warnings.push_back(
            TranslatedLiteralToBilingual(Tr("Wallet load on startup setting could not be updated, so wallet "
                                            "may not be loaded next node startup.")));
    }
    if (!*load_on_start && !RemoveWalletSetting(chain, name)) {
        warnings.push_back(
            TranslatedLiteralToBilingual(Tr("Wallet load on startup setting could not be updated, so wallet "
                                            "may still be loaded next node startup.")));
    }
}

void FlushWalletsWhenIdle(const WalletContext& context)
{
    static std::atomic_flag running;
    if (running.test_and_set()) return;
    for (const WalletRef& wallet : ListLoadedWallets(context)) {
        WalletDatabase& database = wallet->Database();
        const uint32_t count = database.m_update_count;
        if (database.m_last_seen_count != count) {
            database.m_last_seen_count = count;
            database.m_last_update_time = SteadySecondsNow().count();
        }
        // Idle means two seconds without a new update seen here. If the count is found to have
        // gone from 5 to 7 at second 100, a call at 101 does nothing and one at 102 flushes. A
        // flush that fails leaves the last flushed count alone, so the next call tries again.
        const bool idle = SteadySecondsNow().count() - database.m_last_update_time >= 2;
        if (database.m_last_flushed_count != count && idle && database.PeriodicFlush()) {
            database.m_last_flushed_count = count;
        }
    }
    running.clear();
}

} // namespace wallet
