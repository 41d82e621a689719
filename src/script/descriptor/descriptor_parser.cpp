/*
 * Turns descriptor text into descriptor objects, one for each branch of the multipath key paths in
 * it. ParseDescriptorString checks the checksum and the expected amount of output, then hands the
 * text to a DescriptorParser. Its ParseScript looks the function name up in a table and calls the
 * handler; sh(), wsh() and tr() come back to ParseScript with a narrower context, and a name
 * outside the table is tried as miniscript. An empty list means failure on every level, and
 * messages go into one error string. The key index is shared as well, so keys have to be parsed in
 * text order.
 */
#include "address/address_text.h"
#include "script/descriptor/checksum.h"
#include "script/descriptor/descriptor.h"
#include "script/descriptor/descriptor_forms.h"
#include "script/descriptor/key_parser.h"
#include "script/descriptor/miniscript_form.h"
#include "script/miniscript/text_span.h"
#include "script/miniscript/tree_output.h"
#include "script/standard_limits.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/hex.h"
#include "util/number_parsing.h"

#include <algorithm>

using tinyformat::formatString;

namespace {

using KeyList = DescriptorImpl::KeyList;
// One descriptor for each multipath branch; none on failure.
using DescriptorList = DescriptorImpl::SubList;

constexpr size_t MAX_TREE_DEPTH = 128;

// Characters of all branches together. Each one becomes a descriptor as long as the whole text.
constexpr size_t MAX_MULTIPATH_SIZE = 1'000'000;

// The number of values in the longest "<a;b;...>".
size_t CountMultipathValues(std::string_view text)
{
    // For "multi(1,A/<0;1>,B/<5;6;7>)" the first "<" sets `values` to 1 and its ";" makes it 2,
    // the second "<" starts again at 1 and ends at 3, so 3 is returned. Text without either sign
    // gives 0. Nothing is validated here; the count only serves to estimate the size of the
    // result.
    size_t longest = 0;
    size_t values = 0;
    for (const char c : text) {
        if (c == '<') values = 1;
        if (c == ';') ++values;
        longest = std::max(longest, values);
    }
    return longest;
}

// The size of the longest list.
template <typename Part>
size_t BranchCount(const std::vector<std::vector<Part>>& lists)
{
    // Stays 0 when there are no lists, as in a tr() without scripts, which is why ParseTr also
    // takes the internal key into account.
    size_t count = 0;
    for (const auto& list : lists) count = std::max(count, list.size());
    return count;
}

// Repeats a single part for every branch. False for a part that has branches of its own, but fewer.
template <typename Part>
bool AlignBranches(std::vector<std::unique_ptr<Part>>& list, size_t branches)
{
    // With 3 branches, a list of 1 gets 2 duplicates, a list of 3 passes as it is, and a list of 2
    // fails because nothing tells which of its parts belongs to the third branch.
    if (list.size() == 1)
        while (list.size() < branches) list.push_back(list.front()->Duplicate());
    return list.size() == branches;
}

template <typename Part>
bool AlignBranches(std::vector<std::vector<std::unique_ptr<Part>>>& lists, size_t branches)
{
    // Stops at the first list that does not fit, when earlier ones may already have grown; the
    // callers give up on all of them then. No lists at all count as aligned.
    return std::ranges::all_of(lists, [branches](auto& list) { return AlignBranches(list, branches); });
}

// What every list has for one branch.
template <typename Part>
std::vector<Part> TakeBranch(std::vector<std::vector<Part>>& lists, size_t branch)
{
    // The lists must have passed AlignBranches, since the index is not checked. Parts are moved
    // out and leave null pointers behind, so a branch can be taken only once and nothing may read
    // its keys afterwards.
    std::vector<Part> parts;
    parts.reserve(lists.size());
    for (auto& list : lists) parts.push_back(std::move(list[branch]));
    return parts;
}

// Contexts as a set.
constexpr unsigned In(auto... contexts) { return ((1U << static_cast<int>(contexts)) | ...); }

// Holds the state of a single parse. The provider and the error string belong to the caller and
// must outlive the parser. The key index is never reset, so each descriptor text needs a parser of
// its own.
class DescriptorParser
{
public:
    DescriptorParser(FlatSigningProvider& out, std::string& error) : m_out{out}, m_error{error} {}

