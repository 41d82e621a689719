#include "primitives/script.h"

#include "primitives/script_number.h"
#include "serialize/hash.h"
#include "util/byte_order.h"
#include "util/checks.h"
#include "util/hex.h"

#include <algorithm>
#include <array>
#include <stdexcept>

namespace {

constexpr std::array<unsigned char, 2> ANCHOR_PROGRAM{0x4E, 0x73};

// The size that a push announces, with the cursor behind the opcode. False when the length is cut off.
bool ReadPushSize(const unsigned char*& cursor, const unsigned char* end, unsigned char opcode, size_t& size)
{
    if (opcode < OP_PUSHDATA1) {
        size = opcode;
        return true;
    }
    const ptrdiff_t length_bytes = opcode == OP_PUSHDATA1 ? 1 : opcode == OP_PUSHDATA2 ? 2 : 4;
    if (end - cursor < length_bytes) return false;
    size = length_bytes == 1   ? *cursor
           : length_bytes == 2 ? ReadLittleEndian16(cursor)
                               : ReadLittleEndian32(cursor);
    cursor += length_bytes;
    return true;
}

} // namespace

bool ReadScriptOp(const unsigned char*& cursor, const unsigned char* end, Opcode& opcode,
                  std::vector<unsigned char>* data)
{
    opcode = OP_INVALIDOPCODE;
    if (data) data->clear();
    if (cursor >= end) return false;

    const unsigned char byte = *cursor++;
    if (byte <= OP_PUSHDATA4) {
        size_t size;
        if (!ReadPushSize(cursor, end, byte, size)) return false;
        if (static_cast<size_t>(end - cursor) < size) return false;
        if (data) data->assign(cursor, cursor + size);
        cursor += size;
    }
    opcode = static_cast<Opcode>(byte);
    return true;
}

CScript& CScript::operator<<(Opcode opcode)
{
    if (opcode < 0 || opcode > 0xFF) throw std::runtime_error("CScript::operator<<(): invalid opcode");
    push_back(static_cast<unsigned char>(opcode));
    return *this;
}

CScript& CScript::AppendNumber(int64_t number)
{
    if (number == 0) return *this << OP_0;
    if (number == -1 || (number >= 1 && number <= 16)) return *this << static_cast<Opcode>(number + OP_1 - 1);
    return AppendPushData(CScriptNumber::Encode(number));
}

CScript& CScript::AppendPushSize(size_t count)
{
    std::array<unsigned char, 5> prefix;
    size_t length = 1;
    if (count < OP_PUSHDATA1) {
        prefix[0] = static_cast<unsigned char>(count);
    } else {
        length = count <= 0xFF ? 2 : count <= 0xFFFF ? 3 : 5;
        prefix[0] = length == 2 ? OP_PUSHDATA1 : length == 3 ? OP_PUSHDATA2 : OP_PUSHDATA4;
        WriteLittleEndian32(&prefix[1], static_cast<uint32_t>(count));
    }
    insert(end(), prefix.begin(), prefix.begin() + length);
    return *this;
}

CScript& CScript::AppendPushData(std::span<const unsigned char> data)
{
    AppendPushSize(data.size());
    insert(end(), data.begin(), data.end());
    return *this;
}

CScript& CScript::AppendScript(const CScript& script)
{
    insert(end(), script.begin(), script.end());
    return *this;
}

bool CScript::IsP2SH() const
{
    const unsigned char* bytes = data();
    return size() == 23 && bytes[0] == OP_HASH160 && bytes[1] == 20 && bytes[22] == OP_EQUAL;
}

bool CScript::IsP2WSH() const
{
    const unsigned char* bytes = data();
    return size() == 34 && bytes[0] == OP_0 && bytes[1] == 32;
}

bool CScript::IsAnchorOutput() const
{
    return size() == 4 && front() == OP_1 && (*this)[1] == 2 &&
           std::equal(begin() + 2, end(), ANCHOR_PROGRAM.begin());
}

