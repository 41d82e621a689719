// Reads what dumpwallet has written, and what people have made of it.
#include "address/address_text.h"
#include "rpc/framework/help_text.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/hex.h"
#include "util/paths.h"
#include "util/secret_allocators.h"
#include "wallet/rpc/import_helpers.h"
#include "wallet/rpc/key_dump.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <functional>
#include <limits>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <utility>
#include <vector>

namespace wallet {

namespace {

struct KeyLine {
    CKey key;
    int64_t time;
    // None for keys that nobody was told of.
    std::optional<std::string> label;
};

struct ScriptLine {
    CScript script;
    int64_t time;
};

// The vectors keep the order of the file, and StoreLines relies on that to find neighbours of one
// time. The earliest time starts at the wallet's last block and only goes down, so a file without
// keys or scripts asks for blocks from there on.
struct Dump {
    std::vector<KeyLine> keys;
    std::vector<ScriptLine> scripts;
    int64_t earliest;
};

// What users see of an import, until it goes.
class ImportProgress
{
public:
    // Sends the title with 0 percent, where m_percent also starts. The destructor sends 100, also
    // when a refusal ends the import early, so the title does not stay behind.
    explicit ImportProgress(CWallet& wallet) : m_chain{wallet.chain()}
    {
        m_chain.reportProgress(wallet.DisplayName() + " " + Tr("Importing…").Translated(), 0,
                               /*resume_possible=*/false);
    }
    ~ImportProgress() { m_chain.reportProgress("", 100, /*resume_possible=*/false); }

