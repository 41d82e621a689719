#include "qt/support/address_validators.h"

#include "address/address_text.h"

#include <algorithm>

namespace {

bool IsBlankOrInvisible(QChar character)
{
    switch (character.category()) {
    case QChar::Separator_Space:
    case QChar::Separator_Line:
    case QChar::Separator_Paragraph:
    case QChar::Other_Control:
    case QChar::Other_Format: return true;
    default: return false;
    }
}

bool IsDigitOrLetter(QChar character)
{
    const char16_t code = character.unicode();
    return (code >= u'0' && code <= u'9') || (code >= u'a' && code <= u'z') || (code >= u'A' && code <= u'Z');
}

} // namespace

QValidator::State QuorvaneAddressEntryValidator::validate(QString& input, int& position) const
{
    for (int i = input.size() - 1; i >= 0; --i) {
        if (!IsBlankOrInvisible(input[i])) continue;
        input.remove(i, 1);
        if (i < position) --position;
    }
    if (input.isEmpty()) return Intermediate;
    return std::all_of(input.begin(), input.end(), IsDigitOrLetter) ? Acceptable : Invalid;
}

QValidator::State QuorvaneAddressCheckValidator::validate(QString& input, int&) const
{
    return IsValidAddressString(input.toStdString()) ? Acceptable : Invalid;
}
