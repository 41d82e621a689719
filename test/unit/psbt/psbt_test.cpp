/*
 * Builds PSBTs as hex text from small pieces, runs them through the reader and the writer, and
 * compares the result with the text that went in or with an expected error. The helpers stack up:
 * Sized puts a length before bytes, Record joins a sized key and value, and PaymentWith places
 * records in the global, input and output maps around one known transaction. ReadAndWrite returns
 * either the rewritten hex or the error, so one string comparison covers both outcomes. The later
 * tests fill Psbt objects directly and check combining, appending, counting unsigned inputs and
 * looking up the spent output.
 */
#include "psbt/psbt.h"

#include "test/support/repeated_text.h"
#include "test/unit/script/signing/known_keys.h"
#include "util/base64.h"

#include <gtest/gtest.h>

namespace {

using Bytes = std::vector<unsigned char>;

// The ASCII letters "psbt" followed by the byte ff, which every PSBT starts with.
constexpr const char* MAGIC = "70736274ff";
// A compressed public key: 02 gives the parity of y, and the other 32 bytes are x. The tests cut
// off the first two digits to get the x-only form that Taproot records use.
constexpr const char* KEY_1 = "0279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798";

// Puts the length in bytes before the data, so "51" becomes "0151". A single length byte is a
// valid compact size only below 253, so longer data must not be passed here.
std::string Sized(const std::string& hex)
{
    Bytes bytes;
    bytes.push_back(static_cast<unsigned char>(hex.size() / 2));
    return BytesToHex(bytes) + hex;
}

// With its length.
std::string Transaction()
{
    // The unsigned transaction of a PSBT is stored in the serialization without witness data.
    DataStream stream;
    stream << WithParams(WITHOUT_WITNESS, KnownPayment(0));
    return Sized(BytesToHex(stream));
}

// Key "0100" is one byte long and of type 00, the unsigned transaction. The global map is left
// open, so callers can add records before its "00". The brackets make a std::string first, as two
// C strings cannot be added.
std::string Global() { return MAGIC + ("0100" + Transaction()); }

// The key holds the type and any key data after it: Record("04", "51") gives "01040151".
std::string Record(const std::string& key, const std::string& value) { return Sized(key) + Sized(value); }

// The payment as PSBT with these records.
std::string PaymentWith(const std::string& global, const std::string& input, const std::string& output)
{
    // Each "00" is a key of length zero, which ends a map. One input map and one output map are
    // right because KnownPayment(0) has one input and one output.
    return Global() + global + "00" + input + "00" + output + "00";
}
std::string InputWith(const std::string& records) { return PaymentWith("", records, ""); }
std::string OutputWith(const std::string& records) { return PaymentWith("", "", records); }

// The reader's error, or what is written again.
std::string ReadAndWrite(const std::string& hex)
{
    // On failure the text from ": iostream" onwards is cut off, as it comes from the stream
    // exception and not from the reader. If it is absent, find returns npos and the whole message
    // stays.
    Psbt psbt;
    std::string error;
    if (!PsbtFromBytes(psbt, ParseHexBytes(hex), error)) return error.substr(0, error.find(": iostream"));
    DataStream stream;
    stream << psbt;
    return BytesToHex(stream);
}

} // namespace

// The comparison is made on the whole text, so the records below must stand in the order in which
// the writer puts them out. That is why 0e comes after fc in the input and 03 comes last in the
// output: types unknown to the reader follow the known ones.
TEST(PsbtFormat, EveryRecordIsWrittenAsItWasRead)
{
    // A key origin: four bytes of fingerprint, then little-endian path steps. 2c000080 is
    // 0x8000002c, the hardened step 44, and 01000000 is the plain step 1.
    const std::string origin = "d90c6a4f2c00008001000000";
    const std::string x_only = std::string{KEY_1}.substr(2);
    const std::string hash32 = Repeat("ab", 32);
    // The amount 00e1f50500000000 is little-endian for 100,000,000 satoshis. Both 15 records carry
    // script 51 with leaf version c0, once with a 33-byte control block and once with a 65-byte
    // one, so one leaf must keep several control blocks. In the last key fd0001 is the compact
    // size 256, an unknown type wider than one byte, with 01 as key data. The preimages do not
    // hash to their keys, which the round trip does not need.
    const std::string input =
        Record("01", "00e1f50500000000" + Sized("51")) + Record(std::string{"02"} + KEY_1, "") +
        Record("03", "81000000") + Record("04", "51") + Record("05", "52") +
        Record(std::string{"06"} + KEY_1, origin) + Record("0a" + Repeat("01", 20), "") +
        Record("0b" + hash32, "01") + Record("0c" + Repeat("01", 20), "02") + Record("0d" + hash32, "03") +
        Record("13", Repeat("04", 64)) + Record("14" + x_only + hash32, Repeat("05", 65)) +
        Record("15c0" + x_only, "51c0") + Record("15c0" + x_only + hash32, "51c0") +
        Record("16" + x_only, "01" + hash32 + origin) + Record("17", x_only) + Record("18", hash32) +
        Record("fc016100", "06") + Record("0e", "07") + Record("fd000101", "08");
    // The value of 06 is a Taproot tree of two leaves, each given as depth 01, leaf version c0,
    // script length 01 and the script, 51 or 52. Two leaves at depth 1 make a complete tree.
    const std::string output = Record("00", "51") + Record("01", "52") +
                               Record(std::string{"02"} + KEY_1, origin) + Record("fc016105", "06") +
                               Record("05", x_only) + Record("06", "01c0015101c00152") +
                               Record("07" + x_only, "00" + origin) + Record("03", "07");
    const std::string psbt = PaymentWith(Record("fc016100", "06") + Record("02", "07"), input, output);
    EXPECT_EQ(ReadAndWrite(psbt), psbt);
}

