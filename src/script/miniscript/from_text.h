// Reads miniscript as people write it.
#pragma once

#include "script/miniscript/tree.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace miniscript {

// Turns what readers find into keys. It keeps a list of them; trees hold the indexes.
//
// Each method adds the key that it recognises to the list. One that a reader never asks for needs no body.
class KeyContext
{
public:
    virtual ~KeyContext() = default;

    virtual MsContext ScriptContextOf() const = 0;
    virtual std::optional<uint32_t> KeyFromText(std::string_view /*text*/) { return std::nullopt; }
    // The bytes are 32 or 33.
    virtual std::optional<uint32_t> KeyFromBytes(std::span<const unsigned char> /*bytes*/)
    {
        return std::nullopt;
    }
    // The hash has 20 bytes.
    virtual std::optional<uint32_t> KeyFromHash(std::span<const unsigned char> /*hash*/)
    {
        return std::nullopt;
    }
    // An order in which equal keys with different indexes stand together.
    virtual bool KeyLess(uint32_t a, uint32_t b) const = 0;
};

// Null for a text that is no miniscript. A tree may still be of no use: see its checks.
NodePtr ParseMiniscript(std::string_view text, KeyContext& context);

} // namespace miniscript
