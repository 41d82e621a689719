/*
 * Reads Berkeley DB wallet files straight from their bytes, without the library. The strict way
 * starts in Open: PageFile checks the outer meta page, FindMainDatabase finds "main", ReadTree
 * collects its records, and cursors and batches then look them up in memory; the first broken rule
 * throws. The lenient way goes through DamagedFile, which skips what does not fit and hands the
 * rest to a visitor. HasSoundTrees and ClearUnusedSpace instead pass over the pages in file order,
 * and the latter changes the wallet file in place.
 */
#include "wallet/db/bdb_file_reader.h"

#include "logging/logger.h"
#include "serialize/file_streams.h"
#include "util/byte_order.h"
#include "util/paths.h"
#include "wallet/db/file_backup.h"

#include <algorithm>
#include <array>
#include <bit>
#include <optional>
#include <stdexcept>
#include <string_view>
#include <tuple>
#include <vector>

namespace fs = std::filesystem;

namespace wallet {
namespace {

// The magic number of a big-endian file as a little-endian read sees it. Finding it at offset 12
// decides how the other integers are read.
constexpr uint32_t BTREE_MAGIC_SWAPPED = 0x62310500;
constexpr uint32_t BTREE_VERSION = 9;
constexpr uint32_t HAS_SUBDATABASES = 0x20;
constexpr size_t META_PAGE_SIZE = 512;
// On tree and overflow pages: log sequence number at 0, page number at 8, next page at 16, entry
// count at 20, lowest item offset or data size at 22, level at 24, type at 25. The index or the
// overflow data begin at 26.
constexpr size_t PAGE_HEADER_SIZE = 26;
// Two bytes of length, then one of type.
constexpr size_t ITEM_HEADER_SIZE = 3;
// Follows the item header in overflow items and on internal pages: a skipped byte, the page number
// and four bytes that are not read. The page number thus lies 4 bytes from the start of the item.
constexpr size_t REFERENCE_SIZE = 9;
// Shares a byte with the item type: 0x81 is a deleted data item. It has to be masked out before
// the type is compared.
constexpr uint8_t DELETED_MARK = 0x80;

// Values are cast from bytes of the file, so a variable of this type may hold a number that is not
// listed.
enum class PageType : uint8_t { Free = 0, Internal = 3, Leaf = 5, Overflow = 7, BtreeMeta = 9 };
enum class ItemType : uint8_t { Data = 1, DuplicateTree = 2, Overflow = 3 };

// Callers rely on this exception type: OpenBerkeleyRODatabase turns it into LoadFailed,
// HasSoundTrees into false.
[[noreturn]] void Fail(const char* reason) { throw std::runtime_error{reason}; }

void Require(bool condition, const char* otherwise)
{
    if (!condition) Fail(otherwise);
}

// Bytes of a page, whose integers may be in the other byte order. Who reads has made sure that they are
// there.
struct PageBytes {
    std::span<const unsigned char> bytes;
    bool swapped;

    uint16_t U16(size_t offset) const
    {
        return swapped ? ReadBigEndian16(&bytes[offset]) : ReadLittleEndian16(&bytes[offset]);
    }
    uint32_t U32(size_t offset) const
    {
        return swapped ? ReadBigEndian32(&bytes[offset]) : ReadLittleEndian32(&bytes[offset]);
    }
};

// What the beginning of a B-tree says of it.
struct MetaPage {
    bool swapped;
    uint32_t page_size;
    uint32_t last_page;
    uint32_t root_page;
    bool encrypted;
};

// The byte order is settled first, as all later integers are read through it. A meta page carries
// its own number, so a reference to the wrong page is noticed. The bytes must reach at least to
// offset 91, the end of the root page number.
MetaPage ParseMetaPage(std::span<const unsigned char> bytes, uint32_t expected_number)
{
    const PageBytes page{bytes, ReadLittleEndian32(&bytes[12]) == BTREE_MAGIC_SWAPPED};
    Require(page.U32(8) == expected_number, "Meta page number mismatch");
    Require(page.U32(12) == BTREE_MAGIC, "Not a BDB file");
    Require(page.U32(16) == BTREE_VERSION, "Unsupported BDB data file version number");
    const uint32_t page_size = page.U32(20);
    // Later code rests on this range: it divides by the page size, and takes for granted that the
    // header fits into a page.
    Require(page_size >= 512 && page_size <= 65536 && std::has_single_bit(page_size), "Bad page size");
    Require(static_cast<PageType>(bytes[25]) == PageType::BtreeMeta,
            "Unexpected page type, should be 9 (BTree Metadata)");
    // Compared as a whole, so 0x21 is refused as well. This holds for the outer meta page and for
    // that of "main", since both come through here.
    Require(page.U32(48) == HAS_SUBDATABASES,
            "Unexpected database flags, should only be 0x20 (subdatabases)");
    return {page.swapped, page_size, page.U32(32), page.U32(88), bytes[24] != 0};
}

// A page of a tree or of an overflow chain.
struct Page {
    DataStream::Storage storage;
    bool swapped;
    uint32_t next_page;
    uint16_t entries;
    // Of data, on an overflow page.
    uint16_t data_size;
    PageType type;

