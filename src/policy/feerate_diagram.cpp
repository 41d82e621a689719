#include "policy/feerate_diagram.h"

#include <array>

namespace {

// fee * size of both, crossed: no division, nothing rounded, no overflow.
std::strong_ordering CompareFeerates(const FeeAndSize& a, const FeeAndSize& b)
{
    return static_cast<__int128>(a.fee) * b.size <=> static_cast<__int128>(b.fee) * a.size;
}

// One line of a comparison and how far it has been followed.
class DiagramWalk
{
public:
    explicit DiagramWalk(std::span<const FeeAndSize> chunks) : m_ahead{chunks} {}

    bool Done() const { return m_ahead.empty(); }
    FeeAndSize NextPoint() const { return m_reached + m_ahead.front(); }

    void Advance()
    {
        m_reached = NextPoint();
        m_ahead = m_ahead.subspan(1);
    }

    // Greater for a point above the line; the point lies on the segment ahead or past the end.
    std::strong_ordering Locate(const FeeAndSize& point) const
    {
        if (Done()) return point.fee <=> m_reached.fee;
        return CompareFeerates(point - m_reached, m_ahead.front());
    }

private:
    FeeAndSize m_reached;
    std::span<const FeeAndSize> m_ahead;
};

// The side whose next point comes first.
int SideToMove(const std::array<DiagramWalk, 2>& walks)
{
    if (walks[0].Done()) return 1;
    if (walks[1].Done()) return 0;
    return walks[1].NextPoint().size < walks[0].NextPoint().size ? 1 : 0;
}

} // namespace

std::weak_ordering operator<=>(const FeeAndSize& a, const FeeAndSize& b)
{
    const std::strong_ordering order{CompareFeerates(a, b)};
    return order != 0 ? order : b.size <=> a.size;
}

bool HasHigherFeerate(const FeeAndSize& a, const FeeAndSize& b) { return CompareFeerates(a, b) > 0; }

std::partial_ordering CompareFeerateDiagrams(std::span<const FeeAndSize> first,
                                             std::span<const FeeAndSize> second)
{
    std::array<DiagramWalk, 2> walks{DiagramWalk{first}, DiagramWalk{second}};
    std::array<bool, 2> better{};
    while (!walks[0].Done() || !walks[1].Done()) {
        const int side = SideToMove(walks);
        DiagramWalk& mover = walks[side];
        DiagramWalk& other = walks[1 - side];
        const FeeAndSize point{mover.NextPoint()};
        const std::strong_ordering place{other.Locate(point)};
        if (place > 0) better[side] = true;
        if (place < 0) better[1 - side] = true;
        if (better[0] && better[1]) return std::partial_ordering::unordered;
        if (!other.Done() && other.NextPoint().size == point.size) other.Advance();
        mover.Advance();
    }
    return better[0] <=> better[1];
}
