#pragma once

#include "primitives/opcodes.h"
#include "serialize/serialize.h"
#include "util/prevector.h"
#include "util/uint256.h"

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

inline constexpr size_t SCRIPT_MAX_BYTES = 10'000;
inline constexpr size_t SCRIPT_ELEMENT_MAX_BYTES = 520;
inline constexpr unsigned MULTISIG_MAX_KEYS = 20;

// Reads one operation and moves the cursor past it; `data` receives what it pushes.
//
// False at the end and for an operation that is cut off. The cursor then stands where reading stopped: after
// the opcode, or after the length when the data is missing.
bool ReadScriptOp(const unsigned char*& cursor, const unsigned char* end, Opcode& opcode,
                  std::vector<unsigned char>* data = nullptr);

// Bytes in the script language, which need not make sense. Shorter scripts order before longer ones.
class CScript : public prevector<28, unsigned char>
{
public:
    using prevector::prevector;

    CScript& operator<<(Opcode opcode);
    // Appends the shortest push of the number.
    CScript& AppendNumber(int64_t number);
    // Appends the shortest push of the bytes by length alone: a single byte is pushed as such, never as OP_1.
    CScript& AppendPushData(std::span<const unsigned char> data);
    // Appends only what announces a push of this many bytes.
    CScript& AppendPushSize(size_t count);
    // Appends the other script's bytes as they are.
    CScript& AppendScript(const CScript& script);

    bool IsP2SH() const;
    bool IsP2WSH() const;
    bool IsAnchorOutput() const;
    // Gives version and program of a witness program, and leaves both alone when the script is none.
    bool MatchWitnessProgram(int& version, std::vector<unsigned char>& program) const;

    bool OnlyPushes() const { return OnlyPushes(begin()); }
    bool OnlyPushes(const unsigned char* start) const;
    bool HasOnlyValidOps() const;
    // No output with this script is ever spent, nor kept as a coin.
    bool IsProvablyUnspendable() const
    {
        return (!empty() && front() == OP_RETURN) || size() > SCRIPT_MAX_BYTES;
    }

    // `accurate` charges a multisig operation for the number of keys pushed before it, instead of for 20.
    unsigned CountSigOps(bool accurate) const;
    // What an input with this scriptSig is charged for when it spends an output with this script.
    unsigned CountSigOpsForScriptSig(const CScript& script_sig) const;

    template <typename Sink>
    void Serialize(Sink& sink) const
    {
        WriteByteString(sink, *this);
    }
    template <typename Source>
    void Unserialize(Source& source)
    {
        ReadByteString(source, *this);
    }
};

// A script made of opcodes, numbers, byte strings to push and scripts to append, in this order.
template <typename First, typename... Rest>
CScript ScriptFromParts(First&& first, Rest&&... rest)
{
    const auto append = [](CScript& script, const auto& part) {
        using Part = std::remove_cvref_t<decltype(part)>;
        if constexpr (std::same_as<Part, Opcode>) {
            script << part;
        } else if constexpr (std::integral<Part>) {
            script.AppendNumber(part);
        } else if constexpr (std::same_as<Part, CScript>) {
            script.AppendScript(part);
        } else {
            script.AppendPushData(part);
        }
    };
    CScript script;
    if constexpr (std::same_as<std::remove_cvref_t<First>, CScript>) {
        script = std::forward<First>(first);
    } else {
        append(script, first);
    }
    (append(script, rest), ...);
    return script;
}

// Whether an anchor output's version and program are these.
bool IsAnchorProgram(int version, std::span<const unsigned char> program);
// Whether `opcode`, which must be a push, is the shortest way to push the data.
bool IsMinimalPush(std::span<const unsigned char> data, Opcode opcode);

// HASH160 of a script.
class ScriptId : public Blob160
{
public:
    ScriptId() = default;
    explicit ScriptId(const Blob160& hash) : Blob160{hash} {}
    explicit ScriptId(const CScript& script);
};

// What an input brings along beside its script.
struct CScriptWitness {
    std::vector<std::vector<unsigned char>> stack;

    bool IsNull() const { return stack.empty(); }
    void SetNull() { stack = {}; }
    std::string ToString() const;

    friend bool operator==(const CScriptWitness&, const CScriptWitness&) = default;
};
