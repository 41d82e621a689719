// What the REST interface answers. The remainder is what follows the endpoint's prefix in the URI; false when
// the request was refused.
#pragma once

#include <any>
#include <string>

class HTTPRequest;

using RESTEndpoint = bool(const std::any& context, HTTPRequest& request, const std::string& remainder);

RESTEndpoint RESTHandleTx;
RESTEndpoint RESTHandleBlockNoTxDetails;
RESTEndpoint RESTHandleBlockWithTxDetails;
RESTEndpoint RESTHandleHeaders;
RESTEndpoint RESTHandleBlockHashByHeight;
RESTEndpoint RESTHandleChainInfo;
RESTEndpoint RESTHandleMempool;
RESTEndpoint RESTHandleDeploymentInfo;
RESTEndpoint RESTHandleBlockFilter;
RESTEndpoint RESTHandleBlockFilterHeaders;
RESTEndpoint RESTHandleGetUtxos;
