#pragma once

#include "chain/block_file_info.h"
#include "chain/block_index.h"
#include "primitives/block.h"
#include "storage/key_value_database.h"

#include <functional>
#include <span>
#include <string>
#include <utility>

class ShutdownSignal;

// The block tree and the statistics of the block files on disk. Used under cs_main.
class CBlockIndexDB : public CDBWrapper
{
public:
    using CDBWrapper::CDBWrapper;

    // Writes everything at once, and to the disk before it returns.
    bool WriteBatchSync(std::span<const std::pair<int, const CBlockFileInfo*>> file_infos, int last_file,
                        std::span<const CBlockIndex* const> entries);

    bool ReadBlockFileInfo(int file, CBlockFileInfo& info) const;
    bool ReadHighestFileNumber(int& file) const;

    // Whether a rebuild of the block index is under way.
    bool WriteReindexing(bool on);
    bool ReadReindexing() const;

    // Merged-mined headers whose blocks were pruned, proofs included. On the disk when it returns.
    bool WriteHeaders(std::span<const CBlockHeader> headers);
    bool ReadHeader(const uint256& hash, CBlockHeader& header) const;

    bool WriteFlag(const std::string& name, bool value);
    // False when the flag was never written.
    bool ReadFlag(const std::string& name, bool& value) const;

    // About how many entries LoadBlockIndexGuts will bring.
    size_t EstimateEntryCount() const;
    // Fills the entries that the callback returns for a block hash (created when missing, null for the zero
    // hash). False when the interrupt is raised or a record does not parse.
    bool LoadBlockIndexGuts(const std::function<CBlockIndex*(const uint256&)>& entry_for,
                            const ShutdownSignal& interrupt) const;
};
