/*
 * Works out the best way to satisfy and the best way to dissatisfy each node from the results of
 * its children, up to the root. SatisfactionStep has a formula per fragment: + puts one witness on
 * top of another, | picks the better of two and notes when that lets others alter the witness.
 * PartChoice does this for fragments that want k of many parts. A candidate carries its qualities
 * and a number into the finder's WitnessPieces, so it needs the finder alive. FindSatisfaction
 * judges the root's satisfaction and turns it into elements if it passes.
 */
#include "script/miniscript/satisfaction.h"

#include "script/verify_flags.h"
#include "util/checks.h"

#include <algorithm>
#include <concepts>
#include <limits>
#include <optional>
#include <utility>

namespace miniscript {

namespace {

using Element = std::vector<unsigned char>;

// The elements of all candidates. Candidates share them and name them by number: joining two is cheap, and
// only the witness that wins is ever put together.
class WitnessPieces
{
public:
    // Stands for the empty witness. In the lower half of a piece it marks a single element; that
    // stays unambiguous because Join stores no piece with an empty half.
    static constexpr uint32_t NOTHING = std::numeric_limits<uint32_t>::max();

    // Returns the number of a piece, which drifts from that of the element once pieces are joined:
    // after two elements and their join, the third element is piece 3 but element 2.
    uint32_t Add(Element element)
    {
        m_pieces.push_back({NOTHING, static_cast<uint32_t>(m_elements.size())});
        m_elements.push_back(std::move(element));
        return static_cast<uint32_t>(m_pieces.size() - 1);
    }

    uint32_t Join(uint32_t lower, uint32_t upper)
    {
        if (lower == NOTHING) return upper;
        if (upper == NOTHING) return lower;
        m_pieces.push_back({lower, upper});
        return static_cast<uint32_t>(m_pieces.size() - 1);
    }

    // Walks the joins with a list of its own, since a witness of many parts is a long chain of
    // them. Join(Join(0, 1), 3) yields the elements of pieces 0, 1 and 3 in that order, the bottom
    // one first.
    std::vector<Element> Elements(uint32_t piece) const
    {
        std::vector<Element> elements;
        std::vector<uint32_t> rest{piece};
        while (!rest.empty()) {
            const uint32_t next = rest.back();
            rest.pop_back();
            if (next == NOTHING) continue;
            const auto [lower, upper] = m_pieces[next];
            if (lower == NOTHING) {
                elements.push_back(m_elements[upper]);
            } else {
                // The upper half goes in first, so that the lower one is taken out next.
                rest.insert(rest.end(), {upper, lower});
            }
        }
        return elements;
    }

private:
    // Two pieces, or nothing and the number of an element.
    struct Piece {
        uint32_t lower;
        uint32_t upper;
    };