// Here the output differs from the input on purpose: version 0 is the default and is read without
// being written again.
TEST(PsbtFormat, SomeRecordsAreNotWrittenBack)
{
    const std::string plain = PaymentWith("", "", "");
    EXPECT_EQ(ReadAndWrite(PaymentWith(Record("fb", "00000000"), Record("17", Repeat("00", 32)), "")), plain);
    // A final input has no use for signatures and scripts.
    const std::string final_script = Record("07", "51");
    // Record 07 is the final scriptSig. Once it is there, the partial signature (02) and the
    // redeem script (04) are dropped by the writer.
    EXPECT_EQ(
        ReadAndWrite(InputWith(Record(std::string{"02"} + KEY_1, "30") + Record("04", "51") + final_script)),
        InputWith(final_script));
}

// Each case has one fault that should stop the reader. If a faulty PSBT were accepted,
// ReadAndWrite would return hex instead of a message and the comparison would fail.
TEST(PsbtFormat, FaultsAreNamed)
{
    const std::string x_only = std::string{KEY_1}.substr(2);
    const std::string version = Record("fb", "00000000");
    // In the global map this is a second unsigned transaction. In an input map the same type 00
    // means the previous transaction, so the same bytes there test the check against the outpoint
    // hash.
    const std::string transaction = "0100" + Transaction();
    // Version 2, one input spending output 0 of hash 11…11, then a scriptSig of length 01 holding
    // 51, sequence 0, no outputs and lock time 0. The scriptSig is what makes it unacceptable.
    const std::string with_script_sig =
        "0200000001" + Repeat("11", 32) + "0000000001510000000000" + "00000000";
    // Some cases differ by one byte. In fc0100 the identifier takes the last byte and no subtype
    // is left, so reading fails before duplicates matter; fc0000 has an empty identifier and
    // subtype 0, so the duplicate is found. In tree values, a lone leaf at depth 1 lacks its
    // sibling, depth 81 is 129 and above the limit of 128, and c1 is no leaf version because its
    // lowest bit is set.
    const struct {
        std::string psbt;
        // The message as ReadAndWrite returns it, without the stream's own ending.
        std::string error;
    } cases[]{
        {"", "DataStream::read(): end of data"},
        {"70736274fe", "Invalid PSBT magic bytes"},
        {MAGIC, "Separator is missing at the end of the global map"},
        {std::string{MAGIC} + "00", "No unsigned transaction was provided"},
        {PaymentWith(transaction, "", ""), "Duplicate Key, unsigned tx already provided"},
        {PaymentWith("020001" + Transaction(), "", ""), "Global unsigned tx key is more than one byte type"},
        {MAGIC + Record("00", with_script_sig),
         "Unsigned tx does not have empty scriptSigs and scriptWitnesses."},
        {PaymentWith(Record("fb", "01000000"), "", ""), "Unsupported version number"},
        {PaymentWith(version + Record("fb01", "00000000"), "", ""),
         "Duplicate Key, version already provided"},
        {PaymentWith(Record("fb", "0000000000"), "", ""), "Size of value was not the stated size"},
        {PaymentWith(Record("01" + Repeat("00", 77), ""), "", ""),
         "Size of key was not the expected size for the type global xpub"},
        {PaymentWith(Record("01" + Repeat("00", 78), ""), "", ""), "Invalid pubkey"},
        {PaymentWith(Record("fc", ""), "", ""), "SpanReader::read(): end of data"},
        {PaymentWith(Record("fc0100", "") + Record("fc0100", ""), "", ""), "SpanReader::read(): end of data"},
        {PaymentWith(Record("fc0000", "") + Record("fc0000", ""), "", ""),
         "Duplicate Key, proprietary key already found"},
        {PaymentWith(Record("0200", "") + Record("0200", ""), "", ""),
         "Duplicate Key, key for unknown value already provided"},
        {Global() + "00", "Inputs provided does not match the number of inputs in transaction."},
        {Global() + "0000", "Outputs provided does not match the number of outputs in transaction."},
        {Global() + "00" + Record("04", "51"), "Separator is missing at the end of an input map"},
        {PaymentWith("", "", "") + "00", "extra data after PSBT"},
        {InputWith("0100" + Transaction()), "Non-witness UTXO does not match outpoint hash"},
        {InputWith(Record("02" + Repeat("02", 32), "")),
         "Size of key was not the expected size for the type partial signature pubkey"},
        {InputWith(Record("0204" + x_only, "")), "Invalid pubkey"},
        {InputWith(Record("0b" + Repeat("01", 20), "")),
         "Size of key was not the expected size for the type sha256 preimage"},
        {InputWith(Repeat(Record("0a" + Repeat("01", 20), ""), 2)),
         "Duplicate Key, input ripemd160 preimage already provided"},
        {InputWith(Record("13", Repeat("00", 63))),
         "Input Taproot key path signature is shorter than 64 bytes"},
        {InputWith(Record("14" + Repeat("00", 64), Repeat("00", 66))),
         "Input Taproot script path signature is longer than 65 bytes"},
        {InputWith(Record("15" + Repeat("00", 32), "c0")),
         "Taproot leaf script key is not at least 34 bytes"},
        {InputWith(Record("15" + Repeat("00", 34), "c0")),
         "Input Taproot leaf script key's control block size is not valid"},
        {InputWith(Record("15" + Repeat("00", 33), "")), "Input Taproot leaf script must be at least 1 byte"},
        {InputWith(Record("16" + x_only, "01" + Repeat("00", 31))),
         "Input Taproot BIP32 keypath has an invalid length"},
        {InputWith(Record("16" + x_only, "00")), "Invalid length for HD key path"},
        {InputWith(Record("16" + x_only, "00" + Repeat("00", 6))), "Invalid length for HD key path"},
        {InputWith(Record("17", Repeat("00", 33))), "Size of value was not the stated size"},
        {OutputWith(Record("06", "")), "Output Taproot tree must not be empty"},
        {OutputWith(Record("06", "01c00151")), "Output Taproot tree is malformed"},
        {OutputWith(Record("06", "81c00151")),
         "Output Taproot tree has as leaf greater than Taproot maximum depth"},
        {OutputWith(Record("06", "00c10151")), "Output Taproot tree has a leaf with an invalid leaf version"},
        {OutputWith(Record("06", "00c00251")), "SpanReader::read(): end of data"},
    };
    // The PSBT is printed on failure, as the cases have no names.
    for (const auto& test : cases) EXPECT_EQ(ReadAndWrite(test.psbt), test.error) << test.psbt;
}

