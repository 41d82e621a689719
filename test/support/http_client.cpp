/*
 * Sends one HTTP/1.1 request over a fresh loopback connection and takes the answer apart. The
 * request asks the server to close afterwards, because the end of the reply is recognised by the
 * closed connection and not by its Content-Length.
 */
#include "test/support/http_client.h"

#include "test/support/loopback.h"
#include "util/base64.h"
#include "util/number_parsing.h"
#include "util/text.h"

#include <span>
#include <stdexcept>
#include <string_view>

namespace {

std::string RequestText(const HttpRequest& request)
{
    std::string text = request.method + " " + request.path + " HTTP/1.1\r\nHost: 127.0.0.1\r\n";
    if (!request.user_and_password.empty()) {
        const std::string& plain = request.user_and_password;
        text += "Authorization: Basic " +
                Base64Encode({reinterpret_cast<const unsigned char*>(plain.data()), plain.size()}) + "\r\n";
    }
    return text + "Connection: close\r\nContent-Length: " + std::to_string(request.body.size()) + "\r\n\r\n" +
           request.body;
}

} // namespace

HttpReply SendHttpRequest(uint16_t port, const HttpRequest& request)
{
    LoopbackConnection connection{port};
    connection.Send(RequestText(request));
    std::string text;
    for (std::string part = connection.Receive(); !part.empty(); part = connection.Receive()) text += part;

    const size_t head_end = text.find("\r\n\r\n");
    if (head_end == text.npos) throw std::runtime_error{"the connection closed without a reply"};
    HttpReply reply;
    // Skips the four bytes that end the head; whatever follows is the body, even nothing.
    reply.body = text.substr(head_end + 4);
    for (const std::string& line : SplitText(text.substr(0, head_end), '\n')) {
        if (line.starts_with("HTTP/")) {
            // From "HTTP/1.1 404 Not Found" the parser gets "404 Not Found". Without a space, npos
            // + 1 wraps to 0 and it gets the whole line.
            reply.status = ParseLenientInteger<int>(line.substr(line.find(' ') + 1));
        } else if (const size_t colon = line.find(':'); colon != line.npos) {
            // A header that comes twice keeps its last value.
            reply.headers[LowercaseAscii(line.substr(0, colon))] =
                std::string{TrimWhitespace(std::string_view{line}.substr(colon + 1))};
        }
    }
    return reply;
}
