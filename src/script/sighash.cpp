/*
 * Builds the digests that signatures commit to, in three layouts: legacy, BIP143 and BIP341/342.
 * ComputeScriptSighash picks between the first two, and ComputeTaprootSighash builds the third.
 * PrecomputedTxData::Init runs beforehand and stores the hashes that inputs share, so that
 * checking many inputs need not hash the whole transaction for each. The BIP143 path recomputes
 * those hashes when they are absent; the taproot path cannot and asks HandleMissingData. Fields go
 * straight into a HashingWriter, so the order and width of the writes are the format: changing
 * either changes the digest.
 */
#include "script/sighash.h"

#include "primitives/opcodes.h"
#include "primitives/script.h"
#include "serialize/hash.h"
#include "serialize/serialize.h"
#include "util/checks.h"

#include <array>
#include <utility>

namespace {

// Hashes one field of each item back to back, with no count in front. The type that `field`
// returns decides which bytes are written.
template <typename Items, typename Field>
uint256 HashFields(const Items& items, Field field)
{
    HashingWriter writer;
    for (const auto& item : items) writer << field(item);
    return writer.Sha256();
}

// Single SHA-256 of one output. Taproot uses it as it is; BIP143 hashes it once more.
uint256 HashOutput(const CTxOut& output)
{
    HashingWriter writer;
    writer << output;
    return writer.Sha256();
}

// The size test comes first, so an empty script is never indexed.
bool HasTaprootForm(const CScript& script) { return script.size() == 34 && script[0] == OP_1; }

// Drops the ANYONECANPAY bit: 0x83 gives 3. Values other than NONE and SINGLE, such as 0 or 4, are
// then treated like ALL by the callers.
int BaseType(int32_t hash_type) { return hash_type & 0x1f; }

// Writes the script code without its code separators. The length counts the bytes after an operation that is
// cut off, though they are not written: the network's digests have always been made so.
void WriteScriptCode(HashingWriter& writer, const CScript& script_code)
{
    // The length precedes the bytes, so a first pass has to count the separators.
    Opcode opcode;
    size_t separators = 0;
    for (auto position = script_code.begin(); ReadScriptOp(position, script_code.end(), opcode);) {
        separators += opcode == OP_CODESEPARATOR;
    }
    WriteCompactSize(writer, script_code.size() - separators);

    // The second pass writes the stretches between separators. For three one-byte operations with
    // a separator in the middle, the length is 2 and the ranges are [0,1) and [2,3).
    auto position = script_code.begin();
    auto written_until = position;
    while (ReadScriptOp(position, script_code.end(), opcode)) {
        if (opcode != OP_CODESEPARATOR) continue;
        // The position is already past the separator, which is one byte long; stepping back by one
        // leaves it out.
        writer.write(std::span{written_until, position - 1});
        written_until = position;
    }
    writer.write(std::span{written_until, position});
}

// The digest of BASE scripts, streamed into the hasher: a transaction may have 32 MB.
template <class Transaction>
uint256 ComputeLegacySighash(const CScript& script_code, const Transaction& tx, uint32_t input_index,
                             int32_t hash_type)
{
    const int base = BaseType(hash_type);
    const bool signs_single = base == SIGHASH_SINGLE;
    const bool signs_none = base == SIGHASH_NONE;
    // SINGLE without a matching output is no error here: the digest is a fixed value, whatever the
    // transaction holds. Returning now also keeps the lookup of this input's output below within
    // range.
    if (signs_single && input_index >= tx.vout.size()) {
        uint256 one;
        *one.begin() = 1;
        return one;
    }

    HashingWriter writer;
    writer << tx.version;
    // The signed input carries the script code and its own sequence number, under each hash type.
    const auto write_signed_input = [&] {
        writer << tx.vin[input_index].prevout;
        WriteScriptCode(writer, script_code);
        writer << tx.vin[input_index].nSequence;
    };
    // With ANYONECANPAY the transaction appears to have one input, so others can be added or
    // removed without changing the digest.
    if (hash_type & SIGHASH_ANYONECANPAY) {
        WriteCompactSize(writer, 1);
        write_signed_input();
    } else {
        WriteCompactSize(writer, tx.vin.size());
        for (uint32_t i = 0; i < tx.vin.size(); ++i) {
            if (i == input_index) {
                write_signed_input();
                continue;
            }
            // Under NONE and SINGLE the sequence numbers of the other inputs are written as zero,
            // so their owners may change them. The zero byte before is the length of an empty
            // script.
            const bool signs_sequence = !signs_single && !signs_none;
            writer << tx.vin[i].prevout << uint8_t{0} << (signs_sequence ? tx.vin[i].nSequence : uint32_t{0});
        }
    }

    if (signs_none) {
        WriteCompactSize(writer, 0);
    } else if (signs_single) {
        // Outputs before the matching one are blanked but still counted: input 2 writes a count of
        // 3, two default outputs, then output 2. Widening before the addition keeps the count from
        // wrapping.
        WriteCompactSize(writer, uint64_t{input_index} + 1);
        for (uint32_t i = 0; i < input_index; ++i) writer << CTxOut{};
        writer << tx.vout[input_index];
    } else {
        writer << tx.vout;
    }
    // The whole hash type goes in as four bytes, unmasked, so two types with the same base still
    // give different digests.
    writer << tx.nLockTime << hash_type;
    return writer.DoubleSha256();
}

// BIP143.
template <class Transaction>
uint256 ComputeWitnessV0Sighash(const CScript& script_code, const Transaction& tx, uint32_t input_index,
                                int32_t hash_type, const CAmount& amount, const PrecomputedTxData* data)
{
    const int base = BaseType(hash_type);
    const bool signs_one_input = (hash_type & SIGHASH_ANYONECANPAY) != 0;
    const bool signs_all_outputs = base != SIGHASH_SINGLE && base != SIGHASH_NONE;
    // Stored hashes are used only when Init has prepared them. Otherwise they are computed from
    // the transaction with the same result, at the cost of a pass for each input. The data must
    // come from this same transaction; nothing here compares them.
    const bool ready = data && data->m_segwit_v0_ready;

    // A hash that the hash type leaves out keeps its initial value and is still written, so the
    // layout has the same fields in each case.
    uint256 prevouts, sequences, outputs;
    if (!signs_one_input)
        prevouts = ready ? data->m_segwit_v0_prevouts : Sha256OfHash(ComputePrevoutsHash(tx));
    // Sequence numbers of other inputs are covered only if all inputs and all outputs are signed.
    if (!signs_one_input && signs_all_outputs) {
        sequences = ready ? data->m_segwit_v0_sequences : Sha256OfHash(ComputeSequencesHash(tx));
    }
    if (signs_all_outputs) {
        outputs = ready ? data->m_segwit_v0_outputs : Sha256OfHash(ComputeOutputsHash(tx));
    } else if (base == SIGHASH_SINGLE && input_index < tx.vout.size()) {
        // SINGLE without a matching output leaves the field at its initial value, unlike the
        // legacy digest, which is replaced as a whole.
        outputs = Sha256OfHash(HashOutput(tx.vout[input_index]));
    }

    const CTxIn& input = tx.vin[input_index];
    HashingWriter writer;
    // The amount is part of the digest, so a wrong amount makes a good signature fail.
    writer << tx.version << prevouts << sequences << input.prevout << script_code << amount << input.nSequence
           << outputs << tx.nLockTime << hash_type;
    return writer.DoubleSha256();
}

bool IsTaprootHashType(uint8_t hash_type)
{
    // Accepts 0 to 3 and 0x81 to 0x83. A bare 0x80 fails the strict comparison, since ANYONECANPAY
    // needs an explicit output type beside it.
    return hash_type <= SIGHASH_SINGLE ||
           (hash_type > SIGHASH_ANYONECANPAY && hash_type <= (SIGHASH_ANYONECANPAY | SIGHASH_SINGLE));
}

} // namespace