// A transaction id does not cover the witness, so a previous transaction can be written without it
// and still match the outpoint that refers to it.
TEST(PsbtFormat, PreviousTransactionsLoseTheirWitness)
{
    CMutableTransaction previous = KnownPayment(0);
    previous.vin[0].scriptWitness.stack = {{1}};
    CMutableTransaction tx = KnownPayment(0);
    // Without this link the reader would refuse the previous transaction for not matching the
    // outpoint hash.
    tx.vin[0].prevout.hash = previous.GetHash();
    Psbt psbt{tx};
    psbt.inputs[0].non_witness_utxo = MakeTransactionRef(previous);
    Psbt read;
    std::string error;
    ASSERT_TRUE(PsbtFromBase64(read, PsbtToBase64(psbt), error)) << error;
    EXPECT_FALSE(read.inputs[0].non_witness_utxo->HasWitness());
    // Seven characters without padding are no whole number of base64 groups of four.
    EXPECT_FALSE(PsbtFromBase64(read, "cHNidP8", error));
    EXPECT_EQ(error, "invalid base64");

    // The previous transaction has one output, so index 1 is just past the end. The hash still
    // matches, which lets the reader get as far as the index check. The message keeps its stream
    // ending here because ReadAndWrite is not involved.
    psbt.tx->vin[0].prevout.n = 1;
    EXPECT_FALSE(PsbtFromBase64(read, PsbtToBase64(psbt), error));
    EXPECT_EQ(error, "Input specifies output index that does not exist: iostream error");
}

