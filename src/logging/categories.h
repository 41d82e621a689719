#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// The area of the program that a log line belongs to. One bit each, so that sets of them are values too.
enum class LogCategory : uint64_t {
    NONE = 0,
    NET = 1ULL << 0,
    TOR = 1ULL << 1,
    MEMPOOL = 1ULL << 2,
    HTTP = 1ULL << 3,
    BENCH = 1ULL << 4,
    ZMQ = 1ULL << 5,
    WALLETDB = 1ULL << 6,
    RPC = 1ULL << 7,
    ESTIMATEFEE = 1ULL << 8,
    ADDRMAN = 1ULL << 9,
    SELECTCOINS = 1ULL << 10,
    REINDEX = 1ULL << 11,
    CMPCTBLOCK = 1ULL << 12,
    RAND = 1ULL << 13,
    PRUNE = 1ULL << 14,
    PROXY = 1ULL << 15,
    MEMPOOLREJ = 1ULL << 16,
    LIBEVENT = 1ULL << 17,
    COINDB = 1ULL << 18,
    QT = 1ULL << 19,
    LEVELDB = 1ULL << 20,
    VALIDATION = 1ULL << 21,
    I2P = 1ULL << 22,
    IPC = 1ULL << 23,
    BLOCKSTORAGE = 1ULL << 25,
    TXRECONCILIATION = 1ULL << 26,
    SCAN = 1ULL << 27,
    TXPACKAGES = 1ULL << 28,
    ALL = ~0ULL,
};

constexpr LogCategory operator|(LogCategory a, LogCategory b)
{
    return static_cast<LogCategory>(static_cast<uint64_t>(a) | static_cast<uint64_t>(b));
}

// A higher value is more severe.
enum class LogLevel : int8_t { Trace = 0, Debug = 1, Info = 2, Warning = 3, Error = 4 };

struct LogCategoryName {
    std::string_view name;
    LogCategory category;
};

// Every named category, in the byte order of the names.
inline constexpr std::array<LogCategoryName, 28> CATEGORY_NAME_TABLE{{
    {"addrman", LogCategory::ADDRMAN},
    {"bench", LogCategory::BENCH},
    {"blockstorage", LogCategory::BLOCKSTORAGE},
    {"cmpctblock", LogCategory::CMPCTBLOCK},
    {"coindb", LogCategory::COINDB},
    {"estimatefee", LogCategory::ESTIMATEFEE},
    {"http", LogCategory::HTTP},
    {"i2p", LogCategory::I2P},
    {"ipc", LogCategory::IPC},
    {"leveldb", LogCategory::LEVELDB},
    {"libevent", LogCategory::LIBEVENT},
    {"mempool", LogCategory::MEMPOOL},
    {"mempoolrej", LogCategory::MEMPOOLREJ},
    {"net", LogCategory::NET},
    {"proxy", LogCategory::PROXY},
    {"prune", LogCategory::PRUNE},
    {"qt", LogCategory::QT},
    {"rand", LogCategory::RAND},
    {"reindex", LogCategory::REINDEX},
    {"rpc", LogCategory::RPC},
    {"scan", LogCategory::SCAN},
    {"selectcoins", LogCategory::SELECTCOINS},
    {"tor", LogCategory::TOR},
    {"txpackages", LogCategory::TXPACKAGES},
    {"txreconciliation", LogCategory::TXRECONCILIATION},
    {"validation", LogCategory::VALIDATION},
    {"walletdb", LogCategory::WALLETDB},
    {"zmq", LogCategory::ZMQ},
}};

// One category and whether its debug lines are written.
struct LogCategoryState {
    std::string name;
    bool active;
};

// The empty name, "1" and "all" mean every category. An unknown name leaves `category` as it was.
bool ParseLogCategory(std::string_view name, LogCategory& category);

// "all", or the name of exactly one named category.
std::string_view LogCategoryText(LogCategory category);

// The names of all categories, joined by ", ".
std::string LogCategoriesText();

// "trace", "debug", "info", "warning" or "error".
std::optional<LogLevel> ParseLogLevel(std::string_view name);
std::string_view LogLevelName(LogLevel level);
