/*
 * Turns a miniscript tree into a script or a text with one shared loop. WriteTree keeps the pieces
 * still to be written on a stack of its own: finished output is appended, while a subtree goes to
 * a writer, whose pieces take its place. ScriptWriter and TextWriter thus handle one node per call
 * and leave the descent to the loop. The flag carries a parent's word to its child: for scripts a
 * wish for the VERIFY form, for texts the news that wrapper letters came before. TextWriter also
 * gathers whether every key had a text, which EmitText reads once the walk is over.
 */
#include "script/miniscript/tree_output.h"

#include "serialize/hash.h"
#include "util/checks.h"
#include "util/hex.h"
#include "util/text.h"

#include <concepts>
#include <iterator>
#include <string_view>
#include <utility>
#include <vector>

namespace miniscript {

namespace {

// A part of an output: a subtree, with what its parent says about it, or something ready to be written.
template <typename Output>
struct Piece {
    // Implicit, like the next one, so that a writer's braced list can mix finished output with
    // subtrees.
    Piece(std::convertible_to<Output> auto ready) : output{std::move(ready)} {}
    // Keeps a bare pointer, so the tree must outlive the walk. A parent that does not name the
    // flag resets it to false for this child.
    Piece(const NodePtr& sub, bool flag_in = false) : node{sub.get()}, flag{flag_in} {}
    explicit Piece(const Node& root) : node{&root} {}

    // Null marks a piece that is ready to be written.
    const Node* node{nullptr};
    bool flag{false};
    Output output{};
};

// Writes a tree of any depth from left to right. `pieces_of` gets a node and its parent's flag and gives the
// pieces that it consists of.
template <typename Output, typename PiecesOf>
Output WriteTree(const Node& root, PiecesOf pieces_of)
{
    Output output;
    // The next piece is the last one.
    std::vector<Piece<Output>> rest{Piece<Output>{root}};
    while (!rest.empty()) {
        // Taken out before the pop destroys it, and before new pieces can move the vector's
        // storage.
        const Piece<Output> piece = std::move(rest.back());
        rest.pop_back();
        if (piece.node) {
            std::vector<Piece<Output>> pieces = pieces_of(*piece.node, piece.flag);
            // Pushed backwards, since the stack gives back the last one first. For and_b the
            // pieces X, Y, OP_BOOLAND go in as OP_BOOLAND, Y, X, so all of X is written before Y
            // is looked at.
            std::move(pieces.rbegin(), pieces.rend(), std::back_inserter(rest));
        } else {
            output.insert(output.end(), piece.output.begin(), piece.output.end());
        }
    }
    return output;
}

// Either context has a multisig of its own.
void CheckMultisigContext(const Node& node)
{
    const bool is_tapscript = IsTapscript(node.ms_ctx);
    if (node.frag == Fragment::MULTI) NONFATAL_CHECK(!is_tapscript);
    if (node.frag == Fragment::MULTI_A) NONFATAL_CHECK(is_tapscript);
}

using ScriptPieces = std::vector<Piece<CScript>>;
using TextPieces = std::vector<Piece<std::string>>;

// Gives opcodes, numbers and pushes the one type that a piece of a script accepts.
template <typename... Parts>
CScript Ops(Parts... parts)
{
    return ScriptFromParts(parts...);
}

// Holds a view of the keys, which must outlive it; each index in a node's node_keys must lie
// within them.
class ScriptWriter
{
public:
    explicit ScriptWriter(std::span<const CPubKey> keys) : m_keys{keys} {}

