/*
 * Lets database tests write, read and compare records as plain strings, and opens wallet databases
 * for them. Bytes turns text into the streams that the database takes and Text turns the answers
 * back, so that Write, Read and Records fit into one-line expectations. The fixture opens
 * databases by name below one temporary folder. Each attempt to open reports through the same two
 * members, so a test has to look at them before it opens another.
 */
#pragma once

#include "kernel/chain_selection.h"
#include "test/support/temporary_directory.h"
#include "wallet/db/database.h"

#include <gtest/gtest.h>

#include <string>
#include <string_view>

namespace wallet {

inline DataStream Bytes(std::string_view text)
{
    return DataStream{std::span{reinterpret_cast<const unsigned char*>(text.data()), text.size()}};
}

inline std::span<const unsigned char> Prefix(std::string_view text)
{
    // The span only borrows the characters, so the text has to outlive it, as a string literal
    // does.
    return {reinterpret_cast<const unsigned char*>(text.data()), text.size()};
}

inline std::string Text(const DataStream& stream) { return {stream.begin(), stream.end()}; }

// "key=value " for each record that the cursor still gives.
inline std::string Records(std::unique_ptr<DatabaseCursor> cursor)
{
    std::string records;
    DataStream key;
    DataStream value;
    while (cursor->Next(key, value) == CursorStatus::Found) {
        records += Text(key) + "=" + Text(value) + " ";
        key.clear();
        value.clear();
    }
    return records;
}

inline bool Write(DatabaseBatch& batch, std::string_view key, std::string_view value, bool overwrite = true)
{
    return batch.WriteKey(Bytes(key), Bytes(value), overwrite);
}

inline std::string Read(DatabaseBatch& batch, std::string_view key)
{
    DataStream value;
    // A missing key gives "(none)" and a record with an empty value gives "", so a test can tell
    // the two apart.
    return batch.ReadKey(Bytes(key), value) ? Text(value) : "(none)";
}

// Wallets of the regression-test network in a folder of their own.
class WalletFilesTest : public testing::Test
{
protected:
    WalletFilesTest() { SelectChainParams(ChainType::REGTEST); }

    std::unique_ptr<WalletDatabase> Open(const std::string& name, WalletDatabaseOptions options = {})
    {
        return OpenWalletDatabase(m_directory.Path() / name, options, m_status, m_error);
    }
    std::unique_ptr<WalletDatabase> Open(const std::string& name, WalletFileFormat format)
    {
        WalletDatabaseOptions options;
        options.required_format = format;
        return Open(name, options);
    }

    TemporaryDirectory m_directory;
    WalletDatabaseStatus m_status{};
    bilingual_str m_error;
};

} // namespace wallet