    // A view only: it ends with the page, or when its storage is resized.
    PageBytes Bytes() const { return {storage, swapped}; }
};

// On a leaf, an item has either data or a page number; on an internal page it has both, a key and
// the child page. Page number 0 means that there is nowhere to go on.
struct Item {
    bool deleted;
    ItemType type;
    // Of a data item: its bytes, in the page.
    std::span<const unsigned char> data;
    // Otherwise, or on an internal page: where to go on.
    uint32_t page_number;
};

// The file as pages. Each page of a tree is read once: a damaged file may lead in circles.
class PageFile
{
public:
    explicit PageFile(const fs::path& path) : m_file{OpenFileAtPath(path, "rb")}
    {
        Require(!m_file.IsNull(), "BerkeleyRODatabase: Failed to open database file");
        m_meta = ReadMetaPage(0);
        m_file.seek(0, SEEK_END);
        // Counts whole pages. With pages of 4096 bytes, a file of 40960 bytes has 10 of them, and
        // its last page must be 9, as numbers begin at 0.
        const auto page_count = static_cast<uint64_t>(m_file.tell()) / m_meta.page_size;
        Require(static_cast<uint32_t>(page_count - 1) == m_meta.last_page,
                "Last page number could not fit in file");
        Require(!m_meta.encrypted, "BDB builtin encryption is not supported");
        // Comes after the size check, which makes sure that the pages it reads up to last_page
        // exist.
        RequireCompleteWithoutLog();
        m_visited.resize(page_count);
    }

    const MetaPage& Meta() const { return m_meta; }

    // Does not mark the page as visited. During construction the page size is still 0, so every
    // number would lead to the start of the file: the first call has to ask for page 0.
    MetaPage ReadMetaPage(uint32_t number)
    {
        std::array<unsigned char, META_PAGE_SIZE> bytes;
        SeekPage(number);
        m_file.read(bytes);
        return ParseMetaPage(bytes, number);
    }

    // The byte order is that of the tree to which the page belongs, as the outer tree and "main"
    // each have a meta page of their own.
    Page ReadPage(uint32_t number, bool swapped)
    {
        Page page;
        page.storage.resize(m_meta.page_size);
        page.swapped = swapped;
        SeekPage(number);
        m_file.read(page.storage);
        // The marks are shared by the outer root, the tree and all overflow chains. A circle or a
        // page claimed by two owners ends here, so no walk takes more steps than the file has
        // pages.
        Require(number < m_visited.size() && !m_visited[number], "Page reached twice");
        m_visited[number] = true;

        const PageBytes bytes = page.Bytes();
        Require(bytes.U32(8) == number, "Page number mismatch");
        page.next_page = bytes.U32(16);
        page.entries = bytes.U16(20);
        page.data_size = bytes.U16(22);
        page.type = static_cast<PageType>(page.storage[25]);
        const uint8_t level = page.storage[24];
        // Level 0 belongs to overflow pages alone. A free page of level 0 therefore fails here
        // too, before a caller looks at its type.
        Require((page.type == PageType::Overflow) == (level == 0), "Bad btree level");
        return page;
    }

private:
    // The log sequence numbers are reset when the log has been applied. The last page is left out.
    void RequireCompleteWithoutLog()
    {
        for (uint32_t number = 0; number < m_meta.last_page; ++number) {
            std::array<unsigned char, 8> lsn;
            SeekPage(number);
            m_file.read(lsn);
            const PageBytes page{lsn, m_meta.swapped};
            Require(
                page.U32(0) == 0 && page.U32(4) == 1,
                "LSNs are not reset, this database is not completely flushed. Please reopen then close the "
                "database with a version that has BDB support");
        }
    }

