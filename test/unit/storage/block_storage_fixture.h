/*
 * Gives storage tests a block manager over a temporary folder, and builds and stores regtest
 * blocks for it. Open makes the manager from Options, MakeBlock mines a block, and Store enters it
 * into the header tree, writes it to a block file and marks its data as present. The fixture
 * passes itself as the receiver of notifications, so fatal errors end up in a list.
 */
#pragma once

#include "consensus/merkle.h"
#include "consensus/proof_of_work.h"
#include "kernel/chain_params.h"
#include "kernel/cs_main.h"
#include "kernel/notifications.h"
#include "storage/block_manager.h"
#include "test/support/temporary_directory.h"
#include "util/interrupts.h"
#include "util/locks.h"
#include "util/translation.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

// A block manager on a folder of its own, which can be closed and opened again. cs_main is held all the time.
class BlockStorageTest : public testing::Test, public kernel::Notifications
{
protected:
    BlockStorageTest() { Open(); }

    node::BlockManagerOptions Options()
    {
        return {.chain_params = *params,
                .blocks_dir = directory.Path() / "blocks",
                .notifications = *this,
                .database = {.directory = directory.Path() / "blocks" / "index", .cache_size = 1 << 20}};
    }
    void Open() { Open(Options()); }
    void Open(node::BlockManagerOptions options)
    {
        manager.reset(); // gives the database's lock back
        manager = std::make_unique<node::BlockManager>(interrupt, std::move(options));
    }

    // A block with one transaction and enough work for regtest.
    CBlock MakeBlock(const uint256& parent, int number)
    {
        CMutableTransaction coinbase;
        coinbase.vin.emplace_back(COutPoint{}, CScript{}.AppendNumber(number) << OP_0);
        coinbase.vout.emplace_back(COIN, CScript{} << OP_1);
        CBlock block;
        block.nVersion = 4;
        block.nTime = 1'800'000'000 + number;
        block.nBits = params->genesis.nBits;
        block.hashPrevBlock = parent;
        block.vtx.push_back(MakeTransactionRef(coinbase));
        // The root has to follow the transactions and the nonce search has to come last, because
        // the hash covers every header field set above. Transactions that a caller adds later are
        // not covered by this root.
        block.hashMerkleRoot = ComputeBlockMerkleRoot(block);
        while (!CheckProofOfWorkHash(block.GetHash(), block.nBits, params->consensus)) ++block.nNonce;
        return block;
    }

    // Stores the block and records its data as validation does.
    CBlockIndex* Store(const CBlock& block)
    {
        CBlockIndex* entry = &manager->m_tree.AddHeader(block);
        // The height comes from the tree entry, so the header has to be added before the block is
        // written.
        const FlatFilePos position = manager->WriteBlock(block, entry->nHeight);
        entry->nFile = position.nFile;
        entry->nBlockFilePos = position.nPos;
        entry->nTx = block.vtx.size();
        entry->nStatus |= BLOCK_HAVE_DATA;
        entry->RaiseValidityLevel(BLOCK_VALID_TRANSACTIONS);
        return entry;
    }

    std::filesystem::path BlockFile(const std::string& name) { return directory.Path() / "blocks" / name; }

    void fatalErrorRaised(const bilingual_str& message) override
    {
        fatal_errors.push_back(message.untranslated);
    }

    const UniqueLock<RecursiveMutex> main_lock{cs_main};
    TemporaryDirectory directory;
    std::unique_ptr<const ChainParams> params = MakeRegTestParams({});
    ShutdownSignal interrupt;
    std::vector<std::string> fatal_errors;
    // Declared last and therefore destroyed first, while the lock, folder, parameters and
    // interrupt it was given still exist.
    std::unique_ptr<node::BlockManager> manager;
};
