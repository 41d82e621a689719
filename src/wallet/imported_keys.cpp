/*
 * Brings keys and scripts from outside into a wallet: descriptors, P2QR seeds, multisig vaults and
 * the output scripts of legacy wallets. A key manager takes the data, and the address book takes
 * the labels. Descriptors and vaults are stored in one transaction with their labels, while a seed
 * joins the batch of its caller. These three reset the cached amounts once stored, since earlier
 * payments may now belong to the wallet.
 */
#include "consensus/p2qr_multisig.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

namespace wallet {

DescriptorScriptPubKeyMan* CWallet::AddWalletDescriptor(WalletDescriptor descriptor,
                                                        const FlatSigningProvider& private_keys,
                                                        const std::string& label, bool internal)
{
    const UniqueLock lock{m_wallet_mutex};
    if (IsLegacy()) {
        WalletLogPrintf("Cannot add WalletDescriptor to a non-descriptor wallet\n");
        return nullptr;
    }
    DescriptorScriptPubKeyMan* manager = DescriptorKeyManagerFor(descriptor);
    const bool is_new = !manager;
    if (is_new) {
        // Copied first, because arguments are evaluated in no fixed order and the move might empty
        // the descriptor before its id is read.
        const uint256 id = descriptor.id;
        manager = &LoadDescriptorKeyManager(id, std::move(descriptor));
    } else {
        WalletLogPrintf("Update existing descriptor: %s\n", descriptor.descriptor->PublicText());
        manager->UpdateWalletDescriptor(std::move(descriptor));
    }

    const bool stored = RunWithinTxn(Database(), "descriptor import", [&](WalletBatch& batch) {
        // An exception becomes an ordinary failure here; if it left the method, a new manager
        // would stay in the wallet without its records.
        try {
            return StoreImportedDescriptor(batch, *manager, private_keys, label, internal);
        } catch (const std::runtime_error& error) {
            WalletLogPrintf("Could not import a descriptor: %s\n", error.what());
            return false;
        }
    });
    if (stored) {
        ConnectKeyManagerSignals();
        ResetCachedAmounts();
        return manager;
    }
    // Only a manager added by this call is taken out; an existing one still serves the addresses
    // it had.
    if (is_new) ForgetKeyManager(manager->ManagerId());
    return nullptr;
}

bool CWallet::StoreImportedDescriptor(WalletBatch& batch, DescriptorScriptPubKeyMan& manager,
                                      const FlatSigningProvider& private_keys, const std::string& label,
                                      bool internal)
{
    for (const auto& [id, key] : private_keys.key_map)
        if (!manager.AddDescriptorKeyWithDB(batch, key, key.ComputePubKey())) return false;
    // Follows the private keys, since hardened derivation cannot be done from public keys alone.
    if (!manager.TopUpWithDB(batch)) {
        WalletLogPrintf("Could not top up scriptPubKeys\n");
        return false;
    }
    ClearBlankFlag(batch);
    if (manager.HasHDGeneration()) return true;

    const ScriptSet scripts = manager.ScriptPubKeySet();
    if (scripts.empty()) {
        WalletLogPrintf("Could not generate scriptPubKeys (cache is empty)\n");
        return false;
    }
    // Internal scripts must exist too, hence the check above, but they get no address book entry.
    if (internal) return true;
    for (const CScript& script : scripts) {
        TxDestination destination;
        // A script without a destination is skipped and does not fail the import, but a failed
        // write does.
        if (DestinationFromScript(script, destination) &&
            !StoreAddressBookEntryInBatch(batch, destination, label, AddressPurpose::RECEIVE)) {
            return false;
        }
    }
    return true;
}

// ---- P2QR keys and vaults ----

bool CWallet::ImportP2QRSeed(WalletBatch& batch, std::span<const unsigned char> seed,
                             const std::string& label, uint256& program)
{
    UniqueLock lock{m_wallet_mutex};
    if (!GetOrCreateP2QRKeyManager().ImportSeed(batch, seed, program)) return false;
    // What the wallet paid to the address before is its own now.
    batch.WhenStored([this] { ResetCachedAmounts(); });
    const QuorvaneP2QRDestination destination{program};
    const AddressBookEntry* known = LookupAddressBookEntry(destination);
    // An empty label does not wipe a known one: an address labelled "savings" keeps that name,
    // while the label "new" would replace it.
    const bool keeps_label = label.empty() && known && known->label;
    return StoreAddressBookEntryInBatch(batch, destination, keeps_label ? std::string{*known->label} : label,
                                        AddressPurpose::RECEIVE);
}

util::Outcome<uint256> CWallet::AddP2QRMultisig(unsigned int required, std::vector<uint256> signer_programs,
                                                const std::string& label)
{
    // The program is computed from the list, so sorting gives the same signers the same vault in
    // whatever order they come: C, A, B and B, C, A both become A, B, C.
    std::sort(signer_programs.begin(), signer_programs.end());
    std::string reason;
    if (!ValidateP2QRMultisigPolicy(required, signer_programs, &reason)) {
        return UntranslatedString("Invalid QUORVANE_P2QR multisig policy: " + reason);
    }
    // The cast to 16 bits must follow the validation, which sees the full number: 65537 would turn
    // into 1.
    const P2QRSignerPolicy policy{static_cast<uint16_t>(required), std::move(signer_programs)};
    const uint256 program = ComputeP2QRSignerPolicyProgram(policy.required, policy.signer_programs);

    UniqueLock lock{m_wallet_mutex};
    QuorvaneP2QRScriptPubKeyMan* manager = P2QRKeyManager();
    if (!manager) return UntranslatedString("QUORVANE_P2QR ScriptPubKeyMan not available");
    // Another vault's address looks like a signer's, but has no key.
    const auto can_sign = std::ranges::count_if(policy.signer_programs, [manager](const uint256& signer) {
        return !manager->HasMultisigPolicy(signer);
    });
    // Vaults may be among the signers if enough others remain: in a 2 of 3 policy, one vault
    // leaves two that can sign, but two vaults leave one and the policy is refused.
    if (can_sign < policy.required) {
        return UntranslatedString("Invalid QUORVANE_P2QR multisig policy: vaults cannot sign for a vault");
    }
    const bool stored = RunWithinTxn(Database(), "adding a P2QR vault", [&](WalletBatch& batch) {
        return manager->AddMultisigPolicy(batch, program, policy) &&
               (label.empty() || StoreAddressBookEntryInBatch(batch, QuorvaneP2QRDestination{program}, label,
                                                              AddressPurpose::RECEIVE));
    });
    if (!stored) return UntranslatedString("Failed to store QUORVANE_P2QR multisig policy");
    ResetCachedAmounts();
    return program;
}

// ---- Scripts of legacy wallets ----

bool CWallet::ImportScriptsWithLabel(const std::string& label, const std::set<CScript>& scripts,
                                     bool have_solving_data, bool apply_label, int64_t timestamp)
{
    const UniqueLock lock{m_wallet_mutex};
    LegacyScriptPubKeyMan* legacy = LegacyKeyManager();
    if (!legacy || !legacy->ImportOutputScripts(scripts, have_solving_data, timestamp)) return false;
    if (!apply_label) return true;
    // The labels have a transaction of their own after the import, so false can also mean that the
    // scripts are in and the labels are not.
    return RunWithinTxn(Database(), "labels of imported scripts", [&](WalletBatch& batch) {
        return std::ranges::all_of(scripts, [&](const CScript& script) {
            TxDestination destination;
            DestinationFromScript(script, destination);
            // A script without an address needs no label and counts as done; the first failed
            // write ends the loop and fails the transaction.
            return !DestinationHasAddress(destination) ||
                   StoreAddressBookEntryInBatch(batch, destination, label, AddressPurpose::RECEIVE);
        });
    });
}

} // namespace wallet
