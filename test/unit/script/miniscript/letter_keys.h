// Miniscript whose keys are single letters and whose hashes are all of one preimage.
#pragma once

#include "crypto/ripemd160.h"
#include "script/miniscript/from_script.h"
#include "script/miniscript/from_text.h"
#include "script/miniscript/tree_output.h"
#include "serialize/hash.h"
#include "util/hex.h"
#include "util/text.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

inline constexpr MsContext P2WSH = MsContext::P2WSH;
inline constexpr MsContext TAPSCRIPT = MsContext::TAPSCRIPT;

// The hash fragments of miniscript check that a preimage has 32 bytes.
inline const std::vector<unsigned char> PREIMAGE(32, 7);

// Writes the digests of the preimage for "H".
inline std::string WithHashes(std::string text)
{
    // Only an H right behind the bracket is replaced, so sha256(H,H) keeps its second H. None of
    // the four patterns occurs within another, so their order does not matter.
    std::vector<unsigned char> ripemd160(20);
    Ripemd160Hasher{}.Write(PREIMAGE.data(), PREIMAGE.size()).Finalize(ripemd160.data());
    HashingWriter sha256;
    sha256.write(PREIMAGE);
    ReplaceAllMatches(text, "sha256\\(H", "sha256(" + BytesToHex(sha256.Sha256()));
    ReplaceAllMatches(text, "hash256\\(H", "hash256(" + BytesToHex(DoubleSha256(PREIMAGE)));
    ReplaceAllMatches(text, "ripemd160\\(H", "ripemd160(" + BytesToHex(ripemd160));
    ReplaceAllMatches(text, "hash160\\(H", "hash160(" + BytesToHex(Hash160(PREIMAGE)));
    return text;
}

// Numbers keys by their place in letters. Each successful lookup adds an entry, even for a letter
// seen before, so a repeated key has two numbers, and KeyLess must compare the letters behind them
// to show that they are equal. Key numbers mean something only together with the LetterKeys that
// gave them out.
class LetterKeys : public miniscript::KeyContext
{
public:
    explicit LetterKeys(MsContext context) : m_context{context} {}

    MsContext ScriptContextOf() const override { return m_context; }
    std::optional<uint32_t> KeyFromText(std::string_view text) override
    {
        if (text.size() != 1 || text[0] < 'A' || text[0] > 'Z') return std::nullopt;
        return Add(text[0]);
    }
    std::optional<uint32_t> KeyFromBytes(std::span<const unsigned char> bytes) override
    {
        // The last byte is the letter in both key forms; the bytes before it are not looked at.
        return bytes.size() == (IsTapscript(m_context) ? 32 : 33) ? Add(bytes.back()) : std::nullopt;
    }
    std::optional<uint32_t> KeyFromHash(std::span<const unsigned char> hash) override
    {
        // A hash cannot be turned back, so the 26 possible keys are hashed in the form of the
        // context.
        for (char letter = 'A'; letter <= 'Z'; ++letter) {
            const std::vector<unsigned char> bytes = BytesOf(letter);
            const Blob160 id = Hash160(bytes);
            if (std::equal(hash.begin(), hash.end(), id.begin(), id.end())) return Add(letter);
        }
        return std::nullopt;
    }
    bool KeyLess(uint32_t a, uint32_t b) const override { return letters[a] < letters[b]; }

    // The key as scripts push it.
    std::vector<unsigned char> BytesOf(char letter) const
    {
        // For A this gives 02 and then 32 times 41; tapscript keys lose the 02.
        std::vector<unsigned char> bytes(33, letter);
        bytes[0] = 2;
        if (IsTapscript(m_context)) bytes.erase(bytes.begin());
        return bytes;
    }
    CScript ScriptOf(const miniscript::Node& tree) const
    {
        std::vector<CPubKey> keys;
        // EmitScript gets keys with their prefix in tapscript too, in the order of letters, so
        // that a key's number is its index here.
        for (const char letter : letters) {
            std::vector<unsigned char> bytes(33, letter);
            bytes[0] = 2;
            keys.emplace_back(bytes);
        }
        return miniscript::EmitScript(tree, keys);
    }
    std::string TextOf(const miniscript::Node& tree) const
    {
        return miniscript::EmitText(tree, [this](uint32_t key) { return std::string(1, letters[key]); })
            .value();
    }

    std::string letters;

private:
    std::optional<uint32_t> Add(char letter)
    {
        letters += letter;
        return static_cast<uint32_t>(letters.size() - 1);
    }

    MsContext m_context;
};
