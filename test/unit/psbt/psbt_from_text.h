/*
 * Decodes a base64 PSBT for the tests; a faulty text fails the test.
 */
#pragma once

#include "psbt/psbt.h"

#include <gtest/gtest.h>

#include <string>
#include <string_view>

inline Psbt FromBase64(std::string_view text)
{
    Psbt psbt;
    std::string error;
    EXPECT_TRUE(PsbtFromBase64(psbt, text, error)) << error;
    return psbt;
}
