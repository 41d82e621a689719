#pragma once

#include "json/univalue.h"

#include <functional>
#include <string>

// The error object that a call throws, or nothing.
inline std::string ErrorOf(const std::function<void()>& call)
{
    try {
        call();
    } catch (const UniValue& error) {
        return error.Write();
    }
    return "";
}