    std::vector<Piece> m_pieces;
    std::vector<Element> m_elements;
};

// What a candidate is judged by.
struct Quality {
    // The defaults describe the empty witness: it exists, has no signature and takes no bytes.
    Availability available{Availability::AVAILABLE};
    bool has_sig{false};
    // Others can make another valid witness from it.
    bool malleable{false};
    // Nobody honest would use it.
    bool non_canon{false};
    // Each element counts a byte more than it has.
    uint64_t serialized_size{0};
};

// The other fields keep their defaults and mean nothing here, so availability has to be looked at
// before them.
constexpr Quality UNAVAILABLE{.available = Availability::NO};

// One signature marks the whole as signed, while one malleable or uncertain half spoils the whole.
// Sizes add up, such as 73 + 34 = 107.
Quality operator+(const Quality& lower, const Quality& upper)
{
    if (lower.available == Availability::NO || upper.available == Availability::NO) return UNAVAILABLE;
    const bool unsure = lower.available == Availability::UNSURE || upper.available == Availability::UNSURE;
    return {unsure ? Availability::UNSURE : Availability::AVAILABLE, lower.has_sig || upper.has_sig,
            lower.malleable || upper.malleable, lower.non_canon || upper.non_canon,
            lower.serialized_size + upper.serialized_size};
}

// Whether the first of two alternatives is the better one.
bool IsBetter(const Quality& a, const Quality& b)
{
    // For two unavailable ones the answer is false, so | returns the second, which is no more
    // available than the first.
    if (a.available == Availability::NO) return false;
    if (b.available == Availability::NO) return true;
    // Others can use the one without a signature anyway.
    if (a.has_sig != b.has_sig) return b.has_sig;
    // Malleability is compared between signed ones alone: two unsigned ones end up malleable in |
    // whichever wins.
    if (a.has_sig && a.malleable != b.malleable) return b.malleable;
    if (a.available != b.available) return a.available == Availability::AVAILABLE;
    // Of uncertain ones the larger: the estimate must hold whatever comes.
    if (a.available == Availability::UNSURE) return a.serialized_size >= b.serialized_size;
    return a.serialized_size <= b.serialized_size;
}

// Serves plain qualities, which PartChoice compares, and whole candidates, which keep the pieces
// of the winner. Of a signed and an unsigned one the unsigned wins without a new mark, because
// others cannot make the signature for the other.
template <std::derived_from<Quality> Candidate>
Candidate operator|(const Candidate& a, const Candidate& b)
{
    Candidate better = IsBetter(a, b) ? a : b;
    const bool is_choice = a.available != Availability::NO && b.available != Availability::NO;
    // Whoever sees one of two unsigned witnesses can replace it by the other.
    if (is_choice && !a.has_sig && !b.has_sig) better.malleable = true;
    return better;
}

// IsBetter does not look at this flag. CheckAgainstType uses it to insist that such a witness is
// malleable as well.
template <std::derived_from<Quality> Candidate>
Candidate NonCanonical(Candidate candidate)
{
    candidate.non_canon = true;
    return candidate;
}

template <std::derived_from<Quality> Candidate>
Candidate Malleable(Candidate candidate)
{
    candidate.malleable = true;
    return candidate;
}

// One candidate witness of a node.
struct MiniscriptInputStack : Quality {
    // Null in an unavailable candidate.
    WitnessPieces* pieces{nullptr};
    uint32_t piece{WitnessPieces::NOTHING};
    uint32_t elements{0};
    // Has a meaning with at least one element. An empty element counts as zero here; 32 zero bytes
    // do not.
    bool is_zero_on_top{false};
};

MiniscriptInputStack operator+(const MiniscriptInputStack& lower, const MiniscriptInputStack& upper)
{
    const Quality quality = static_cast<const Quality&>(lower) + static_cast<const Quality&>(upper);
    // Has to come before the join, as an unavailable half may have no pool to join in.
    if (quality.available == Availability::NO) return {quality};
    return {quality, lower.pieces, lower.pieces->Join(lower.piece, upper.piece),
            lower.elements + upper.elements,
            upper.elements > 0 ? upper.is_zero_on_top : lower.is_zero_on_top};
}

// What a node hands to its parent: the best witness that makes it fail and the best that makes it
// succeed. Either may be unavailable.
struct MiniscriptInputResult {
    MiniscriptInputStack nsat;
    MiniscriptInputStack sat;
};

// Satisfies some of many parts and dissatisfies the others, each on top of the one before. For every number
// of satisfied parts it finds the best choice; only the choice that is asked for becomes a witness.
class PartChoice
{
public:
    // After a part, m_best[n] is the best quality with n of the parts so far satisfied, and the
    // part's row in m_is_satisfied tells whether that best satisfies this part. The parts are held
    // as a span, so they have to outlive the object.
    PartChoice(const MiniscriptInputStack& start, std::span<const MiniscriptInputResult> parts,
               size_t most_satisfied)
        : m_start{start}, m_parts{parts}, m_best{start}
    {
        m_is_satisfied.reserve(parts.size());
        for (const MiniscriptInputResult& part : parts) {
            // The list grows with parts that can be satisfied, up to most_satisfied + 1 entries.
            // The new entry starts out unavailable, which forces the way that satisfies this part.
            if (part.sat.available != Availability::NO && m_best.size() <= most_satisfied)
                m_best.push_back(UNAVAILABLE);
            std::vector<bool>& is_satisfied = m_is_satisfied.emplace_back(m_best.size());
            // Such a part adds no element, like a key of a multi that has no signature, so the
            // bests stay as they are. Its row stays false, and StackWith takes its
            // dissatisfaction.
            if (part.sat.available == Availability::NO && part.nsat.elements == 0) continue;
            // Downwards, because m_best[count - 1] must still be the value from before this part;
            // upwards the part could be counted twice.
            for (size_t count = m_best.size() - 1; count > 0; --count) {
                const Quality without = m_best[count] + part.nsat;
                const Quality with = m_best[count - 1] + part.sat;
                // Has to agree with what | picks on the next line. A tie leaves the part
                // unsatisfied in both.
                is_satisfied[count] = !IsBetter(without, with);
                m_best[count] = without | with;
            }
            m_best[0] = m_best[0] + part.nsat;
        }
    }