// Init stores this hash; the BIP143 digest calls it directly when nothing is stored. The explicit
// reference return type spares a copy of each outpoint.
template <class Transaction>
uint256 ComputePrevoutsHash(const Transaction& tx)
{
    return HashFields(tx.vin, [](const CTxIn& input) -> const COutPoint& { return input.prevout; });
}

template <class Transaction>
uint256 ComputeSequencesHash(const Transaction& tx)
{
    return HashFields(tx.vin, [](const CTxIn& input) { return input.nSequence; });
}

template <class Transaction>
uint256 ComputeOutputsHash(const Transaction& tx)
{
    return HashFields(tx.vout, [](const CTxOut& output) -> const CTxOut& { return output; });
}

// Amounts and scripts must be in input order, or the taproot digest will not match the signer's.
uint256 ComputeSpentAmountsHash(const std::vector<CTxOut>& spent_outputs)
{
    return HashFields(spent_outputs, [](const CTxOut& output) { return output.nValue; });
}

uint256 ComputeSpentScriptsHash(const std::vector<CTxOut>& spent_outputs)
{
    return HashFields(spent_outputs,
                      [](const CTxOut& output) -> const CScript& { return output.scriptPubKey; });
}

template <class Transaction>
PrecomputedTxData::PrecomputedTxData(const Transaction& tx)
{
    // Without spent outputs taproot data never becomes ready, and any input with a witness counts
    // as segwit v0.
    Init(tx, {});
}

