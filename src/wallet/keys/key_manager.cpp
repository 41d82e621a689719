/*
 * Supplies the default behaviour of a key manager that holds no keys, hands out no addresses and
 * recognises no scripts. Most defaults ignore their arguments and report refusal or absence
 * through the return value, leaving output parameters untouched, so a caller has to check the
 * result before reading them. A manager with a given ability replaces the matching methods
 * together, for instance reserving a destination along with keeping and returning it. The one
 * helper at the end is independent of that state and reads a public key out of a script.
 */
#include "wallet/keys/key_manager.h"

#include "script/templates.h"
#include "util/clock.h"

namespace wallet {

util::Outcome<TxDestination> ScriptPubKeyMan::GetNewDestination(OutputType /*type*/)
{
    return UntranslatedString("Not supported");
}

util::Outcome<TxDestination> ScriptPubKeyMan::ReserveDestination(OutputType /*type*/, bool /*internal*/,
                                                                 int64_t& /*index*/, KeyPoolEntry& /*entry*/)
{
    return UntranslatedString("Not supported");
}

// Nothing is reserved by default, so keeping or returning a reservation has nothing to undo.
void ScriptPubKeyMan::KeepReservedDestination(int64_t /*index*/, OutputType /*type*/) {}

void ScriptPubKeyMan::ReturnReservedDestination(int64_t /*index*/, bool /*internal*/,
                                                const TxDestination& /*destination*/)
{
}

bool ScriptPubKeyMan::CanHandOutAddresses(bool /*internal*/) const { return false; }
bool ScriptPubKeyMan::RefillKeyPool(unsigned int /*size*/) { return false; }

std::vector<WalletDestination> ScriptPubKeyMan::MarkUnusedAddresses(WalletBatch& /*batch*/,
                                                                    const CScript& /*script*/)
{
    return {};
}

bool ScriptPubKeyMan::SetupKeyGeneration(bool /*force*/) { return false; }
bool ScriptPubKeyMan::HasHDGeneration() const { return false; }

// Having nothing to upgrade counts as success, unlike the refusals around it, and error stays
// unset.
bool ScriptPubKeyMan::UpgradeToVersion(int /*previous_version*/, int /*new_version*/,
                                       bilingual_str& /*error*/)
{
    return true;
}

bool ScriptPubKeyMan::HasPrivateKeys() const { return false; }
bool ScriptPubKeyMan::HasCryptedKeys() const { return false; }
KeyCheck ScriptPubKeyMan::CheckDecryptionKey(const SecureBytes& /*master_key*/) { return {}; }
// Reports failure rather than success, so a caller cannot take keys for encrypted when nothing was
// done.
bool ScriptPubKeyMan::EncryptKeys(const SecureBytes& /*master_key*/, WalletBatch& /*batch*/) { return false; }
void ScriptPubKeyMan::RewriteDatabase() {}
// Gives the current time instead of an empty optional, so an empty pool reads as fresh rather than
// as having no known age.
std::optional<int64_t> ScriptPubKeyMan::OldestKeyPoolTime() const { return GetMockableTimeSeconds(); }
unsigned int ScriptPubKeyMan::KeyPoolSize() const { return 0; }
// Zero is the start of the Unix epoch, so taken as a lower bound it rules out no earlier history.
int64_t ScriptPubKeyMan::FirstKeyTime() const { return 0; }

std::unique_ptr<KeyMetadata> ScriptPubKeyMan::MetadataFor(const TxDestination& /*destination*/) const
{
    return nullptr;
}

IsMineResult ScriptPubKeyMan::IsMine(const CScript& /*script*/) const { return ISMINE_NO; }
ScriptSet ScriptPubKeyMan::ScriptPubKeySet() const { return {}; }

bool ScriptPubKeyMan::CanProvideFor(const CScript& /*script*/, InputSigningData& /*data*/) { return false; }

std::unique_ptr<SigningProvider> ScriptPubKeyMan::SolvingProviderFor(const CScript& /*script*/) const
{
    return nullptr;
}

bool ScriptPubKeyMan::SignTx(CMutableTransaction& /*tx*/, const SpentCoins& /*coins*/, int /*hash_type*/,
                             InputErrors& /*errors*/) const
{
    return false;
}

// The result is SigningFailed, not the PrivateKeyNotAvailable that DescriptorScriptPubKeyMan gives
// when its lookup finds no key.
MessageSigningResult ScriptPubKeyMan::SignMessageText(const std::string& /*message*/,
                                                      const PKHash& /*key_hash*/,
                                                      std::string& /*signature*/) const
{
    return MessageSigningResult::SigningFailed;
}

std::optional<PsbtErrorCode> ScriptPubKeyMan::FillPsbt(Psbt& /*psbt*/, const PrecomputedTxData& /*txdata*/,
                                                       int /*hash_type*/, bool /*sign*/,
                                                       bool /*bip32_derivs*/, int* /*signed_count*/,
                                                       bool /*finalize*/) const
{
    // An error code is needed here because an empty optional would mean that the PSBT was
    // processed without error.
    return PsbtErrorCode::UNSUPPORTED;
}

// Accepts only scripts that contain the public key itself; one paying to a key hash does not
// match, and pubkey is then left as it was.
bool ExtractPubKeyFromScript(const CScript& script, CPubKey& pubkey)
{
    std::vector<std::vector<unsigned char>> solutions;
    if (MatchScriptTemplate(script, solutions) != ScriptTemplateType::PUBKEY) return false;
    pubkey.Assign(solutions.front());
    // The template match does not prove that the bytes are a point on the curve. A 33-byte push
    // starting with 02 can have an x coordinate with no matching y; this then returns false with
    // pubkey already assigned.
    return pubkey.ParsesOnCurve();
}

} // namespace wallet
