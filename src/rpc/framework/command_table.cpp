/*
 * Maps method names to lists of commands and runs the first command that accepts a request. For a
 * call, execute looks up the name, named parameters are reordered into the command's declared
 * positions, and the actor is run; an actor that returns false passes the request on to the next
 * command in the list. Help and argument maps use the same actors, with the request's mode
 * changed. The table holds plain pointers, so a registered command must outlive its entry.
 */
#include "rpc/framework/command_table.h"

#include "util/format.h"
#include "util/text.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <set>
#include <stdexcept>
#include <unordered_map>
#include <utility>

namespace {

[[noreturn]] void RefuseParameter(std::string_view name, const std::string& reason)
{
    throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Parameter " + std::string{name} + " " + reason);
}

// Puts named parameters into the order that a method declares.
class NamedParameters
{
public:
    // Keeps views of the names and pointers to the values without copying them, so the parameters
    // must outlive this object. A repeated name fails to insert and is refused.
    explicit NamedParameters(const UniValue& params)
    {
        for (const auto& [name, value] : params.get_object()) {
            if (!m_given.emplace(name, &value).second) RefuseParameter(name, "specified multiple times");
        }
    }

    // Walks the declared parameters in order. Named-only ones are collected as options and go into
    // the next positional parameter, so the declaration must list them before it. With a, b, c
    // declared and only c=3 given, the result is [null, null, 3]; with only a=1 it is [1], because
    // gaps at the end are not filled.
    UniValue ToPositional(const RPCArgNames& arg_names)
    {
        for (const auto& [pattern, named_only] : arg_names) {
            const std::optional<Given> found = Take(pattern);
            if (named_only) {
                if (found) AddOption(*found);
            } else if (found || !m_options.empty()) {
                AddPositional(pattern, found);
            } else {
                // Gaps are only counted here and become nulls once a later parameter has a value.
                // The leading count follows along until the first value is placed, and MergeArgs
                // compares it with the length of "args".
                ++m_hole;
                if (m_positional.empty()) m_leading_hole = m_hole;
            }
        }
        // Must run before the test for leftovers, because "args" is still among the given names
        // and would be reported as unknown. A method that declares a parameter called "args" has
        // already taken it in the loop.
        MergeArgs();
        if (!m_given.empty()) {
            throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                     "Unknown named parameter " + std::string{m_given.begin()->first});
        }
        return std::move(m_positional);
    }

private:
    using Given = std::pair<std::string_view, const UniValue*>;

    // The first of the pattern's alternatives that was given.
    std::optional<Given> Take(std::string_view pattern)
    {
        // If two alternatives of one pattern are given, the first in the pattern wins. The other
        // stays in m_given and ends as an unknown parameter.
        for (const std::string_view name : SplitText<std::string_view>(pattern, '|')) {
            const auto found = m_given.find(name);
            if (found == m_given.end()) continue;
            // Copied before the erase, which invalidates the iterator.
            const Given given = *found;
            m_given.erase(found);
            return given;
        }
        return std::nullopt;
    }

    void AddOption(const Given& given)
    {
        if (m_options.Find(given.first)) RefuseParameter(given.first, "specified multiple times");
        m_options.Add(std::string{given.first}, *given.second);
    }

    // Called when the parameter has a value, or when options wait for it. In the second case the
    // collected options object itself becomes the value, and a fresh one takes its place for later
    // parameters.
    void AddPositional(const std::string& pattern, const std::optional<Given>& found)
    {
        for (; m_hole > 0; --m_hole) m_positional.Append(UniValue{});
        if (!m_first_pattern) m_first_pattern = &pattern;
        if (!found) {
            m_positional.Append(std::exchange(m_options, UniValue::Object()));
            return;
        }
        // The object was given directly and some of its options were given by name as well. They
        // are not merged, as it would be unclear which should count.
        if (!m_options.empty()) {
            RefuseParameter(found->first, "conflicts with parameter " + m_options.get_object().front().name);
        }
        m_positional.Append(*found->second);
    }

