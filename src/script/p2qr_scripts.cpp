/*
 * Builds the scripts that carry a P2QR program and takes them apart again. A native script is
 * OP_RESERVED and the program, a time-locked one adds a push of the encoded descriptor, and the
 * P2SH form holds just a hash of the native script. For reading, MatchScriptTemplate decides the
 * kind first; only then are bytes copied from fixed positions, which rely on the layout that the
 * builders write.
 */
#include "script/p2qr_scripts.h"

#include "script/templates.h"
#include "serialize/hash.h"
#include "util/byte_order.h"

#include <algorithm>

namespace {

// Where the templates keep what they carry.
constexpr size_t PROGRAM_POSITION = 2;
// One opcode, a length byte and 32 bytes of program make 34; the descriptor's own length byte is
// at 34, its data at 35.
constexpr size_t DESCRIPTOR_POSITION = 35;
constexpr size_t SCRIPT_HASH_POSITION = 2;

} // namespace

// Puts no bound on lock_value. Neither encoding nor decoding asks this, so callers must.
bool P2QRTimeLockDescriptor::IsValid() const
{
    return version == VERSION && (lock_type == LOCK_HEIGHT || lock_type == LOCK_MEDIAN_TIME);
}

// Version, lock type, then the value with its lowest byte first: version 1, type 0 and value 500
// give 01 00 f4 01 and six zero bytes.
std::vector<unsigned char> EncodeP2QRTimeLockDescriptor(const P2QRTimeLockDescriptor& descriptor)
{
    std::vector<unsigned char> bytes(P2QRTimeLockDescriptor::ENCODED_SIZE);
    bytes[0] = descriptor.version;
    bytes[1] = descriptor.lock_type;
    WriteLittleEndian64(&bytes[2], descriptor.lock_value);
    return bytes;
}

bool DecodeP2QRTimeLockDescriptor(std::span<const unsigned char> bytes, P2QRTimeLockDescriptor& descriptor,
                                  std::string* error)
{
    if (bytes.size() != P2QRTimeLockDescriptor::ENCODED_SIZE) {
        if (error) *error = "p2qr-timelock-bad-descriptor-size";
        return false;
    }
    // The size check above keeps these reads within the bytes. Unknown versions and lock types are
    // taken over as they are.
    descriptor = {bytes[0], bytes[1], ReadLittleEndian64(&bytes[2])};
    return true;
}

uint256 ComputeP2QRProgram(std::span<const unsigned char> public_key) { return DoubleSha256(public_key); }

CScript GetScriptForP2QR(const uint256& program) { return ScriptFromParts(OP_RESERVED, program); }

CScript GetScriptForP2SHCarriedP2QR(const uint256& program)
{
    // The hash covers the whole native script, opcode and length byte included, not the bare
    // program.
    return ScriptFromParts(OP_HASH160, ScriptId{GetScriptForP2QR(program)}, OP_EQUAL);
}

CScript GetScriptForP2QRTimeLock(const uint256& program, const P2QRTimeLockDescriptor& descriptor)
{
    return ScriptFromParts(OP_RESERVED, program, EncodeP2QRTimeLockDescriptor(descriptor));
}

bool ExtractP2QRProgram(const CScript& script, uint256& program)
{
    if (MatchScriptTemplate(script) != ScriptTemplateType::QUORVANE_P2QR) return false;
    std::copy_n(script.begin() + PROGRAM_POSITION, program.size(), program.begin());
    return true;
}

bool ExtractP2QRTimeLockProgram(const CScript& script, uint256& program, P2QRTimeLockDescriptor& descriptor)
{
    if (MatchScriptTemplate(script) != ScriptTemplateType::QUORVANE_P2QR_TIMELOCK) return false;
    std::copy_n(script.begin() + PROGRAM_POSITION, program.size(), program.begin());
    // Takes all that follows position 35, which must be exactly 10 bytes, so a script of 45 in
    // all.
    return DecodeP2QRTimeLockDescriptor(std::span{script.begin() + DESCRIPTOR_POSITION, script.end()},
                                        descriptor);
}

bool ExtractP2SHHash(const CScript& script, Blob160& hash)
{
    if (MatchScriptTemplate(script) != ScriptTemplateType::SCRIPTHASH) return false;
    std::copy_n(script.begin() + SCRIPT_HASH_POSITION, hash.size(), hash.begin());
    return true;
}

bool PaysToP2QRProgram(const CScript& script)
{
    const ScriptTemplateType type = MatchScriptTemplate(script);
    return type == ScriptTemplateType::QUORVANE_P2QR || type == ScriptTemplateType::QUORVANE_P2QR_TIMELOCK;
}

bool HasP2QROutput(const std::vector<CTxOut>& outputs)
{
    // Stops at the first match; an empty list gives false.
    return std::any_of(outputs.begin(), outputs.end(), [](const CTxOut& output) {
        return MatchScriptTemplate(output.scriptPubKey) == ScriptTemplateType::QUORVANE_P2QR;
    });
}