    // Widened before the multiplication: page 1048576 of 4096 bytes begins at 4294967296, which 32
    // bits cannot hold.
    void SeekPage(uint32_t number) { m_file.seek(int64_t{number} * m_meta.page_size, SEEK_SET); }

    AutoFile m_file;
    MetaPage m_meta{};
    std::vector<bool> m_visited;
};

// The items of a tree page in the order of its index; their data points into the page.
//
// Together they are never larger than the page: otherwise a small file could grow without measure in memory.
std::vector<Item> ReadItems(const Page& page)
{
    const bool leaf = page.type == PageType::Leaf;
    const char* const misplaced =
        leaf ? "Data record position not in page" : "Internal record position not in page";
    const char* const unknown_type =
        leaf ? "Unknown record type in records page" : "Unknown record type in internal page";
    const PageBytes bytes = page.Bytes();
    const size_t page_size = page.storage.size();

    std::vector<Item> items;
    size_t total_size = PAGE_HEADER_SIZE;
    // The end of the current item's own index entry: 28 for the first, 30 for the second. The
    // entry count comes from the file, so each entry is checked against the page before it is
    // read.
    for (size_t index_end = PAGE_HEADER_SIZE + 2; items.size() < page.entries; index_end += 2) {
        Require(index_end <= page_size, misplaced);
        const size_t offset = bytes.U16(index_end - 2);
        // An item lies behind its index entry, and its three header bytes must be in the page
        // before length and type are read.
        Require(offset >= index_end && offset + ITEM_HEADER_SIZE <= page_size, misplaced);

        const uint8_t type_byte = page.storage[offset + 2];
        Item item{(type_byte & DELETED_MARK) != 0, static_cast<ItemType>(type_byte & ~DELETED_MARK), {}, 0};
        const bool is_data = item.type == ItemType::Data;
        Require(is_data || (leaf && item.type == ItemType::Overflow), unknown_type);

        const size_t data_size = is_data ? bytes.U16(offset) : 0;
        // Five bytes of data make an item of 3 + 5 = 8 bytes on a leaf and of 3 + 9 + 5 = 17 on an
        // internal page. An overflow item has 3 + 9 = 12.
        const size_t reference_size = leaf && is_data ? 0 : REFERENCE_SIZE;
        const size_t size = ITEM_HEADER_SIZE + reference_size + data_size;
        // Several entries may point to the same item, and this sum stops them. On a page of 512
        // bytes, an item of 103 bytes adds 105 each time to the initial 26, so the fifth entry
        // brings 551 and is refused.
        total_size += 2 + size;
        Require(offset + size <= page_size && total_size <= page_size, misplaced);
        if (reference_size > 0) item.page_number = bytes.U32(offset + ITEM_HEADER_SIZE + 1);
        // The data are the tail of the item, behind the reference if there is one.
        item.data = bytes.bytes.subspan(offset + size - data_size, data_size);
        items.push_back(item);
    }
    return items;
}

// The first page of the subdatabase "main", which the outer tree names.
uint32_t FindMainDatabase(PageFile& file)
{
    const Page root = file.ReadPage(file.Meta().root_page, file.Meta().swapped);
    Require(root.type == PageType::Leaf, "Unexpected outer database root page type");
    // One key and its value: the name of the subdatabase and the number of its meta page.
    Require(root.entries == 2, "Unexpected number of entries in outer database root page");
    const std::vector<Item> items = ReadItems(root);
    constexpr std::string_view name = "main";
    Require(items[0].type == ItemType::Data && std::ranges::equal(items[0].data, name),
            "Subdatabase has an unexpected name");
    Require(items[1].type == ItemType::Data && items[1].data.size() == 4,
            "Subdatabase page number has unexpected length");
    // Big-endian in files of either byte order, so the integers of PageBytes do not serve here.
    const uint32_t page_number = ReadBigEndian32(items[1].data.data());
    Require(page_number <= file.Meta().last_page, "Page number is greater than database last page");
    return page_number;
}

// A data item of a leaf has page number 0, so the loop does not run and its bytes are simply
// copied. An overflow item starts empty and gathers its chain until the next page is 0. A chain
// that turns back on itself throws in ReadPage.
DataStream::Storage ReadItemData(PageFile& file, const Item& item, bool swapped)
{
    DataStream::Storage data{item.data.begin(), item.data.end()};
    for (uint32_t number = item.page_number; number != 0;) {
        const Page page = file.ReadPage(number, swapped);
        Require(page.type == PageType::Overflow && PAGE_HEADER_SIZE + page.data_size <= page.storage.size(),
                "Bad overflow record page type");
        const auto begin = page.storage.begin() + PAGE_HEADER_SIZE;
        data.insert(data.end(), begin, begin + page.data_size);
        number = page.next_page;
    }
    return data;
}

// Keys and values take turns. Deleted items count for neither.
void ReadRecords(PageFile& file, const Page& leaf, BerkeleyRORecords& records)
{
    const std::vector<Item> items = ReadItems(leaf);
    // Deleted items are still counted here, although the loop passes over them. A key that is left
    // without a value at the end is dropped.
    Require(items.size() % 2 == 0, "Records page has odd number of records");
    std::optional<DataStream::Storage> key;
    for (const Item& item : items) {
        if (item.deleted) continue;
        DataStream::Storage data = ReadItemData(file, item, leaf.swapped);
        if (!key) {
            key = std::move(data);
        } else {
            records.emplace(std::move(*key), std::move(data));
            // An optional that was moved from still holds a value; without the reset, the next key
            // would be taken for a value.
            key.reset();
        }
    }
}

// Keeps its own stack, so that a very deep tree cannot exhaust the call stack. It ends because
// ReadPage refuses a page that was already read.
void ReadTree(PageFile& file, const MetaPage& tree, BerkeleyRORecords& records)
{
    std::vector<uint32_t> pending{tree.root_page};
    while (!pending.empty()) {
        const Page page = file.ReadPage(pending.back(), tree.swapped);
        pending.pop_back();
        if (page.type == PageType::Leaf) {
            ReadRecords(file, page, records);
            continue;
        }
        Require(page.type == PageType::Internal, "Unexpected page type");
        // The keys of an internal page only guide a search. Here all children are wanted, so just
        // the page numbers are used.
        for (const Item& item : ReadItems(page)) {
            if (!item.deleted) pending.push_back(item.page_number);
        }
    }
}

// The part of a page that holds nothing, from one offset to another; empty for an unknown or damaged page.
std::pair<size_t, size_t> FindUnusedPart(const PageBytes& page)
{
    const size_t size = page.bytes.size();
    const size_t data_offset = page.U16(22);
    // Begin and end both at the page's end mean that nothing is unused; an unknown type keeps
    // this.
    std::pair<size_t, size_t> unused{size, size};
    switch (static_cast<PageType>(page.bytes[25])) {
    case PageType::Free: unused.first = PAGE_HEADER_SIZE; break;
    case PageType::BtreeMeta: unused.first = META_PAGE_SIZE; break;
    // Here the offset is the size of the data.
    case PageType::Overflow: unused.first = PAGE_HEADER_SIZE + data_offset; break;
    // The index of the items grows towards them.
    case PageType::Internal:
    // With 4 entries and the lowest item at 4000, the index ends at 26 + 8 = 34, and 34 to 4000 is
    // unused.
    case PageType::Leaf: unused = {PAGE_HEADER_SIZE + 2 * size_t{page.U16(20)}, data_offset}; break;
    }
    // The offsets come from the file. When they cross or leave the page, the result is empty, so
    // that ClearUnusedSpace leaves such a page alone.
    return unused.first < unused.second && unused.second <= size ? unused : std::pair{size, size};
}

// The pages to which a page of a tree leads; none when it cannot belong to a wallet.
std::optional<std::vector<uint32_t>> FindReferences(const PageBytes& page)
{
    const auto type = static_cast<PageType>(page.bytes[25]);
    if (type == PageType::BtreeMeta) return std::vector{page.U32(88)};
    if (type == PageType::Overflow || type == PageType::Free) return std::vector<uint32_t>{};
    if (type != PageType::Internal && type != PageType::Leaf) return std::nullopt;

    std::vector<uint32_t> references;
    const size_t index_end = PAGE_HEADER_SIZE + 2 * size_t{page.U16(20)};
    for (size_t index = PAGE_HEADER_SIZE; index < index_end; index += 2) {
        if (index + 2 > page.bytes.size()) return std::nullopt;
        const size_t offset = page.U16(index);
        // A short data item at the end of a leaf may have fewer than these 12 bytes and still be
        // sound. An item of an internal page always needs them for its reference.
        if (offset + ITEM_HEADER_SIZE + REFERENCE_SIZE > page.bytes.size()) {
            if (type == PageType::Internal) return std::nullopt;
            continue;
        }
        const auto item_type = static_cast<ItemType>(page.bytes[offset + 2] & ~DELETED_MARK);
        if (type == PageType::Leaf && item_type == ItemType::DuplicateTree) return std::nullopt;
        if (type == PageType::Internal) references.push_back(page.U32(offset + ITEM_HEADER_SIZE + 1));
    }
    return references;
}

// A file in which nothing is certain.
class DamagedFile
{
public:
    explicit DamagedFile(const fs::path& path) : m_file{OpenFileAtPath(path, "rb")}
    {
        Require(!m_file.IsNull(), "BerkeleyRODatabase: Failed to open database file");
        std::array<unsigned char, META_PAGE_SIZE> start;
        m_file.read(start);
        // If the magic number itself is damaged, the file is read as little-endian.
        m_swapped = ReadLittleEndian32(&start[12]) == BTREE_MAGIC_SWAPPED;
        const uint32_t page_size = PageBytes{start, m_swapped}.U32(20);
        const bool possible = page_size >= 512 && page_size <= 65536 && std::has_single_bit(page_size);
        m_page_size = possible ? page_size : USUAL_PAGE_SIZE;
        m_file.seek(0, SEEK_END);
        // An allowance for the whole life of the object: a file of 400 pages gets 100 * 401 =
        // 40100 reads of overflow pages.
        m_chain_pages_left = MAX_VISITS * (m_file.tell() / m_page_size + 1);
    }