    // "args" holds what comes first, by position.
    void MergeArgs()
    {
        const auto found = m_given.find("args");
        if (found == m_given.end()) return;
        const UniValue& args = *found->second;
        m_given.erase(found);
        if (!args.IsArray()) return;
        // Named values may start only where "args" ends. With c=3 as third parameter the leading
        // gap is 2: "args" of [1,2] gives [1,2,3], [1] gives [1,null,3], and three values would
        // also cover c and are refused.
        if (m_first_pattern && m_leading_hole < args.size()) {
            RefuseParameter(*m_first_pattern, "specified twice both as positional and named argument");
        }
        UniValue merged = args;
        std::vector<UniValue>& named = m_positional.get_array();
        // The skipped entries are the nulls of the leading gap, whose places the values of "args"
        // have taken.
        for (size_t i = args.size(); i < named.size(); ++i) merged.Append(std::move(named[i]));
        m_positional = std::move(merged);
    }

    // What is still in here after the walk and MergeArgs matched no declared parameter.
    std::unordered_map<std::string_view, const UniValue*> m_given;
    UniValue m_positional{UniValue::Array()};
    // Options that have been given and belong to the next positional parameter.
    UniValue m_options{UniValue::Object()};
    // Parameters without a value since the last one with a value, and before the first one.
    size_t m_hole{0};
    size_t m_leading_hole{0};
    // Points into the command's own list of names, and stays null while no positional parameter
    // has been placed.
    const std::string* m_first_pattern{nullptr};
};

// Leaves the old parameters uncopied: they may be large.
JSONRPCRequest WithParams(const JSONRPCRequest& request, UniValue params)
{
    // A field of JSONRPCRequest that is not named here would silently take its default in the new
    // request, so a field added there needs a line here.
    return {.id = request.id,
            .method = request.method,
            .params = std::move(params),
            .mode = request.mode,
            .uri = request.uri,
            .auth_user = request.auth_user,
            .peer_addr = request.peer_addr,
            .client_watch = request.client_watch,
            .context = request.context,
            .dialect = request.dialect};
}

// Positional parameters go to the actor with the request as it is; only named ones need a new
// request. Error objects thrown by the actor or by NamedParameters are UniValues and not
// std::exceptions, so they pass through with their own codes.
bool RunCommandHandler(const CRPCCommand& command, const JSONRPCRequest& request, UniValue& result,
                       bool last_handler)
{
    try {
        if (!request.params.IsObject()) return command.actor(request, result, last_handler);
        UniValue params = NamedParameters{request.params}.ToPositional(command.arg_names);
        return command.actor(WithParams(request, std::move(params)), result, last_handler);
    } catch (const UniValue::type_error& error) {
        throw JSONRPCErrorObject(RPC_TYPE_ERROR, error.what());
    } catch (const std::exception& error) {
        throw JSONRPCErrorObject(RPC_MISC_ERROR, error.what());
    }
}

// False when every command declines.
bool RunFirstWilling(const std::vector<const CRPCCommand*>& commands, const JSONRPCRequest& request,
                     UniValue& result)
{
    // Tries the commands in the order of their registration. The last one is told that no other
    // follows, so it can raise an error of its own where it would otherwise decline.
    for (const CRPCCommand* command : commands) {
        if (RunCommandHandler(*command, request, result, command == commands.back())) return true;
    }
    return false;
}

// The help that a command throws when it is asked for it.
std::optional<std::string> HelpOf(const CRPCCommand& command, const JSONRPCRequest& request)
{
    // Calls the actor directly, because RunCommandHandler would turn the exception that carries
    // the help text into an error object.
    try {
        UniValue ignored;
        command.actor(request, ignored, /*last_handler=*/true);
    } catch (const std::exception& help) {
        return help.what();
    }
    return std::nullopt;
}

} // namespace

CRPCCommand::CRPCCommand(std::string category_in, std::string name_in, Actor actor_in,
                         RPCArgNames arg_names_in, intptr_t owner_id_in)
    : category{std::move(category_in)}, name{std::move(name_in)}, actor{std::move(actor_in)},
      arg_names{std::move(arg_names_in)}, owner_id{owner_id_in}
{
}

// Name, argument names and actor come from one description, so they cannot disagree. The factory's
// address serves as owner id, which lets help recognise commands made by the same factory.
CRPCCommand::CRPCCommand(std::string category_in, Factory factory)
    : category{std::move(category_in)}, owner_id{reinterpret_cast<intptr_t>(factory)}
{
    // Shared, because the actor needs the description for as long as any copy of the command
    // exists.
    const auto description = std::make_shared<const RPCHelpMan>(factory());
    name = description->GetMethodName();
    arg_names = description->ArgNameList();
    actor = [description](const JSONRPCRequest& request, UniValue& result, bool) {
        result = description->HandleRequest(request);
        return true;
    };
}

