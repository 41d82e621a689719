/*
 * Looks up the description of an error number; an unknown number still gives a text.
 */
#include "util/error_text.h"

#include "util/format.h"

#include <cstring>

std::string ErrnoText(int code)
{
    const char* text = strerrordesc_np(code);
    return text ? tinyformat::formatString("%s (%d)", text, code)
                : tinyformat::formatString("Unknown error (%d)", code);
}