    void Show(int percent)
    {
        if (percent == m_percent) return;
        m_percent = percent;
        m_chain.reportProgress("", percent, /*resume_possible=*/false);
    }

private:
    interfaces::Chain& m_chain;
    int m_percent{0};
};

// Cuts at every single space and keeps empty fields: two spaces between "a" and "b" give "a", ""
// and "b". The views point into the line, so they last only until its buffer is filled again.
std::vector<std::string_view> SplitAtSpaces(std::string_view line)
{
    std::vector<std::string_view> fields;
    for (size_t start = 0;;) {
        const size_t end = line.find(' ', start);
        fields.push_back(line.substr(start, end - start));
        if (end == line.npos) return fields;
        start = end + 1;
    }
}

// Looks at the fields after key and time, up to the first that starts with "#". Without a mark the
// label is empty but present. The last mark wins: "change=1 label=cat" gives "cat", while
// "label=cat change=1" gives none.
std::optional<std::string> LabelFrom(const std::vector<std::string_view>& fields)
{
    std::optional<std::string> label{""};
    for (size_t i = 2; i < fields.size() && !fields[i].starts_with('#'); ++i) {
        if (fields[i] == "change=1" || fields[i] == "reserve=1") label.reset();
        if (fields[i].starts_with(DUMP_LABEL_FIELD)) {
            label = UnescapeDumpLabel(fields[i].substr(DUMP_LABEL_FIELD.size()));
        }
    }
    return label;
}

void ReadLine(std::string_view line, int64_t now, Dump& dump)
{
    // Files from other systems have one at each end of line.
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (line.empty() || line.starts_with('#')) return;
    const std::vector<std::string_view> fields = SplitAtSpaces(line);
    if (fields.size() < 2) return;
    // Text that is no time becomes 0, and a time after the wallet's last block is cut to that
    // block's: with now at 1000, 1500 becomes 1000.
    const int64_t time = std::min(ParseUtcDateTime(fields[1]).value_or(0), now);
    if (CKey key = PrivKeyFromWif(fields[0]); key.IsValid()) {
        // A key of unknown age pulls this down to 0, so the rescan starts early enough for it. A
        // script's 0 is left out below, so that scripts without a time do not force such a long
        // scan.
        dump.earliest = std::min(dump.earliest, time);
        dump.keys.push_back({std::move(key), time, LabelFrom(fields)});
    } else if (IsHexString(fields[0])) {
        const std::vector<unsigned char> script = ParseHexBytes(fields[0]);
        if (time > 0) dump.earliest = std::min(dump.earliest, time);
        dump.scripts.push_back({CScript(script.begin(), script.end()), time});
    }
}

Dump ReadDump(std::ifstream& file, int64_t now, double size, ImportProgress& progress)
{
    // No key or script comes near this. What is no dump may have lines of any length.
    constexpr size_t MAX_LINE = 1'000'000;
    constexpr auto ANY_LENGTH = std::numeric_limits<std::streamsize>::max();
    Dump dump{{}, {}, now};
    std::vector<char, cleansing_allocator<char>> buffer(MAX_LINE + 1);
    double position = 0;
    // A line that overfills the buffer makes getline fail, but with gcount above 0, so the loop
    // goes on and skips the rest of that line. At the end of the file nothing is extracted, gcount
    // is 0 and the loop stops.
    while (file.getline(buffer.data(), buffer.size()) || (file.gcount() > 0 && !file.bad())) {
        position += file.gcount();
        progress.Show(std::clamp(static_cast<int>(position / size * 100), 1, 50));
        if (file.fail()) {
            file.clear();
            file.ignore(ANY_LENGTH, '\n');
            position += file.gcount();
            continue;
        }
        // The count includes the line end, which getline takes but does not store: "abc" with its
        // line end counts 4 and gives 3. A last line without one sets eof and counts 3 already.
        const size_t length = file.gcount() - (file.eof() ? 0 : 1);
        ReadLine({buffer.data(), length}, now, dump);
    }
    if (file.bad()) Refuse(RPC_WALLET_ERROR, "Failed while reading wallet dump file");
    return dump;
}

std::ifstream OpenDump(const std::filesystem::path& path)
{
    std::error_code error;
    std::ifstream file;
    // This form reports errors without throwing, so a missing file and a directory get the same
    // message. Binary mode leaves the bytes as they are on disk, which keeps the counts in
    // ReadDump in step with the file size.
    if (std::filesystem::is_regular_file(path, error)) file.open(path, std::ios::binary);
    if (!file.is_open()) Refuse(RPC_INVALID_PARAMETER, "Cannot open wallet dump file");
    return file;
}

void RequireBlocksSince(CWallet& wallet, int64_t time)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    interfaces::Chain& chain = wallet.chain();
    int height = 0;
    // The import may go on if nothing is pruned, if no block is as recent as the time less the
    // window, or if the data reaches from the wallet's last block down to the height found. The
    // search fills in the height, so it must come before the test that uses it.
    if (!chain.hasPrunedBlocks() ||
        !chain.findFirstBlockAtOrAfter(time - TIME_WINDOW, 0, FoundBlock().height(height)) ||
        chain.hasBlockDataDownTo(wallet.GetLastBlockHash(), height)) {
        return;
    }
    Refuse(RPC_WALLET_ERROR,
           tinyformat::formatString("Pruned blocks from height %d required to import keys. Use RPC call "
                                    "getblockchaininfo to determine your pruned height.",
                                    height));
}

// Needs at least one line and the same time in all of them, because the first line's time is used
// for the whole span. StoreLines sees to both and holds the wallet mutex. A key that occurs twice
// is stored once, with the last label given. False can also mean that the keys went in but the
// labels did not.
bool StoreTogether(CWallet& wallet, std::span<const KeyLine> lines)
{
    std::map<CKeyID, CKey> keys;
    std::map<TxDestination, std::string> labels;
    for (const KeyLine& line : lines) {
        const CPubKey pubkey = line.key.ComputePubKey();
        NONFATAL_CHECK(line.key.CheckPubKeyMatch(pubkey));
        const PKHash destination{pubkey};
        wallet.WalletLogPrintf("Importing %s...\n", DestinationToAddress(destination));
        keys.emplace(pubkey.ComputeKeyId(), line.key);
        if (line.label) labels[destination] = *line.label;
    }
    if (!wallet.ImportPrivateKeys(keys, lines.front().time)) return false;
    return labels.empty() || RunWithinTxn(wallet.Database(), "import of labels", [&](WalletBatch& batch) {
               return std::ranges::all_of(labels, [&](const auto& entry) {
                   return wallet.StoreAddressBookEntryInBatch(batch, entry.first, entry.second,
                                                              AddressPurpose::RECEIVE);
               });
           });
}

bool StoreTogether(CWallet& wallet, std::span<const ScriptLine> lines)
{
    std::set<CScript> scripts;
    for (const ScriptLine& line : lines) scripts.insert(line.script);
    return wallet.ImportRedeemScripts(scripts, lines.front().time);
}

void LogFailure(const CWallet& wallet, const KeyLine& line)
{
    wallet.WalletLogPrintf("Error importing key for %s\n",
                           DestinationToAddress(PKHash{line.key.ComputePubKey()}));
}

void LogFailure(const CWallet& wallet, const ScriptLine& line)
{
    wallet.WalletLogPrintf("Error importing script %s\n", BytesToHex(line.script));
}

// Stores all that it can. Lines of the same age go together, because each step waits for the disk.
template <typename Line>
bool StoreLines(CWallet& wallet, const std::vector<Line>& lines, const std::function<void(size_t)>& report)
{
    constexpr size_t MAX_STEP = 1'000;
    bool all_stored = true;
    // Each step is a run of neighbours with one time, at most MAX_STEP long. Times 5, 5, 7, 5 make
    // three steps, and 2500 lines of one time make steps of 1000, 1000 and 500. The first line
    // matches its own time, so no step is empty and the loop comes to an end.
    for (std::span<const Line> rest{lines}; !rest.empty();) {
        report(lines.size() - rest.size());
        const auto possible = rest.first(std::min(rest.size(), MAX_STEP));
        const auto end = std::ranges::find_if(
            possible, [&](const Line& line) { return line.time != possible.front().time; });
        const auto step = rest.first(end - possible.begin());
        rest = rest.subspan(step.size());
        // Others may use the wallet between two steps.
        const UniqueLock lock{wallet.m_wallet_mutex};
        if (StoreTogether(wallet, step)) continue;
        // One bad line can fail the whole step, so its lines are tried again singly. Only those
        // that fail alone are logged and counted as not stored.
        for (const Line& line : step) {
            if (StoreTogether(wallet, std::span{&line, 1})) continue;
            LogFailure(wallet, line);
            all_stored = false;
        }
    }
    return all_stored;
}

bool StoreDump(CWallet& wallet, const Dump& dump, ImportProgress& progress)
{
    const size_t total = dump.keys.size() + dump.scripts.size();
    // Goes on from the 50 percent that reading ends with: for 300 keys and 100 scripts, 200 done
    // gives 50 + 12 = 62. With a total of 0 there are no lines, so StoreLines does not call this
    // and nothing is divided by 0.
    const auto report = [&](size_t done) { progress.Show(static_cast<int>(50 + 25 * done / total)); };
    const bool keys_stored = StoreLines(wallet, dump.keys, report);
    return StoreLines(wallet, dump.scripts, [&](size_t done) { report(dump.keys.size() + done); }) &&
           keys_stored;
}

UniValue ImportWallet(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    RequireLegacyKeyManager(*wallet, /*create=*/true);
    RescanReserver reserver{*wallet};
    ReserveRescan(reserver);
    int64_t earliest = 0;
    bool all_stored = false;
    {
        // The keys stay open until all lines are stored.
        const UniqueLock relock_lock{wallet->m_relock_mutex};
        const int64_t now = [&] {
            const UniqueLock lock{wallet->m_wallet_mutex};
            RequireUnlockedWallet(*wallet);
            return TimesOfLastBlock(*wallet).block;
        }();
        const std::filesystem::path path = PathFromUtf8String(call.ArgOrDefault<std::string>("filename"));
        std::ifstream file = OpenDump(path);
        ImportProgress progress{*wallet};
        const double size = static_cast<double>(std::max<uintmax_t>(std::filesystem::file_size(path), 1));
        const Dump dump = ReadDump(file, now, size, progress);
        // This test and the next need what the file contains, so they follow the reading. They
        // come before the storing, so that a refused import has added none of its lines.
        RequireBlocksSince(*wallet, dump.earliest);
        if (!dump.keys.empty() && wallet->IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS)) {
            Refuse(RPC_WALLET_ERROR, "Importing wallets is disabled when private keys are disabled");
        }
        all_stored = StoreDump(*wallet, dump, progress);
        earliest = dump.earliest;
    }
    // Runs even if some lines failed, so that transactions of the stored ones are found. The error
    // for the others is raised only afterwards.
    RescanAfterImport(*wallet, reserver, earliest, /*update=*/false);
    {
        const UniqueLock lock{wallet->m_wallet_mutex};
        wallet->ResetCachedAmounts();
    }
    if (!all_stored) Refuse(RPC_WALLET_ERROR, "Error adding some keys/scripts to wallet");
    return {};
}

} // namespace

// ImportWallet asks for its argument by the name "filename", so a new name has to be given in both
// places.
RPCHelpMan importwallet()
{
    return {
        "importwallet",
        "\nImports keys from a wallet dump file (see dumpwallet). Requires a new wallet backup to include "
        "imported keys.\nNote: Blockchain and Mempool will be rescanned after a successful import. Use "
        "\"getwalletinfo\" to query the scanning progress.\nNote: This command is only compatible with "
        "legacy wallets.\n",
        {{"filename", RPCArg::Type::STR, RPCArg::Presence::REQUIRED, "The wallet file"}},
        RPCResult{RPCResult::Type::NULL_VALUE, "", ""},
        RPCExampleText{"\nDump the wallet\n" + FormatCliExample("dumpwallet", "\"test\"") +
                       "\nImport the wallet\n" + FormatCliExample("importwallet", "\"test\"") +
                       "\nImport using the json rpc call\n" +
                       FormatRpcCurlExample("importwallet", "\"test\"")},
        ImportWallet,
    };
}

} // namespace wallet
