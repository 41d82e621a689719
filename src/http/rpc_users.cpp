/*
 * Decides who may use JSON-RPC and which methods each user may call. Create fills the object from
 * the options: one plain credential, from the configured password or else a cookie, then the
 * hashed users, then the whitelists. Afterwards CheckCredentials judges passwords, and the two
 * MayCall methods judge rights by name alone. These checks are const and change nothing.
 */
#include "http/rpc_users.h"

#include "crypto/hmac.h"
#include "logging/logger.h"
#include "rpc/protocol/auth_cookie.h"
#include "system/files.h"
#include "util/hex.h"
#include "util/text.h"

#include <algorithm>
#include <array>
#include <filesystem>

namespace {

// The salt is the HMAC key, taken as the text it is and not decoded. The result is hex, so that it
// compares with the configured hash as a string.
std::string PasswordHash(const std::string& salt, std::string_view password)
{
    std::array<unsigned char, HmacSha256::OUTPUT_SIZE> hash;
    HmacSha256{reinterpret_cast<const unsigned char*>(salt.data()), salt.size()}
        .Write(reinterpret_cast<const unsigned char*>(password.data()), password.size())
        .Finalize(hash.data());
    return BytesToHex(hash);
}

} // namespace

std::optional<RPCUsers> RPCUsers::Create(const Options& options)
{
    RPCUsers users;
    if (!users.SetSingleUser(options) || !users.AddHashedUsers(options.hashed_users)) return std::nullopt;
    // Unless the option says otherwise, a single whitelist makes lists the rule: users without one
    // may then call nothing.
    users.m_whitelist_by_default = options.whitelist_by_default.value_or(!options.whitelists.empty());
    for (const std::string& whitelist : options.whitelists) users.AddWhitelist(whitelist);
    return users;
}

bool RPCUsers::SetSingleUser(const Options& options)
{
    // The password decides: a user name without one is ignored, and the cookie is used.
    if (options.password.empty()) return MakeCookie(options.cookie_permissions);
    LOG_INFO(
        "Config options rpcuser and rpcpassword will soon be deprecated. Locally-run instances may remove "
        "rpcuser to use cookie-based auth, or may be replaced with rpcauth. Please see share/rpcauth for "
        "rpcauth auth generation.\n");
    m_single_credential = options.user + ":" + options.password;
    return true;
}

bool RPCUsers::MakeCookie(const std::optional<std::string>& permissions_name)
{
    std::optional<std::filesystem::perms> permissions;
    if (permissions_name) {
        permissions = ParsePermissionsName(*permissions_name);
        if (!permissions) {
            LOG_ERROR("Invalid -rpccookieperms=%s; must be one of 'owner', 'group', or 'all'.\n",
                      *permissions_name);
            return false;
        }
    }
    if (!GenerateAuthCookie(&m_single_credential, permissions)) return false;
    if (m_single_credential.empty()) {
        LOG_INFO("RPC authentication cookie file generation is disabled.\n");
    } else {
        LOG_INFO("Using random cookie authentication.\n");
    }
    return true;
}

// Takes "name:salt$hash" with just one colon and one dollar sign; a further one gives a third part
// and is refused.
std::optional<RPCUsers::HashedUser> RPCUsers::ParseHashedUser(const std::string& value)
{
    const std::vector<std::string> user = SplitText(value, ':');
    if (user.size() != 2) return std::nullopt;
    const std::vector<std::string> secret = SplitText(user[1], '$');
    if (secret.size() != 2) return std::nullopt;
    return HashedUser{user[0], secret[0], secret[1]};
}

bool RPCUsers::AddHashedUsers(const std::vector<std::string>& values)
{
    if (!values.empty()) LOG_INFO("Using rpcauth authentication.\n");
    for (const std::string& value : values) {
        std::optional<HashedUser> user = ParseHashedUser(value);
        if (!user) {
            LOG_INFO("Invalid -rpcauth argument.\n");
            return false;
        }
        m_hashed_users.push_back(std::move(*user));
    }
    return true;
}

// Each list narrows down those before it.
void RPCUsers::AddWhitelist(const std::string& value)
{
    // Without a colon the whole value is the name. A new user then gets an empty list and may call
    // nothing, while a list that is already there stays.
    const size_t colon = value.find(':');
    const auto [entry, is_new] = m_whitelists.try_emplace(value.substr(0, colon));
    if (colon == value.npos) return;

    const std::vector<std::string> names = SplitText(std::string_view{value}.substr(colon + 1), ", ");
    MethodNames methods{names.begin(), names.end()};
    // "u:a,b" followed by "u:b,c" leaves only b.
    if (!is_new) {
        std::erase_if(methods,
                      [&known = entry->second](const std::string& name) { return !known.contains(name); });
    }
    entry->second = std::move(methods);
}

bool RPCUsers::CheckCredentials(std::string_view presented) const
{
    // No credential is set when the cookie is disabled. Without the first test an empty login
    // would match it, as two empty strings are equal.
    if (!m_single_credential.empty() && ConstantTimeEqual(presented, m_single_credential)) return true;

    const size_t colon = presented.find(':');
    if (colon == presented.npos) return false;
    const std::string_view name = presented.substr(0, colon);
    const std::string_view password = presented.substr(colon + 1);
    // Entries may share a name: one that matches is enough, so a user can have several passwords.
    return std::ranges::any_of(m_hashed_users, [&](const HashedUser& user) {
        return ConstantTimeEqual(user.name, name) &&
               ConstantTimeEqual(PasswordHash(user.salt, password), user.hash);
    });
}

bool RPCUsers::MayCallMethods(const std::string& user) const
{
    return !m_whitelist_by_default || HasMethodWhitelist(user);
}

bool RPCUsers::MayCallMethod(const std::string& user, const std::string& method) const
{
    const auto whitelist = m_whitelists.find(user);
    // A user's own list counts whatever the default is; the default speaks only for users without
    // one.
    return whitelist == m_whitelists.end() ? !m_whitelist_by_default : whitelist->second.contains(method);
}

// Looks at all of a even after a difference, so that the time taken does not tell how much of a
// guess was right.
bool ConstantTimeEqual(std::string_view a, std::string_view b)
{
    // Also keeps the modulo below from dividing by zero.
    if (b.empty()) return a.empty();
    // Bytes of b repeat when a is longer, so "abab" against "ab" shows no difference in the loop;
    // the lengths do, as 4 ^ 2 = 6.
    size_t difference = a.size() ^ b.size();
    for (size_t i = 0; i < a.size(); ++i) {
        difference |= static_cast<unsigned char>(a[i]) ^ static_cast<unsigned char>(b[i % b.size()]);
    }
    return difference == 0;
}
