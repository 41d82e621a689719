#pragma once

// Whether a program on this machine still holds the other end of a TCP connection. Our own end does not tell
// a client that has gone from one that has only said that it sends no more. False for clients on other
// machines.
bool IsOtherEndHeldHere(int socket);
