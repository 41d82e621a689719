#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

// Who may call RPC methods over HTTP, and which.
class RPCUsers
{
public:
    // As the operator gives them.
    struct Options {
        // -rpcuser and -rpcpassword. Without a password one is made up and written to the cookie file.
        std::string user{};
        std::string password{};
        std::optional<std::string> cookie_permissions{}; // -rpccookieperms: "owner", "group" or "all"
        std::vector<std::string> hashed_users{};         // -rpcauth: "user:salt$hash"
        std::vector<std::string> whitelists{};           // -rpcwhitelist: "user:method,method"
        // -rpcwhitelistdefault: users without a list may call nothing. Unless given, so when there are lists.
        std::optional<bool> whitelist_by_default{};
    };

    // Nothing when an option is wrong or the cookie file cannot be written; the log says why.
    static std::optional<RPCUsers> Create(const Options& options);

    // Whether "user:password" is right.
    bool CheckCredentials(std::string_view presented) const;

    // Whether there are methods that the user may call at all.
    bool MayCallMethods(const std::string& user) const;
    bool MayCallMethod(const std::string& user, const std::string& method) const;
    // A user without a list may call everything, or nothing.
    bool HasMethodWhitelist(const std::string& user) const { return m_whitelists.contains(user); }

private:
    // A user whose password only its holder knows.
    struct HashedUser {
        std::string name;
        std::string salt;
        std::string hash;
    };
    using MethodNames = std::set<std::string>;

    RPCUsers() = default;
    static std::optional<HashedUser> ParseHashedUser(const std::string& value);
    bool SetSingleUser(const Options& options);
    bool MakeCookie(const std::optional<std::string>& permissions_name);
    bool AddHashedUsers(const std::vector<std::string>& values);
    void AddWhitelist(const std::string& value);

    // "user:password" of the cookie or of -rpcuser; empty when there is no such user.
    std::string m_single_credential;
    std::vector<HashedUser> m_hashed_users;
    std::map<std::string, MethodNames> m_whitelists;
    bool m_whitelist_by_default{false};
};

// Takes as long for a wrong text as for the right one.
bool ConstantTimeEqual(std::string_view a, std::string_view b);
