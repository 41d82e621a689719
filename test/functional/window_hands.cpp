/*
 * Sends requests, one line each, over a local socket to a library that is preloaded into the
 * program under test, and reads one line back. The constructor only sets the environment, so the
 * program has to be started after it. The connection is made by the first request that finds the
 * program listening, and is then kept. All public calls go through Insist, which repeats a request
 * until it succeeds or the time is up.
 */
#include "test/functional/window_hands.h"

#include "test/functional/build_paths.h"
#include "test/functional/preload/window_hands.h"

#include <chrono>
#include <cstdlib>
#include <stdexcept>
#include <thread>
#include <utility>

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

constexpr auto PATIENCE = 60s;

} // namespace

WindowHands::WindowHands(std::filesystem::path socket) : m_socket_path{std::move(socket)}
{
    setenv("LD_PRELOAD", WINDOW_HANDS_LIBRARY.c_str(), /*overwrite=*/1);
    setenv(HANDS_SOCKET, m_socket_path.c_str(), 1);
}

WindowHands::~WindowHands()
{
    // Programs started later must not load the library.
    unsetenv("LD_PRELOAD");
    unsetenv(HANDS_SOCKET);
    close(m_socket);
}

void WindowHands::Press(const std::string& widget) { Insist(HANDS_PRESS + ("\t" + widget)); }

void WindowHands::Fill(const std::string& widget, const std::string& text)
{
    Insist(HANDS_FILL + ("\t" + widget) + "\t" + text);
}

void WindowHands::OpenMenu(const std::string& text) { Insist(HANDS_MENU + ("\t" + text)); }

void WindowHands::WaitFor(const std::string& text) { Insist(HANDS_READ, text); }

std::string WindowHands::Read(const std::string& widget) { return Insist(HANDS_READ + ("\t" + widget)); }

// An empty answer means not yet. With the default text, any other answer will do, as an empty text
// is found everywhere.
std::string WindowHands::Insist(const std::string& request, const std::string& text)
{
    const auto deadline = std::chrono::steady_clock::now() + PATIENCE;
    while (std::chrono::steady_clock::now() < deadline) {
        const std::string answer = Ask(request);
        if (!answer.empty() && answer.find(text) != answer.npos) return answer;
        std::this_thread::sleep_for(10ms);
    }
    throw std::runtime_error{"\"" + request + "\" " + text +
                             " was not possible. There was: " + Ask(HANDS_READ)};
}

std::string WindowHands::Ask(const std::string& request)
{
    if (m_socket < 0) {
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
        // copy() adds no final zero; the zeroed array and the one byte held back provide it.
        m_socket_path.string().copy(address.sun_path, sizeof(address.sun_path) - 1);
        const int connecting = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        if (connect(connecting, reinterpret_cast<sockaddr*>(&address), sizeof(address)) != 0) {
            close(connecting); // the program is not there yet
            return {};
        }
        m_socket = connecting;
    }
    const std::string line = request + "\n";
    std::string answer;
    // If the program has ended, the flag turns the signal into an error, which is thrown below.
    bool is_complete = send(m_socket, line.data(), line.size(), MSG_NOSIGNAL) > 0;
    // Reads byte by byte up to the line end, which is added too and taken off afterwards.
    for (char letter = 0; is_complete && letter != '\n'; answer += letter) {
        is_complete = read(m_socket, &letter, 1) == 1;
    }
    if (!is_complete) throw std::runtime_error{"the program ended before it answered " + request};
    answer.pop_back();
    return answer;
}
