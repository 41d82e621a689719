#include "util/version.h"

#include "util/format.h"
#include "util/text.h"
#include "util/translation.h"

using tinyformat::formatString;

std::string FullVersionString()
{
    return formatString("v%d.%d.%d", QUORVANE_VERSION_MAJOR, QUORVANE_VERSION_MINOR, QUORVANE_VERSION_PATCH);
}

std::string UserAgentString(const std::string& name, int client_version,
                            const std::vector<std::string>& comments)
{
    // Without comments not even the brackets appear.
    const std::string comment_text{comments.empty() ? "" : "(" + JoinTexts(comments, "; ") + ")"};
    // Takes the number apart again: 20100 gives 20100 / 10000 = 2, then 201 % 100 = 1, then 20100
    // % 100 = 0. This works as long as the minor and patch numbers stay below 100.
    return formatString("/%s:%d.%d.%d%s/", name, client_version / 10'000, client_version / 100 % 100,
                        client_version % 100, comment_text);
}

namespace {

// One line for each holder, each after the prefix.
std::string CopyrightHoldersText(const std::string& prefix)
{
    const std::string holders{tinyformat::formatBilingual(Tr("The %s developers"), PRODUCT_NAME).translated};
    std::string text{prefix + " Quorvane authors\n" + prefix + holders};
    // The search goes through the finished, translated line, so the extra holder is added unless
    // that line already has the name.
    if (holders.find("Quorvane Base") == std::string::npos)
        text += "\n" + prefix + "The Quorvane Base developers";
    return text;
}

} // namespace

std::string LicenseText()
{
    // The prefix ends in a blank, so that a name can follow it directly.
    const std::string prefix{tinyformat::formatBilingual(Tr("Copyright (C) %i-%i"),
                                                         QUORVANE_COPYRIGHT_FIRST_YEAR,
                                                         QUORVANE_COPYRIGHT_LAST_YEAR)
                                 .translated +
                             " "};
    return CopyrightHoldersText(prefix) + "\n\n" +
           tinyformat::formatBilingual(
               Tr("Contributions to %s are welcome. Visit %s to learn more about it."), PRODUCT_NAME,
               "<" QUORVANE_WEBSITE_ADDRESS ">")
               .translated +
           "\n" +
           tinyformat::formatBilingual(Tr("The source code is available at %s."),
                                       "<" QUORVANE_SOURCE_ADDRESS ">")
               .translated +
           "\n\n" + Tr("This software is experimental.").Translated() + "\n" +
           tinyformat::formatBilingual(Tr("Distributed under the MIT licence, see the file %s or %s."),
                                       "COPYING", "<https://opensource.org/licenses/MIT>")
               .translated +
           "\n";
}
