/*
 * Looks at the names beside a data file and returns the first problem as text for the user, or an
 * empty string. Links are judged as links and not by their targets, and names that do not exist
 * are no problem. The answer holds only for the moment, so the call belongs right before the
 * library opens the file, as in SQLiteDatabase::Connect().
 */
#include "wallet/db/file_gate.h"

#include "util/format.h"
#include "util/paths.h"

#include <array>
#include <cstdio>
#include <system_error>

namespace fs = std::filesystem;

namespace wallet {
namespace {

// A journal ends in it when the name of another file stands before.
constexpr std::array<unsigned char, 8> JOURNAL_MAGIC{0xd9, 0xd5, 0x05, 0xf9, 0x20, 0xa1, 0x63, 0xd7};

std::string RefusalText(const fs::path& file, const char* reason)
{
    return tinyformat::formatString("The wallet is not opened because of %s: %s", QuotedPathText(file),
                                    reason);
}

// Whether something else has the name, such as a link.
bool IsTakenByOther(const fs::path& path, fs::file_type expected)
{
    std::error_code ignored;
    const fs::file_status status = fs::symlink_status(path, ignored);
    return fs::exists(status) && status.type() != expected;
}

// False for a missing journal and for one under 8 bytes, where seeking back from the end fails.
// The size becomes signed before it is negated, or -8 would be a huge unsigned number.
bool EndsInJournalMagic(const fs::path& file)
{
    std::FILE* const stream = OpenFileAtPath(file, "rb");
    if (!stream) return false;
    std::array<unsigned char, JOURNAL_MAGIC.size()> end{};
    const bool complete = std::fseek(stream, -static_cast<long>(end.size()), SEEK_END) == 0 &&
                          std::fread(end.data(), 1, end.size(), stream) == end.size();
    std::fclose(stream);
    return complete && end == JOURNAL_MAGIC;
}

} // namespace

std::string BerkeleyFolderProblem(const fs::path& directory, const fs::path& log_directory)
{
    const fs::path configuration = directory / "DB_CONFIG";
    std::error_code ignored;
    if (fs::exists(fs::symlink_status(configuration, ignored)))
        return RefusalText(configuration,
                           "it could lead the database to other files, and no wallet needs it");
    if (IsTakenByOther(log_directory, fs::file_type::directory))
        return RefusalText(log_directory, "it must be a folder, not a link");
    // Both may be missing.
    for (const char* name : {".walletlock", "db.log"}) {
        if (IsTakenByOther(directory / name, fs::file_type::regular))
            return RefusalText(directory / name, "it must be a file, not a link");
    }
    return {};
}

std::string SqliteJournalProblem(const fs::path& data_file)
{
    std::error_code error;
    // The journal lies beside the file itself, not beside a link to it.
    fs::path journal = fs::canonical(data_file, error);
    // The path cannot be resolved while the file is still to be made; its name as given then leads
    // to the journal, such as wallet.dat-journal.
    if (error) journal = data_file;
    journal += "-journal";
    if (IsTakenByOther(journal, fs::file_type::regular))
        return RefusalText(journal, "it must be a file, not a link");
    // Comes after the check of the type, so that opening the journal neither follows a link nor
    // waits for a pipe.
    if (EndsInJournalMagic(journal)) return RefusalText(journal, "it asks for the removal of another file");
    return {};
}

} // namespace wallet