    // The flag asks for the VERIFY form of the node's last operation.
    ScriptPieces operator()(const Node& node, bool verify) const
    {
        const auto& subs = node.subs;
        const Opcode equal = verify ? OP_EQUALVERIFY : OP_EQUAL;
        switch (node.frag) {
        case Fragment::JUST_0: return {Ops(OP_0)};
        case Fragment::JUST_1: return {Ops(OP_1)};
        case Fragment::PK_K: return {Ops(KeyBytes(node, 0))};
        // The key itself stays on the stack for the OP_CHECKSIG of a WRAP_C around it. In
        // tapscript the hash covers the x coordinate alone, as KeyBytes gives it.
        case Fragment::PK_H: return {Ops(OP_DUP, OP_HASH160, Hash160(KeyBytes(node, 0)), OP_EQUALVERIFY)};
        // The opcode leaves its argument on the stack, where it serves as the result.
        case Fragment::OLDER: return {Ops(node.k, OP_CHECKSEQUENCEVERIFY)};
        case Fragment::AFTER: return {Ops(node.k, OP_CHECKLOCKTIMEVERIFY)};
        case Fragment::SHA256: return HashPieces(node, OP_SHA256, equal);
        case Fragment::HASH256: return HashPieces(node, OP_HASH256, equal);
        case Fragment::RIPEMD160: return HashPieces(node, OP_RIPEMD160, equal);
        case Fragment::HASH160: return HashPieces(node, OP_HASH160, equal);
        case Fragment::WRAP_A: return {Ops(OP_TOALTSTACK), subs[0], Ops(OP_FROMALTSTACK)};
        // The subtree comes last here, so the wish for a VERIFY form passes on to it. WRAP_A ends
        // in an opcode of its own and passes nothing on.
        case Fragment::WRAP_S: return {Ops(OP_SWAP), {subs[0], verify}};
        case Fragment::WRAP_C: return {subs[0], Ops(verify ? OP_CHECKSIGVERIFY : OP_CHECKSIG)};
        case Fragment::WRAP_D: return {Ops(OP_DUP, OP_IF), subs[0], Ops(OP_ENDIF)};
        case Fragment::WRAP_V:
            // SEPARATE_VERIFY must agree with what the cases here do with the flag. Where the last
            // opcode takes the VERIFY form, as a hash fragment does with OP_EQUALVERIFY, another
            // OP_VERIFY would find no result to check; where it ignores the flag, the result would
            // stay on the stack without one.
            if (Has(subs[0]->node_type, SEPARATE_VERIFY)) return {{subs[0], true}, Ops(OP_VERIFY)};
            return {{subs[0], true}};
        // An empty top element has size 0, so the subtree is skipped and that element remains as
        // the false result.
        case Fragment::WRAP_J: return {Ops(OP_SIZE, OP_0NOTEQUAL, OP_IF), subs[0], Ops(OP_ENDIF)};
        case Fragment::WRAP_N: return {subs[0], Ops(OP_0NOTEQUAL)};
        case Fragment::AND_V: return {subs[0], {subs[1], verify}};
        case Fragment::AND_B: return {subs[0], subs[1], Ops(OP_BOOLAND)};
        case Fragment::OR_B: return {subs[0], subs[1], Ops(OP_BOOLOR)};
        case Fragment::OR_C: return {subs[0], Ops(OP_NOTIF), subs[1], Ops(OP_ENDIF)};
        case Fragment::OR_D: return {subs[0], Ops(OP_IFDUP, OP_NOTIF), subs[1], Ops(OP_ENDIF)};
        case Fragment::OR_I: return {Ops(OP_IF), subs[0], Ops(OP_ELSE), subs[1], Ops(OP_ENDIF)};
        // OP_NOTIF runs its first branch when the condition is false, hence the third subtree
        // stands before the second.
        case Fragment::ANDOR: return {subs[0], Ops(OP_NOTIF), subs[2], Ops(OP_ELSE), subs[1], Ops(OP_ENDIF)};
        // Adds up the results and compares them with k: three subtrees and k = 2 give X Y OP_ADD Z
        // OP_ADD 2 OP_EQUAL. The sum must be exactly k, so more satisfied subtrees than that fail
        // too.
        case Fragment::THRESH: {
            ScriptPieces pieces{subs[0]};
            for (size_t i = 1; i < subs.size(); ++i) {
                pieces.emplace_back(subs[i]);
                pieces.emplace_back(Ops(OP_ADD));
            }
            pieces.emplace_back(Ops(node.k, equal));
            return pieces;
        }
        case Fragment::MULTI:
        case Fragment::MULTI_A: return {MultisigScript(node, verify)};
        }
        FATAL_CHECK(false);
        return {};
    }

private:
    // Gives a view into the key list, not a copy. For tapscript it skips the leading type byte: of
    // a 33-byte compressed key the 32 bytes from offset 1 remain.
    std::span<const unsigned char> KeyBytes(const Node& node, size_t position) const
    {
        const CPubKey& key = m_keys[node.node_keys[position]];
        if (IsTapscript(node.ms_ctx)) return {key.data() + 1, XOnlyKey::size()};
        return {key.data(), key.size()};
    }