    // Empty beyond the end.
    DataStream::Storage ReadPage(uint32_t number)
    {
        DataStream::Storage bytes(m_page_size);
        m_file.seek(int64_t{number} * m_page_size, SEEK_SET);
        // An incomplete last page counts as beyond the end too. The empty result is what ends the
        // loops over all pages.
        if (m_file.ReadUpTo(bytes) != bytes.size()) bytes.clear();
        return bytes;
    }
    PageBytes Bytes(const DataStream::Storage& page) const { return {page, m_swapped}; }

    // None when the slot leads to no item of a leaf.
    std::optional<Item> FindItem(const PageBytes& page, size_t slot) const
    {
        const size_t index = PAGE_HEADER_SIZE + 2 * slot;
        if (index + 2 > page.bytes.size()) return std::nullopt;
        const size_t offset = page.U16(index);
        // The layout of a leaf is assumed whatever the page's type. Callers may pass any slot, as
        // each offset is checked before it is used.
        if (offset < index + 2 || offset + ITEM_HEADER_SIZE > page.bytes.size()) return std::nullopt;
        const uint8_t type_byte = page.bytes[offset + 2];
        Item item{(type_byte & DELETED_MARK) != 0, static_cast<ItemType>(type_byte & ~DELETED_MARK), {}, 0};
        const bool is_data = item.type == ItemType::Data;
        if (!is_data && item.type != ItemType::Overflow) return std::nullopt;
        const size_t size = is_data ? page.U16(offset) : REFERENCE_SIZE;
        if (offset + ITEM_HEADER_SIZE + size > page.bytes.size()) return std::nullopt;
        if (is_data) {
            item.data = page.bytes.subspan(offset + ITEM_HEADER_SIZE, size);
        } else {
            item.page_number = page.U32(offset + ITEM_HEADER_SIZE + 1);
        }
        return item;
    }

