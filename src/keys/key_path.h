// BIP32 derivation paths, and where in a wallet's key tree a key comes from.
#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Bit 31 of a step marks it as hardened.
inline constexpr uint32_t HARDENED_STEP = 0x80000000;

struct KeyOrigin {
    std::array<unsigned char, 4> fingerprint{};
    std::vector<uint32_t> path;

    static void VisitFields(auto& self, auto& fields) { fields(self.fingerprint, self.path); }

    friend bool operator==(const KeyOrigin&, const KeyOrigin&) = default;
    // By fingerprint; then shorter paths first.
    friend std::strong_ordering operator<=>(const KeyOrigin& left, const KeyOrigin& right);
};

// Appends the steps of a text such as "m/0'/1" to the list. Steps read before an error stay in it.
bool ParseKeyPathString(std::string_view text, std::vector<uint32_t>& steps);

// "/0'/1" and "m/0'/1"; without the apostrophe flag hardened steps end in "h".
std::string FormatKeyPathSteps(const std::vector<uint32_t>& steps, bool apostrophe);
std::string KeyPathToString(const std::vector<uint32_t>& steps, bool apostrophe);