    Quality BestWith(size_t satisfied) const
    {
        return satisfied < m_best.size() ? m_best[satisfied] : UNAVAILABLE;
    }

    // Goes back from the last part. A row tells whether its part was satisfied for the wanted
    // number; if so, the parts before it need one less. For two of three parts, a yes for the
    // third means looking up the second under 1, and a no there leaves 1 for the first.
    MiniscriptInputStack StackWith(size_t satisfied) const
    {
        const Quality quality = BestWith(satisfied);
        if (quality.available == Availability::NO) return {quality};
        std::vector<const MiniscriptInputStack*> chosen(m_parts.size());
        for (size_t i = m_parts.size(); i-- > 0;) {
            const bool is_satisfied = m_is_satisfied[i][satisfied];
            chosen[i] = is_satisfied ? &m_parts[i].sat : &m_parts[i].nsat;
            if (is_satisfied) --satisfied;
        }
        MiniscriptInputStack stack = m_start;
        for (const MiniscriptInputStack* part : chosen) stack = stack + *part;
        // The sum knows nothing of the alternatives passed over. The recorded quality replaces it,
        // as it may be malleable because of them.
        static_cast<Quality&>(stack) = quality;
        return stack;
    }

private:
    MiniscriptInputStack m_start;
    std::span<const MiniscriptInputResult> m_parts;
    // By number of satisfied parts, as far as there are witnesses for them.
    std::vector<Quality> m_best;
    std::vector<std::vector<bool>> m_is_satisfied;
};

class SatisfactionFinder
{
public:
    explicit SatisfactionFinder(MiniscriptSatisfier& satisfier) : m_satisfier{satisfier} {}

    MiniscriptInputResult ComputeSatisfactions(const Node& root)
    {
        return EvaluateTree<MiniscriptInputResult>(
            root, [this](const Node& node, std::span<const MiniscriptInputResult> subs) {
                const MiniscriptInputResult result = SatisfactionStep(node, subs);
                // Checking at the node itself catches a result that breaks the promises of its
                // type before a parent builds on it.
                CheckAgainstType(node.node_type, result);
                return result;
            });
    }

    std::vector<Element> Elements(const MiniscriptInputStack& stack) const
    {
        return m_pieces.Elements(stack.piece);
    }

private:
    // The size has one byte more for the length: a signature of 72 bytes counts 73, an empty
    // element 1.
    MiniscriptInputStack StackOf(Element element, Availability available = Availability::AVAILABLE)
    {
        if (available == Availability::NO) return INVALID;
        // This and the size are read before the element is moved away.
        const bool is_zero = element.empty();
        const uint64_t size = element.size() + 1;
        return {{.available = available, .serialized_size = size},
                &m_pieces,
                m_pieces.Add(std::move(element)),
                1,
                is_zero};
    }

    MiniscriptInputStack Signature(uint32_t key)
    {
        Element signature;
        const Availability available = m_satisfier.SignForKey(key, signature);
        MiniscriptInputStack stack = StackOfAnswer(available, std::move(signature));
        // Also set on an unavailable signature, where it has no effect because availability is
        // tested first.
        stack.has_sig = true;
        return stack;
    }

    // An UNSURE answer needs a value too, as its length goes into the size. An empty value makes
    // the candidate unavailable whatever the answer was.
    MiniscriptInputStack StackOfAnswer(Availability available, Element element)
    {
        return element.empty() ? INVALID : StackOf(std::move(element), available);
    }

