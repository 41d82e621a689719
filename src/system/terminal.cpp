#include "system/terminal.h"

#include <termios.h>
#include <unistd.h>

bool IsStdinTerminal() { return isatty(STDIN_FILENO) != 0; }
bool IsStdoutTerminal() { return isatty(STDOUT_FILENO) != 0; }

void SetStdinEcho(bool enable)
{
    termios settings;
    if (tcgetattr(STDIN_FILENO, &settings) != 0) return; // no terminal, no echo
    if (enable) {
        settings.c_lflag |= ECHO;
    } else {
        settings.c_lflag &= ~static_cast<tcflag_t>(ECHO);
    }
    tcsetattr(STDIN_FILENO, TCSANOW, &settings);
}
