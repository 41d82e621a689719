/*
 * Stands in for the wallet loader, with no wallets or files behind it. Creating a wallet and
 * listing the loaded ones are passed to functions that the test sets, and the list of databases is
 * plain data. Loading, restoring and migrating end in one fixed refusal. In the other direction, a
 * registered load callback is kept in `on_load`, through which a test can announce a wallet.
 */
#pragma once

#include "test/support/fake_wallet.h"

#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

// For tests of windows that open wallets. A test answers for it with functions.
class FakeWalletLoader : public interfaces::WalletLoader
{
public:
    using Result = util::Outcome<std::unique_ptr<interfaces::Wallet>>;

    std::function<Result(const std::string& name, const SecureText& passphrase, uint64_t flags)> create;
    std::vector<std::pair<std::string, std::string>> databases; // names and formats
    std::function<std::vector<std::unique_ptr<interfaces::Wallet>>()> loaded;
    LoadWalletFunction on_load;

    void registerRpcs() override {}
    bool verify() override { return true; }
    bool load() override { return true; }
    void start(CScheduler&) override {}
    void flush() override {}
    void stop() override {}
    void setMockTime(int64_t) override {}
    void schedulerMockForward(std::chrono::seconds) override {}

    Result createWallet(const std::string& name, const SecureText& passphrase, uint64_t flags,
                        std::vector<bilingual_str>&) override
    {
        // Calling an empty std::function would throw, so an unset `create` gives the refusal
        // instead. The vector of strings stays untouched either way.
        return create ? create(name, passphrase, flags) : Refusal();
    }
    Result loadWallet(const std::string&, std::vector<bilingual_str>&) override { return Refusal(); }
    std::string walletDir() override { return {}; }
    Result restoreWallet(const std::filesystem::path&, const std::string&,
                         std::vector<bilingual_str>&) override
    {
        return Refusal();
    }
    util::Outcome<interfaces::MigratedWalletInfo> migrateWallet(const std::string&,
                                                                const SecureText&) override
    {
        return Refusal();
    }
    bool isWalletEncrypted(const std::string&) override { return false; }
    std::vector<std::pair<std::string, std::string>> listWalletDatabases() override { return databases; }
    std::vector<std::unique_ptr<interfaces::Wallet>> loadedWallets() override
    {
        if (!loaded) return {};
        return loaded();
    }
    std::unique_ptr<interfaces::Handler> handleLoadWallet(LoadWalletFunction function) override
    {
        // There is one slot: a later registration replaces the earlier one, and the cleanup of
        // either empties it. The cleanup uses `this`, so the loader must still exist when it runs.
        on_load = std::move(function);
        return common::NewCleanupHandler([this] { on_load = nullptr; });
    }
    wallet::WalletContext* context() override { return nullptr; }

private:
    static bilingual_str Refusal() { return UntranslatedString("The fake loader cannot do this."); }
};
