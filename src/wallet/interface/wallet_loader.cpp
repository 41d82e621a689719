/*
 * Gives the node one object through which it starts, flushes and stops its wallets, and through
 * which callers create, load, restore, migrate and list them. The loader owns a single
 * WalletContext, passes it to the wallet functions that do the work, and wraps the wallets they
 * return in interface handles. The context gets its chain and arguments in the constructor but its
 * scheduler only in start(), so whatever needs the scheduler has to come after that call.
 */
#include "rpc/framework/command_table.h"
#include "util/clock.h"
#include "util/paths.h"
#include "wallet/interface/wallet_handle.h"
#include "wallet/migration.h"
#include "wallet/rpc/wallet_management.h"
#include "wallet/start_and_stop.h"
#include "wallet/wallet.h"
#include "wallet/wallet_files.h"
#include "wallet/wallet_opening.h"

#include "system/scheduler.h"

#include <list>
#include <utility>

namespace wallet {

namespace {

class WalletLoaderImpl final : public interfaces::WalletLoader
{
public:
    // The context keeps plain pointers to both arguments, so they must outlive this object and the
    // unloading in its destructor.
    WalletLoaderImpl(interfaces::Chain& chain, ArgsManager& args)
    {
        m_context.chain = &chain;
        m_context.args = &args;
    }
    // This body runs before the members are destroyed, so the context is still whole while the
    // wallets unload.
    ~WalletLoaderImpl() override { UnloadAllWallets(m_context); }

    // ---- With the node ----

    void registerRpcs() override
    {
        // A second call would store and register the commands again, so this is meant to run once.
        for (const CRPCCommand& command : ListWalletRpcCommands()) {
            m_rpc_entries.push_back(command.WithContext(&m_context));
            m_rpc_handles.push_back(m_context.chain->registerRpcCommand(m_rpc_entries.back()));
        }
    }
    bool verify() override { return VerifyWallets(m_context); }
    bool load() override { return LoadStartupWallets(m_context); }
    void start(CScheduler& scheduler) override
    {
        // StartWallets() receives only the context, so the scheduler has to be in it first.
        m_context.scheduler = &scheduler;
        StartWallets(m_context);
    }
    void flush() override { FlushAllWallets(m_context); }
    void stop() override { CloseAllWallets(m_context); }
    void setMockTime(int64_t time) override { SetMockTime(time); }
    void schedulerMockForward(std::chrono::seconds delta) override
    {
        // NONFATAL_CHECK throws on a null scheduler instead of letting it be dereferenced.
        NONFATAL_CHECK(m_context.scheduler)->shiftTasksEarlier(delta);
    }

    // ---- Wallets by name ----

