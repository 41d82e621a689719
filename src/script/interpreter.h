#pragma once

#include "primitives/script.h"
#include "script/script_error.h"
#include "script/signature_checker.h"
#include "script/verify_flags.h"

#include <cstdint>
#include <vector>

using ScriptStack = std::vector<std::vector<unsigned char>>;

// Runs a script on a stack, which is left as it was when the script ended or failed. Never throws; `error`
// tells the first rule that failed. The version is BASE, WITNESS_V0 or TAPSCRIPT.
bool EvaluateScript(ScriptStack& stack, const CScript& script, uint32_t flags,
                    const BaseSignatureChecker& checker, SigVersion version, ScriptExecData& execution,
                    ScriptError_t* error = nullptr);
bool EvaluateScript(ScriptStack& stack, const CScript& script, uint32_t flags,
                    const BaseSignatureChecker& checker, SigVersion version, ScriptError_t* error = nullptr);

// False for zero in every form, negative zero included.
bool StackItemIsTrue(const std::vector<unsigned char>& item);

// Throws std::runtime_error on an empty stack.
void popstack(ScriptStack& stack);

// Removes every occurrence of the pattern that starts where an opcode starts, and returns their number.
int ScriptFindAndRemove(CScript& script, const CScript& pattern);

// The nesting of OP_IF, kept as its depth and the place of the first false branch, so that every operation
// takes constant time.
class ConditionStack
{
public:
    bool Empty() const { return m_size == 0; }
    bool AllTrue() const { return m_first_false == NO_FALSE; }
    void Push(bool value);
    void Pop();
    void ToggleTop();

private:
    static constexpr uint32_t NO_FALSE = 0xFFFFFFFF;

    uint32_t m_size{0};
    uint32_t m_first_false{NO_FALSE};
};
