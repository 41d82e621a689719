#pragma once

bool IsStdinTerminal();
bool IsStdoutTerminal();

// Whether the terminal shows what is typed.
void SetStdinEcho(bool enable);

// Hides what is typed for as long as it lives.
class NoEchoGuard
{
public:
    NoEchoGuard() { SetStdinEcho(false); }
    ~NoEchoGuard() { SetStdinEcho(true); }
    NoEchoGuard(const NoEchoGuard&) = delete;
    NoEchoGuard& operator=(const NoEchoGuard&) = delete;
};
