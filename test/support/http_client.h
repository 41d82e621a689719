#pragma once

#include <cstdint>
#include <map>
#include <string>

struct HttpReply {
    int status{0};
    std::map<std::string, std::string> headers; // names in lower case
    std::string body;
};

struct HttpRequest {
    std::string method{"POST"};
    std::string path{"/"};
    std::string user_and_password; // none when empty
    std::string body;
};

// Asks a server on the loopback interface and waits for the whole reply. Throws std::runtime_error when there
// is none.
HttpReply SendHttpRequest(uint16_t port, const HttpRequest& request);