template <class Transaction>
void PrecomputedTxData::Init(const Transaction& tx, std::vector<CTxOut>&& spent_outputs, bool force)
{
    // Stops a repeated call once spent outputs have been taken over.
    FATAL_CHECK(!m_spent_outputs_ready);
    m_spent_outputs = std::move(spent_outputs);
    if (!m_spent_outputs.empty()) {
        // The loop below indexes the spent outputs by input number, so the sizes must agree.
        FATAL_CHECK(m_spent_outputs.size() == tx.vin.size());
        m_spent_outputs_ready = true;
    }

    bool needs_segwit_v0 = force;
    bool needs_taproot = force;
    // Looks for the kinds of digest that the witnesses may need and stops as soon as both are
    // found. An input without a witness needs neither.
    for (size_t i = 0; i < tx.vin.size() && !(needs_segwit_v0 && needs_taproot); ++i) {
        if (tx.vin[i].scriptWitness.IsNull()) continue;
        // A taproot spend is known only by the output it spends. Without spent outputs it cannot
        // be told from segwit v0 and is counted as such.
        const bool taproot = m_spent_outputs_ready && HasTaprootForm(m_spent_outputs[i].scriptPubKey);
        (taproot ? needs_taproot : needs_segwit_v0) = true;
    }
    if (!needs_segwit_v0 && !needs_taproot) return;

    // Both kinds start from these single hashes: taproot writes them directly, segwit v0 hashes
    // them again.
    m_prevouts_sha256 = ComputePrevoutsHash(tx);
    m_sequences_sha256 = ComputeSequencesHash(tx);
    m_outputs_sha256 = ComputeOutputsHash(tx);
    if (needs_segwit_v0) {
        m_segwit_v0_prevouts = Sha256OfHash(m_prevouts_sha256);
        m_segwit_v0_sequences = Sha256OfHash(m_sequences_sha256);
        m_segwit_v0_outputs = Sha256OfHash(m_outputs_sha256);
        m_segwit_v0_ready = true;
    }
    // Forcing is not enough for taproot: the amounts and scripts come from the spent outputs, so
    // without them only the segwit v0 part is ready.
    if (needs_taproot && m_spent_outputs_ready) {
        m_spent_amounts_sha256 = ComputeSpentAmountsHash(m_spent_outputs);
        m_spent_scripts_sha256 = ComputeSpentScriptsHash(m_spent_outputs);
        m_taproot_ready = true;
    }
}

template <class Transaction>
uint256 ComputeScriptSighash(const CScript& script_code, const Transaction& tx, uint32_t input_index,
                             int32_t hash_type, const CAmount& amount, SigVersion version,
                             const PrecomputedTxData* data)
{
    // Both digests index the inputs with this number unchecked. The legacy one ignores the amount
    // and the precomputed data.
    FATAL_CHECK(input_index < tx.vin.size());
    return version == SigVersion::WITNESS_V0
               ? ComputeWitnessV0Sighash(script_code, tx, input_index, hash_type, amount, data)
               : ComputeLegacySighash(script_code, tx, input_index, hash_type);
}