    // Takes one expression off the text.
    DescriptorList ParseScript(std::string_view& text, ScriptNestingContext context);

private:
    // The text is what stands between the brackets.
    using ParseFunction = DescriptorList (DescriptorParser::*)(std::string_view text,
                                                               ScriptNestingContext context);
    struct Function {
        std::string_view name;
        unsigned contexts;
        // For the other contexts. Without one the text may still be miniscript there.
        const char* context_error;
        ParseFunction parse;
    };

    // Returns the empty list that stands for failure, so that a handler can report and leave in
    // one statement. A later call replaces the earlier message.
    DescriptorList Fail(std::string error)
    {
        m_error = std::move(error);
        return {};
    }

    // `error_prefix` is put before what is wrong with the key.
    KeyList ParseKey(std::string_view text, ScriptNestingContext context, const std::string& error_prefix)
    {
        // On failure this relies on m_error already holding the reason, which then gets the name
        // of the enclosing function in front, such as "pkh(): ".
        KeyList keys = ParseKeyExpression(m_key_index, text, context, m_out, m_error);
        if (keys.empty()) {
            m_error = error_prefix + m_error;
        } else {
            ++m_key_index;
        }
        return keys;
    }

    // An empty `parts` gives an empty result, so the handlers can pass on a failed ParseKey or
    // ParseScript without testing for it. The further arguments are copied into every descriptor,
    // while each part is moved into just one.
    template <typename Form>
    static DescriptorList ForEachBranch(auto parts, auto... further)
    {
        DescriptorList descriptors;
        for (auto& part : parts) descriptors.push_back(std::make_unique<Form>(std::move(part), further...));
        return descriptors;
    }

    DescriptorList ParsePk(std::string_view text, ScriptNestingContext context)
    {
        // The flag tells the descriptor that it stands in a tapscript, where keys are written as
        // 32 bytes without the parity byte.
        return ForEachBranch<PKDescriptor>(ParseKey(text, context, "pk(): "),
                                           context == ScriptNestingContext::INSIDE_TR);
    }

    DescriptorList ParsePkh(std::string_view text, ScriptNestingContext context)
    {
        return ForEachBranch<PKHDescriptor>(ParseKey(text, context, "pkh(): "));
    }

    DescriptorList ParseCombo(std::string_view text, ScriptNestingContext context)
    {
        return ForEachBranch<ComboDescriptor>(ParseKey(text, context, "combo(): "));
    }

    DescriptorList ParseWpkh(std::string_view text, ScriptNestingContext)
    {
        // The key follows the witness rules even in sh(wpkh()), so the context of the caller is
        // dropped in favour of INSIDE_WPKH.
        return ForEachBranch<WPKHDescriptor>(ParseKey(text, ScriptNestingContext::INSIDE_WPKH, "wpkh(): "));
    }

    DescriptorList ParseRawTr(std::string_view text, ScriptNestingContext)
    {
        // Whatever is left after the first argument would be a second one, and it is refused
        // before the key is parsed. The key itself is read by the rules of tr(), although rawtr()
        // stands at top level.
        const std::string_view key = TakeArgument(text);
        if (!text.empty()) return Fail("rawtr(): only one key expected.");
        return ForEachBranch<RawTRDescriptor>(ParseKey(key, ScriptNestingContext::INSIDE_TR, "rawtr(): "));
    }

    // CONTEXT is what the inner expression sees. As sh() is allowed only at top level and wsh()
    // only there or in sh(), the deepest chain of these wrappers is sh(wsh(...)), which also
    // bounds the recursion through ParseScript.
    template <typename Form, ScriptNestingContext CONTEXT>
    DescriptorList ParseWrapped(std::string_view text, ScriptNestingContext)
    {
        DescriptorList subs = ParseScript(text, CONTEXT);
        if (!text.empty()) return {};
        return ForEachBranch<Form>(std::move(subs));
    }

    DescriptorList ParseAddr(std::string_view text, ScriptNestingContext)
    {
        TxDestination destination = ParseAddress(text);
        if (!DestinationHasAddress(destination)) return Fail("Address is not valid");
        // An address has no key and so no branches: the list always has one entry, and the same
        // goes for raw().
        return ForEachBranch<AddressDescriptor>(MakeVector(std::move(destination)));
    }

    DescriptorList ParseRaw(std::string_view text, ScriptNestingContext)
    {
        if (!IsHexString(text)) return Fail("Raw script is not hex");
        const std::vector<unsigned char> bytes = ParseHexBytes(text);
        return ForEachBranch<RawDescriptor>(MakeVector(CScript(bytes.begin(), bytes.end())));
    }