    // The size check comes first, so that only preimages of 32 bytes pass, whichever hash follows.
    static ScriptPieces HashPieces(const Node& node, Opcode hash, Opcode equal)
    {
        return {ScriptFromParts(OP_SIZE, 32, OP_EQUALVERIFY, hash, node.hash_data, equal)};
    }

    // With k = 2 and keys A, B, C, MULTI becomes 2 A B C 3 OP_CHECKMULTISIG, and MULTI_A becomes A
    // OP_CHECKSIG B OP_CHECKSIGADD C OP_CHECKSIGADD 2 OP_NUMEQUAL.
    CScript MultisigScript(const Node& node, bool verify) const
    {
        CheckMultisigContext(node);
        const size_t count = node.node_keys.size();
        CScript script;
        if (node.frag == Fragment::MULTI) {
            script.AppendNumber(node.k);
            for (size_t i = 0; i < count; ++i) script.AppendPushData(KeyBytes(node, i));
            script.AppendNumber(static_cast<int64_t>(count));
            return script << (verify ? OP_CHECKMULTISIGVERIFY : OP_CHECKMULTISIG);
        }
        // The first check leaves the 0 or 1 from which the later ones count on.
        for (size_t i = 0; i < count; ++i)
            script.AppendPushData(KeyBytes(node, i)) << (i == 0 ? OP_CHECKSIG : OP_CHECKSIGADD);
        return script.AppendNumber(node.k) << (verify ? OP_NUMEQUALVERIFY : OP_NUMEQUAL);
    }

    std::span<const CPubKey> m_keys;
};

std::string_view NameOf(Fragment fragment)
{
    switch (fragment) {
    case Fragment::JUST_0: return "0";
    case Fragment::JUST_1: return "1";
    case Fragment::PK_K: return "pk_k";
    case Fragment::PK_H: return "pk_h";
    case Fragment::OLDER: return "older";
    case Fragment::AFTER: return "after";
    case Fragment::SHA256: return "sha256";
    case Fragment::HASH256: return "hash256";
    case Fragment::RIPEMD160: return "ripemd160";
    case Fragment::HASH160: return "hash160";
    case Fragment::WRAP_A: return "a";
    case Fragment::WRAP_S: return "s";
    case Fragment::WRAP_C: return "c";
    case Fragment::WRAP_D: return "d";
    case Fragment::WRAP_V: return "v";
    case Fragment::WRAP_J: return "j";
    case Fragment::WRAP_N: return "n";
    case Fragment::AND_V: return "and_v";
    case Fragment::AND_B: return "and_b";
    case Fragment::OR_B: return "or_b";
    case Fragment::OR_C: return "or_c";
    case Fragment::OR_D: return "or_d";
    case Fragment::OR_I: return "or_i";
    case Fragment::ANDOR: return "andor";
    case Fragment::THRESH: return "thresh";
    case Fragment::MULTI: return "multi";
    case Fragment::MULTI_A: return "multi_a";
    }
    FATAL_CHECK(false);
    return {};
}

// Writes wrappers as letters in a row and a single colon after them: WRAP_A over WRAP_N over OLDER
// with k = 5 gives "an:older(5)". Each letter sets the flag for its child, and the first node that
// is no letter puts the colon before its name.
class TextWriter
{
public:
    explicit TextWriter(const std::function<std::optional<std::string>(uint32_t)>& text_of_key)
        : m_text_of_key{text_of_key}
    {
    }

    bool HasAllKeys() const { return m_has_all_keys; }

