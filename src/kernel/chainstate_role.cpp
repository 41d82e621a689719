/*
 * Writes a chainstate's role to a stream as a word; a value outside the enum gives "unknown".
 */
#include "kernel/chainstate_role.h"

std::ostream& operator<<(std::ostream& out, ChainstateRole role)
{
    switch (role) {
    case ChainstateRole::NORMAL: return out << "normal";
    case ChainstateRole::BACKGROUND: return out << "background";
    case ChainstateRole::ASSUMEDVALID: return out << "assumedvalid";
    }
    return out << "unknown";
}