// The new actor holds its own copy of the old one and does not depend on this command's lifetime.
// Each call works on a copy of the request, so the caller's context stays as it was. The owner id
// is kept, and help counts both commands as one.
CRPCCommand CRPCCommand::WithContext(std::any context) const
{
    CRPCCommand command{*this};
    command.actor = [actor = actor, context = std::move(context)](const JSONRPCRequest& request,
                                                                  UniValue& result, bool last_handler) {
        JSONRPCRequest with_context{request};
        with_context.context = context;
        return actor(with_context, result, last_handler);
    };
    return command;
}

void RPCCommandTable::appendCommand(const std::string& name, const CRPCCommand* command)
{
    m_commands[name].push_back(command);
}

// Removes each entry with this pointer and reports whether there was one. The name stays in the
// table even if its list becomes empty, which is why help tests for that; execute then finds no
// willing command.
bool RPCCommandTable::dropCommand(const std::string& name, const CRPCCommand* command)
{
    const auto found = m_commands.find(name);
    return found != m_commands.end() && std::erase(found->second, command) > 0;
}

// An unknown name and a name whose commands all decline give the same error.
UniValue RPCCommandTable::execute(const JSONRPCRequest& request) const
{
    const auto found = m_commands.find(request.method);
    UniValue result;
    if (found != m_commands.end() && RunFirstWilling(found->second, request, result)) return result;
    throw JSONRPCErrorObject(RPC_METHOD_NOT_FOUND, "Method not found");
}

std::vector<std::string> RPCCommandTable::listCommands() const
{
    std::vector<std::string> names;
    names.reserve(m_commands.size());
    for (const auto& [name, commands] : m_commands) names.push_back(name);
    return names;
}

// Only names from the table are returned, so text made up by a client does not reach the log.
std::string RPCCommandTable::loggableName(const std::string& method) const
{
    return m_commands.contains(method) ? method : "(unknown)";
}

std::string RPCCommandTable::help(std::string_view asked, const JSONRPCRequest& request) const
{
    // The category leads the sort key, which places the commands of a category together so that
    // its heading can be printed once. Of several commands under a name, only the first supplies
    // the help.
    std::vector<std::pair<std::string, const CRPCCommand*>> sorted;
    for (const auto& [name, commands] : m_commands) {
        if (!commands.empty()) sorted.emplace_back(commands.front()->category + name, commands.front());
    }
    std::sort(sorted.begin(), sorted.end());

    JSONRPCRequest help_request = WithParams(request, {});
    help_request.mode = JSONRPCRequest::GET_HELP;
    std::string text;
    std::string_view heading;
    std::set<intptr_t> shown;
    for (const auto& [key, command] : sorted) {
        // The full list leaves out hidden commands, but asking for one by name still shows it.
        if (asked.empty() ? command->category == "hidden" : command->name != asked) continue;
        // Must follow the filter on names: otherwise a command with the same owner but another
        // name could mark it as shown and suppress the one that was asked for.
        if (!shown.insert(command->owner_id).second) continue;
        help_request.method = command->name;
        std::optional<std::string> help = HelpOf(*command, help_request);
        if (!help) continue;
        if (asked.empty()) {
            // Cuts the help down to its first line for the list. Without a line break, find gives
            // the largest size_t, and min keeps the full length.
            help->resize(std::min(help->find('\n'), help->size()));
            if (command->category != heading) {
                if (!heading.empty()) text += '\n';
                heading = command->category;
                text += "== " + CapitalizeFirst(command->category) + " ==\n";
            }
        }
        text += *help + '\n';
    }
    if (text.empty()) return "help: unknown command: " + std::string{asked};
    // Removes the line break that the last entry added.
    text.pop_back();
    return text;
}

UniValue RPCCommandTable::collectArgumentMaps(const JSONRPCRequest& request) const
{
    JSONRPCRequest map_request = request;
    map_request.mode = JSONRPCRequest::GET_ARG_NAMES;
    UniValue all = UniValue::Array();
    for (const auto& [name, commands] : m_commands) {
        UniValue map;
        // A name whose commands all decline adds nothing and does not end the collection.
        if (!RunFirstWilling(commands, map_request, map)) continue;
        // Each command returns an array of its own. The entries are moved over one by one, so the
        // result is a single flat array and not one nested by method.
        for (UniValue& entry : map.get_array()) all.Append(std::move(entry));
    }
    return all;
}
