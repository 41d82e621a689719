/*
 * Produces files of regtest blocks, either small ones or ones full of post-quantum payments, as
 * input for benchmarks. Each block is mined on an in-process chain and then appended to the file,
 * so the file holds the chain in order. For full blocks, early coinbases are first split into many
 * coins on one ML-DSA-87 key, and later blocks spend those coins with real signatures, made on all
 * cores.
 */
#include "bench/support/chain_files.h"

#include "consensus/p2qr_sighash.h"
#include "crypto/mldsa87.h"
#include "script/p2qr_scripts.h"
#include "serialize/file_streams.h"
#include "system/files.h"
#include "system/process.h"
#include "util/checks.h"
#include "util/paths.h"

#include <atomic>
#include <thread>

namespace {

constexpr CAmount COIN_VALUE = 1'000'000;
constexpr CAmount FEE = 10'000;
// A larger transaction must not spend the anyone-can-spend coins that it starts from.
constexpr uint32_t COINS_PER_FUNDING = 2'000;

// Mines blocks and writes each behind the last one.
class ChainFile
{
public:
    explicit ChainFile(const std::filesystem::path& path) : m_file{OpenFileAtPath(path, "wb")} {}
    // Closing writes out what is still buffered, so a failure here would mean an incomplete file.
    ~ChainFile() { FATAL_CHECK(m_file.close() == 0); }

    std::shared_ptr<const CBlock> Mine(const std::vector<TransactionRef>& transactions = {})
    {
        const std::shared_ptr<const CBlock> block = m_chain.Mine(transactions);
        // Each record is the network's message start, the block's size in four bytes and the block
        // itself.
        m_file << m_chain.params->messageStart
               << static_cast<uint32_t>(GetSerializedSize(*block, WITH_WITNESS))
               << WithParams(WITH_WITNESS, *block);
        return block;
    }

private:
    RegtestChain m_chain{AllCores()};
    AutoFile m_file;
};

} // namespace

RegtestChainOptions AllCores()
{
    return {.script_check_threads = HardwareThreadCount() - 1, .check_block_index = 0};
}

KeyOwner::KeyOwner()
{
    // The fixed seed gives every KeyOwner the same key pair, and makes the files repeatable.
    MLDSA87KeyGenFromSeed(std::vector<unsigned char>(MLDSA87_SEED_SIZE, 1), m_public_key, m_secret_key);
}

CTxOut KeyOwner::Coin() const { return {COIN_VALUE, GetScriptForP2QR(ComputeP2QRProgram(m_public_key))}; }

std::vector<TransactionRef> KeyOwner::Fund(TransactionRef source) const
{
    std::vector<TransactionRef> fundings;
    while (fundings.size() < SPENDS_PER_BLOCK / COINS_PER_FUNDING) {
        // Holds back 2,000 * 1,000,000 = 2,000,000,000, which the coins added next take up. They
        // come after the output that Spend made, so they are outputs 1 to 2,000. With 4,000 spends
        // per block there are two fundings, the second spending the first, so their order in the
        // block matters.
        CMutableTransaction funding = RegtestChain::Spend(*source, COINS_PER_FUNDING * COIN_VALUE);
        funding.vout.insert(funding.vout.end(), COINS_PER_FUNDING, Coin());
        source = fundings.emplace_back(MakeTransactionRef(std::move(funding)));
    }
    return fundings;
}

std::vector<TransactionRef> KeyOwner::SpendAll(const std::vector<TransactionRef>& fundings) const
{
    std::vector<TransactionRef> spends(SPENDS_PER_BLOCK);
    std::atomic<uint32_t> next{0};
    const auto work = [&] {
        // The counter gives each index to one thread, and each thread writes only to its own
        // elements, so no lock is needed. Index 2,500 spends output 501 of the second funding.
        for (uint32_t i; (i = next++) < spends.size();)
            spends[i] = Spend(*fundings[i / COINS_PER_FUNDING], 1 + i % COINS_PER_FUNDING);
    };
    std::vector<std::jthread> threads;
    for (int i = 0; i < HardwareThreadCount(); ++i) threads.emplace_back(work);
    // Joins the threads; spends must not be returned before they are done.
    threads.clear();
    return spends;
}

TransactionRef KeyOwner::Spend(const CTransaction& funding, uint32_t output) const
{
    CMutableTransaction tx = RegtestChain::Spend(funding, FEE, output);
    // Drops the input script that came with the transaction; the signature script takes its place
    // once the hash has been signed.
    tx.vin[0].scriptSig = {};
    const std::vector<CTxOut> spent{funding.vout[output]};
    const CTransaction unsigned_tx{tx};
    std::vector<unsigned char> signature;
    MLDSA87Sign(m_secret_key,
                SignatureHash(unsigned_tx, 0, spent[0], spent, BuildSighashMidstate(unsigned_tx, spent)),
                signature);
    tx.vin[0].scriptSig = ScriptFromParts(signature, m_public_key);
    return MakeTransactionRef(std::move(tx));
}

void WriteFullBlocks(const std::filesystem::path& path, int count)
{
    ChainFile file{path};
    const KeyOwner owner;
    std::vector<TransactionRef> coinbases;
    std::vector<std::vector<TransactionRef>> fundings;
    // A coinbase can be spent only 100 blocks later. The one from block i + 1 is spent in block
    // count + 100 + i, which is count + 99 blocks later and so enough from a count of 1.
    for (int i = 0; i < count + 99; ++i) coinbases.push_back(file.Mine()->vtx[0]);
    for (int i = 0; i < count; ++i) file.Mine(fundings.emplace_back(owner.Fund(coinbases[i])));
    // Signs for one block at a time, so only one block's spends are held here at once.
    for (const auto& coins : fundings) file.Mine(owner.SpendAll(coins));
}

void WriteSmallBlocks(const std::filesystem::path& path, int count)
{
    ChainFile file{path};
    for (int i = 0; i < count; ++i) file.Mine();
}
