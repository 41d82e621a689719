// Uses the windows of a real program as a person would, only faster.
#pragma once

#include <filesystem>
#include <string>

// Made before the program starts. Each request waits until it is possible, and throws when it never is: a
// widget can be used while it is seen, enabled and not behind a question. It goes by its text or its name.
class WindowHands
{
public:
    explicit WindowHands(std::filesystem::path socket);
    ~WindowHands();
    WindowHands(const WindowHands&) = delete;
    WindowHands& operator=(const WindowHands&) = delete;

    // A button, an entry of a menu or of a list, or the tab of a page.
    void Press(const std::string& widget);
    // A field of several lines gets one more.
    void Fill(const std::string& widget, const std::string& text);
    // The menu of the table's row in which the text stands.
    void OpenMenu(const std::string& text);
    // Until something that is seen has the text.
    void WaitFor(const std::string& text);
    std::string Read(const std::string& widget);

private:
    std::string Ask(const std::string& request);
    // Until there is an answer with the text.
    std::string Insist(const std::string& request, const std::string& text = "");

    const std::filesystem::path m_socket_path;
    int m_socket{-1};
};
