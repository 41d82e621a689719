#pragma once

#include "json/univalue.h"

// Thrown where an option is read: the settings file holds a value that the option cannot take. The text names
// it.
struct SettingTypeError : UniValue::type_error {
    using type_error::type_error;
};