    // The flag tells that wrapper letters stand before the node.
    TextPieces operator()(const Node& node, bool wrapped)
    {
        const auto& subs = node.subs;
        const std::string name{NameOf(node.frag)};
        const std::string start = (wrapped ? ":" : "") + name;
        switch (node.frag) {
        case Fragment::JUST_0:
        case Fragment::JUST_1: return {start};
        case Fragment::PK_K:
        case Fragment::PK_H: return {start + KeyList(node, "(")};
        case Fragment::OLDER:
        case Fragment::AFTER: return {start + "(" + ToStringClassic(node.k) + ")"};
        case Fragment::SHA256:
        case Fragment::HASH256:
        case Fragment::RIPEMD160:
        case Fragment::HASH160: return {start + "(" + BytesToHex(node.hash_data) + ")"};
        case Fragment::WRAP_C:
            // Both nodes are written at once as pk or pkh; the child does not become a piece, so
            // its keys are read here.
            if (subs[0]->frag == Fragment::PK_K) return {(wrapped ? ":pk" : "pk") + KeyList(*subs[0], "(")};
            if (subs[0]->frag == Fragment::PK_H) return {(wrapped ? ":pkh" : "pkh") + KeyList(*subs[0], "(")};
            return {name, {subs[0], true}};
        case Fragment::AND_V:
            if (subs[1]->frag == Fragment::JUST_1) return {"t", {subs[0], true}};
            return Call(start, node);
        case Fragment::OR_I:
            // The order decides when both sides are 0: or_i(0,0) is written as "l:0".
            if (subs[0]->frag == Fragment::JUST_0) return {"l", {subs[1], true}};
            if (subs[1]->frag == Fragment::JUST_0) return {"u", {subs[0], true}};
            return Call(start, node);
        case Fragment::ANDOR:
            if (subs[2]->frag != Fragment::JUST_0) return Call(start, node);
            // The third subtree is 0 and is left out, for and_n implies it.
            return {wrapped ? ":and_n(" : "and_n(", subs[0], ",", subs[1], ")"};
        case Fragment::AND_B:
        case Fragment::OR_B:
        case Fragment::OR_C:
        case Fragment::OR_D:
        case Fragment::THRESH: return Call(start, node);
        case Fragment::MULTI:
        case Fragment::MULTI_A:
            CheckMultisigContext(node);
            return {start + KeyList(node, "(" + ToStringClassic(node.k) + ",")};
        // The remaining wrappers. They use the bare name, since no colon may stand between
        // letters.
        default: return {name, {subs[0], true}};
        }
    }

private:
    // Each key leaves a comma behind, and the last comma turns into the bracket: "(2," grows to
    // "(2,A,B," and ends as "(2,A,B)". This needs at least one key, or the opening text would lose
    // its own last character.
    std::string KeyList(const Node& node, std::string text)
    {
        for (const uint32_t key : node.node_keys) {
            const std::optional key_text = m_text_of_key(key);
            // A key without text does not stop the walk; EmitText drops the whole text at the end.
            m_has_all_keys = m_has_all_keys && key_text;
            text += key_text.value_or("") + ",";
        }
        text.back() = ')';
        return text;
    }

    static TextPieces Call(const std::string& start, const Node& node)
    {
        TextPieces pieces{start + "("};
        if (node.frag == Fragment::THRESH) pieces.emplace_back(ToStringClassic(node.k) + ",");
        for (const NodePtr& sub : node.subs) {
            pieces.emplace_back(sub);
            // Every child has a pointer of its own, so only the last one compares equal.
            pieces.emplace_back(sub == node.subs.back() ? ")" : ",");
        }
        return pieces;
    }

    const std::function<std::optional<std::string>(uint32_t)>& m_text_of_key;
    bool m_has_all_keys{true};
};

} // namespace

CScript EmitScript(const Node& root, std::span<const CPubKey> keys)
{
    // The root starts with the flag unset, so its last opcode keeps the plain form and leaves the
    // result on the stack.
    return WriteTree<CScript>(root, ScriptWriter{keys});
}

std::optional<std::string> EmitText(const Node& root,
                                    const std::function<std::optional<std::string>(uint32_t)>& text_of_key)
{
    TextWriter writer{text_of_key};
    // Passed by reference because WriteTree takes its callable by value: a copy would note the
    // missing keys, and this writer would still report that it has them all.
    std::string text = WriteTree<std::string>(root, std::ref(writer));
    return writer.HasAllKeys() ? std::optional{std::move(text)} : std::nullopt;
}

} // namespace miniscript
