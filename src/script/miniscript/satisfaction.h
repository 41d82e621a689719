// Finds the witness that satisfies a miniscript.
#pragma once

#include "script/miniscript/tree.h"

#include <cstdint>
#include <span>
#include <vector>

enum class Availability : int {
    NO = 0,
    AVAILABLE = 1,
    // It may exist, but only somebody else can tell.
    UNSURE = 2,
};

// Answers what a tree does not know itself. Keys are indexes, as in the tree.
//
// An answer other than NO sets the value; an empty value counts as NO.
class MiniscriptSatisfier
{
public:
    virtual ~MiniscriptSatisfier() = default;

    virtual Availability SignForKey(uint32_t key, std::vector<unsigned char>& signature) = 0;
    // The key as scripts push it.
    virtual std::vector<unsigned char> KeyBytes(uint32_t key) = 0;
    virtual bool CheckAbsoluteLock(uint32_t value) = 0;
    virtual bool CheckRelativeLock(uint32_t value) = 0;
    virtual Availability PreimageForSha256(std::span<const unsigned char> hash,
                                           std::vector<unsigned char>& preimage) = 0;
    virtual Availability PreimageForHash256(std::span<const unsigned char> hash,
                                            std::vector<unsigned char>& preimage) = 0;
    virtual Availability PreimageForRipemd160(std::span<const unsigned char> hash,
                                              std::vector<unsigned char>& preimage) = 0;
    virtual Availability PreimageForHash160(std::span<const unsigned char> hash,
                                            std::vector<unsigned char>& preimage) = 0;
};

namespace miniscript {

// Sets the smallest witness, its top element last and without the script, that has a signature and that
// others cannot change. Leaves the stack alone when there is none.
Availability FindSatisfaction(const Node& root, MiniscriptSatisfier& satisfier,
                              std::vector<std::vector<unsigned char>>& stack);

} // namespace miniscript
