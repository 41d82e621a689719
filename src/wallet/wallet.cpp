#include "wallet/wallet.h"

#include "interfaces/chain_interface.h"
#include "util/checks.h"
#include "util/version.h"

#include <stdexcept>
#include <utility>

using tinyformat::formatBilingual;

namespace wallet {

namespace {

// An unknown flag in the lower half does no harm; one in the upper half changes what the wallet is.
bool AreRequiredFlagsKnown(uint64_t flags) { return (flags & ~KNOWN_WALLET_FLAGS) >> 32 == 0; }

void RequireFlagsWritten(bool written, const char* operation)
{
    if (!written) throw std::runtime_error(std::string{operation} + ": writing wallet flags failed");
}

} // namespace

CWallet::CWallet(interfaces::Chain* chain, std::string name, std::unique_ptr<WalletDatabase> database)
    : AddressBookStore{static_cast<KeyManagerRegistry&>(*this)}, m_chain{chain}, m_name{std::move(name)},
      m_database{std::move(database)}
{
}

CWallet::~CWallet() { FATAL_CHECK(NotifyUnload.empty()); }

interfaces::Chain& CWallet::chain() const
{
    FATAL_CHECK(m_chain);
    return *m_chain;
}

std::string CWallet::DisplayName() const
{
    return "[" + (m_name.empty() ? std::string{"default wallet"} : m_name) + "]";
}

WalletDatabase& CWallet::Database() const
{
    FATAL_CHECK(m_database);
    return *m_database;
}

void CWallet::FlushDatabase() { Database().Flush(); }
void CWallet::CloseDatabase() { Database().Close(); }

void CWallet::InitWalletFlags(uint64_t flags)
{
    const UniqueLock lock{m_wallet_mutex};
    FATAL_CHECK(AreRequiredFlagsKnown(flags));
    FATAL_CHECK(m_wallet_flags == 0);
    RequireFlagsWritten(WalletBatch{Database()}.WriteFlagsRecord(flags), __func__);
    m_wallet_flags = flags;
}

bool CWallet::AcceptStoredFlags(uint64_t flags)
{
    m_wallet_flags = flags;
    return AreRequiredFlagsKnown(flags);
}

void CWallet::SetWalletFlag(uint64_t flag)
{
    // First: who holds it may wait until no batch is open.
    const UniqueLock lock{m_wallet_mutex};
    WalletBatch batch{Database()};
    SetWalletFlagWithDB(batch, flag);
}

void CWallet::SetWalletFlagWithDB(WalletBatch& batch, uint64_t flag)
{
    const UniqueLock lock{m_wallet_mutex};
    RequireFlagsWritten(batch.WriteFlagsRecord(m_wallet_flags | flag), __func__);
    m_wallet_flags |= flag;
}

void CWallet::UnsetWalletFlag(uint64_t flag)
{
    // First: who holds it may wait until no batch is open.
    const UniqueLock lock{m_wallet_mutex};
    WalletBatch batch{Database()};
    UnsetWalletFlagWithDB(batch, flag);
}

void CWallet::UnsetWalletFlagWithDB(WalletBatch& batch, uint64_t flag)
{
    const UniqueLock lock{m_wallet_mutex};
    RequireFlagsWritten(batch.WriteFlagsRecord(m_wallet_flags & ~flag), __func__);
    m_wallet_flags &= ~flag;
}

void CWallet::ClearBlankFlag(WalletBatch& batch) { UnsetWalletFlagWithDB(batch, WALLET_FLAG_BLANK_WALLET); }

int CWallet::GetVersion() const
{
    const UniqueLock lock{m_wallet_mutex};
    return m_wallet_version;
}

void CWallet::LoadMinVersion(int version)
{
    const UniqueLock lock{m_wallet_mutex};
    m_wallet_version = version;
}

bool CWallet::CanSupportFeature(int feature) const { return IsWalletFeatureSupported(GetVersion(), feature); }

void CWallet::RaiseMinVersion(int version, WalletBatch* batch)
{
    const UniqueLock lock{m_wallet_mutex};
    if (m_wallet_version >= version) return;
    WalletLogPrintf("Setting minversion to %d\n", version);
    m_wallet_version = version;
    if (version <= FEATURE_ENCRYPTION) return;
    if (batch) {
        batch->WriteMinVersionRecord(version);
    } else {
        WalletBatch{Database()}.WriteMinVersionRecord(version);
    }
}

bool CWallet::UpgradeWallet(int version, bilingual_str& error)
{
    const UniqueLock lock{m_wallet_mutex};
    const int previous_version = m_wallet_version;
    if (version == 0) {
        version = LATEST_WALLET_VERSION;
        WalletLogPrintf("Performing wallet upgrade to %i\n", version);
    } else {
        WalletLogPrintf("Allowing wallet upgrade up to %i\n", version);
    }
    if (version < previous_version) {
        error = formatBilingual(
            Tr("Cannot downgrade wallet from version %i to version %i. Wallet version unchanged."),
            previous_version, version);
        return false;
    }
    // These versions split the chains of keys before they split the pool.
    if (!CanSupportFeature(FEATURE_HD_SPLIT) && version >= FEATURE_HD_SPLIT &&
        version < FEATURE_PRE_SPLIT_KEYPOOL) {
        error =
            formatBilingual(Tr("Cannot upgrade a non HD split wallet from version %i to version %i without "
                               "upgrading to support pre-split keypool. Please use version %i or no "
                               "version specified."),
                            previous_version, version, FEATURE_PRE_SPLIT_KEYPOOL);
        return false;
    }
    RaiseMinVersion(ClosestWalletFeature(version));
    for (ScriptPubKeyMan* manager : ActiveKeyManagers()) {
        if (!manager->UpgradeToVersion(previous_version, version, error)) return false;
    }
    return true;
}

// ---- What older programs left out ----

void CWallet::UpgradeLegacyKeyMetadata()
{
    if (IsKeysLocked() || IsWalletFlagSet(WALLET_FLAG_KEY_ORIGIN_METADATA)) return;
    LegacyScriptPubKeyMan* legacy = LegacyKeyManager();
    if (!legacy) return;
    legacy->AddKeyOriginsToMetadata();
    SetWalletFlag(WALLET_FLAG_KEY_ORIGIN_METADATA);
}

void CWallet::UpgradeDescriptorCaches()
{
    if (IsLegacy() || IsKeysLocked() || IsWalletFlagSet(WALLET_FLAG_LAST_HARDENED_XPUB_CACHED)) return;
    for (ScriptPubKeyMan* manager : AllKeyManagers()) {
        if (auto* descriptor_manager = dynamic_cast<DescriptorScriptPubKeyMan*>(manager))
            descriptor_manager->UpgradeDescriptorCache();
    }
    SetWalletFlag(WALLET_FLAG_LAST_HARDENED_XPUB_CACHED);
}

} // namespace wallet
