/*
 * Turns the text of one key expression into key objects, one for each multipath branch, and files
 * a private key from the text with the caller's provider. The text is cut at ']': what stands
 * before it is read as the origin, then the rest as a literal key or an extended key with path and
 * wildcard, and last each resulting key is wrapped with the origin. Failure travels as an empty
 * list or an absent value, with the reason in the shared error string. The flag for the hardened
 * mark is shared too, so the order of reading decides its final value.
 */
#include "script/descriptor/key_parser.h"

#include "address/address_text.h"
#include "script/descriptor/bip32_key_expression.h"
#include "util/format.h"
#include "util/hex.h"
#include "util/text.h"

#include <algorithm>
#include <optional>
#include <set>
#include <span>
#include <utility>

using tinyformat::formatString;

namespace {

using KeyList = std::vector<std::unique_ptr<PubkeyProvider>>;
using KeyPaths = std::vector<std::vector<uint32_t>>;

// The elements of a braced list can only be copied, which a unique_ptr forbids, so the key is
// moved in.
KeyList ListOf(std::unique_ptr<PubkeyProvider> key)
{
    KeyList keys;
    keys.push_back(std::move(key));
    return keys;
}

// The values of "<a;b;...>"; none on failure.
std::vector<uint32_t> ParseMultipath(std::string_view text, bool& apostrophe, std::string& error)
{
    std::vector<uint32_t> values;
    std::set<uint32_t> seen;
    // The caller has seen both '<' and '>', so the text has at least two characters and the length
    // cannot wrap below zero. "<>" leaves nothing between them and fails the count below.
    const std::vector items = SplitText<std::string_view>(text.substr(1, text.size() - 2), ';');
    if (items.size() < 2) {
        error = "Multipath key path specifiers must have at least two items";
        return {};
    }
    for (const std::string_view item : items) {
        const std::optional value = ParseKeyPathStep(item, apostrophe, error);
        if (!value) return {};
        // Values are compared after parsing, not as text, so 1h and 1' count as the same branch.
        if (!seen.insert(*value).second) {
            error = formatString("Duplicated key path value %u in multipath specifier", *value);
            return {};
        }
        values.push_back(*value);
    }
    return values;
}

// Extended keys count their depth in one byte.
constexpr size_t MAX_KEY_PATH_STEPS = 255;

// One path, or one for each value of a multipath step; none on failure.
KeyPaths ParseDescriptorKeyPath(std::span<const std::string_view> steps, bool& apostrophe, std::string& error,
                                bool allow_multipath)
{
    if (steps.size() > MAX_KEY_PATH_STEPS) {
        error =
            formatString("Key path has %u steps; at most %u are possible", steps.size(), MAX_KEY_PATH_STEPS);
        return {};
    }
    std::vector<uint32_t> path;
    std::vector<uint32_t> branches;
    size_t branch_position = 0;
    for (const std::string_view step : steps) {
        if (step.starts_with('<') && step.ends_with('>')) {
            if (!allow_multipath) {
                error = formatString(
                    "Key path value '%s' specifies multipath in a section where multipath is not allowed",
                    step);
                return {};
            }
            // A failed multipath step returns at once and a good one has at least two values, so
            // an empty list here means that there was none so far.
            if (!branches.empty()) {
                error = "Multiple multipath key path specifiers found";
                return {};
            }
            branches = ParseMultipath(step, apostrophe, error);
            if (branches.empty()) return {};
            branch_position = path.size();
            // A placeholder, which keeps later steps in their places until the branch values are
            // filled in.
            path.push_back(0);
        } else {
            const std::optional value = ParseKeyPathStep(step, apostrophe, error);
            if (!value) return {};
            path.push_back(*value);
        }
    }
    // No steps at all still give one path, an empty one, so callers can take an empty result as
    // failure.
    if (branches.empty()) return {path};
    // For "1/<2;3>/5" the path is {1, 0, 5} and the branch position 1, which gives {1, 2, 5} and
    // {1, 3, 5}.
    KeyPaths paths(branches.size(), path);
    for (size_t i = 0; i < paths.size(); ++i) paths[i][branch_position] = branches[i];
    return paths;
}

// Reads a key without its origin.
class InnerKeyParser
{
public:
    InnerKeyParser(uint32_t key_index, ScriptNestingContext context, FlatSigningProvider& out,
                   bool& apostrophe, std::string& error)
        : m_key_index{key_index}, m_context{context}, m_out{out}, m_apostrophe{apostrophe}, m_error{error}
    {
    }

