/*
 * Tells whether standard input and output are terminals, switches the echo of typed characters,
 * and settles the exit status once the output has been pushed out of its buffers.
 */
#include "system/terminal.h"

#include "util/error_text.h"

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <iostream>

#include <termios.h>
#include <unistd.h>

bool IsStdinTerminal() { return isatty(STDIN_FILENO) != 0; }
bool IsStdoutTerminal() { return isatty(STDOUT_FILENO) != 0; }

int ExitStatusAfterOutput(int status)
{
    // Some file systems complain only when a file is closed.
    const int copy = dup(STDOUT_FILENO);
    // Closing the copy brings out a late error while standard output itself stays open; a failed
    // dup skips that step.
    const bool arrived = std::cout.flush() && std::fflush(stdout) == 0 && (copy < 0 || close(copy) == 0);
    if (arrived) return status;
    if (errno != EPIPE) {
        std::cerr << "error: The output could not be written (" << ErrnoText(errno)
                  << "). What the command did remains done.\n";
    }
    // A failure status passes unchanged.
    return status == EXIT_SUCCESS ? EXIT_FAILURE : status;
}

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