// BIP341 and BIP342.
template <class Transaction>
bool ComputeTaprootSighash(uint256& digest, ScriptExecData& execution, const Transaction& tx,
                           uint32_t input_index, uint8_t hash_type, SigVersion version,
                           const PrecomputedTxData& data, MissingDataBehavior missing)
{
    FATAL_CHECK(version == SigVersion::TAPROOT || version == SigVersion::TAPSCRIPT);
    FATAL_CHECK(input_index < tx.vin.size());
    if (!data.m_taproot_ready || !data.m_spent_outputs_ready) return HandleMissingData(missing);
    // Must precede the masking below, which would turn an invalid type such as 5 into ALL.
    if (!IsTaprootHashType(hash_type)) return false;
    // DEFAULT selects outputs as ALL does, and 0x83 gives SINGLE. The raw byte is what gets
    // written, so DEFAULT and ALL still have different digests.
    const int output_type = hash_type == SIGHASH_DEFAULT ? SIGHASH_ALL : hash_type & 3;
    const bool signs_one_input = (hash_type & SIGHASH_ANYONECANPAY) != 0;
    const bool is_tapscript = version == SigVersion::TAPSCRIPT;
    if (output_type == SIGHASH_SINGLE && input_index >= tx.vout.size()) return false;

    // The tag is hashed once; each call continues from a copy of that state.
    static const HashingWriter tagged{MakeTaggedHasher("TapSighash")};
    constexpr uint8_t epoch = 0;
    HashingWriter writer{tagged};
    writer << epoch << hash_type << tx.version << tx.nLockTime;
    if (!signs_one_input) {
        writer << data.m_prevouts_sha256 << data.m_spent_amounts_sha256 << data.m_spent_scripts_sha256
               << data.m_sequences_sha256;
    }
    // NONE writes nothing about outputs. The SINGLE output has its place further down, after the
    // annex.
    if (output_type == SIGHASH_ALL) writer << data.m_outputs_sha256;

    FATAL_CHECK(execution.m_annex_init);
    // Bit 1 marks a tapscript and bit 0 an annex, so a tapscript with an annex gives 3 and a key
    // path without one gives 0.
    writer << static_cast<uint8_t>(2 * is_tapscript + execution.m_annex_present);
    // A lone input is described in full and its index left out, so it may move. Otherwise the
    // index is enough, because the shared hashes above cover all inputs.
    if (signs_one_input) {
        writer << tx.vin[input_index].prevout << data.m_spent_outputs[input_index]
               << tx.vin[input_index].nSequence;
    } else {
        writer << input_index;
    }
    if (execution.m_annex_present) writer << execution.m_annex_hash;
    if (output_type == SIGHASH_SINGLE) {
        // Kept for further signatures of the same input. The stored hash does not record its
        // index, so one execution object must not serve several inputs.
        if (!execution.m_output_hash) execution.m_output_hash = HashOutput(tx.vout[input_index]);
        writer << *execution.m_output_hash;
    }
    // Ties the signature to one leaf and to the last code separator position, which the caller
    // must have set by now.
    if (is_tapscript) {
        FATAL_CHECK(execution.m_tapleaf_hash_init);
        FATAL_CHECK(execution.m_codeseparator_pos_init);
        constexpr uint8_t key_version = 0;
        writer << execution.m_tapleaf_hash << key_version << execution.m_codeseparator_pos;
    }
    // Written only on success; on a false return the caller's digest is untouched.
    digest = writer.Sha256();
    return true;
}

bool HandleMissingData(MissingDataBehavior missing)
{
    if (missing == MissingDataBehavior::FAIL) return false;
    // The string is a non-null pointer and so always true; it only puts text into the condition.
    FATAL_CHECK(missing == MissingDataBehavior::ASSERT_FAIL && "Unknown MissingDataBehavior value");
    FATAL_CHECK(!"Missing data");
    return false;
}

// The template bodies are visible only here, so each transaction type used elsewhere needs its
// instantiation.
#define INSTANTIATE_FOR(Transaction)                                                                         \
    template uint256 ComputePrevoutsHash(const Transaction&);                                                \
    template uint256 ComputeSequencesHash(const Transaction&);                                               \
    template uint256 ComputeOutputsHash(const Transaction&);                                                 \
    template PrecomputedTxData::PrecomputedTxData(const Transaction&);                                       \
    template void PrecomputedTxData::Init(const Transaction&, std::vector<CTxOut>&&, bool);                  \
    template uint256 ComputeScriptSighash(const CScript&, const Transaction&, uint32_t, int32_t,             \
                                          const CAmount&, SigVersion, const PrecomputedTxData*);             \
    template bool ComputeTaprootSighash(uint256&, ScriptExecData&, const Transaction&, uint32_t, uint8_t,    \
                                        SigVersion, const PrecomputedTxData&, MissingDataBehavior);

INSTANTIATE_FOR(CTransaction)
INSTANTIATE_FOR(CMutableTransaction)
#undef INSTANTIATE_FOR