    // Only a text without '/' can be a literal key. Hex is settled as a public key, good or bad;
    // what is no valid WIF key either goes on to the extended keys, which need no path.
    KeyList Parse(std::string_view text)
    {
        const std::vector parts = SplitText<std::string_view>(text, '/');
        if (parts[0].empty()) return Fail("No key provided");
        if (parts.size() == 1) {
            if (IsHexString(text)) return ParsePubKey(text);
            if (const CKey key = PrivKeyFromWif(text); key.IsValid()) return UsePrivateKey(key);
        }
        return ParseExtKey(parts);
    }

private:
    KeyList Fail(std::string error)
    {
        m_error = std::move(error);
        return {};
    }

    bool AllowsUncompressed() const
    {
        // Segwit and taproot contexts are left out, as their keys must be compressed or x-only.
        return m_context == ScriptNestingContext::TOP_LEVEL || m_context == ScriptNestingContext::INSIDE_SH;
    }
    bool IsTaproot() const { return m_context == ScriptNestingContext::INSIDE_TR; }

    KeyList ConstKey(const CPubKey& key, bool is_xonly) const
    {
        return ListOf(std::make_unique<ConstPubkeyProvider>(m_key_index, key, is_xonly));
    }

    KeyList ParsePubKey(std::string_view hex)
    {
        const std::vector<unsigned char> bytes = ParseHexBytes(hex);
        const CPubKey key{bytes};
        // Must come before the curve check, or a hybrid key that parses could pass wherever
        // uncompressed keys may stand.
        if (key.IsValid() && (key[0] == 0x06 || key[0] == 0x07))
            return Fail("Hybrid public keys are not allowed");
        if (key.ParsesOnCurve()) {
            if (key.IsCompressed() || AllowsUncompressed()) return ConstKey(key, /*is_xonly=*/false);
            return Fail("Uncompressed keys are not allowed");
        }
        // 32 bytes are an x coordinate alone and too short for the check above. Of the two points
        // that share it, the even one is meant. An x without a point falls through to the error.
        if (IsTaproot() && bytes.size() == XOnlyKey::size()) {
            const CPubKey even_key = XOnlyKey{bytes}.GetEvenCorrespondingCPubKey();
            if (even_key.ParsesOnCurve()) return ConstKey(even_key, /*is_xonly=*/true);
        }
        return Fail(formatString("Pubkey '%s' is invalid", hex));
    }

    KeyList UsePrivateKey(const CKey& key)
    {
        if (!key.IsCompressed() && !AllowsUncompressed()) return Fail("Uncompressed keys are not allowed");
        const CPubKey pubkey = key.ComputePubKey();
        // The returned expression knows just the public key; the private one is found again
        // through this id. An entry that is already there stays.
        m_out.key_map.try_emplace(pubkey.ComputeKeyId(), key);
        return ConstKey(pubkey, IsTaproot());
    }

    // Cuts a closing wildcard off the caller's steps, so that the path parser does not meet it:
    // {1, *h} becomes {1} and HARDENED. A '*' in any other place stays and is read as a step. An
    // unhardened wildcard leaves the flag as it was.
    DeriveType TakeWildcard(std::span<const std::string_view>& steps)
    {
        if (steps.empty()) return DeriveType::NOT_RANGED;
        const std::string_view last = steps.back();
        if (last != "*" && last != "*'" && last != "*h") return DeriveType::NOT_RANGED;
        steps = steps.first(steps.size() - 1);
        if (last == "*") return DeriveType::UNHARDENED;
        m_apostrophe = last == "*'";
        return DeriveType::HARDENED;
    }

