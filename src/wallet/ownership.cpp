/*
 * Answers whose a script is and which key manager can serve it. Three sources exist: a map from
 * scripts to managers, filled by OnKeyPoolTopUp, the P2QR manager and the legacy manager, of which
 * the last two may be absent. The lookups by script differ in which sources they ask and in what
 * order, so their answers for one script can differ too.
 */
#include "wallet/key_manager_registry.h"

#include "script/descriptor/descriptor.h"
#include "script/signing/input_signatures.h"
#include "util/checks.h"
#include "wallet/wallet.h"

#include <algorithm>

namespace wallet {

void KeyManagerRegistry::OnKeyPoolTopUp(const ScriptSet& scripts, ScriptPubKeyMan& manager)
{
    const UniqueLock lock{m_wallet_mutex};
    m_managers_by_script.reserve(m_managers_by_script.size() + scripts.size());
    for (const CScript& script : scripts) {
        // The entry is made and filled in the same pass, so the list is not left empty;
        // GetSolvingProvider relies on that when it takes the front. A manager that reports a
        // script again is not listed twice. The pointers do not own, so a manager must outlive its
        // entries.
        KeyManagers& managers = m_managers_by_script[script];
        if (std::find(managers.begin(), managers.end(), &manager) == managers.end())
            managers.push_back(&manager);
    }
}

IsMineResult KeyManagerRegistry::IsMine(const CScript& script) const
{
    if (m_p2qr_key_manager) {
        if (const IsMineResult result = m_p2qr_key_manager->IsMine(script); result != ISMINE_NO)
            return result;
    }
    // A script in the map is decided here, even as ISMINE_NO; the legacy manager is asked only
    // about scripts the map lacks. Taking the maximum lets the strongest claim win, which relies
    // on the order of the enum's values.
    if (const auto entry = m_managers_by_script.find(script); entry != m_managers_by_script.end()) {
        IsMineResult result = ISMINE_NO;
        for (const ScriptPubKeyMan* manager : entry->second)
            result = std::max(result, manager->IsMine(script));
        return result;
    }
    const LegacyDataSPKM* legacy = LegacyDataKeyManager();
    return legacy ? legacy->IsMine(script) : ISMINE_NO;
}

IsMineResult KeyManagerRegistry::IsMineDestination(const TxDestination& destination) const
{
    return IsMine(ScriptForDestination(destination));
}

bool KeyManagerRegistry::TransactionHasOwnOutput(const CTransaction& tx) const
{
    return std::any_of(tx.vout.begin(), tx.vout.end(),
                       [this](const CTxOut& output) { return IsMineOutput(output) != ISMINE_NO; });
}

KeyManagers KeyManagerRegistry::KeyManagersForScript(const CScript& script) const
{
    KeyManagers managers;
    if (const auto entry = m_managers_by_script.find(script); entry != m_managers_by_script.end()) {
        // Sorting a copy leaves the map in the order of the top-ups and gives callers an order by
        // id. The legacy and the P2QR manager go behind it, unsorted.
        managers = entry->second;
        std::sort(managers.begin(), managers.end(), [](const ScriptPubKeyMan* a, const ScriptPubKeyMan* b) {
            return a->ManagerId() < b->ManagerId();
        });
    }
    InputSigningData data;
    LegacyDataSPKM* legacy = LegacyDataKeyManager();
    if (legacy && legacy->CanProvideFor(script, data)) managers.push_back(legacy);
    if (m_p2qr_key_manager && m_p2qr_key_manager->IsMine(script) != ISMINE_NO)
        managers.push_back(m_p2qr_key_manager.get());
    return managers;
}

std::unique_ptr<SigningProvider> KeyManagerRegistry::GetSolvingProvider(const CScript& script) const
{
    // Takes the manager registered first, not the one with the lowest id. The P2QR manager is not
    // asked, so a script that only it knows gives null.
    if (const auto entry = m_managers_by_script.find(script); entry != m_managers_by_script.end())
        return entry->second.front()->SolvingProviderFor(script);
    InputSigningData data;
    LegacyDataSPKM* legacy = LegacyDataKeyManager();
    return legacy && legacy->CanProvideFor(script, data) ? legacy->SolvingProviderFor(script) : nullptr;
}

std::vector<WalletDescriptor> KeyManagerRegistry::DescriptorsForScript(const CScript& script) const
{
    std::vector<WalletDescriptor> descriptors;
    for (const ScriptPubKeyMan* manager : KeyManagersForScript(script)) {
        if (const auto* descriptor_manager = dynamic_cast<const DescriptorScriptPubKeyMan*>(manager))
            descriptors.push_back(descriptor_manager->CopyWalletDescriptor());
    }
    return descriptors;
}

std::optional<CKey> KeyManagerRegistry::GetKey(const CKeyID& id) const
{
    FATAL_CHECK(IsWalletFlagSet(WALLET_FLAG_DESCRIPTORS));
    for (const auto& [manager_id, manager] : m_spk_managers) {
        const auto* descriptor_manager = dynamic_cast<const DescriptorScriptPubKeyMan*>(manager.get());
        if (!descriptor_manager) continue;
        if (std::optional<CKey> key = descriptor_manager->GetKey(id)) return key;
    }
    return std::nullopt;
}

std::set<ExtPubKey> KeyManagerRegistry::GetActiveHDPubKeys() const
{
    FATAL_CHECK(IsWalletFlagSet(WALLET_FLAG_DESCRIPTORS));
    std::vector<CPubKey> pubkeys;
    std::vector<ExtPubKey> xpubs;
    for (const ScriptPubKeyMan* manager : ActiveKeyManagers()) {
        if (const auto* descriptor_manager = dynamic_cast<const DescriptorScriptPubKeyMan*>(manager))
            descriptor_manager->CopyWalletDescriptor().descriptor->CollectRootKeys(pubkeys, xpubs);
    }
    // The set drops repeats: eight active managers with one root key between them yield one entry.
    // The plain public keys collected beside them are not returned.
    return {xpubs.begin(), xpubs.end()};
}

IsMineResult CWallet::IsMineOutPoint(const COutPoint& outpoint) const
{
    const CWalletTx* wtx = GetWalletTx(outpoint.hash);
    // With two outputs, n may be 0 or 1; 2 gives ISMINE_NO, as does a transaction the wallet does
    // not have.
    if (!wtx || outpoint.n >= wtx->tx->vout.size()) return ISMINE_NO;
    return IsMineOutput(wtx->tx->vout[outpoint.n]);
}

} // namespace wallet
