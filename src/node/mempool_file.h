#pragma once

#include <cstdio>
#include <filesystem>
#include <functional>

class ArgsManager;
class CTxMemPool;
class Chainstate;

// Opens a file as fopen does; null on failure.
using FileOpener = std::function<std::FILE*(const std::filesystem::path& path, const char* mode)>;

struct MempoolLoadOptions {
    FileOpener opener;
    // Let every transaction enter as of now, instead of when it first did.
    bool use_current_time{false};
    bool apply_fee_delta_priority{true};
    bool apply_unbroadcast_set{true};
};

// Writes the transactions with what the operator added to their fees, and which of them no peer knows yet.
// After a failure, which is logged, the old file is still there. Takes the mempool's lock for a moment.
bool DumpMempool(const CTxMemPool& mempool, const std::filesystem::path& path, const FileOpener& opener,
                 bool skip_commit);

// Offers the file's transactions to the mempool. False when not the whole file was read; what came before
// stays. An empty path stands for no file. Takes cs_main for each transaction.
bool LoadMempool(CTxMemPool& mempool, const std::filesystem::path& path, Chainstate& active_chainstate,
                 const MempoolLoadOptions& options);

namespace node {

bool MempoolPersistEnabled(const ArgsManager& args);
std::filesystem::path MempoolDatPath(const ArgsManager& args);

} // namespace node
