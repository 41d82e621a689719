#pragma once

inline constexpr const char* HANDS_SOCKET = "WINDOW_HANDS_SOCKET";

// The first word of a request.
inline constexpr const char* HANDS_PRESS = "press";
inline constexpr const char* HANDS_FILL = "fill";
inline constexpr const char* HANDS_MENU = "menu";
inline constexpr const char* HANDS_READ = "read";

// The answer when it was possible; empty otherwise.
inline constexpr const char* HANDS_DONE = "done";
