#include "http/rpc_users.h"

#include "common/args.h"
#include "crypto/hmac.h"
#include "logging/logger.h"
#include "rpc/protocol/auth_cookie.h"
#include "system/files.h"
#include "util/hex.h"
#include "util/text.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <iterator>
#include <map>
#include <optional>
#include <set>
#include <vector>

namespace {

// A user whose password only its holder knows.
struct HashedUser {
    std::string name;
    std::string salt;
    std::string hash;
};

using MethodNames = std::set<std::string>;

// "user:password" of the cookie or of -rpcuser; empty when there is no such user.
std::string g_single_credential;
std::vector<HashedUser> g_rpcauth_entries;
std::map<std::string, MethodNames> g_rpc_user_whitelists;
bool g_rpc_whitelist_by_default{false};

bool InitCookie()
{
    const std::optional<std::string> name = g_process_args.OptionString("-rpccookieperms");
    std::optional<std::filesystem::perms> permissions;
    if (name) {
        permissions = ParsePermissionsName(*name);
        if (!permissions) {
            LOG_ERROR("Invalid -rpccookieperms=%s; must be one of 'owner', 'group', or 'all'.\n", *name);
            return false;
        }
    }
    if (!GenerateAuthCookie(&g_single_credential, permissions)) return false;
    if (g_single_credential.empty()) {
        LOG_INFO("RPC authentication cookie file generation is disabled.\n");
    } else {
        LOG_INFO("Using random cookie authentication.\n");
    }
    return true;
}

bool InitSingleUser()
{
    g_single_credential.clear();
    const std::string password = g_process_args.OptionString("-rpcpassword", "");
    if (password.empty()) return InitCookie();
    LOG_INFO(
        "Config options rpcuser and rpcpassword will soon be deprecated. Locally-run instances may remove "
        "rpcuser to use cookie-based auth, or may be replaced with rpcauth. Please see share/rpcauth for "
        "rpcauth auth generation.\n");
    g_single_credential = g_process_args.OptionString("-rpcuser", "") + ":" + password;
    return true;
}

std::optional<HashedUser> ParseRpcAuth(const std::string& value)
{
    const std::vector<std::string> user = SplitText(value, ':');
    if (user.size() != 2) return std::nullopt;
    const std::vector<std::string> secret = SplitText(user[1], '$');
    if (secret.size() != 2) return std::nullopt;
    return HashedUser{user[0], secret[0], secret[1]};
}

bool InitHashedUsers()
{
    g_rpcauth_entries.clear();
    const std::vector<std::string> values = g_process_args.OptionStrings("-rpcauth");
    if (!values.empty()) LOG_INFO("Using rpcauth authentication.\n");
    for (const std::string& value : values) {
        std::optional<HashedUser> user = ParseRpcAuth(value);
        if (!user) {
            LOG_INFO("Invalid -rpcauth argument.\n");
            return false;
        }
        g_rpcauth_entries.push_back(std::move(*user));
    }
    return true;
}

// Each list narrows down those before it.
void AddWhitelist(const std::string& value)
{
    const size_t colon = value.find(':');
    const auto [entry, is_new] = g_rpc_user_whitelists.try_emplace(value.substr(0, colon));
    if (colon == value.npos) return;

    const std::vector<std::string> names = SplitText(std::string_view{value}.substr(colon + 1), ", ");
    MethodNames methods{names.begin(), names.end()};
    if (!is_new) {
        std::erase_if(methods,
                      [&known = entry->second](const std::string& name) { return !known.contains(name); });
    }
    entry->second = std::move(methods);
}

std::string PasswordHash(const std::string& salt, std::string_view password)
{
    std::array<unsigned char, HmacSha256::OUTPUT_SIZE> hash;
    HmacSha256{reinterpret_cast<const unsigned char*>(salt.data()), salt.size()}
        .Write(reinterpret_cast<const unsigned char*>(password.data()), password.size())
        .Finalize(hash.data());
    return BytesToHex(hash);
}

} // namespace

bool InitRPCAuthentication()
{
    if (!InitSingleUser() || !InitHashedUsers()) return false;

    g_rpc_user_whitelists.clear();
    const std::vector<std::string> whitelists = g_process_args.OptionStrings("-rpcwhitelist");
    g_rpc_whitelist_by_default = g_process_args.OptionBool("-rpcwhitelistdefault", !whitelists.empty());
    for (const std::string& whitelist : whitelists) AddWhitelist(whitelist);
    return true;
}

bool CheckRPCCredentials(std::string_view presented)
{
    if (!g_single_credential.empty() && ConstantTimeEqual(presented, g_single_credential)) return true;

    const size_t colon = presented.find(':');
    if (colon == presented.npos) return false;
    const std::string_view name = presented.substr(0, colon);
    const std::string_view password = presented.substr(colon + 1);
    return std::any_of(g_rpcauth_entries.begin(), g_rpcauth_entries.end(), [&](const HashedUser& user) {
        return ConstantTimeEqual(user.name, name) &&
               ConstantTimeEqual(PasswordHash(user.salt, password), user.hash);
    });
}

bool HasMethodWhitelist(const std::string& user) { return g_rpc_user_whitelists.contains(user); }

bool MayCallMethods(const std::string& user)
{
    return !g_rpc_whitelist_by_default || HasMethodWhitelist(user);
}

bool MayCallMethod(const std::string& user, const std::string& method)
{
    const auto whitelist = g_rpc_user_whitelists.find(user);
    return whitelist == g_rpc_user_whitelists.end() ? !g_rpc_whitelist_by_default
                                                    : whitelist->second.contains(method);
}

bool ConstantTimeEqual(std::string_view a, std::string_view b)
{
    if (b.empty()) return a.empty();
    size_t difference = a.size() ^ b.size();
    for (size_t i = 0; i < a.size(); ++i) {
        difference |= static_cast<unsigned char>(a[i]) ^ static_cast<unsigned char>(b[i % b.size()]);
    }
    return difference == 0;
}
