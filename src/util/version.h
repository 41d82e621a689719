#pragma once

#include <string>
#include <vector>

inline constexpr const char* PRODUCT_NAME{"Quorvane Core"};

// The name in the user agent.
extern const std::string CLIENT_NAME;

// major * 10,000 + minor * 100 + revision
extern const int CLIENT_VERSION;

// "v2.1.0"
std::string FullVersionString();

// "/Quorvane:2.1.0(first comment; second comment)/"
std::string UserAgentString(const std::string& name, int client_version, const std::vector<std::string>& comments);

std::string CopyrightHoldersText(const std::string& prefix);
std::string LicenseText();
