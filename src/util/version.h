#pragma once

#include "util/build_info.h"

#include <string>
#include <vector>

inline constexpr const char* PRODUCT_NAME = "Quorvane Core";

// The name in the user agent.
inline constexpr const char* CLIENT_NAME = "Quorvane";

// 20100 for version 2.1.0
inline constexpr int CLIENT_VERSION =
    QUORVANE_VERSION_MAJOR * 10'000 + QUORVANE_VERSION_MINOR * 100 + QUORVANE_VERSION_PATCH;

// "v2.1.0"
std::string FullVersionString();

// "/Quorvane:2.1.0(first comment; second comment)/"
std::string UserAgentString(const std::string& name, int client_version,
                            const std::vector<std::string>& comments);

std::string LicenseText();