// Both PSBTs have a signature for key a, but with different bytes, and the second one has further
// fields that the first lacks.
TEST(PsbtOperations, MergingFillsGapsOnly)
{
    const SigningContext context;
    const CPubKey a = KnownPubKey(1);
    const CPubKey b = KnownPubKey(2);
    Psbt own{KnownPayment(0)};
    own.inputs[0].partial_signatures[a.ComputeKeyId()] = {a, {1}};
    Psbt other{KnownPayment(0)};
    other.inputs[0].partial_signatures[a.ComputeKeyId()] = {a, {2}};
    other.inputs[0].partial_signatures[b.ComputeKeyId()] = {b, {3}};
    other.inputs[0].sighash = 1;
    other.inputs[0].witness_utxo = CTxOut{COIN, CScript{}};
    other.outputs[0].redeem_script = ScriptFromParts(OP_1);

    Psbt combined;
    // The order of the list counts: where both have an entry, the first PSBT wins, so a keeps {1}
    // while b is added with {3}.
    ASSERT_TRUE(PsbtCombine(combined, {own, other}));
    const auto& signatures = combined.inputs[0].partial_signatures;
    EXPECT_EQ(signatures.at(a.ComputeKeyId()).second, Bytes{1});
    EXPECT_EQ(signatures.at(b.ComputeKeyId()).second, Bytes{3});
    // Unlike the UTXO and the redeem script, the sighash type is not taken over from the second
    // PSBT.
    EXPECT_FALSE(combined.inputs[0].sighash);
    EXPECT_EQ(combined.inputs[0].witness_utxo, other.inputs[0].witness_utxo);
    EXPECT_EQ(combined.outputs[0].redeem_script, other.outputs[0].redeem_script);
    // PSBTs of different transactions cannot be combined.
    EXPECT_FALSE(PsbtCombine(combined, {own, other, Psbt{KnownPayment(1)}}));
}

// In the serialized form the xpub is the key and its origin the value. Writing one xpub under two
// origins would repeat a key, which the reader rejects.
TEST(PsbtOperations, AnXpubOfTwoOriginsStaysReadable)
{
    const SigningContext context;
    ExtPubKey xpub;
    xpub.pubkey = KnownPubKey(1);
    std::vector<Psbt> psbts(2, Psbt{KnownPayment(0)});
    // The two origins differ in their fingerprint and have empty paths.
    for (unsigned char i = 0; i < 2; ++i) psbts[i].global_xpubs[{{i}, {}}].insert(xpub);
    Psbt combined;
    ASSERT_TRUE(PsbtCombine(combined, psbts));
    EXPECT_EQ(combined.global_xpubs.size(), 2);
    Psbt read;
    std::string error;
    ASSERT_TRUE(PsbtFromBase64(read, PsbtToBase64(combined), error)) << error;
    // In memory both origins are kept, but one is written: the origin from the first PSBT.
    EXPECT_EQ(read.global_xpubs, psbts[0].global_xpubs);
}

TEST(PsbtOperations, AppendedInputsAreUnsigned)
{
    Psbt psbt{KnownPayment(0)};
    PsbtInput input;
    input.final_scriptSig = ScriptFromParts(OP_1);
    input.taproot_key_path_sig = {1};
    input.taproot_script_path_sigs[{XOnlyKey{}, uint256{}}] = {1};
    // The signatures in the given input were made for another transaction, so AppendInput adds the
    // input without them.
    psbt.AppendInput(KnownPayment(1).vin[0], input);
    EXPECT_FALSE(psbt.inputs[1].HasFinalScripts());
    EXPECT_TRUE(psbt.inputs[1].taproot_key_path_sig.empty() &&
                psbt.inputs[1].taproot_script_path_sigs.empty());
    // Transaction and maps must grow together, as inputs and outputs are matched by index.
    EXPECT_TRUE(psbt.AppendOutput(psbt.tx->vout[0], {}));
    EXPECT_EQ(psbt.inputs.size(), psbt.tx->vin.size());
    EXPECT_EQ(psbt.outputs.size(), psbt.tx->vout.size());
    EXPECT_EQ(PsbtCountUnsignedInputs(psbt), 2);
    // A stack with one empty element is not an empty stack, so this input now counts as signed.
    psbt.inputs[0].final_scriptwitness.stack = {{}};
    EXPECT_EQ(PsbtCountUnsignedInputs(psbt), 1);
}

TEST(PsbtOperations, AWrongPreviousTransactionHidesTheWitnessUtxo)
{
    Psbt psbt{KnownPayment(0)};
    CTxOut utxo;
    EXPECT_FALSE(psbt.GetInputUtxo(utxo, 0));
    psbt.inputs[0].witness_utxo = CTxOut{COIN, CScript{}};
    EXPECT_TRUE(psbt.GetInputUtxo(utxo, 0));
    EXPECT_EQ(utxo.nValue, COIN);
    // A transaction cannot spend itself, so its hash cannot be the one in its own input. The
    // mismatch makes the lookup fail instead of falling back to witness_utxo, which is still set.
    psbt.inputs[0].non_witness_utxo = MakeTransactionRef(KnownPayment(0));
    EXPECT_FALSE(psbt.GetInputUtxo(utxo, 0));
}
