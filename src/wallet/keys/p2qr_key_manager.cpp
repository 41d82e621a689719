/*
 * Makes, stores, loads and encrypts ML-DSA-87 keys and the signer policies of vaults, and tells
 * which output scripts belong to them. Everything is filed under a program computed from a public
 * key or a policy, and m_program_by_script leads from scripts back to it. A plain seed sits in its
 * m_key_records entry, an encrypted one in m_crypted_seeds, which goes first. Records that do not
 * match their program are kept as doubtful on loading and settled once MigratePlaintextSeeds runs
 * with the master key. Methods that take m_mutex are called before the caller takes it.
 */
#include "wallet/keys/p2qr_key_manager.h"

#include "consensus/p2qr_multisig.h"
#include "crypto/mldsa87.h"
#include "script/p2qr_scripts.h"
#include "serialize/hash.h"
#include "util/clock.h"
#include "wallet/db/database.h"
#include "wallet/keys/key_crypter.h"
#include "wallet/records/record_batch.h"
#include "wallet/records/wallet_features.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

namespace wallet {

namespace {

// Whether the record's seed gives its public key, and the key its program. Making the key anew would tell no
// more, and take all the time of loading a wallet.
bool IsKeyOfProgram(const uint256& program, const P2QRKeyRecord& record)
{
    return MLDSA87SeedFitsKey(record.seed, record.pubkey) && ComputeP2QRProgram(record.pubkey) == program;
}

// Empty when the policy is sound.
std::string PolicyFault(const uint256& program, const P2QRSignerPolicy& policy)
{
    std::string error;
    if (!ValidateP2QRMultisigPolicy(policy.required, policy.signer_programs, &error)) return error;
    // The program commits to both the threshold and the signers, so a policy with either changed
    // no longer fits the program it is filed under.
    if (ComputeP2QRSignerPolicyProgram(policy.required, policy.signer_programs) != program) {
        return "program mismatch";
    }
    return {};
}

// Encrypts the plain records that nobody could load, as they are: a seed may be in them.
bool SealUnreadRecords(const SecureBytes& master_key, WalletBatch& batch)
{
    // The rows are gathered first and written after the inner block has closed the cursor, so the
    // table does not change while it is being read. They are held as SecureBytes because of the
    // seeds. Both callers run WriteEncrypted before this, so that the loaded keys have been dealt
    // with by then.
    std::map<uint256, SecureBytes> left;
    {
        DataStream prefix;
        prefix << record_type::P2QR_KEY;
        const auto cursor = batch.Database().GetNewCursorForPrefix(prefix);
        if (!cursor) return false;
        DataStream key;
        DataStream value;
        while (cursor->Next(key, value) == CursorStatus::Found) {
            std::string type;
            uint256 program;
            key >> type >> program;
            left[program].assign(value.begin(), value.end());
            key.clear();
            value.clear();
        }
    }
    // The whole row is encrypted, not a seed picked out of it, since nobody could make sense of
    // its parts. The first failure ends the work and makes the caller fail.
    return std::ranges::all_of(left, [&](const auto& entry) {
        const auto& [program, contents] = entry;
        std::vector<unsigned char> sealed;
        // Without a public key it stays one that cannot be loaded.
        return EncryptWithMasterKey(master_key, contents, program, sealed) &&
               batch.WriteCryptedP2QRKeyRecord(program, /*pubkey=*/{}, /*create_time=*/0, sealed);
    });
}

P2QRKeyRecord RecordOf(const P2QRKeyPair& pair, int64_t create_time)
{
    return {.seed = pair.Seed(), .pubkey = pair.PubKey(), .create_time = create_time};
}

} // namespace

uint256 QuorvaneP2QRScriptPubKeyMan::ManagerId() const
{
    // The id is a hash of this fixed name, so it is the same on each run; another name would give
    // another id.
    static constexpr std::string_view NAME = "quor_vane-p2qr-spkm";
    return DoubleSha256({reinterpret_cast<const unsigned char*>(NAME.data()), NAME.size()});
}

// ---- New keys and vaults ----

util::Outcome<TxDestination> QuorvaneP2QRScriptPubKeyMan::GetNewDestination(OutputType /*type*/)
{
    // This batch has no transaction, so the key is written before the address is handed out and
    // ForgetUnlessStored has nothing to do.
    WalletBatch batch{m_storage.Database()};
    const auto destination = NewDestination(batch);
    if (!destination) return OutcomeErrorText(destination);
    return TxDestination{*destination};
}

util::Outcome<QuorvaneP2QRDestination> QuorvaneP2QRScriptPubKeyMan::NewDestination(WalletBatch& batch)
{
    // StoreKey would refuse a locked wallet, too, but MakeKey would then report a failed write;
    // asking first gives the user the right message.
    if (m_storage.IsKeysLocked()) {
        return TranslatedLiteralToBilingual(
            Tr("Error: Please enter the wallet passphrase with walletpassphrase first. Generating a new ZEMT "
               "P2QR address requires the wallet to be unlocked."));
    }
    const auto program = MakeKey(batch);
    if (!program) return OutcomeErrorText(program);
    return QuorvaneP2QRDestination{*program};
}

util::Outcome<QuorvaneP2QRTimeLockDestination>
QuorvaneP2QRScriptPubKeyMan::NewTimeLockDestination(WalletBatch& batch, uint8_t lock_type,
                                                    uint64_t lock_value)
{
    if (m_storage.IsKeysLocked()) {
        return TranslatedLiteralToBilingual(
            Tr("Error: Please enter the wallet passphrase with walletpassphrase first. Generating a new ZEMT "
               "P2QR time-lock address requires the wallet to be unlocked."));
    }
    const auto program = MakeKey(batch);
    if (!program) return OutcomeErrorText(program);
    // The lock goes into the destination alone, and the key is stored like any other.
    // ProgramForScript can read the program out of a time-lock script, so the wallet knows such
    // outputs without a record of the lock.
    return QuorvaneP2QRTimeLockDestination{*program, {.lock_type = lock_type, .lock_value = lock_value}};
}

util::Outcome<uint256> QuorvaneP2QRScriptPubKeyMan::MakeKey(WalletBatch& batch)
{
    P2QRKeyPair pair;
    if (!pair.MakeNew()) return TranslatedLiteralToBilingual(Tr("Error: Failed to generate ZEMT P2QR key."));
    const uint256 program = pair.Program();
    // The key is given out only after it was stored, or coins could be sent to an address whose
    // seed is lost.
    if (!StoreKey(batch, program, RecordOf(pair, GetMockableTimeSeconds()))) {
        return TranslatedLiteralToBilingual(Tr(
            "Error: Failed to write ZEMT P2QR key to wallet database. Is the disk full, or was the wallet's "
            "file moved or replaced?"));
    }
    return program;
}

bool QuorvaneP2QRScriptPubKeyMan::AddKey(WalletBatch& batch, const uint256& program,
                                         const P2QRKeyRecord& record)
{
    // Here the program and the record both come from the caller, so they are checked against each
    // other. MakeKey and ImportSeed compute the program from the pair and go to StoreKey directly.
    return IsKeyOfProgram(program, record) && StoreKey(batch, program, record);
}

bool QuorvaneP2QRScriptPubKeyMan::ImportSeed(WalletBatch& batch, std::span<const unsigned char> seed,
                                             uint256& program)
{
    P2QRKeyPair pair;
    if (m_storage.IsKeysLocked() || !pair.SetFromSeed(seed)) return false;
    // Set before storing, so the caller has the program even when StoreKey fails. A bare seed
    // brings no creation time, hence the 0.
    program = pair.Program();
    return StoreKey(batch, program, RecordOf(pair, /*create_time=*/0));
}

// Writes the record first and changes memory after that, so a failed write leaves the maps as they
// were. The caller vouches that the record fits the program.
bool QuorvaneP2QRScriptPubKeyMan::StoreKey(WalletBatch& batch, const uint256& program, P2QRKeyRecord record)
{
    if (m_storage.IsKeysLocked()) return false;
    // Of a damaged record nothing but the address may be left.
    P2QRKeyPair known;
    // This opens the seed and derives the key again, so a record that merely exists does not
    // count. A key that works is left untouched, with its old creation time; a damaged one is
    // written over.
    if (GetKeyPairForProgram(program, known)) return true;

    std::vector<unsigned char> crypted_seed;
    if (m_storage.HasMasterKeys()) {
        const bool stored = m_storage.WithMasterKey([&](const SecureBytes& master_key) {
            return EncryptWithMasterKey(master_key, record.seed, program, crypted_seed) &&
                   batch.WriteCryptedP2QRKeyRecord(program, record.pubkey, record.create_time, crypted_seed);
        });
        if (!stored) return false;
        m_storage.RaiseMinVersion(LATEST_WALLET_VERSION, &batch);
        // From here on the seed is held encrypted, and the plain copy must not get into
        // m_key_records.
        record.seed = SecureBytes{};
    } else if (!batch.WriteP2QRKeyRecord(program, record) || !batch.EraseCryptedP2QRKeyRecord(program)) {
        // An encrypted seed would go before the plain one, also when its master key is lost.
        return false;
    }

    {
        UniqueLock lock{m_mutex};
        m_key_records[program] = std::move(record);
        // A seed left from a damaged record has to go even when the new one is plain, because
        // GetSeed prefers the encrypted seed.
        m_crypted_seeds.erase(program);
        if (!crypted_seed.empty()) m_crypted_seeds[program] = std::move(crypted_seed);
        NoteScriptsOf(program);
    }
    ForgetUnlessStored(batch, program);
    return true;
}

bool QuorvaneP2QRScriptPubKeyMan::AddMultisigPolicy(WalletBatch& batch, const uint256& program,
                                                    const P2QRSignerPolicy& policy)
{
    if (const std::string fault{PolicyFault(program, policy)}; !fault.empty()) {
        WalletLogPrintf("QUORVANE_P2QR multisig policy rejected: %s\n", fault);
        return false;
    }
    // The program fixes the policy's content, so one that is held already needs no second write.
    if (HasMultisigPolicy(program)) return true;
    if (!batch.WriteP2QRMultisigRecord(program, policy)) return false;
    {
        UniqueLock lock{m_mutex};
        m_multisig_policies[program] = policy;
        NoteScriptsOf(program);
    }
    ForgetUnlessStored(batch, program);
    return true;
}

void QuorvaneP2QRScriptPubKeyMan::ForgetUnlessStored(WalletBatch& batch, const uint256& program)
{
    // Without a transaction the record is written already, and no abort can come.
    if (!batch.HasActiveTxn()) return;
    batch.AddTxnCallbacks({.commit_action = [] {},
                           .abort_action =
                               [this, program] {
                                   UniqueLock lock{m_mutex};
                                   m_key_records.erase(program);
                                   m_crypted_seeds.erase(program);
                                   m_multisig_policies.erase(program);
                                   m_program_by_script.erase(GetScriptForP2QR(program));
                                   m_program_by_script.erase(GetScriptForP2SHCarriedP2QR(program));
                               }});
}

// Enters both forms in which a program is paid. The P2SH form shows only a hash, so this map is
// the way back from it to the program. The caller holds m_mutex, and ForgetUnlessStored and
// MendKey have to erase the same two scripts.
void QuorvaneP2QRScriptPubKeyMan::NoteScriptsOf(const uint256& program)
{
    m_program_by_script[GetScriptForP2QR(program)] = program;
    m_program_by_script[GetScriptForP2SHCarriedP2QR(program)] = program;
}

// ---- Loading ----

bool QuorvaneP2QRScriptPubKeyMan::LoadKey(const uint256& program, const P2QRKeyRecord& record)
{
    // Works in either order of loading: an encrypted seed that is there already stays in use, and
    // one that comes later replaces this entry through LoadCryptedKey.
    if (!IsKeyOfProgram(program, record)) return false;
    UniqueLock lock{m_mutex};
    // An encrypted seed is the one to use.
    if (m_crypted_seeds.contains(program)) return true;
    m_key_records[program] = record;
    NoteScriptsOf(program);
    return true;
}

// Without the master key the seed cannot be tested, so the public key is checked against the
// program instead. If they differ, either may be the damaged one: the seed is then entered under
// both programs, and MendDamagedRecords finds out which is right.
bool QuorvaneP2QRScriptPubKeyMan::LoadCryptedKey(const uint256& program, const P2QRCryptedKeyRecord& record)
{
    if (record.pubkey.size() != MLDSA87_PUBLIC_KEY_SIZE || record.crypted_seed.empty()) return false;
    const uint256 derived = ComputeP2QRProgram(record.pubkey);
    UniqueLock lock{m_mutex};
    const auto enter = [&](const uint256& key_program,
                           const std::vector<unsigned char>& pubkey) REQUIRES(m_mutex) {
        m_key_records[key_program] = {.seed = {}, .pubkey = pubkey, .create_time = record.create_time};
        m_crypted_seeds[key_program] = record.crypted_seed;
        NoteScriptsOf(key_program);
    };
    if (derived == program) {
        // When the derived program is known already, the mismatched record adds nothing and is
        // passed over, though the load still succeeds.
        enter(program, record.pubkey);
    } else if (!m_key_records.contains(derived)) {
        // No public key is given for the stored program, since the one at hand belongs to the
        // other; GetPubKeyForProgram then returns false for it.
        enter(program, {});
        enter(derived, record.pubkey);
        m_doubtful_programs[program] = derived;
    }
    return true;
}

bool QuorvaneP2QRScriptPubKeyMan::LoadMultisigPolicy(const uint256& program, const P2QRSignerPolicy& policy)
{
    if (const std::string fault{PolicyFault(program, policy)}; !fault.empty()) {
        WalletLogPrintf("QUORVANE_P2QR multisig policy load rejected: %s\n", fault);
        return false;
    }
    UniqueLock lock{m_mutex};
    // The policy comes from the database, so unlike AddMultisigPolicy this writes nothing and
    // needs no abort action.
    m_multisig_policies[program] = policy;
    NoteScriptsOf(program);
    return true;
}

// ---- Encryption ----

bool QuorvaneP2QRScriptPubKeyMan::HasCryptedKeys() const
{
    UniqueLock lock{m_mutex};
    return !m_crypted_seeds.empty();
}

KeyCheck QuorvaneP2QRScriptPubKeyMan::CheckDecryptionKey(const SecureBytes& master_key)
{
    UniqueLock lock{m_mutex};
    // Each seed is bound to its program, which has to be given again to decrypt it. A result of
    // another length than a seed counts as a failure, too.
    const auto opens = [&](const auto& entry) {
        SecureBytes seed;
        return DecryptWithMasterKey(master_key, entry.second, entry.first, seed) &&
               seed.size() == MLDSA87_SEED_SIZE;
    };
    return CheckCryptedKeys(m_crypted_seeds, m_decryption_checked, opens, [](const auto& entry) {
        return "with the P2QR program " + entry.first.ToString();
    });
}

// Writes all encrypted records into the caller's batch and switches memory over when that batch is
// stored. Until then the plain seeds stay in use, so a failure leaves a working wallet.
bool QuorvaneP2QRScriptPubKeyMan::EncryptKeys(const SecureBytes& master_key, WalletBatch& batch)
{
    if (HasCryptedKeys()) return false;
    SeedsByProgram crypted_seeds;
    if (!WriteEncrypted(master_key, batch, crypted_seeds) || !SealUnreadRecords(master_key, batch))
        return false;
    batch.WhenStored([this, crypted_seeds = std::move(crypted_seeds)] { UseEncrypted(crypted_seeds); });
    return true;
}

bool QuorvaneP2QRScriptPubKeyMan::WriteEncrypted(const SecureBytes& master_key, WalletBatch& batch,
                                                 SeedsByProgram& crypted_seeds) const
{
    UniqueLock lock{m_mutex};
    for (const auto& [program, record] : m_key_records) {
        // An empty seed means that the key is held encrypted, or it would be sealed a second time
        // as nothing.
        if (record.seed.empty()) continue;
        std::vector<unsigned char>& crypted_seed = crypted_seeds[program];
        if (!EncryptWithMasterKey(master_key, record.seed, program, crypted_seed) ||
            !batch.WriteCryptedP2QRKeyRecord(program, record.pubkey, record.create_time, crypted_seed)) {
            return false;
        }
    }
    return true;
}

// Takes its own copy, because merge moves the entries out of it. The plain seeds are cleared
// first, while the list is still full, and at() requires that each program still has its record.
void QuorvaneP2QRScriptPubKeyMan::UseEncrypted(SeedsByProgram crypted_seeds)
{
    UniqueLock lock{m_mutex};
    for (const auto& [program, crypted_seed] : crypted_seeds) m_key_records.at(program).seed = SecureBytes{};
    m_crypted_seeds.merge(crypted_seeds);
}

void QuorvaneP2QRScriptPubKeyMan::MendDamagedRecords(const SecureBytes& master_key)
{
    WalletBatch batch{m_storage.Database()};
    UniqueLock lock{m_mutex};
    // Emptying the list here means that each doubtful record is tried once. Say a row under A has
    // a public key that gives B. If the seed makes A, the public key was wrong and the row is
    // rewritten. If it makes B, the program was wrong: the key is written under B and the row
    // under A erased.
    for (const auto& [stored, derived] : std::exchange(m_doubtful_programs, {})) {
        const bool as_stored = MendKey(master_key, batch, stored);
        const bool as_derived = MendKey(master_key, batch, derived);
        if (as_derived) batch.EraseCryptedP2QRKeyRecord(stored);
        if (!as_stored && !as_derived)
            WalletLogPrintf("Warning: the P2QR key with the program %s is lost\n", stored.ToString());
    }
}

// Keeps the entry if its seed really makes this program, and drops it from memory otherwise. The
// caller holds m_mutex.
bool QuorvaneP2QRScriptPubKeyMan::MendKey(const SecureBytes& master_key, WalletBatch& batch,
                                          const uint256& program)
{
    // Another damaged record may have led there, too.
    if (!m_crypted_seeds.contains(program)) return false;
    // This and the record below are references into the maps, so nothing may be erased before
    // their last use.
    const std::vector<unsigned char>& crypted_seed = m_crypted_seeds.at(program);
    P2QRKeyRecord& record = m_key_records.at(program);
    SecureBytes seed;
    P2QRKeyPair pair;
    // Opening the seed is not enough: the key made from it has to lead back to the program. It
    // also gives the right public key for the record.
    if (DecryptWithMasterKey(master_key, crypted_seed, program, seed) && pair.SetFromSeed(seed) &&
        pair.Program() == program) {
        record.pubkey = pair.PubKey();
        return batch.WriteCryptedP2QRKeyRecord(program, record.pubkey, record.create_time, crypted_seed);
    }
    // Or the key could not be imported from elsewhere.
    m_program_by_script.erase(GetScriptForP2QR(program));
    m_program_by_script.erase(GetScriptForP2SHCarriedP2QR(program));
    m_crypted_seeds.erase(program);
    m_key_records.erase(program);
    return false;
}

// Brings a wallet that has a master key to the state where no seed is plain, in memory or on disk.
// Damaged records are settled first, because they change which programs count as known. The
// database work is one transaction, and memory follows only after it succeeded.
bool QuorvaneP2QRScriptPubKeyMan::MigratePlaintextSeeds(const SecureBytes& master_key)
{
    MendDamagedRecords(master_key);
    const std::vector<uint256> shadowed = ShadowedPlainRecords();
    if (shadowed.empty() && !HasPlainSeeds()) return true;

    SeedsByProgram crypted_seeds;
    const bool stored =
        RunWithinTxn(m_storage.Database(), "migrating plaintext ZEMT P2QR seeds", [&](WalletBatch& batch) {
            for (const uint256& program : shadowed) {
                // With a key record, the encrypted seed is the one in use and the plain row can
                // go. Without one, the row may be the last copy, so it is left for
                // SealUnreadRecords to encrypt.
                if (HasKeyRecord(program) && !batch.EraseP2QRKeyRecord(program)) return false;
            }
            if (!WriteEncrypted(master_key, batch, crypted_seeds) || !SealUnreadRecords(master_key, batch))
                return false;
            // Stored in the same transaction as the erased rows, so the need for a rewrite is on
            // record even if the program ends before RewriteIfDue.
            if (!batch.WriteDueRecord(record_type::REWRITE_DUE)) return false;
            m_storage.RaiseMinVersion(LATEST_WALLET_VERSION, &batch);
            return true;
        });
    if (!stored) return false;

    // Counted before the map is moved away.
    const size_t migrated = crypted_seeds.size();
    UseEncrypted(std::move(crypted_seeds));
    // Erased rows can linger in the file until it is rewritten. A failure here is only a warning,
    // as the encrypted records are already stored and in use.
    if (!RewriteIfDue(m_storage.Database())) {
        WalletLogPrintf(
            "Warning: the wallet file could not be written anew and may still hold seeds that are "
            "not encrypted\n");
    }
    WalletLogPrintf(
        "ZEMT P2QR: migrated %u plaintext seed record(s) and purged %u shadowed cleartext row(s) to "
        "encrypted-at-rest on unlock\n",
        migrated, shadowed.size());
    return true;
}

bool QuorvaneP2QRScriptPubKeyMan::HasPlainSeeds() const
{
    UniqueLock lock{m_mutex};
    return std::any_of(m_key_records.begin(), m_key_records.end(),
                       [](const auto& entry) { return !entry.second.seed.empty(); });
}

// Lists two sorts of plain rows: those whose key also has an encrypted seed, and those with no key
// record in memory. A plain key that was loaded normally is not among them; HasPlainSeeds reports
// it. Without a cursor the list is empty.
std::vector<uint256> QuorvaneP2QRScriptPubKeyMan::ShadowedPlainRecords() const
{
    std::vector<uint256> shadowed;
    DataStream prefix;
    prefix << record_type::P2QR_KEY;
    WalletBatch batch{m_storage.Database()};
    const auto cursor = batch.Database().GetNewCursorForPrefix(prefix);
    if (!cursor) return shadowed;

    DataStream key;
    DataStream value;
    UniqueLock lock{m_mutex};
    while (cursor->Next(key, value) == CursorStatus::Found) {
        std::string type;
        uint256 program;
        key >> type >> program;
        // Nor must one stay in the clear that could not be loaded.
        if (m_crypted_seeds.contains(program) || !m_key_records.contains(program))
            shadowed.push_back(program);
        key.clear();
        value.clear();
    }
    return shadowed;
}

// ---- Ownership ----

IsMineResult QuorvaneP2QRScriptPubKeyMan::IsMine(const CScript& script) const
{
    const auto program = ProgramForScript(script);
    UniqueLock lock{m_mutex};
    // Any form of script is led back to its program and looked up by the plain P2QR script, so a
    // time-lock script of an own key counts as ours. Vaults count as spendable, too, however many
    // signers are ours; VaultSignersOf tells that.
    return program && m_program_by_script.contains(GetScriptForP2QR(*program)) ? ISMINE_SPENDABLE : ISMINE_NO;
}

// The first two forms carry the program, which is returned whether it is ours or not, so a result
// alone proves no ownership. A time-lock script with an invalid lock gives nothing and is not
// looked up further.
std::optional<uint256> QuorvaneP2QRScriptPubKeyMan::ProgramForScript(const CScript& script) const
{
    uint256 program;
    P2QRTimeLockDescriptor time_lock;
    if (ExtractP2QRProgram(script, program)) return program;
    if (ExtractP2QRTimeLockProgram(script, program, time_lock)) {
        return time_lock.IsValid() ? std::optional{program} : std::nullopt;
    }
    UniqueLock lock{m_mutex};
    const auto found = m_program_by_script.find(script);
    return found == m_program_by_script.end() ? std::nullopt : std::optional{found->second};
}

ScriptSet QuorvaneP2QRScriptPubKeyMan::ScriptPubKeySet() const
{
    UniqueLock lock{m_mutex};
    ScriptSet scripts;
    scripts.reserve(m_program_by_script.size());
    // Gives two scripts for each program. Time-lock scripts are not in the map and so not in this
    // set, although IsMine knows them.
    for (const auto& [script, program] : m_program_by_script) scripts.insert(script);
    return scripts;
}

bool QuorvaneP2QRScriptPubKeyMan::CanProvideFor(const CScript& script, InputSigningData& /*data*/)
{
    return IsMine(script) != ISMINE_NO;
}

// ---- Look-ups ----

bool QuorvaneP2QRScriptPubKeyMan::HasKeyRecord(const uint256& program) const
{
    UniqueLock lock{m_mutex};
    return m_key_records.contains(program);
}

bool QuorvaneP2QRScriptPubKeyMan::GetPubKeyForProgram(const uint256& program,
                                                      std::vector<unsigned char>& pubkey) const
{
    UniqueLock lock{m_mutex};
    const auto found = m_key_records.find(program);
    // The public key is empty for a doubtful record that has not been mended yet.
    if (found == m_key_records.end() || found->second.pubkey.empty()) return false;
    pubkey = found->second.pubkey;
    return true;
}

bool QuorvaneP2QRScriptPubKeyMan::HasMultisigPolicy(const uint256& program) const
{
    UniqueLock lock{m_mutex};
    return m_multisig_policies.contains(program);
}

bool QuorvaneP2QRScriptPubKeyMan::GetMultisigPolicy(const uint256& program, P2QRSignerPolicy& policy) const
{
    UniqueLock lock{m_mutex};
    const auto found = m_multisig_policies.find(program);
    if (found == m_multisig_policies.end()) return false;
    policy = found->second;
    return true;
}

std::vector<std::pair<uint256, P2QRSignerPolicy>> QuorvaneP2QRScriptPubKeyMan::ListMultisigPolicies() const
{
    UniqueLock lock{m_mutex};
    return {m_multisig_policies.begin(), m_multisig_policies.end()};
}

// Counts the signers whose keys are in this wallet: a 2-of-3 vault with one of them here gives
// required 2, own 1, others 2. The count goes by key records, so it is the same while the wallet
// is locked.
std::optional<VaultSigners> QuorvaneP2QRScriptPubKeyMan::VaultSignersOf(const CScript& script) const
{
    const auto program = ProgramForScript(script);
    if (!program) return {};
    UniqueLock lock{m_mutex};
    const auto found = m_multisig_policies.find(*program);
    if (found == m_multisig_policies.end()) return {};
    const auto& [required, signer_programs] = found->second;
    const auto own = std::ranges::count_if(signer_programs, [&](const uint256& signer) REQUIRES(m_mutex) {
        return m_key_records.contains(signer);
    });
    return VaultSigners{.required = required,
                        .own = static_cast<int>(own),
                        .others = static_cast<int>(signer_programs.size() - own)};
}

// The encrypted seed goes before a plain one. Use the output only when this returns true, since
// decryption may have written to it before the length check failed.
bool QuorvaneP2QRScriptPubKeyMan::GetSeed(const uint256& program, SecureBytes& seed) const
{
    if (m_storage.IsKeysLocked()) return false;
    std::vector<unsigned char> crypted_seed;
    {
        UniqueLock lock{m_mutex};
        const auto record = m_key_records.find(program);
        if (record == m_key_records.end()) return false;
        const auto crypted = m_crypted_seeds.find(program);
        if (crypted == m_crypted_seeds.end()) {
            seed = record->second.seed;
            return true;
        }
        // Copied, so that m_mutex is released before the storage is asked for its master key.
        crypted_seed = crypted->second;
    }
    return m_storage.WithMasterKey([&](const SecureBytes& master_key) {
        return DecryptWithMasterKey(master_key, crypted_seed, program, seed) &&
               seed.size() == MLDSA87_SEED_SIZE;
    });
}

bool QuorvaneP2QRScriptPubKeyMan::GetKeyPairForProgram(const uint256& program, P2QRKeyPair& pair) const
{
    SecureBytes seed;
    // The last comparison catches a seed that decrypts but belongs to another key; StoreKey relies
    // on it to tell damaged records from good ones.
    return GetSeed(program, seed) && pair.SetFromSeed(seed) && pair.Program() == program;
}

} // namespace wallet
