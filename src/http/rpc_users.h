// Who may call RPC methods over HTTP, and which.
//
// The tables are filled once, before requests are served, and then only read.
#pragma once

#include <string>
#include <string_view>

// Takes the users from the options; without a password among them, makes up one and writes the cookie file.
// On false the log says why.
bool InitRPCAuthentication();

// Whether "user:password" is right.
bool CheckRPCCredentials(std::string_view presented);

// Whether there are methods that the user may call at all.
bool MayCallMethods(const std::string& user);
bool MayCallMethod(const std::string& user, const std::string& method);
// A user without a list may call everything, or nothing.
bool HasMethodWhitelist(const std::string& user);

// Takes as long for a wrong text as for the right one.
bool ConstantTimeEqual(std::string_view a, std::string_view b);