    MiniscriptInputStack Preimage(const Node& node)
    {
        Element preimage;
        const auto ask = [&](auto question) { return (m_satisfier.*question)(node.hash_data, preimage); };
        Availability available = Availability::NO;
        switch (node.frag) {
        case Fragment::SHA256: available = ask(&MiniscriptSatisfier::PreimageForSha256); break;
        case Fragment::HASH256: available = ask(&MiniscriptSatisfier::PreimageForHash256); break;
        case Fragment::RIPEMD160: available = ask(&MiniscriptSatisfier::PreimageForRipemd160); break;
        default: available = ask(&MiniscriptSatisfier::PreimageForHash160);
        }
        return StackOfAnswer(available, std::move(preimage));
    }

    MiniscriptInputResult SatisfactionStep(const Node& node, std::span<const MiniscriptInputResult> subs);
    MiniscriptInputResult SatisfyThresh(const Node& node, std::span<const MiniscriptInputResult> subs);
    MiniscriptInputResult SatisfyMulti(const Node& node);
    MiniscriptInputResult SatisfyMultiA(const Node& node);
    static void CheckAgainstType(Type type, const MiniscriptInputResult& result);

    MiniscriptSatisfier& m_satisfier;
    // Has to stay ahead of the constants below: members are initialised in the order of
    // declaration, and ZERO, ZERO32 and ONE put their elements in here.
    WitnessPieces m_pieces;

