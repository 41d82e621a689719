/*
 * Puts together command lines for a signing device's program and passes them to
 * RunCommandParseJsonUnsupported, which throws instead of running them. Only SignPsbt does work of
 * its own before that: it looks for an input with a key of the device and returns false if there
 * is none.
 */
#include "psbt/external_signer.h"

#include "util/base64.h"
#include "util/format.h"
#include "util/hex.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

namespace {

// Searches ordinary and taproot key origins alike; a taproot entry holds its origin as the second
// half of a pair. Lengths are compared too, so a fingerprint of another length matches nothing.
bool HasKeyOf(const PsbtInput& input, const std::vector<unsigned char>& fingerprint)
{
    const auto matches = [&fingerprint](const KeyOrigin& origin) {
        return std::ranges::equal(origin.fingerprint, fingerprint);
    };
    return std::any_of(input.bip32_derivs.begin(), input.bip32_derivs.end(),
                       [&](const auto& entry) { return matches(entry.second); }) ||
           std::any_of(input.taproot_bip32_derivs.begin(), input.taproot_bip32_derivs.end(),
                       [&](const auto& entry) { return matches(entry.second.second); });
}

} // namespace

ExternalSignerDevice::ExternalSignerDevice(std::string command_line, std::string chain_name,
                                           std::string key_fingerprint, std::string display_name)
    : command{std::move(command_line)}, chain{std::move(chain_name)},
      fingerprint{std::move(key_fingerprint)}, name{std::move(display_name)}
{
}

// Leaves the list of devices as it is. No return statement is needed, since the function called is
// [[noreturn]].
bool ExternalSignerDevice::ListDevices(const std::string& command, std::vector<ExternalSignerDevice>&,
                                       const std::string&)
{
    RunCommandParseJsonUnsupported(command + " enumerate");
}

UniValue ExternalSignerDevice::ShowAddress(const std::string& descriptor) const
{
    return RunCommandParseJsonUnsupported(command + DeviceArgs() + " displayaddress --desc " + descriptor);
}

UniValue ExternalSignerDevice::FetchDescriptors(int32_t account) const
{
    return RunCommandParseJsonUnsupported(
        tinyformat::formatString("%s%s getdescriptors --account %d", command, DeviceArgs(), account));
}

bool ExternalSignerDevice::SignPsbt(Psbt& psbt, std::string& error) const
{
    // Encoded ahead of the check because the error message quotes it as well.
    const std::string text = PsbtToBase64(psbt);
    const std::vector<unsigned char> key_fingerprint = ParseHexBytes(fingerprint);
    // Also true for a PSBT without inputs, which therefore ends here with the same error.
    if (std::none_of(psbt.inputs.begin(), psbt.inputs.end(),
                     [&](const PsbtInput& input) { return HasKeyOf(input, key_fingerprint); })) {
        error = "Signer fingerprint " + fingerprint + " does not match any of the inputs:\n" + text;
        return false;
    }
    // The PSBT goes to standard input behind the word signtx, not onto the command line. As this
    // call throws, `psbt` and `error` keep their contents.
    RunCommandParseJsonUnsupported(command + " --stdin" + DeviceArgs(), "signtx " + text);
}

std::string ExternalSignerDevice::ChainArg() const { return " --chain " + chain; }

// Starts with a space so that it can follow the command directly: fingerprint 01020304 and chain
// main give " --fingerprint 01020304 --chain main".
std::string ExternalSignerDevice::DeviceArgs() const { return " --fingerprint " + fingerprint + ChainArg(); }

UniValue RunCommandParseJsonUnsupported(std::string_view, std::string_view)
{
    throw std::runtime_error("Compiled without external signing support (required for external signing).");
}