    // None when the data are not whole, or larger than those of a key, and when a file leads to the same
    // pages again and again.
    std::optional<DataStream::Storage> ReadData(const Item& item)
    {
        constexpr int MAX_PAGES = 16;
        DataStream::Storage data{item.data.begin(), item.data.end()};
        uint32_t number = item.page_number;
        for (int pages = 0; number != 0; ++pages) {
            // The 17th page is refused; 16 pages of 4096 bytes hold up to 16 * 4070 = 65120 bytes.
            // The limit of the item is tested first, so a refused page does not use up the common
            // allowance.
            const bool may_read = pages < MAX_PAGES && m_chain_pages_left-- > 0;
            const DataStream::Storage storage = may_read ? ReadPage(number) : DataStream::Storage{};
            if (storage.empty() || static_cast<PageType>(storage[25]) != PageType::Overflow)
                return std::nullopt;
            const PageBytes page = Bytes(storage);
            const size_t size = page.U16(22);
            if (PAGE_HEADER_SIZE + size > storage.size()) return std::nullopt;
            const auto begin = storage.begin() + PAGE_HEADER_SIZE;
            data.insert(data.end(), begin, begin + size);
            number = page.U32(16);
        }
        return data;
    }

    // What can change where or how the record at a slot is read, when it lies in the page.
    std::vector<size_t> SignpostsOf(const PageBytes& page, size_t slot) const
    {
        const size_t index = PAGE_HEADER_SIZE + 2 * slot;
        // The index entries of the key and of the value, two bytes each. The caller makes sure
        // that both lie in the page.
        std::vector<size_t> places{index, index + 1, index + 2, index + 3};
        for (const size_t entry : {index, index + 2}) {
            // A key begins with the length of its type's text.
            const size_t item = page.U16(entry);
            if (item + ITEM_HEADER_SIZE >= page.bytes.size()) continue;
            // Length, type and first data byte of the item. With the index entries, that makes at
            // most 4 + 2 * 4 = 12 places.
            for (size_t i = 0; i <= ITEM_HEADER_SIZE; ++i) places.push_back(item + i);
        }
        return places;
    }

private:
    static constexpr uint32_t USUAL_PAGE_SIZE{4096};
    // On average. A sound file needs a few.
    static constexpr int64_t MAX_VISITS{100};