    template <typename Form, bool SORTED>
    DescriptorList ParseMulti(std::string_view text, ScriptNestingContext context);
    std::string CheckMulti(uint32_t threshold, const std::vector<KeyList>& keys,
                           ScriptNestingContext context) const;

    DescriptorList ParseTr(std::string_view text, ScriptNestingContext context);
    bool ParseTree(std::string_view& text, std::vector<DescriptorList>& leaves, std::vector<int>& depths);

    DescriptorList ParseMiniscript(std::string_view text, ScriptNestingContext context);
    static std::string WhyInsane(const miniscript::Node& tree, const MiniscriptKeyParser& keys);

    FlatSigningProvider& m_out;
    std::string& m_error;
    // The index for the next key expression. It grows once for each expression that parses and not
    // once for each branch, because duplicates made for other branches keep the index of their
    // original.
    uint32_t m_key_index{0};
};

DescriptorList DescriptorParser::ParseScript(std::string_view& text, ScriptNestingContext context)
{
    using enum ScriptNestingContext;
    // A row with a null context_error lets the search run on, so pkh() inside tr() matches no
    // other name and ends up in ParseMiniscript. A row with a message stops there: multi() inside
    // tr() is an error and is never tried as miniscript.
    static constexpr Function FUNCTIONS[]{
        {"addr", In(TOP_LEVEL), "Can only have addr() at top level", &DescriptorParser::ParseAddr},
        {"combo", In(TOP_LEVEL), "Can only have combo() at top level", &DescriptorParser::ParseCombo},
        {"multi", In(TOP_LEVEL, INSIDE_SH, INSIDE_WSH),
         "Can only have multi/sortedmulti at top level, in sh(), or in wsh()",
         &DescriptorParser::ParseMulti<MultisigDescriptor, false>},
        {"multi_a", In(INSIDE_TR), "Can only have multi_a/sortedmulti_a inside tr()",
         &DescriptorParser::ParseMulti<MultiADescriptor, false>},
        {"pk", In(TOP_LEVEL, INSIDE_SH, INSIDE_WSH, INSIDE_TR), nullptr, &DescriptorParser::ParsePk},
        {"pkh", In(TOP_LEVEL, INSIDE_SH, INSIDE_WSH), nullptr, &DescriptorParser::ParsePkh},
        {"raw", In(TOP_LEVEL), "Can only have raw() at top level", &DescriptorParser::ParseRaw},
        {"rawtr", In(TOP_LEVEL), "Can only have rawtr at top level", &DescriptorParser::ParseRawTr},
        {"sh", In(TOP_LEVEL), "Can only have sh() at top level",
         &DescriptorParser::ParseWrapped<SHDescriptor, INSIDE_SH>},
        {"sortedmulti", In(TOP_LEVEL, INSIDE_SH, INSIDE_WSH),
         "Can only have multi/sortedmulti at top level, in sh(), or in wsh()",
         &DescriptorParser::ParseMulti<MultisigDescriptor, true>},
        {"sortedmulti_a", In(INSIDE_TR), "Can only have multi_a/sortedmulti_a inside tr()",
         &DescriptorParser::ParseMulti<MultiADescriptor, true>},
        {"tr", In(TOP_LEVEL), "Can only have tr at top level", &DescriptorParser::ParseTr},
        {"wpkh", In(TOP_LEVEL, INSIDE_SH), "Can only have wpkh() at top level or inside sh()",
         &DescriptorParser::ParseWpkh},
        {"wsh", In(TOP_LEVEL, INSIDE_SH), "Can only have wsh() at top level or inside sh()",
         &DescriptorParser::ParseWrapped<WSHDescriptor, INSIDE_WSH>},
    };
    // The expression is taken off the caller's text before anything is known about it. On return
    // `text` starts at what follows, and the caller has to check that this is what it expects.
    const std::string_view expression = TakeArgument(text);
    for (const Function& function : FUNCTIONS) {
        // Each name gets a fresh copy, because a match cuts the copy down to what is between the
        // brackets while ParseMiniscript needs the whole expression.
        std::string_view body = expression;
        if (!ConsumeCall(function.name, body)) continue;
        if ((function.contexts & In(context)) != 0) return (this->*function.parse)(body, context);
        if (function.context_error) return Fail(function.context_error);
    }
    return ParseMiniscript(expression, context);
}

template <typename Form, bool SORTED>
DescriptorList DescriptorParser::ParseMulti(std::string_view text, ScriptNestingContext context)
{
    // For "2,A,B" this takes "2" and leaves ",A,B". Each round of the loop then removes one comma
    // and one key, so the loop ends when the text is used up.
    const std::string_view threshold_text = TakeArgument(text);
    uint32_t threshold;
    if (!ParseDecimalU32(threshold_text, &threshold))
        return Fail(formatString("Multi threshold '%s' is not valid", threshold_text));
    std::vector<KeyList> keys;
    while (!text.empty()) {
        if (!ConsumePrefix(",", text)) return Fail(formatString("Multi: expected ',', got '%c'", text[0]));
        keys.push_back(ParseKey(TakeArgument(text), context, "Multi: "));
        // ParseKey has already written the message, so calling Fail here would overwrite it. This
        // also ensures that every list has a first entry, which CheckMulti reads.
        if (keys.back().empty()) return {};
    }
    if (std::string error = CheckMulti(threshold, keys, context); !error.empty())
        return Fail(std::move(error));

    const size_t branches = BranchCount(keys);
    if (!AlignBranches(keys, branches))
        return Fail("multi(): Multipath derivation paths have mismatched lengths");
    DescriptorList descriptors;
    // CheckMulti has limited the threshold to the number of keys, so the cast to int cannot
    // overflow. All branches share the threshold and differ only in their keys.
    for (size_t i = 0; i < branches; ++i)
        descriptors.push_back(
            std::make_unique<Form>(static_cast<int>(threshold), TakeBranch(keys, i), SORTED));
    return descriptors;
}

// What is wrong with the numbers of a multisig; empty when nothing is.
std::string DescriptorParser::CheckMulti(uint32_t threshold, const std::vector<KeyList>& keys,
                                         ScriptNestingContext context) const
{
    const bool in_tr = context == ScriptNestingContext::INSIDE_TR;
    const uint32_t max_keys =
        in_tr ? miniscript::MAX_PUBKEYS_PER_MULTI_A : miniscript::MAX_PUBKEYS_PER_MULTISIG;
    // Comes first because the checks below compare against the number of keys. Each branch list
    // counts as one key here, so "A/<0;1>" uses up one place and not two.
    if (keys.empty() || keys.size() > max_keys)
        return formatString("Cannot have %u keys in %s; must have between 1 and %d keys, inclusive",
                            keys.size(), in_tr ? "multi_a" : "multisig", max_keys);
    if (threshold < 1) return formatString("Multisig threshold cannot be %d, must be at least 1", threshold);
    if (threshold > keys.size())
        return formatString(
            "Multisig threshold cannot be larger than the number of keys; threshold is %d but "
            "only %u keys specified",
            threshold, keys.size());
    if (context == ScriptNestingContext::TOP_LEVEL && keys.size() > MAX_BARE_MULTISIG_KEYS)
        return formatString("Cannot have %u pubkeys in bare multisig; only at most 3 pubkeys", keys.size());
    if (context == ScriptNestingContext::INSIDE_SH) {
        // The 3 bytes are the threshold, the number of keys and the final opcode; each key adds
        // its own size and one byte for the push. With 33-byte keys, 15 of them need 3 + 15 * 34 =
        // 513 bytes, and 16 need 547, which is over the 520 bytes that a pushed element may have.
        size_t script_size = 3;
        for (const KeyList& key : keys) script_size += key.front()->KeySize() + 1;
        if (script_size > SCRIPT_ELEMENT_MAX_BYTES)
            return formatString("P2SH script is too large, %d bytes is larger than %d bytes", script_size,
                                SCRIPT_ELEMENT_MAX_BYTES);
    }
    return {};
}

DescriptorList DescriptorParser::ParseTr(std::string_view text, ScriptNestingContext)
{
    // The internal key is parsed first and so gets the lowest index of this tr(). Without a comma
    // after it, `leaves` and `depths` stay empty and the output can be spent by key only.
    KeyList internal_keys = ParseKey(TakeArgument(text), ScriptNestingContext::INSIDE_TR, "tr(): ");
    if (internal_keys.empty()) return {};
    std::vector<DescriptorList> leaves;
    std::vector<int> depths;
    if (!text.empty()) {
        if (!ConsumePrefix(",", text)) return Fail(formatString("tr: expected ',', got '%c'", text[0]));
        if (!ParseTree(text, leaves, depths)) return {};
        if (!text.empty()) return Fail("tr(): expected ')' after script expression");
    }
    // ParseTree closes every brace it opens and puts exactly two branches in each, so the depths
    // it reports must form a complete binary tree. Anything else is a programming error and not
    // bad input.
    FATAL_CHECK(TaprootBuilder::ValidDepths(depths));

    // In tr(A/<0;1>,pk(B)) the internal key has 2 branches and the leaf has 1, so the leaf is
    // duplicated. If the leaf had 3 branches, the internal key could not be matched and the parse
    // would fail.
    const size_t branches = std::max(internal_keys.size(), BranchCount(leaves));
    if (!AlignBranches(leaves, branches)) return Fail("tr(): Multipath subscripts have mismatched lengths");
    if (!AlignBranches(internal_keys, branches))
        return Fail("tr(): Multipath internal key mismatches multipath subscripts lengths");
    DescriptorList descriptors;
    // The shape of the tree is the same in all branches, so each descriptor gets its own copy of
    // `depths`.
    for (size_t i = 0; i < branches; ++i)
        descriptors.push_back(
            std::make_unique<TRDescriptor>(std::move(internal_keys[i]), TakeBranch(leaves, i), depths));
    return descriptors;
}

// Takes a whole script tree off the text: its leaves and how deep each of them is.
bool DescriptorParser::ParseTree(std::string_view& text, std::vector<DescriptorList>& leaves,
                                 std::vector<int>& depths)
{
    // Always gives false: Fail returns an empty list, and the expression asks whether it has
    // entries.
    const auto fail = [this](std::string error) { return !Fail(std::move(error)).empty(); };
    // For every open brace, whether its comma is behind us.
    std::vector<bool> path;
    // Walks the tree with a stack in place of recursion. For "{pk(A),{pk(B),pk(C)}}" the first
    // brace makes the stack one deep, so A gets depth 1; its comma is marked, the second brace
    // makes it two deep, and B and C get depth 2. After C both braces have their comma behind
    // them, so two "}" are taken and the loop ends with depths 1, 2, 2.
    do {
        while (ConsumePrefix("{", text)) {
            path.push_back(false);
            // Tested after each push and before any leaf is parsed, so 128 open braces pass and
            // the next one fails, however long the run of braces is.
            if (path.size() > MAX_TREE_DEPTH)
                return fail(formatString("tr() supports at most %i nesting levels", MAX_TREE_DEPTH));
        }
        leaves.push_back(ParseScript(text, ScriptNestingContext::INSIDE_TR));
        if (leaves.back().empty()) return false;
        depths.push_back(static_cast<int>(path.size()));
        // A leaf that completes a right side also completes each enclosing pair whose right side
        // it ends, so several "}" may follow. The first brace still on its left side stops this
        // and needs a comma next.
        while (!path.empty() && path.back()) {
            if (!ConsumePrefix("}", text)) return fail("tr(): expected '}' after script expression");
            path.pop_back();
        }
        if (!path.empty()) {
            if (!ConsumePrefix(",", text)) return fail("tr(): expected ',' after script expression");
            path.back() = true;
        }
    } while (!path.empty());
    return true;
}

DescriptorList DescriptorParser::ParseMiniscript(std::string_view text, ScriptNestingContext context)
{
    const bool in_wsh = context == ScriptNestingContext::INSIDE_WSH;
    // Contexts other than wsh() are read as tapscript, even where miniscript is not allowed at
    // all. That way the checks below can tell an unknown function from valid miniscript in the
    // wrong place.
    MiniscriptKeyParser keys{in_wsh ? MsContext::P2WSH : MsContext::TAPSCRIPT, m_out, m_key_index};
    miniscript::NodePtr tree = miniscript::ParseMiniscript(text, keys);
    // A bad key also spoils the tree, so its own message has to be reported before the more
    // general ones.
    if (!keys.m_key_error.empty()) return Fail(keys.m_key_error);
    if (!tree) {
        if (context == ScriptNestingContext::INSIDE_SH) return Fail("A function is needed within P2SH");
        if (in_wsh) return Fail("A function is needed within P2WSH");
        return Fail(formatString("'%s' is not a valid descriptor function", text));
    }
    if (!in_wsh && context != ScriptNestingContext::INSIDE_TR)
        return Fail("Miniscript expressions can only be used in wsh or tr.");
    if (!tree->IsSaneScript() || tree->IsUnsatisfiable()) return Fail(WhyInsane(*tree, keys));
    NONFATAL_CHECK(!keys.m_keys.empty());
    // Moves past all keys of the expression at once, so that a following leaf of the same tr()
    // does not reuse their indexes.
    m_key_index += static_cast<uint32_t>(keys.m_keys.size());

    const size_t branches = BranchCount(keys.m_keys);
    if (!AlignBranches(keys.m_keys, branches))
        return Fail("Miniscript: Multipath derivation paths have mismatched lengths");
    // Keys that differ in the first branch can be the same in another.
    for (size_t i = 1; i < branches; ++i) {
        keys.SelectBranch(i);
        miniscript::MarkDuplicateKeys(*tree, [&](uint32_t a, uint32_t b) { return keys.KeyLess(a, b); });
        if (!tree->IsSaneScript()) return Fail(WhyInsane(*tree, keys));
    }
    DescriptorList descriptors;
    for (size_t i = 0; i < branches; ++i) {
        // Each descriptor owns its tree. All but the last get a clone, and the last takes the
        // original, so text without multipath needs no copy. The tree must not be used after this
        // loop.
        const bool is_last = i + 1 == branches;
        descriptors.push_back(std::make_unique<MiniscriptDescriptor>(
            TakeBranch(keys.m_keys, i), is_last ? std::move(tree) : miniscript::CloneTree(*tree)));
    }
    return descriptors;
}

// Names the first part of the tree that is at fault.
std::string DescriptorParser::WhyInsane(const miniscript::Node& tree, const MiniscriptKeyParser& keys)
{
    // Null when no part is at fault by itself, for example when a sane tree cannot be satisfied;
    // the message then names the whole tree.
    const miniscript::Node* insane = miniscript::FirstInsaneSub(tree);
    const miniscript::Node& part = insane ? *insane : tree;
    const std::string text =
        miniscript::EmitText(part, [&keys](uint32_t key) { return keys.TextOfKey(key); }).value_or("");
    if (!part.IsValidNode()) return text + " is invalid";
    // Asks the whole tree and not the part: the callers come here with a sane tree only if it
    // cannot be satisfied.
    if (tree.IsSaneScript()) return text + " is not satisfiable";
    const auto reason = [&]() -> std::string_view {
        // Only the first reason that applies is given. A missing signature counts for the whole
        // tree alone, since a part such as older(10) has none and may still be fine next to a part
        // that does.
        if (!part.IsNonMalleableNode()) return ": malleable witnesses exist";
        if (&part == &tree && !part.RequiresSignature()) return ": witnesses without signature exist";
        if (!part.NoTimeLockMix()) return ": contains mixes of timelocks expressed in blocks and seconds";
        if (!part.NoDuplicateKeys()) return ": contains duplicate public keys";
        if (!part.SatisfactionsWithinLimits()) return ": needs witnesses that may exceed resource limits";
        return "";
    };
    return text + " is not sane" + std::string{reason()};
}

} // namespace

std::vector<std::unique_ptr<Descriptor>> ParseDescriptorString(std::string_view text,
                                                               FlatSigningProvider& out, std::string& error,
                                                               bool require_checksum)
{
    if (!VerifyDescriptorChecksum(text, require_checksum, error)) return {};
    const size_t branches = CountMultipathValues(text);
    // Runs before parsing, because aligning would duplicate every key for every branch. A text of
    // 500 characters may have 1,000,000 / 500 = 2000 branches. Dividing avoids an overflow of the
    // product, and the text cannot be empty here, since more than one value takes at least one
    // character.
    if (branches > 1 && branches > MAX_MULTIPATH_SIZE / text.size()) {
        error = formatString("Multipath descriptor is too long: %u branches of %u characters", branches,
                             text.size());
        return {};
    }
    DescriptorList descriptors =
        DescriptorParser{out, error}.ParseScript(text, ScriptNestingContext::TOP_LEVEL);
    // One expression has to use up the whole text, so descriptors that did parse are dropped if
    // anything follows them.
    if (!text.empty()) return {};
    return {std::make_move_iterator(descriptors.begin()), std::make_move_iterator(descriptors.end())};
}
