/*
 * Checks how transactions are read, written, hashed, measured and printed, mostly against two hex
 * texts that hold the same payment without and with a witness. Read turns hex into a transaction,
 * Write turns one back, and FailureOf reduces a failed read to its message, so results can be
 * compared as plain strings. Read and Write accept the witness form unless the caller passes
 * WITHOUT_WITNESS. The tests share nothing but the constant texts, so their order does not matter.
 */
#include "primitives/transaction.h"

#include "serialize/hash.h"
#include "serialize/streams.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <string>

namespace {

// A zero hash of 32 bytes with index ffffffff is the null outpoint, which makes the transaction a
// coinbase. With a script of one byte and the sequence, the input takes 32 + 4 + 1 + 1 + 4 = 42
// bytes.
const std::string INPUT = std::string(64, '0') + "ffffffff"
                                                 "0151"
                                                 "ffffffff";
const std::string OUTPUT = "0000000000000000"
                           "00";
// One input that spends nothing, one worthless output; once without and once with a witness.
const std::string LEGACY = "02000000"
                           "01" +
                           INPUT + "01" + OUTPUT + "00000000";
// The 00 stands where the input count would be and the 01 after it is the witness flag. Before the
// lock time comes the stack of the single input: one item, two bytes long, abcd.
const std::string WITNESS = "02000000"
                            "0001"
                            "01" +
                            INPUT + "01" + OUTPUT +
                            "0102abcd"
                            "00000000";

// Bytes after the transaction are left in the stream unnoticed, so a successful read does not
// prove that the text was used up.
TransactionRef Read(const std::string& hex, const TxWitnessParams& params = WITH_WITNESS)
{
    DataStream stream{ParseHexBytes(hex)};
    TransactionRef transaction;
    stream >> WithParams(params, transaction);
    return transaction;
}

std::string Write(const auto& transaction, const TxWitnessParams& params = WITH_WITNESS)
{
    DataStream stream;
    stream << WithParams(params, transaction);
    return BytesToHex(stream);
}

// Standard libraries may append their own error text to what(). The known suffix is cut off; if it
// is absent, rfind gives npos and substr keeps the whole message.
std::string FailureOf(const std::string& hex)
{
    try {
        Read(hex);
    } catch (const std::ios_base::failure& failure) {
        const std::string text = failure.what();
        return text.substr(0, text.rfind(": iostream error"));
    }
    return "none";
}

TEST(Transaction, BothFormsAreWrittenAsTheyWereRead)
{
    const TransactionRef legacy = Read(LEGACY);
    EXPECT_EQ(Write(*legacy), LEGACY);
    // 4 version + 1 + 42 input + 1 + 9 output + 4 lock time = 61 bytes. Without a witness each
    // byte weighs four, which gives 244.
    EXPECT_EQ(legacy->TotalSerializedSize(), 61U);
    EXPECT_EQ(TransactionWeight(*legacy), 244);
    EXPECT_EQ(legacy->GetHash().GetHex(), "4ce7bbdfe2f28b6933e957ca918bd196c3d3730ad993cb3e94bff6ebb21dfce6");
    EXPECT_EQ(legacy->GetWitnessHash(), legacy->GetHash());
    EXPECT_TRUE(legacy->IsCoinBase());

    const TransactionRef witness = Read(WITNESS);
    EXPECT_EQ(Write(*witness), WITNESS);
    // Leaving the witness out gives exactly the legacy bytes, which is why both transactions share
    // one hash below and differ in the witness hash.
    EXPECT_EQ(Write(*witness, WITHOUT_WITNESS), LEGACY);
    EXPECT_EQ(witness->TotalSerializedSize(), 67U);
    // Marker, flag and the four bytes of the stack add 6 to the 61. The weight is three times the
    // stripped size plus the full size: 3 * 61 + 67 = 250.
    EXPECT_EQ(TransactionWeight(*witness), 250);
    EXPECT_EQ(witness->GetHash(), legacy->GetHash());
    EXPECT_EQ(witness->GetWitnessHash().GetHex(),
              "d237b7926730445fb363fcf478968140285410c68e37bb3bf4b7579e04e5a75b");
}

TEST(Transaction, AReaderWithoutWitnessesKnowsNoFlags)
{
    EXPECT_EQ(Read("02000000"
                   "00"
                   "01" +
                       OUTPUT + "05000000",
                   WITHOUT_WITNESS)
                  ->nLockTime,
              5U);
    // Without witnesses, 0001 means no inputs and one output. The next bytes are then taken as
    // value 1, an empty script and lock time 0, so the read succeeds but yields another
    // transaction.
    EXPECT_NE(Write(*Read(WITNESS + std::string(200, '0'), WITHOUT_WITNESS)), WITNESS);
    // Here witnesses are allowed, and the second 00 is a flag byte with no bit set. Nothing more
    // is read for the lists, so both stay empty and the lock time follows at once.
    EXPECT_EQ(Read("02000000"
                   "00"
                   "00"
                   "07000000")
                  ->nLockTime,
              7U);
}

TEST(Transaction, ReadingStopsAtTheFirstFault)
{
    const std::string lists = "01" + INPUT + "01" + OUTPUT;
    // The cases pin down which fault is reported first. With flag 3 the witness bit is handled
    // before the unknown bit: an empty stack gives the superfluous record, while one empty item
    // (0100) gets past that check and the left-over bit is reported. In the last two cases the
    // input count is 40,000,001, which is refused outright, and 40,000,000, which is accepted and
    // then runs out of data after one input.
    const struct {
        std::string hex;
        std::string failure;
    } cases[] = {
        {"02000000"
         "0001" +
             lists +
             "00"
             "00000000",
         "Superfluous witness record"},
        {"02000000"
         "0002" +
             lists,
         "Unknown transaction optional data"},
        {"02000000"
         "0003" +
             lists + "0100",
         "Unknown transaction optional data"},
        {"02000000"
         "0003" +
             lists + "00",
         "Superfluous witness record"},
        {"02000000"
         "0001"
         "00"
         "00",
         "Superfluous witness record"},
        {"02000000"
         "0001" +
             lists + "fe811a0600", // one more than 400,000
         "Too many witness items"},
        {"02000000"
         "fe015a6202",
         "ReadCompactSize(): size too large"},
        {"02000000"
         "fe005a6202" +
             INPUT,
         "DataStream::read(): end of data"},
    };
    for (const auto& [hex, failure] : cases) EXPECT_EQ(FailureOf(hex), failure) << hex;
}

TEST(Transaction, RandomBytesEndInAClearFailure)
{
    // Damaged transactions go deeper than pure noise.
    uint64_t state = 1;
    // A linear generator with a fixed start, so a failing round can be repeated. The shift drops
    // the low bits, which have short periods in such a generator and would make the small
    // remainders below predictable.
    const auto draw = [&] { return (state = state * 6364136223846793005 + 1442695040888963407) >> 33; };
    for (int round = 0; round < 50'000; ++round) {
        std::vector<unsigned char> bytes = ParseHexBytes(round % 2 ? WITNESS : LEGACY);
        // Zero to three bytes are overwritten, so some rounds keep an intact transaction and the
        // success path is covered too.
        for (uint64_t changes = draw() % 4; changes > 0; --changes)
            bytes[draw() % bytes.size()] = draw() & 0xFF;
        // About one round in four is cut to a random shorter length, possibly to nothing.
        bytes.resize(draw() % 4 == 0 ? draw() % bytes.size() : bytes.size());
        const size_t size = bytes.size();
        DataStream stream{bytes};
        try {
            TransactionRef transaction;
            stream >> WithParams(WITH_WITNESS, transaction);
            // What was read may not take more room when written than the bytes it came from. An
            // intact legacy text gives 61 + 0 against 61. An exception of another type than the
            // one caught here fails the test.
            EXPECT_LE(transaction->TotalSerializedSize() + stream.size(), size);
        } catch (const std::ios_base::failure&) {
        }
    }
}

TEST(Transaction, MovingLeavesAnEmptySource)
{
    CMutableTransaction source{*Read(WITNESS)};
    EXPECT_EQ(source.GetHash(), Read(LEGACY)->GetHash());
    // Building from an lvalue copies, so the source is still whole for the move below.
    EXPECT_EQ(CTransaction{source}, *Read(WITNESS));
    source.nLockTime = 9;
    const CTransaction moved{std::move(source)};
    // The lists are handed over by the move, while the lock time is a plain number and keeps its
    // value in the source.
    EXPECT_TRUE(source.vin.empty() && source.vout.empty());
    EXPECT_EQ(source.nLockTime, 9U);

    EXPECT_EQ(Write(CMutableTransaction{}), "02000000000000000000");
    EXPECT_EQ(CMutableTransaction{}.GetHash().GetHex(),
              "4ebd325a4b394cff8c57e8317ccf5a8d0e2bdf1b8526f8aad6c8e43d8240621a");
}

TEST(Transaction, OutputValuesAreSummedWithinTheLimit)
{
    CMutableTransaction transaction;
    // The sum may reach the limit exactly; one unit more makes it throw. A default output has the
    // value -1 and is refused on its own.
    transaction.vout = {{MAX_MONEY_AMOUNT - 1, {}}, {1, {}}};
    EXPECT_EQ(CTransaction{transaction}.GetValueOut(), MAX_MONEY_AMOUNT);
    transaction.vout.emplace_back(1, CScript{});
    EXPECT_THROW(CTransaction{transaction}.GetValueOut(), std::runtime_error);
    transaction.vout = {CTxOut{}};
    EXPECT_THROW(CTransaction{transaction}.GetValueOut(), std::runtime_error);
}

TEST(Transaction, Texts)
{
    // Whole coins and remainder are printed separately, and each carries its own sign. For -1 the
    // remainder is padded to eight places including the minus, hence 0.-0000001.
    EXPECT_EQ(CTxOut{}.ToString(), "CTxOut(nValue=0.-0000001, scriptPubKey=)");
    // Sixteen bytes would be 32 hex digits, but the text of an output script stops at 30. The
    // script of an input stops at 24, as the 14 bytes further down show.
    EXPECT_EQ((CTxOut{-150'000'000, CScript(16)}).ToString(),
              "CTxOut(nValue=-1.-50000000, scriptPubKey=000000000000000000000000000000)");
    EXPECT_EQ(Read(WITNESS)->ToString(),
              "CTransaction(hash=4ce7bbdfe2, ver=2, vin.size=1, vout.size=1, nLockTime=0)\n"
              "    CTxIn(COutPoint(0000000000, 4294967295), coinbase 51)\n"
              "    CScriptWitness(abcd)\n"
              "    CTxOut(nValue=0.00000000, scriptPubKey=)\n");
    // A zero hash with index 3 is not the null outpoint, so the script is printed as scriptSig and
    // not as coinbase. The sequence appears because it differs from the final value ffffffff.
    EXPECT_EQ((CTxIn{COutPoint{{}, 3}, CScript(14), 0xFFFFFFFE}).ToString(),
              "CTxIn(COutPoint(0000000000, 3), scriptSig=000000000000000000000000, nSequence=4294967294)");
}

TEST(Transaction, ReplacementIsSignalledByAnyInput)
{
    const auto signals = [](std::vector<uint32_t> sequences) {
        CMutableTransaction transaction;
        for (const uint32_t sequence : sequences)
            transaction.vin.emplace_back(COutPoint{}, CScript{}, sequence);
        return TxSignalsOptInReplace(CTransaction{transaction});
    };
    // FFFFFFFD is the highest sequence that signals, and one such input is enough. FFFFFFFE does
    // not signal, and neither does a transaction without inputs.
    EXPECT_TRUE(signals({0xFFFFFFFF, 0xFFFFFFFD}));
    EXPECT_FALSE(signals({0xFFFFFFFE, 0xFFFFFFFF}));
    EXPECT_FALSE(signals({}));
}

TEST(Transaction, MemoryUsageCountsEveryAllocation)
{
    CMutableTransaction transaction;
    EXPECT_EQ(TransactionMemoryUsage(CTransaction{transaction}), 192U);
    transaction.vin.resize(1);
    transaction.vin[0].scriptSig = CScript(29);
    transaction.vin[0].scriptWitness.stack = {std::vector<unsigned char>(1)};
    // A script of 28 bytes fits inside the object and adds no term below, whereas the 29 bytes of
    // the input script need an allocation.
    transaction.vout = {CTxOut{0, CScript(28)}};
    // 104 bytes of inputs, 40 of outputs, 29 of script, 24 and 1 of witness.
    EXPECT_EQ(TransactionMemoryUsage(CTransaction{transaction}), 192U + 128 + 64 + 48 + 48 + 32);
}

} // namespace
