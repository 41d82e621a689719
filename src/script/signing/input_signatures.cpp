/*
 * Combines two signing records of one input; where both hold a script or signature, the one
 * already here stays.
 */
#include "script/signing/input_signatures.h"

void InputSigningData::Merge(InputSigningData other)
{
    if (is_complete) return;
    if (other.is_complete) {
        *this = std::move(other);
        return;
    }
    if (p2sh_script.empty()) p2sh_script = std::move(other.p2sh_script);
    if (p2wsh_script.empty()) p2wsh_script = std::move(other.p2wsh_script);
    ecdsa_sigs.merge(other.ecdsa_sigs);
}