    KeyList ParseExtKey(const std::vector<std::string_view>& parts)
    {
        const ExtKey private_root = ExtKeyFromString(parts[0]);
        ExtPubKey root = ExtPubKeyFromString(parts[0]);
        // One valid reading is enough. A private root replaces the public one below, so the root
        // is set in either case when the keys are built.
        if (!private_root.key.IsValid() && !root.pubkey.IsValid())
            return Fail(formatString("key '%s' is not valid", parts[0]));
        std::span<const std::string_view> steps = std::span{parts}.subspan(1);
        const DeriveType derive = TakeWildcard(steps);
        const KeyPaths paths = ParseDescriptorKeyPath(steps, m_apostrophe, m_error, /*allow_multipath=*/true);
        // The path parser has already written the error.
        if (paths.empty()) return {};
        if (private_root.key.IsValid()) {
            root = private_root.ToExtPubKey();
            m_out.key_map.try_emplace(root.pubkey.ComputeKeyId(), private_root.key);
        }
        KeyList keys;
        // The branches share root, wildcard and key index and differ only in their path.
        for (const std::vector<uint32_t>& path : paths)
            keys.push_back(
                std::make_unique<BIP32PubkeyProvider>(m_key_index, root, path, derive, m_apostrophe));
        return keys;
    }

    const uint32_t m_key_index;
    const ScriptNestingContext m_context;
    FlatSigningProvider& m_out;
    bool& m_apostrophe;
    std::string& m_error;
};

// Reads what stands in brackets before a key; without the closing one.
std::optional<KeyOrigin> ParseOrigin(std::string_view text, bool& apostrophe, std::string& error)
{
    if (!text.starts_with('[')) {
        error = formatString("Key origin start '[ character expected but not found, got '%c' instead",
                             text.empty() ? ']' : text[0]);
        return std::nullopt;
    }
    const std::vector parts = SplitText<std::string_view>(text.substr(1), '/');
    const std::string_view fingerprint = parts[0];
    // Eight hex digits make exactly the four bytes that are copied into the origin below.
    if (fingerprint.size() != 8) {
        error = formatString("Fingerprint is not 4 bytes (%u characters instead of 8 characters)",
                             fingerprint.size());
        return std::nullopt;
    }
    if (!IsHexString(fingerprint)) {
        error = formatString("Fingerprint '%s' is not hex", fingerprint);
        return std::nullopt;
    }
    // For "[00aabbcc/7" the path is {7}. A fingerprint alone is enough, since no steps give one
    // empty path.
    KeyPaths paths =
        ParseDescriptorKeyPath(std::span{parts}.subspan(1), apostrophe, error, /*allow_multipath=*/false);
    if (paths.empty()) return std::nullopt;
    KeyOrigin origin;
    std::ranges::copy(ParseHexBytes(fingerprint), origin.fingerprint.begin());
    origin.path = std::move(paths[0]);
    return origin;
}

} // namespace

KeyList ParseKeyExpression(uint32_t key_index, std::string_view text, ScriptNestingContext context,
                           FlatSigningProvider& out, std::string& error)
{
    // The last hardened step that is read says how all of them are written: in the origin, the wildcard, the
    // path.
    bool apostrophe = false;
    InnerKeyParser inner{key_index, context, out, apostrophe, error};
    const std::vector parts = SplitText<std::string_view>(text, ']');
    if (parts.size() > 2) {
        error = "Multiple ']' characters found for a single pubkey";
        return {};
    }
    if (parts.size() == 1) return inner.Parse(text);

    const std::optional origin = ParseOrigin(parts[0], apostrophe, error);
    if (!origin) return {};
    // The wrappers are made only after the key is read, so they get the flag's final value: with
    // 7h in the origin and 2' in the path, both are written with an apostrophe. If the key fails,
    // the list is empty and the loop does nothing.
    KeyList keys = inner.Parse(parts[1]);
    for (std::unique_ptr<PubkeyProvider>& key : keys)
        key = std::make_unique<OriginPubkeyProvider>(key_index, *origin, std::move(key), apostrophe);
    return keys;
}
