/*
 * Checks how output scripts, destinations, public keys and output types map onto each other. The
 * main test takes a script to its destination and back, and expects the identical bytes even for
 * scripts without an address. Further tests pin the hashes behind the destinations, the names of
 * the output types, and the choice of destinations for a public key.
 */
#include "address/destination.h"

#include "address/output_type.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

// These are made-up bytes that matter for their length and prefix: 32 bytes, a hash of 20, a
// compressed key of 33 and an uncompressed one of 65.
const std::string X(64, 'a');
const std::string HASH(40, 'b');
const std::string KEY = "02" + X;
const std::string LONG_KEY = "04" + X + X;

CScript Script(std::string_view hex)
{
    const std::vector<unsigned char> bytes = ParseHexBytes(hex);
    return {bytes.begin(), bytes.end()};
}

TEST(Destinations, EveryScriptComesBackFromItsDestination)
{
    struct Case {
        std::string script;
        // The index in the TxDestination variant. A change in the order of its alternatives breaks
        // these numbers.
        size_t alternative;
        std::optional<OutputType> type;
    };
    const std::vector<Case> cases{
        {"", 0, {}},
        {"6a0401020304", 0, {}},
        {"5121" + KEY + "51ae", 0, {}},
        {"21" + KEY + "ac", 1, {}},
        {"76a914" + HASH + "88ac", 2, OutputType::LEGACY},
        {"a914" + HASH + "87", 3, OutputType::LEGACY},
        {"0020" + X, 4, OutputType::BECH32},
        {"0014" + HASH, 5, OutputType::BECH32},
        {"5120" + X, 6, OutputType::BECH32M},
        {"5020" + X, 7, {}},
        {"5020" + X + "0a07ff0102030405060708", 8, {}}, // whatever the descriptor says
        {"51024e73", 9, {}},
        {"6028" + std::string(80, 'c'), 10, OutputType::BECH32M},
    };
    std::vector<TxDestination> destinations;
    for (const Case& test : cases) {
        const CScript script = Script(test.script);
        TxDestination destination;
        // For alternatives 0 and 1, an unrecognised script and a bare public key, the function
        // returns false but still fills in the destination. Without that the script could not be
        // rebuilt from it below.
        EXPECT_EQ(DestinationFromScript(script, destination), test.alternative >= 2) << test.script;
        EXPECT_EQ(destination.index(), test.alternative) << test.script;
        EXPECT_EQ(ScriptForDestination(destination), script) << test.script;
        EXPECT_EQ(OutputTypeForDestination(destination), test.type) << test.script;
        destinations.push_back(destination);
    }
    // Shorter scripts first, then alternative by alternative.
    EXPECT_TRUE(std::is_sorted(destinations.begin(), destinations.end()));
    // In a sorted list equal entries are neighbours, so this proves that all the destinations
    // differ. The cases above must therefore stay in ascending order.
    EXPECT_EQ(std::adjacent_find(destinations.begin(), destinations.end()), destinations.end());
}

TEST(Destinations, OneKeyHasOneHashUnderAllNames)
{
    // This is the generator point of secp256k1 in compressed form.
    const CPubKey key{ParseHexBytes("0279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798")};
    const PKHash hash{key};
    EXPECT_EQ(BytesToHex(hash), "751e76e8199196d454941c45d1b3a323f1433bd6");
    EXPECT_EQ(KeyIdFromPKHash(hash), key.ComputeKeyId());
    EXPECT_EQ(KeyIdFromWitnessKeyHash(WitnessV0KeyHash{key}), key.ComputeKeyId());
}

TEST(Destinations, ScriptsAreHashedWhole)
{
    // The expected values are hashes of the empty input: plain SHA-256 with 32 bytes for the
    // witness script, and RIPEMD-160 over SHA-256 with 20 bytes for the script hash.
    EXPECT_EQ(BytesToHex(WitnessV0ScriptHash{CScript{}}),
              "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855");
    EXPECT_EQ(BytesToHex(ScriptHash{CScript{}}), "b472a266d0bd89c13706a4132ccfb16f7c3b9fcb");
}

TEST(OutputTypes, NamesAreReadExactly)
{
    for (const std::string_view name : {"legacy", "p2sh-segwit", "bech32", "bech32m", "p2qr"}) {
        const std::optional type = OutputTypeFromString(name);
        ASSERT_TRUE(type) << name;
        EXPECT_EQ(OutputTypeToString(*type), name);
    }
    // "unknown" is written for OutputType::UNKNOWN but is not read back, so the two conversions
    // are not exact inverses for that value.
    for (const std::string_view name : {"unknown", "Legacy", " legacy", ""})
        EXPECT_FALSE(OutputTypeFromString(name)) << name;
    EXPECT_EQ(OutputTypeToString(OutputType::UNKNOWN), "unknown");
}

TEST(OutputTypes, OnlyCompressedKeysGetWitnessDestinations)
{
    const CPubKey key{ParseHexBytes(KEY)};
    const CPubKey long_key{ParseHexBytes(LONG_KEY)};
    const WitnessV0KeyHash witness{key};
    // The wrapped form hashes the script of the witness destination, not the key itself.
    const ScriptHash wrapped{ScriptForDestination(witness)};
    EXPECT_EQ(DestinationForPubKey(key, OutputType::LEGACY), TxDestination{PKHash{key}});
    EXPECT_EQ(DestinationForPubKey(key, OutputType::P2SH_SEGWIT), TxDestination{wrapped});
    EXPECT_EQ(DestinationForPubKey(key, OutputType::BECH32), TxDestination{witness});
    // For the uncompressed key a request for a witness type is not refused but answered with the
    // plain key hash. Callers cannot assume that they get the type they asked for.
    EXPECT_EQ(DestinationForPubKey(long_key, OutputType::P2SH_SEGWIT), TxDestination{PKHash{long_key}});
    EXPECT_EQ(DestinationForPubKey(long_key, OutputType::BECH32), TxDestination{PKHash{long_key}});
    // The order belongs to the result: key hash, wrapped witness, then plain witness.
    EXPECT_EQ(AllDestinationsForPubKey(key), (std::vector<TxDestination>{PKHash{key}, wrapped, witness}));
    EXPECT_EQ(AllDestinationsForPubKey(long_key), (std::vector<TxDestination>{PKHash{long_key}}));
}

} // namespace