    AutoFile m_file;
    bool m_swapped{false};
    uint32_t m_page_size{0};
    int64_t m_chain_pages_left{0};
};

// Leaves the position behind the first 512 bytes, so callers seek before they read whole pages.
MetaPage ReadFirstMetaPage(AutoFile& file)
{
    Require(!file.IsNull(), "BerkeleyRODatabase: Failed to open database file");
    std::array<unsigned char, META_PAGE_SIZE> bytes;
    file.read(bytes);
    return ParseMetaPage(bytes, 0);
}

} // namespace

// Without unlisted, reads the pairs that the index of each leaf names and leaves out deleted ones.
// With it, every page is tried as if its index filled all the space, and deleted records are
// visited too.
bool VisitRecordsOfDamagedFile(
    const fs::path& data_file, bool unlisted,
    const std::function<void(const DataStream::Storage& key, const DataStream::Storage& value)>& visit)
{
    DamagedFile file{data_file};
    bool sound = true;
    for (uint32_t number = 0;; ++number) {
        const DataStream::Storage storage = file.ReadPage(number);
        if (storage.empty()) return sound;
        const PageBytes page = file.Bytes(storage);
        if (!unlisted && static_cast<PageType>(storage[25]) != PageType::Leaf) continue;
        const size_t slots = unlisted ? (storage.size() - PAGE_HEADER_SIZE) / 2 : page.U16(20);
        // Unlisted, each slot is paired with the next, so a key is found at an odd slot as well. A
        // page of 4096 bytes has (4096 - 26) / 2 = 2035 slots to try.
        for (size_t slot = 0; slot + 1 < slots; slot += unlisted ? 1 : 2) {
            const std::optional<Item> key = file.FindItem(page, slot);
            const std::optional<Item> value = file.FindItem(page, slot + 1);
            if (!key || !value) sound = false;
            if (!key || !value || (!unlisted && (key->deleted || value->deleted))) continue;
            const auto key_data = file.ReadData(*key);
            if (!key_data) sound = false;
            const auto value_data = key_data ? file.ReadData(*value) : std::nullopt;
            // In a listed run, a value that cannot be read or is too long arrives empty and does
            // not change the result, while an unreadable key makes it false. An unlisted run drops
            // such a record.
            if (key_data && (value_data || !unlisted))
                visit(*key_data, value_data.value_or(DataStream::Storage{}));
        }
    }
}

// The visitor both judges and collects: it sees each pair that the index names, deleted ones
// included, and its answer decides whether the pair makes sense. Where just one pair of a leaf
// does not, it also sees what that pair becomes with each single bit changed.
void VisitHiddenRecordsOfDamagedFile(
    const fs::path& data_file,
    const std::function<bool(const DataStream::Storage& key, const DataStream::Storage& value)>& visit)
{
    DamagedFile file{data_file};
    for (uint32_t number = 0;; ++number) {
        DataStream::Storage storage = file.ReadPage(number);
        if (storage.empty()) return;
        const PageBytes page = file.Bytes(storage);
        if (static_cast<PageType>(storage[25]) != PageType::Leaf) continue;
        // Both in the page; a value elsewhere counts as none.
        const auto makes_sense = [&](size_t slot) {
            const std::optional<Item> key = file.FindItem(page, slot);
            const std::optional<Item> value = file.FindItem(page, slot + 1);
            return key && value &&
                   visit({key->data.begin(), key->data.end()}, {value->data.begin(), value->data.end()});
        };
        std::vector<size_t> senseless;
        // A damaged entry count may be as high as 65535. The limit keeps both index entries of a
        // slot in the page, which SignpostsOf needs.
        const size_t slots = std::min<size_t>(page.U16(20), (storage.size() - PAGE_HEADER_SIZE) / 2);
        for (size_t slot = 0; slot + 1 < slots; slot += 2) {
            if (!makes_sense(slot)) senseless.push_back(slot);
        }
        // More than a bit is wrong with the others.
        if (senseless.size() != 1) continue;
        // The places are worked out once, before a bit is changed; computed from altered bytes
        // they would lead elsewhere.
        for (const size_t place : file.SignpostsOf(page, senseless.front())) {
            for (int bit = 0; bit < 8; ++bit) {
                // The page view looks at this same storage, so FindItem sees the changed bit.
                // Changing it a second time restores the page for the next trial.
                storage[place] ^= 1 << bit;
                // The answer is ignored: several changes may make sense, and the visitor has seen
                // them all. Twelve places give 96 trials at most.
                makes_sense(senseless.front());
                storage[place] ^= 1 << bit;
            }
        }
    }
}

void VisitPagesOfDamagedFile(const fs::path& data_file,
                             const std::function<void(std::span<const unsigned char> page)>& visit)
{
    DamagedFile file{data_file};
    for (uint32_t number = 0;; ++number) {
        const DataStream::Storage page = file.ReadPage(number);
        if (page.empty()) return;
        // The bytes are gone after the call, so a visitor that needs them later has to copy them.
        visit(page);
    }
}

// Follows no links. Each page tells where it leads, and every target may be named only once, must
// not lie behind the last page and must not be free.
bool HasSoundTrees(const fs::path& data_file)
{
    try {
        AutoFile file{OpenFileAtPath(data_file, "rb")};
        const MetaPage meta = ReadFirstMetaPage(file);
        file.seek(0, SEEK_SET);

        std::vector<bool> reached;
        std::vector<uint32_t> free_pages;
        DataStream::Storage bytes(meta.page_size);
        for (uint32_t page = 0; file.ReadUpTo(bytes) == bytes.size(); ++page) {
            // Judged only at the end, as a later page may still lead to it.
            if (static_cast<PageType>(bytes[25]) == PageType::Free) free_pages.push_back(page);
            const auto references = FindReferences({bytes, meta.swapped});
            if (!references) return false;
            for (const uint32_t number : *references) {
                // Also bounds the size that a damaged reference can give to the list of reached
                // pages.
                if (number > meta.last_page) return false;
                if (number >= reached.size()) reached.resize(size_t{number} + 1);
                if (reached[number]) return false;
                reached[number] = true;
            }
        }
        // Nothing leads to a page that is out of use.
        return std::ranges::none_of(
            free_pages, [&reached](uint32_t page) { return page < reached.size() && reached[page]; });
    } catch (const std::runtime_error&) {
        return false;
    }
}

void ClearUnusedSpace(const fs::path& data_file)
{
    try {
        AutoFile file{OpenFileAtPath(data_file, "rb+")};
        const MetaPage meta = ReadFirstMetaPage(file);

        DataStream::Storage bytes(meta.page_size);
        for (int64_t offset = 0;; offset += meta.page_size) {
            // Needed each time: a write leaves the position inside the page, and a C stream wants
            // a seek between writing and reading.
            file.seek(offset, SEEK_SET);
            if (file.ReadUpTo(bytes) != bytes.size()) break;
            const auto [begin, end] = FindUnusedPart({bytes, meta.swapped});
            const std::span unused = std::span{bytes}.subspan(begin, end - begin);
            // Pages that hold only zeros there are not written again, so a second run changes
            // nothing.
            if (std::ranges::all_of(unused, [](unsigned char byte) { return byte == 0; })) continue;
            std::ranges::fill(unused, 0);
            file.seek(offset + static_cast<int64_t>(begin), SEEK_SET);
            file.write(unused);
        }
    } catch (const std::runtime_error& error) {
        // Only logged, and the caller is not told. Pages cleared before the failure stay cleared.
        LOG_INFO("Unused space of %s could not be cleared: %s\n", PathToUtf8String(data_file), error.what());
    }
}

// Holds the range of entries that match the prefix. The positions belong to the database's
// entries, so a cursor must not be used after Open has replaced them.
BerkeleyROCursor::BerkeleyROCursor(const BerkeleyRODatabase& database, std::span<const unsigned char> prefix)
{
    std::tie(m_pos, m_end) = database.Entries().equal_range(BytePrefix{prefix});
}

CursorStatus BerkeleyROCursor::Next(DataStream& key, DataStream& value)
{
    if (m_pos == m_end) return CursorStatus::Finished;
    // Unlike ReadKey, this does not clear the streams first; the caller provides empty ones.
    key.write(m_pos->first);
    value.write(m_pos->second);
    ++m_pos;
    return CursorStatus::Found;
}

bool BerkeleyROBatch::ReadKey(DataStream&& key, DataStream& value)
{
    const auto found = m_database.Entries().find(DataStream::Storage{key.begin(), key.end()});
    if (found == m_database.Entries().end()) return false;
    // Reached only when the key was found; otherwise the caller's value stays as it was.
    value.clear();
    value.write(found->second);
    return true;
}

bool BerkeleyROBatch::KeyExists(DataStream&& key)
{
    return m_database.Entries().contains(DataStream::Storage{key.begin(), key.end()});
}

std::unique_ptr<DatabaseCursor> BerkeleyROBatch::GetNewCursorForPrefix(std::span<const unsigned char> prefix)
{
    return std::make_unique<BerkeleyROCursor>(m_database, prefix);
}

BerkeleyRODatabase::BerkeleyRODatabase(const fs::path& data_file) : m_data_path{data_file}
{
    // Named with its class because a virtual call in a constructor would not reach a derived class
    // anyway. If the file cannot be read, the exception leaves the constructor and there is no
    // object.
    BerkeleyRODatabase::Open();
}

void BerkeleyRODatabase::Open()
{
    PageFile file{m_data_path};
    const MetaPage main = file.ReadMetaPage(FindMainDatabase(file));
    // Pages are located by the outer page size, so a different one in "main" would lead to the
    // wrong places.
    Require(main.page_size == file.Meta().page_size, "Unexpected page size");
    Require(main.last_page <= file.Meta().last_page,
            "Subdatabase last page is greater than database last page");
    Require(!main.encrypted, "BDB builtin encryption is not supported");

    // Collected apart and moved in at the end: when reading fails halfway, the earlier entries
    // remain.
    BerkeleyRORecords entries;
    ReadTree(file, main, entries);
    m_entries = std::move(entries);
}

std::unique_ptr<DatabaseBatch> BerkeleyRODatabase::NewBatch(bool /*flush_on_close*/)
{
    return std::make_unique<BerkeleyROBatch>(*this);
}

bool BerkeleyRODatabase::Backup(const std::string& destination)
{
    return BackUpDataFile(m_data_path, PathFromUtf8String(destination), "wallet.dat");
}

std::string BerkeleyRODatabase::FilePathText() const { return PathToUtf8String(m_data_path); }

std::unique_ptr<BerkeleyRODatabase> OpenBerkeleyRODatabase(const fs::path& wallet_path,
                                                           const WalletDatabaseOptions& /*options*/,
                                                           WalletDatabaseStatus& status, bilingual_str& error)
{
    // Reading happens in the constructor, so its failures arrive here. File system errors derive
    // from runtime_error too and are reported likewise; running out of memory does not and passes
    // through.
    try {
        auto database = std::make_unique<BerkeleyRODatabase>(BerkeleyDataFilePath(wallet_path));
        status = WalletDatabaseStatus::Success;
        return database;
    } catch (const std::runtime_error& failure) {
        error = UntranslatedString(failure.what());
        status = WalletDatabaseStatus::LoadFailed;
        return nullptr;
    }
}

} // namespace wallet
