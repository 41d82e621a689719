/*
 * Opens, creates and describes wallets for the command line tool. LoadToolWallet opens an existing
 * database, wraps it with NewToolWallet and reads its records; CreateToolWallet prepares a new
 * database and lets MakeWallet build the wallet in it. Both write their failures to standard error
 * and return null, so a caller only has to test the pointer. PrintWalletInfo takes a wallet that
 * either of them returned.
 */
#include "wallet/tool/tool_wallet.h"

#include "util/format.h"
#include "util/version.h"
#include "wallet/record_loading.h"
#include "wallet/wallet.h"
#include "wallet/wallet_opening.h"

#include <iostream>
#include <stdexcept>
#include <utility>

namespace wallet {

namespace {

using tinyformat::formatString;

// The reason for a failure is written here, which is why the callers return null without another
// word.
std::unique_ptr<WalletDatabase> OpenDatabase(const std::filesystem::path& path,
                                             const WalletDatabaseOptions& options)
{
    WalletDatabaseStatus status;
    bilingual_str error;
    auto database = OpenWalletDatabase(path, options, status, error);
    if (!database) std::cerr << error.untranslated << '\n';
    return database;
}

// What the user has to know of the file; the wallet may still be usable.
std::string LoadStatusText(WalletLoadStatus status, const std::string& name)
{
    // Each text brings its own line end and OK gives an empty one, so the caller can print the
    // result without looking at it.
    switch (status) {
    case WalletLoadStatus::OK: return {};
    case WalletLoadStatus::RESCAN_NEEDED:
        return formatString("Error reading %s! Some transaction data might be missing or incorrect. Wallet "
                            "requires a rescan.\n",
                            name);
    case WalletLoadStatus::REWRITE_NEEDED:
        return formatString("Wallet needed to be rewritten: restart %s to complete\n", PRODUCT_NAME);
    case WalletLoadStatus::PARTIAL_READ:
        return formatString("Error reading %s! All keys read correctly, but transaction data or address book "
                            "entries might be missing or incorrect.\n",
                            name);
    case WalletLoadStatus::NEWER_VERSION:
        return formatString("Error loading %s: Wallet requires newer version of %s\n", name, PRODUCT_NAME);
    case WalletLoadStatus::CORRUPTED: return formatString("Error loading %s: Wallet corrupted\n", name);
    default: return formatString("Error loading %s\n", name);
    }
}

// REWRITE_NEEDED is not among these: its text asks for a restart, and LoadToolWallet returns null
// for it.
bool IsUsable(WalletLoadStatus status)
{
    return status == WalletLoadStatus::OK || status == WalletLoadStatus::RESCAN_NEEDED ||
           status == WalletLoadStatus::PARTIAL_READ;
}

// The deleter of the reference made in NewToolWallet, so it runs once, when the last owner is
// gone. The database is closed while the wallet object still exists.
void ReleaseToolWallet(CWallet* wallet)
{
    wallet->WalletLogPrintf("Releasing wallet\n");
    wallet->CloseDatabase();
    delete wallet;
}

const char* YesNo(bool value) { return value ? "yes" : "no"; }

} // namespace

WalletRef NewToolWallet(const std::string& name, std::unique_ptr<WalletDatabase> database)
{
    // The wallet takes over the database. It must come from new, because ReleaseToolWallet ends it
    // with delete.
    return WalletRef{new CWallet{/*chain=*/nullptr, name, std::move(database)}, ReleaseToolWallet};
}

WalletRef LoadToolWallet(const ArgsManager& args, const std::string& name, const std::filesystem::path& path)
{
    WalletDatabaseOptions options;
    ReadWalletDatabaseOptions(args, options);
    options.must_exist = true;
    auto database = OpenDatabase(path, options);
    if (!database) return nullptr;

    const WalletRef wallet = NewToolWallet(name, std::move(database));
    WalletLoadStatus status;
    // Only a runtime_error is turned into a message; other exceptions go on to the caller. On the
    // early return the local reference is the last owner, so the database is closed as well.
    try {
        status = ReadWalletFile(*wallet);
    } catch (const std::runtime_error&) {
        std::cerr << "Error loading " << name << ". Is wallet being used by another process?\n";
        return nullptr;
    }
    // A text does not mean failure: after RESCAN_NEEDED it is printed and the wallet is still
    // returned.
    std::cerr << LoadStatusText(status, name);
    return IsUsable(status) ? wallet : nullptr;
}

WalletRef CreateToolWallet(ArgsManager& args, const std::string& name, const std::filesystem::path& path,
                           uint64_t flags)
{
    WalletDatabaseOptions options;
    ReadWalletDatabaseOptions(args, options);
    options.must_create = true;
    // Without the descriptors flag the format stays as the arguments left it.
    if (flags & WALLET_FLAG_DESCRIPTORS) options.required_format = WalletFileFormat::Sqlite;
    // The first records travel in the options, so they must be set before the database is opened.
    options.first_records = FirstRecords(flags, /*master_key=*/nullptr);
    auto database = OpenDatabase(path, options);
    if (!database) return nullptr;

    std::cout << "Topping up keypool...\n";
    WalletContext context;
    context.args = &args;
    bilingual_str error;
    std::vector<bilingual_str> warnings;
    WalletRef wallet = MakeWallet(context, name, std::move(database), flags, error, warnings);
    // Warnings are shown whether or not a wallet was made, the error only when there is none.
    for (const bilingual_str& warning : warnings) std::cerr << warning.untranslated << '\n';
    if (!wallet) std::cerr << error.untranslated << '\n';
    return wallet;
}

void PrintWalletInfo(const CWallet& wallet)
{
    // Held until the last line is printed, so that all the counts describe the same moment.
    const UniqueLock lock{wallet.m_wallet_mutex};
    std::cout << "Wallet info\n===========\n"
              << "Name: " << wallet.GetName() << '\n'
              << "Format: " << wallet.Database().FormatName() << '\n'
              << "Descriptors: " << YesNo(!wallet.IsLegacy()) << '\n'
              << "Encrypted: " << YesNo(wallet.HasMasterKeys()) << '\n'
              << "HD (hd seed available): " << YesNo(wallet.AllManagersHaveHDGeneration()) << '\n'
              << "Keypool Size: " << wallet.KeyPoolSize() << '\n'
              << "Transactions: " << wallet.Transactions().size() << '\n'
              << "Address Book: " << wallet.GetAddressBook().size() << '\n';
}

} // namespace wallet
