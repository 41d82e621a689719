#pragma once

#include "serialize/streams.h"
#include "util/translation.h"

#include <filesystem>
#include <string>
#include <utility>
#include <vector>

namespace wallet {

// What a damaged Berkeley DB wallet still holds of keys and scripts.
struct SalvagedRecords {
    std::vector<std::pair<DataStream::Storage, DataStream::Storage>> kept;
    // What a user may miss, as a list; empty when there was nothing.
    std::string left_out;
    bool found_any{false};
    bool file_is_sound{false};
    // Each with a warning that names its address.
    bool any_lost{false};
};

SalvagedRecords SalvageRecords(const std::filesystem::path& data_file, std::vector<bilingual_str>& warnings);

} // namespace wallet
