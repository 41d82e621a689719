#pragma once

#include "json/univalue.h"

#include <functional>
#include <string>

// "CODE MESSAGE" of the error that a call throws, or nothing.
inline std::string ErrorOf(const std::function<void()>& call)
{
    try {
        call();
    } catch (const UniValue& error) {
        return error["code"].get_number_text() + " " + error["message"].get_str();
    }
    return "";
}