bool CScript::MatchWitnessProgram(int& version, std::vector<unsigned char>& program) const
{
    if (size() < 4 || size() > 42) return false;
    const unsigned char* bytes = data();
    if (bytes[0] != OP_0 && (bytes[0] < OP_1 || bytes[0] > OP_16)) return false;
    if (bytes[1] + 2U != size()) return false;
    version = bytes[0] == OP_0 ? 0 : bytes[0] - OP_1 + 1;
    program.assign(begin() + 2, end());
    return true;
}

bool CScript::OnlyPushes(const unsigned char* start) const
{
    Opcode opcode;
    while (start < end()) {
        if (!ReadScriptOp(start, end(), opcode) || opcode > OP_16) return false;
    }
    return true;
}

bool CScript::HasOnlyValidOps() const
{
    const unsigned char* cursor = begin();
    Opcode opcode;
    while (cursor < end()) {
        const unsigned char* start = cursor;
        if (!ReadScriptOp(cursor, end(), opcode) || opcode > SCRIPT_MAX_OPCODE) return false;
        if (opcode > OP_PUSHDATA4) continue;
        const size_t prefix = opcode < OP_PUSHDATA1    ? 1
                              : opcode == OP_PUSHDATA1 ? 2
                              : opcode == OP_PUSHDATA2 ? 3
                                                       : 5;
        if (cursor - start - prefix > SCRIPT_ELEMENT_MAX_BYTES) return false;
    }
    return true;
}

unsigned CScript::CountSigOps(bool accurate) const
{
    unsigned count = 0;
    const unsigned char* cursor = begin();
    Opcode opcode;
    for (Opcode previous = OP_INVALIDOPCODE; ReadScriptOp(cursor, end(), opcode); previous = opcode) {
        if (opcode == OP_CHECKSIG || opcode == OP_CHECKSIGVERIFY) {
            ++count;
        } else if (opcode == OP_CHECKMULTISIG || opcode == OP_CHECKMULTISIGVERIFY) {
            const bool keys_known = accurate && previous >= OP_1 && previous <= OP_16;
            count += keys_known ? previous - OP_1 + 1 : MULTISIG_MAX_KEYS;
        }
    }
    return count;
}

unsigned CScript::CountSigOpsForScriptSig(const CScript& script_sig) const
{
    if (!IsP2SH()) return CountSigOps(/*accurate=*/true);
    std::vector<unsigned char> redeem_script;
    const unsigned char* cursor = script_sig.begin();
    Opcode opcode;
    while (cursor < script_sig.end()) {
        if (!ReadScriptOp(cursor, script_sig.end(), opcode, &redeem_script) || opcode > OP_16) return 0;
    }
    return CScript(redeem_script).CountSigOps(/*accurate=*/true);
}

bool IsAnchorProgram(int version, std::span<const unsigned char> program)
{
    return version == 1 &&
           std::equal(program.begin(), program.end(), ANCHOR_PROGRAM.begin(), ANCHOR_PROGRAM.end());
}

bool IsMinimalPush(std::span<const unsigned char> data, Opcode opcode)
{
    FATAL_CHECK(0 <= opcode && opcode <= OP_PUSHDATA4);
    if (data.empty()) return opcode == OP_0;
    if (data.size() == 1 && ((data[0] >= 1 && data[0] <= 16) || data[0] == 0x81)) return false;
    if (data.size() < OP_PUSHDATA1) return static_cast<size_t>(opcode) == data.size();
    if (data.size() <= 0xFF) return opcode == OP_PUSHDATA1;
    if (data.size() <= 0xFFFF) return opcode == OP_PUSHDATA2;
    return true;
}

ScriptId::ScriptId(const CScript& script) : Blob160{Hash160(script)} {}

std::string CScriptWitness::ToString() const
{
    std::string text = "CScriptWitness(";
    for (size_t i = 0; i < stack.size(); ++i) {
        if (i > 0) text += ", ";
        text += BytesToHex(stack[i]);
    }
    return text + ")";
}
