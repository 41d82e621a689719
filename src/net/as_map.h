// The map from IP addresses to the autonomous systems that route them: a small program over address bits.
#pragma once

#include "util/uint256.h"

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <span>
#include <vector>

// The program's bits, packed as in its file: the lowest bit of each byte first. Empty when there is no map.
using AsmapProgram = std::vector<unsigned char>;

// Reads and checks a map. Empty on any failure, which is logged.
AsmapProgram DecodeAsmap(const std::filesystem::path& path);

// Whether every look-up with so many address bits ends with an answer.
bool CheckAsmapProgram(std::span<const unsigned char> program, size_t address_bits);

// The number of the autonomous system for an address given from its highest bit on; 0 for none. The program
// must have passed its check.
uint32_t AsmapLookup(std::span<const unsigned char> program, std::span<const unsigned char> address);

// Identifies a map; all zero for an empty one.
uint256 AsmapChecksum(std::span<const unsigned char> program);