    util::Outcome<std::unique_ptr<interfaces::Wallet>>
    createWallet(const std::string& name, const SecureText& passphrase, uint64_t wallet_creation_flags,
                 std::vector<bilingual_str>& warnings) override
    {
        WalletDatabaseOptions options;
        ReadWalletDatabaseOptions(*m_context.args, options);
        // Set after the arguments are read, so that no configured option can replace what this
        // call demands.
        options.must_create = true;
        options.creation_flags = wallet_creation_flags;
        options.creation_passphrase = passphrase;
        WalletDatabaseStatus status;
        bilingual_str error;
        return HandleOr(
            error, CreateWallet(m_context, name, /*load_on_start=*/true, options, status, error, warnings));
    }
    util::Outcome<std::unique_ptr<interfaces::Wallet>>
    loadWallet(const std::string& name, std::vector<bilingual_str>& warnings) override
    {
        WalletDatabaseOptions options;
        ReadWalletDatabaseOptions(*m_context.args, options);
        options.must_exist = true;
        WalletDatabaseStatus status;
        bilingual_str error;
        return HandleOr(error, LoadWalletByName(m_context, name, /*load_on_start=*/true, options, status,
                                                error, warnings));
    }
    std::string walletDir() override { return PathToUtf8String(GetWalletDirectory()); }
    util::Outcome<std::unique_ptr<interfaces::Wallet>>
    restoreWallet(const std::filesystem::path& backup_file, const std::string& wallet_name,
                  std::vector<bilingual_str>& warnings) override
    {
        WalletDatabaseStatus status;
        bilingual_str error;
        return HandleOr(error, RestoreWalletFromBackup(m_context, backup_file, wallet_name,
                                                       /*load_on_start=*/true, status, error, warnings));
    }
    util::Outcome<interfaces::MigratedWalletInfo> migrateWallet(const std::string& name,
                                                                const SecureText& passphrase) override
    {
        auto migrated = MigrateWalletToDescriptors(name, passphrase, m_context);
        if (!migrated) return OutcomeErrorText(migrated);
        interfaces::MigratedWalletInfo info;
        // Only the main wallet comes back as a handle; the two companions are optional and are
        // reported by name.
        info.wallet = NewWalletHandle(m_context, migrated->wallet);
        if (migrated->watchonly_wallet) info.watchonly_name = migrated->watchonly_wallet->GetName();
        if (migrated->solvables_wallet) info.solvables_name = migrated->solvables_wallet->GetName();
        info.backup_path = migrated->backup_path;
        return info;
    }
    bool isWalletEncrypted(const std::string& wallet_name) override
    {
        // A loaded wallet answers from memory, and its database is not opened a second time.
        if (const WalletRef wallet = FindLoadedWallet(m_context, wallet_name)) return wallet->HasMasterKeys();
        WalletDatabaseOptions options;
        options.must_exist = true;
        WalletDatabaseStatus status;
        bilingual_str error;
        const auto database = OpenWalletDatabaseByName(wallet_name, options, status, error);
        // False means either no encryption keys or a database that did not open; the status and
        // the error text go no further.
        return database && WalletBatch{*database}.HasEncryptionKeys();
    }
    std::vector<std::pair<std::string, std::string>> listWalletDatabases() override
    {
        std::vector<std::pair<std::string, std::string>> listed;
        for (const auto& [path, format] : ListDatabases(GetWalletDirectory())) {
            listed.emplace_back(PathToUtf8String(path), format);
        }
        return listed;
    }
    std::vector<std::unique_ptr<interfaces::Wallet>> loadedWallets() override
    {
        std::vector<std::unique_ptr<interfaces::Wallet>> handles;
        for (const WalletRef& wallet : ListLoadedWallets(m_context)) {
            // Each call makes new handles, which belong to the caller.
            handles.push_back(NewWalletHandle(m_context, wallet));
        }
        return handles;
    }
    std::unique_ptr<interfaces::Handler> handleLoadWallet(LoadWalletFunction function) override
    {
        // The callback captures this object, so the returned handler must be released before the
        // loader goes.
        return HandleLoadWallet(m_context, [this, function = std::move(function)](const WalletRef& wallet) {
            function(NewWalletHandle(m_context, wallet));
        });
    }
    WalletContext* context() override { return &m_context; }

private:
    // The error has to be a reference: callers pass it next to the call that fills it, in an
    // unspecified order of evaluation, and it is read here only after that call has returned. A
    // copy could be taken too early.
    util::Outcome<std::unique_ptr<interfaces::Wallet>> HandleOr(const bilingual_str& error,
                                                                const WalletRef& wallet)
    {
        if (!wallet) return error;
        return NewWalletHandle(m_context, wallet);
    }

    // Members are destroyed in reverse order: the handlers go first, then the commands, then this
    // context, to which the commands point.
    WalletContext m_context;
    // The node refers to the commands, which must not move, until their handlers go.
    std::list<CRPCCommand> m_rpc_entries;
    std::vector<std::unique_ptr<interfaces::Handler>> m_rpc_handles;
};

} // namespace

std::unique_ptr<interfaces::WalletLoader> NewWalletLoader(interfaces::Chain& chain, ArgsManager& args)
{
    return std::make_unique<WalletLoaderImpl>(chain, args);
}

} // namespace wallet
