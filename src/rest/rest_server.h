// The REST interface: reads of chain and mempool over HTTP, open to every client that the server admits.
#pragma once

#include "http/http_server.h"
#include "json/univalue.h"

#include <any>
#include <string>
#include <vector>

class CTxMemPool;
class ChainstateManager;
namespace node {
struct NodeContext;
} // namespace node

inline constexpr size_t REST_MAX_HEADERS = 2000;
inline constexpr size_t REST_MAX_OUTPOINTS = 15;

// The context holds the node::NodeContext*.
void StartREST(HTTPServer& server, const std::any& context);
void StopREST(HTTPServer& server);

// The rest is for the endpoints. What refuses a request answers it and gives false or null.

enum class RESTDataFormat { Undefined, Binary, Hex, Json };

// Sets `param` to the path without query and without the extension of a known format.
RESTDataFormat ParseRESTDataFormat(std::string& param, const std::string& remainder);
// ".bin, .hex, .json"
std::string AvailableRESTFormats();

node::NodeContext* GetNodeContext(const std::any& context, HTTPRequest& request);
ChainstateManager* GetChainman(const std::any& context, HTTPRequest& request);
CTxMemPool* GetMempool(const std::any& context, HTTPRequest& request);

bool RESTError(HTTPRequest& request, int status, const std::string& message);
bool RESTUnknownFormat(HTTPRequest& request);
bool RESTJsonOnly(HTTPRequest& request);

// These answer with status 200 and give true.
bool RESTReplyBinary(HTTPRequest& request, std::vector<unsigned char> bytes);
bool RESTReplyText(HTTPRequest& request, std::string text);
bool RESTReplyHex(HTTPRequest& request, const std::vector<unsigned char>& bytes);
bool RESTReplyJson(HTTPRequest& request, const UniValue& value);
