#pragma once

#include "psbt/psbt.h"
#include "json/univalue.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// A device that keeps keys and is reached through a program of its maker.
//
// These builds start no such program: whatever gets as far throws std::runtime_error.
class ExternalSignerDevice
{
public:
    ExternalSignerDevice(std::string command_line, std::string chain_name, std::string key_fingerprint,
                         std::string display_name);

    // Adds the devices that the command finds.
    static bool ListDevices(const std::string& command, std::vector<ExternalSignerDevice>& devices,
                            const std::string& chain);

    UniValue ShowAddress(const std::string& descriptor) const;
    UniValue FetchDescriptors(int32_t account) const;
    // False, with the reason in `error`, when no input has a key of the device.
    bool SignPsbt(Psbt& psbt, std::string& error) const;

    // The program's command line.
    std::string command;
    std::string chain;
    // Of the master key, as 8 hexadecimal digits.
    std::string fingerprint;
    std::string name;

private:
    std::string ChainArg() const;
    std::string DeviceArgs() const;
};

// Always throws std::runtime_error.
[[noreturn]] UniValue RunCommandParseJsonUnsupported(std::string_view command_line,
                                                     std::string_view standard_input = {});
