/*
 * Turns text into scripts, sighash types, transactions, block headers and blocks. Script text is
 * cut into words, and AppendWord decides what each of them adds. The hex decoders check the digits
 * before converting and answer unreadable data with false, whereas the script parser throws. A
 * transaction can be read in two encodings, so DecodeTransactionHex tries those permitted and
 * prefers one with sane scripts; headers and blocks share DecodeHex, which has a single reading.
 */
#include "codec/hex_decoding.h"

#include "codec/sighash_names.h"
#include "serialize/streams.h"
#include "util/hex.h"
#include "util/number_parsing.h"
#include "util/text.h"

#include <algorithm>
#include <cstdint>
#include <exception>
#include <functional>
#include <map>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

namespace {

using WordTable = std::map<std::string, Opcode, std::less<>>;

// Every opcode that does not push, with its name and with the name's part behind "OP_".
const WordTable& OpcodeWordTable()
{
    static const WordTable words = [] {
        WordTable table;
        const auto add = [&table](Opcode opcode) {
            const std::string name = OpcodeName(opcode);
            table[name] = opcode;
            table[name.substr(3)] = opcode;
        };
        // OP_RESERVED lies below OP_NOP, among the pushing opcodes, so the loop would miss it.
        add(OP_RESERVED);
        for (int opcode = OP_NOP; opcode <= SCRIPT_MAX_OPCODE; ++opcode) add(static_cast<Opcode>(opcode));
        return table;
    }();
    return words;
}

bool IsNumber(std::string_view word)
{
    // The sign is taken off only if something follows it, so a lone minus is not a number. An
    // empty word would pass as one, but ParseScriptAsm drops those beforehand.
    if (word.size() > 1 && word.starts_with('-')) word.remove_prefix(1);
    return std::all_of(word.begin(), word.end(), IsDecimalDigit);
}

int64_t ParseScriptNumber(std::string_view word)
{
    constexpr int64_t LIMIT = 0xFFFFFFFF;
    const std::optional number = ParseIntegral<int64_t>(word);
    // A word that does not fit in 64 bits yields no number and ends in the same error as one
    // outside the limits.
    if (!number || *number > LIMIT || *number < -LIMIT) {
        throw std::runtime_error(
            "script parse error: decimal numeric value only allowed in the range -0xFFFFFFFF...0xFFFFFFFF");
    }
    return *number;
}

void AppendWord(CScript& script, std::string_view word)
{
    if (IsNumber(word)) {
        script.AppendNumber(ParseScriptNumber(word));
        return;
    }
    // Raw hex enters the script as it stands, without a push: 0x51 adds that single byte, while
    // 'Q', the same byte as text, goes in below as pushed data. Quoted text cannot contain blanks,
    // because the words have already been split at them.
    if (word.starts_with("0x") && IsHexString(word.substr(2))) {
        const std::vector<unsigned char> bytes = ParseHexBytes(word.substr(2));
        script.insert(script.end(), bytes.begin(), bytes.end());
        return;
    }
    if (word.size() >= 2 && word.front() == '\'' && word.back() == '\'') {
        const std::string_view quoted = word.substr(1, word.size() - 2);
        script.AppendPushData(AsBytes(quoted.data(), quoted.size()));
        return;
    }
    const auto entry = OpcodeWordTable().find(word);
    if (entry == OpcodeWordTable().end()) throw std::runtime_error("script parse error: unknown opcode");
    script << entry->second;
}

bool IsSaneScript(const CScript& script)
{
    return script.size() <= SCRIPT_MAX_BYTES && script.HasOnlyValidOps();
}

bool HasSaneScripts(const CMutableTransaction& transaction)
{
    // The input script of a coinbase holds free data rather than opcodes to run, so it is exempt
    // from the check; the outputs are checked as usual.
    const bool is_coinbase = transaction.vin.size() == 1 && transaction.vin[0].prevout.IsNull();
    const auto has_sane_input = [](const CTxIn& input) { return IsSaneScript(input.scriptSig); };
    const auto has_sane_output = [](const CTxOut& output) { return IsSaneScript(output.scriptPubKey); };
    return (is_coinbase || std::all_of(transaction.vin.begin(), transaction.vin.end(), has_sane_input)) &&
           std::all_of(transaction.vout.begin(), transaction.vout.end(), has_sane_output);
}

// The transaction that all of the bytes make up, if they do.
std::optional<CMutableTransaction> ReadWholeTransaction(std::span<const unsigned char> bytes,
                                                        const TxWitnessParams& params)
{
    try {
        SpanReader reader{bytes};
        CMutableTransaction transaction;
        reader >> WithParams(params, transaction);
        // Leftover bytes mean that this encoding does not fit the data, so a partial read gives no
        // result.
        if (reader.empty()) return transaction;
    } catch (const std::exception&) {
        // Not a transaction in this reading.
    }
    return std::nullopt;
}

template <typename Object>
bool DecodeHex(Object& object, std::string_view hex)
{
    if (!IsHexString(hex)) return false;
    const std::vector<unsigned char> bytes = ParseHexBytes(hex);
    try {
        SpanReader reader{bytes};
        // Reads straight into the caller's object, which may therefore be partly filled when the
        // result is false.
        reader >> WithParams(WITH_WITNESS, object);
    } catch (const std::exception&) {
        return false;
    }
    return true;
}

} // namespace

CScript ParseScriptAsm(std::string_view text)
{
    CScript script;
    // Neighbouring separators produce empty words, which are skipped; a text without words gives
    // an empty script.
    for (const std::string_view word : SplitText<std::string_view>(text, " \t\n"))
        if (!word.empty()) AppendWord(script, word);
    return script;
}

util::Outcome<int> SighashFromString(std::string_view name)
{
    if (name == "DEFAULT") return 0;
    for (const SighashName& entry : SIGHASH_NAMES)
        if (name == entry.name) return int{entry.type};
    return UntranslatedString("'" + std::string{name} + "' is not a valid sighash parameter.");
}

bool DecodeTransactionHex(CMutableTransaction& transaction, std::string_view hex, bool permit_legacy,
                          bool permit_witness)
{
    if (!IsHexString(hex)) return false;
    const std::vector<unsigned char> bytes = ParseHexBytes(hex);
    std::optional<CMutableTransaction> extended;
    if (permit_witness) {
        extended = ReadWholeTransaction(bytes, WITH_WITNESS);
        // In the older encoding a transaction without inputs starts with a zero count, which looks
        // like the marker of the witness encoding, so parsing alone cannot settle the choice. A
        // reading with odd scripts is kept while the other one gets its chance.
        if (extended && HasSaneScripts(*extended)) {
            transaction = std::move(*extended);
            return true;
        }
    }
    std::optional<CMutableTransaction> legacy;
    if (permit_legacy) {
        legacy = ReadWholeTransaction(bytes, WITHOUT_WITNESS);
        if (legacy && HasSaneScripts(*legacy)) {
            transaction = std::move(*legacy);
            return true;
        }
    }
    if (!extended && !legacy) return false;
    // Reached when no permitted reading had sane scripts. One that parsed is still accepted, and
    // the witness reading wins if both did.
    transaction = std::move(extended ? *extended : *legacy);
    return true;
}

bool DecodeBlockHeaderHex(CBlockHeader& header, std::string_view hex) { return DecodeHex(header, hex); }

bool DecodeBlockHex(CBlock& block, std::string_view hex) { return DecodeHex(block, hex); }
