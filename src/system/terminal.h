#pragma once

bool IsStdinTerminal();
bool IsStdoutTerminal();

// The exit status of a program that has printed all it had to say: a failure when some of it was lost, which
// the user is told unless he has stopped listening.
int ExitStatusAfterOutput(int status);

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
