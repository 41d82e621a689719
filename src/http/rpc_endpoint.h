// JSON-RPC over HTTP.
#pragma once

#include <any>

class HTTPRequest;

// Serves "/", and "/wallet/" where there are wallets. Between InitHTTPServer and StartHTTPServer. Methods get
// the context. On false the log says why.
bool StartHTTPRPC(const std::any& context, bool has_wallets);
void InterruptHTTPRPC();
void StopHTTPRPC();

// Answers one request. True when it was not refused.
bool HTTPReq_JSONRPC(const std::any& context, HTTPRequest& request);