    const MiniscriptInputStack INVALID{UNAVAILABLE};
    // Has a pool, unlike INVALID, because + joins through the pool of its lower half.
    const MiniscriptInputStack EMPTY{{}, &m_pieces};
    const MiniscriptInputStack ZERO = StackOf({});
    // A preimage of the right length that does not match. Other wrong 32 bytes would do as well,
    // hence malleable.
    const MiniscriptInputStack ZERO32 = Malleable(StackOf(Element(32)));
    const MiniscriptInputStack ONE = StackOf({1});
};

// The formulas put what is read first last. Of equally good alternatives the left one wins.
MiniscriptInputResult SatisfactionFinder::SatisfactionStep(const Node& node,
                                                           std::span<const MiniscriptInputResult> subs)
{
    // Takes the place of children that are not there, so that x, y and z can be set for all
    // fragments alike.
    const MiniscriptInputResult none{INVALID, INVALID};
    const MiniscriptInputResult& x = subs.size() > 0 ? subs[0] : none;
    const MiniscriptInputResult& y = subs.size() > 1 ? subs[1] : none;
    const MiniscriptInputResult& z = subs.size() > 2 ? subs[2] : none;
    switch (node.frag) {
    case Fragment::JUST_0: return {EMPTY, INVALID};
    case Fragment::JUST_1: return {INVALID, EMPTY};
    case Fragment::PK_K: return {ZERO, Signature(node.node_keys[0])};
    case Fragment::PK_H: {
        // The key goes on top both ways, as the script compares its hash before the signature is
        // looked at.
        const MiniscriptInputStack key = StackOf(m_satisfier.KeyBytes(node.node_keys[0]));
        return {ZERO + key, Signature(node.node_keys[0]) + key};
    }
    // A lock takes no element. One that does not hold ends the script, so there is no
    // dissatisfaction.
    case Fragment::OLDER: return {INVALID, m_satisfier.CheckRelativeLock(node.k) ? EMPTY : INVALID};
    case Fragment::AFTER: return {INVALID, m_satisfier.CheckAbsoluteLock(node.k) ? EMPTY : INVALID};
    case Fragment::SHA256:
    case Fragment::HASH256:
    case Fragment::RIPEMD160:
    case Fragment::HASH160: return {ZERO32, Preimage(node)};
    case Fragment::WRAP_A:
    case Fragment::WRAP_S:
    case Fragment::WRAP_C:
    case Fragment::WRAP_N: return x;
    // The topmost element decides whether x runs: ONE enters it, ZERO skips it.
    case Fragment::WRAP_D: return {ZERO, x.sat + ONE};
    case Fragment::WRAP_V: return {INVALID, x.sat};
    case Fragment::WRAP_J:
        // Zero skips x. If x can also be dissatisfied without a signature, others may have a
        // second way to fail, so the zero counts as malleable.
        return {x.nsat.available != Availability::NO && !x.nsat.has_sig ? Malleable(ZERO) : ZERO, x.sat};
    // x runs first, so its elements lie on top. It cannot fail and go on, which leaves y as the
    // one to fail.
    case Fragment::AND_V: return {NonCanonical(y.nsat + x.sat), y.sat + x.sat};
    // Both sides run. Both failing is the regular way; one side satisfied gives false too and is
    // kept as a malleable alternative.
    case Fragment::AND_B:
        return {((y.nsat + x.nsat) | Malleable(NonCanonical(y.sat + x.nsat))) |
                    Malleable(NonCanonical(y.nsat + x.sat)),
                y.sat + x.sat};
    case Fragment::OR_B:
        return {y.nsat + x.nsat,
                ((y.nsat + x.sat) | (y.sat + x.nsat)) | Malleable(NonCanonical(y.sat + x.sat))};
    // y runs if x has failed, so x.sat stands alone while y.sat needs x.nsat above it.
    case Fragment::OR_C: return {INVALID, x.sat | (y.sat + x.nsat)};
    case Fragment::OR_D: return {y.nsat + x.nsat, x.sat | (y.sat + x.nsat)};
    // The topmost element picks the branch, 1 for x and 0 for y. The branch not taken needs no
    // elements.
    case Fragment::OR_I: return {(x.nsat + ONE) | (y.nsat + ZERO), (x.sat + ONE) | (y.sat + ZERO)};
    // x decides between y and z, and its elements lie on top either way.
    case Fragment::ANDOR:
        return {NonCanonical(y.nsat + x.sat) | (z.nsat + x.nsat), (y.sat + x.sat) | (z.sat + x.nsat)};
    case Fragment::THRESH: return SatisfyThresh(node, subs);
    case Fragment::MULTI: return SatisfyMulti(node);
    case Fragment::MULTI_A: return SatisfyMultiA(node);
    }
    FATAL_CHECK(false);
    return none;
}

MiniscriptInputResult SatisfactionFinder::SatisfyThresh(const Node& node,
                                                        std::span<const MiniscriptInputResult> subs)
{
    // The first child reads the top of the stack.
    const std::vector<MiniscriptInputResult> parts{subs.rbegin(), subs.rend()};
    // The choice takes time by the square of what never fits a stack.
    const auto takes_elements = [](const MiniscriptInputResult& part) { return part.nsat.elements > 0; };
    if (std::ranges::count_if(parts, takes_elements) > static_cast<ptrdiff_t>(SCRIPT_MAX_STACK_ITEMS)) {
        MiniscriptInputStack nsat = EMPTY;
        for (const MiniscriptInputResult& part : parts) nsat = nsat + part.nsat;
        return {nsat, INVALID};
    }
    // Goes up to the number of children and not just to k, because the dissatisfaction may use
    // larger numbers too.
    const PartChoice choice{EMPTY, parts, parts.size()};
    // Any other number of satisfied children dissatisfies as well, but only zero is what it should be.
    Quality best = UNAVAILABLE;
    size_t best_count = 0;
    for (size_t count = 0; count <= parts.size(); ++count) {
        if (count == node.k) continue;
        Quality candidate = choice.BestWith(count);
        // With 2 of 3 the numbers 0, 1 and 3 fail; this marks 1 and 3.
        if (count > 0) candidate = Malleable(NonCanonical(candidate));
        // Follows the rule by which | picks on the next line, so that best_count and best speak of
        // the same candidate.
        if (!IsBetter(best, candidate)) best_count = count;
        best = best | candidate;
    }
    MiniscriptInputStack nsat = choice.StackWith(best_count);
    // StackWith gave the quality for this number alone, while best also reflects the other
    // numbers.
    static_cast<Quality&>(nsat) = best;
    return {nsat, choice.StackWith(node.k)};
}

MiniscriptInputResult SatisfactionFinder::SatisfyMulti(const Node& node)
{
    std::vector<MiniscriptInputResult> parts;
    // A key that does not sign takes no element. The keys keep their order, as CHECKMULTISIG wants
    // the signatures in the order of the keys.
    for (const uint32_t key : node.node_keys) parts.push_back({EMPTY, Signature(key)});
    // The operation takes one element more than there are signatures.
    MiniscriptInputStack nsat = ZERO;
    for (uint32_t i = 0; i < node.k; ++i) nsat = nsat + ZERO;
    // The extra element lies at the bottom, so the choice starts from it.
    return {nsat, PartChoice{ZERO, parts, node.k}.StackWith(node.k)};
}

MiniscriptInputResult SatisfactionFinder::SatisfyMultiA(const Node& node)
{
    // The first key's signature is on top.
    std::vector<MiniscriptInputResult> parts;
    // Unlike in a multi, a key that does not sign still takes an empty element.
    std::for_each(node.node_keys.rbegin(), node.node_keys.rend(), [&](uint32_t key) {
        parts.push_back({ZERO, Signature(key)});
    });
    const PartChoice choice{EMPTY, parts, node.k};
    // The dissatisfaction leaves all signatures empty. Other numbers that fail would need
    // signatures, and IsBetter prefers an unsigned witness.
    return {choice.StackWith(0), choice.StackWith(node.k)};
}

// The type of an expression promises things about its witnesses.
void SatisfactionFinder::CheckAgainstType(Type type, const MiniscriptInputResult& result)
{
    const auto& [nsat, sat] = result;
    const bool has_nsat = nsat.available != Availability::NO;
    const bool has_sat = sat.available != Availability::NO;
    if (Has(type, TypeOf("z"))) {
        FATAL_CHECK(!has_nsat || nsat.elements == 0);
        FATAL_CHECK(!has_sat || sat.elements == 0);
    }
    if (Has(type, TypeOf("o"))) {
        FATAL_CHECK(!has_nsat || nsat.elements == 1);
        FATAL_CHECK(!has_sat || sat.elements == 1);
    }
    if (Has(type, TypeOf("n"))) {
        FATAL_CHECK(!has_sat || sat.elements >= 1);
        FATAL_CHECK(!has_nsat || nsat.elements >= 1);
        // WRAP_J relies on this: an empty element on top would skip the expression that it wraps.
        FATAL_CHECK(!has_sat || !sat.is_zero_on_top);
    }
    if (Has(type, TypeOf("d"))) {
        // Has to hold whatever the satisfier answers, so this dissatisfaction cannot depend on a
        // signature or a known preimage.
        FATAL_CHECK(has_nsat);
        FATAL_CHECK(!nsat.has_sig);
        FATAL_CHECK(nsat.malleable || !nsat.non_canon);
    }
    if (Has(type, TypeOf("f"))) FATAL_CHECK(!has_nsat || nsat.has_sig);
    if (Has(type, TypeOf("s"))) FATAL_CHECK(!has_sat || sat.has_sig);
    if (Has(type, TypeOf("m"))) {
        if (Has(type, TypeOf("e"))) FATAL_CHECK(has_nsat && !nsat.malleable);
        FATAL_CHECK(!has_sat || !sat.malleable);
    }
    // Holds for all types. FindSatisfaction turns down malleable witnesses, so one that nobody
    // honest would use has to carry that mark too.
    FATAL_CHECK(!has_sat || sat.malleable || !sat.non_canon);
}

} // namespace

Availability FindSatisfaction(const Node& root, MiniscriptSatisfier& satisfier,
                              std::vector<std::vector<unsigned char>>& stack)
{
    SatisfactionFinder finder{satisfier};
    // The result refers to the finder's pool, so the finder has to live until the elements are
    // copied out.
    const MiniscriptInputStack sat = finder.ComputeSatisfactions(root).sat;
    // An UNSURE witness passes. The stack then holds the value that the satisfier gave with that
    // answer, and the return value tells the caller.
    if (sat.available == Availability::NO || sat.malleable || !sat.has_sig) return Availability::NO;
    stack = finder.Elements(sat);
    return sat.available;
}

} // namespace miniscript
