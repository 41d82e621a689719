#pragma once

#include "primitives/salted_hashers.h"

#include <unordered_set>
#include <vector>

// What a block filter is built of or asked for: output scripts and the like, each once.
using FilterElementSet = std::unordered_set<std::vector<unsigned char>, ByteVectorSipHasher>;
