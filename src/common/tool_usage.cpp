/*
 * Puts the version line before either the wrapped licence or the usage and option list; -version
 * alone decides, so it wins when help is wanted too.
 */
#include "common/tool_usage.h"

#include "common/args.h"
#include "util/format.h"
#include "util/text.h"
#include "util/version.h"

std::string ToolUsageText(const ArgsManager& args, std::string_view title, std::string_view usage)
{
    const std::string version_line{
        tinyformat::formatString("%s %s version %s\n", PRODUCT_NAME, title, FullVersionString())};
    if (args.OptionBool("-version", false)) return version_line + WrapParagraph(LicenseText());
    return version_line + std::string{usage} + args.HelpText();
}
