#pragma once

#include "util/byte_order.h"
#include "util/prevector.h"

#include <algorithm>
#include <array>
#include <bit>
#include <chrono>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <ios>
#include <limits>
#include <map>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

// The one binary encoding of everything that is stored, hashed or sent.
//
// Bytes go to a sink, which has write(span), and come from a source, which has read(span) and fails when it
// runs dry. `sink << value` and `source >> value` work for integers, texts, containers and records. A record
// says how it is encoded in one of two ways:
//
//     // the list of its fields, shared by writing, reading and sizing
//     static void VisitFields(auto& self, auto& fields) { fields(self.hash,
//     FieldAs<VarIntFormatter>(self.height)); }
//
//     // or, where a list does not do, two members
//     template <typename Sink> void Serialize(Sink& sink) const;
//     template <typename Source> void Unserialize(Source& source);
//
// A failed read throws std::ios_base::failure and leaves the object half filled: discard it.

template <typename T>
concept ByteSink = requires(std::remove_reference_t<T>& sink, std::span<const unsigned char> bytes)
{
    sink.write(bytes);
};

template <typename T>
concept ByteSource = requires(std::remove_reference_t<T>& source, std::span<unsigned char> bytes)
{
    source.read(bytes);
};

template <typename Sink, typename T>
void Serialize(Sink& sink, const T& value);
template <typename Source, typename T>
void Unserialize(Source& source, T&& value);

template <ByteSink Sink, typename T>
Sink&& operator<<(Sink&& sink, const T& value)
{
    Serialize(sink, value);
    return std::forward<Sink>(sink);
}

template <ByteSource Source, typename T>
Source&& operator>>(Source&& source, T&& value)
{
    Unserialize(source, value);
    return std::forward<Source>(source);
}

// Largest length or count that a reader accepts.
inline constexpr uint64_t MAX_SERIALIZED_SIZE = 40'000'000;
// Bytes of memory that a reader takes ahead of the data that backs them.
inline constexpr size_t MAX_BATCH_ALLOCATION = 5'000'000;

// Passed to constructors that build their object from a source.
struct DeserializeTag {
};
inline constexpr DeserializeTag DESERIALIZE;

// ---- Integers ----

template <std::integral T>
void WriteInteger(ByteSink auto& sink, T value)
{
    static_assert(std::endian::native == std::endian::little);
    sink.write(std::span{reinterpret_cast<const unsigned char*>(&value), sizeof(value)});
}

template <std::integral T>
T ReadInteger(ByteSource auto& source)
{
    static_assert(std::endian::native == std::endian::little);
    T value;
    source.read(std::span{reinterpret_cast<unsigned char*>(&value), sizeof(value)});
    return value;
}

constexpr size_t CompactSizeLength(uint64_t n)
{
    if (n < 253) return 1;
    if (n <= 0xFFFF) return 3;
    return n <= 0xFFFFFFFF ? 5 : 9;
}

void WriteCompactSize(ByteSink auto& sink, uint64_t n)
{
    if (n < 253) {
        WriteInteger(sink, static_cast<uint8_t>(n));
        return;
    }
    const size_t length = CompactSizeLength(n);
    std::array<unsigned char, 9> bytes{static_cast<unsigned char>(length == 3   ? 253
                                                                  : length == 5 ? 254
                                                                                : 255)};
    WriteLittleEndian64(&bytes[1], n);
    sink.write(std::span<const unsigned char>{bytes.data(), length});
}

uint64_t ReadCompactSize(ByteSource auto& source, bool range_check = true)
{
    uint64_t n = ReadInteger<uint8_t>(source);
    if (n < 253) return n;
    uint64_t smallest = 253;
    if (n == 253) {
        n = ReadInteger<uint16_t>(source);
    } else if (n == 254) {
        n = ReadInteger<uint32_t>(source);
        smallest = 0x10000;
    } else {
        n = ReadInteger<uint64_t>(source);
        smallest = 0x100000000;
    }
    if (n < smallest) throw std::ios_base::failure("non-canonical ReadCompactSize()");
    if (range_check && n > MAX_SERIALIZED_SIZE)
        throw std::ios_base::failure("ReadCompactSize(): size too large");
    return n;
}

// Groups of 7 bits, the highest first; every value has exactly one encoding. Never for negative numbers.
template <std::integral T>
void WriteVarInt(ByteSink auto& sink, T value)
{
    if constexpr (std::is_signed_v<T>) FATAL_CHECK(value >= 0);
    auto n = static_cast<std::make_unsigned_t<T>>(value);
    std::array<unsigned char, (sizeof(T) * 8 + 6) / 7> bytes;
    size_t start = bytes.size() - 1;
    bytes[start] = n & 0x7F;
    while (n > 0x7F) {
        n = (n >> 7) - 1;
        bytes[--start] = (n & 0x7F) | 0x80;
    }
    sink.write(std::span<const unsigned char>{bytes}.subspan(start));
}

template <std::integral T>
T ReadVarInt(ByteSource auto& source)
{
    constexpr T MAXIMUM = std::numeric_limits<T>::max();
    T n = 0;
    while (true) {
        const auto byte = ReadInteger<uint8_t>(source);
        if (n > (MAXIMUM >> 7)) throw std::ios_base::failure("ReadVarInt(): size too large");
        n = static_cast<T>((n << 7) | (byte & 0x7F));
        if ((byte & 0x80) == 0) return n;
        if (n == MAXIMUM) throw std::ios_base::failure("ReadVarInt(): size too large");
        ++n;
    }
}

// ---- Parameters that travel with a stream ----

template <typename Params, typename Stream>
class ParameterizedStream;

template <typename Stream>
inline constexpr bool IS_PARAMETERIZED_STREAM = false;
template <typename Params, typename Stream>
inline constexpr bool IS_PARAMETERIZED_STREAM<ParameterizedStream<Params, Stream>> = true;

// The nearest record of this kind (or of a kind that extends it) that the stream carries.
template <typename Wanted, typename Stream>
const Wanted& ParamsOf(const Stream& stream)
{
    static_assert(IS_PARAMETERIZED_STREAM<Stream>,
                  "the stream carries no parameters of this kind: use WithParams");
    return stream.template Find<Wanted>();
}

// A stream that also tells types how they are to be encoded.
//
// Refers to the parameters, and to the stream unless it was made from a temporary, which it then owns.
template <typename Params, typename Stream>
class ParameterizedStream
{
public:
    ParameterizedStream(const Params& params, Stream&& stream)
        : m_params{params}, m_stream{std::forward<Stream>(stream)}
    {
    }

    void write(std::span<const unsigned char> bytes) requires ByteSink<Stream> { m_stream.write(bytes); }
    void read(std::span<unsigned char> bytes) requires ByteSource<Stream> { m_stream.read(bytes); }
    void ignore(size_t count) { m_stream.ignore(count); }
    bool empty() const { return m_stream.empty(); }
    size_t size() const { return m_stream.size(); }

    template <typename Wanted>
    const Wanted& Find() const
    {
        if constexpr (std::is_base_of_v<Wanted, Params>) {
            return m_params;
        } else {
            return ParamsOf<Wanted, std::remove_reference_t<Stream>>(m_stream);
        }
    }

private:
    const Params& m_params;
    Stream m_stream;
};

template <typename Params, typename Stream>
ParameterizedStream(const Params&, Stream&&) -> ParameterizedStream<Params, Stream>;

template <typename Params, typename T>
class ParamsBinding
{
public:
    ParamsBinding(const Params& params, T& object) : m_params{params}, m_object{object} {}

    template <typename Sink>
    void Serialize(Sink& sink) const
    {
        ParameterizedStream stream{m_params, sink};
        ::Serialize(stream, m_object);
    }
    template <typename Source>
    void Unserialize(Source& source) const
    {
        ParameterizedStream stream{m_params, source};
        ::Unserialize(stream, m_object);
    }

private:
    const Params& m_params;
    T& m_object;
};

// The object, to be written or read under these parameters: `stream << WithParams(WITH_WITNESS,
// transaction)`.
template <typename Params, typename T>
ParamsBinding<Params, std::remove_reference_t<T>> WithParams(const Params& params, T&& object)
{
    return {params, object};
}

// ---- Encodings that a field may ask for ----

template <typename Formatter, typename T>
class FormattedField
{
public:
    explicit FormattedField(T& value) : m_value{value} {}

    template <typename Sink>
    void Serialize(Sink& sink) const
    {
        Formatter::Write(sink, m_value);
    }
    template <typename Source>
    void Unserialize(Source& source) const
    {
        Formatter::Read(source, m_value);
    }

private:
    T& m_value;
};

// The value in another encoding than its type's own: `fields(FieldAs<VarIntFormatter>(self.nHeight))`.
template <typename Formatter, typename T>
FormattedField<Formatter, std::remove_reference_t<T>> FieldAs(T&& value)
{
    return FormattedField<Formatter, std::remove_reference_t<T>>{value};
}

template <bool RANGE_CHECK = true>
struct CompactSizeFormatter {
    static void Write(auto& sink, const auto& value) { WriteCompactSize(sink, static_cast<uint64_t>(value)); }

    template <typename T>
    static void Read(auto& source, T& value)
    {
        const uint64_t n = ReadCompactSize(source, RANGE_CHECK);
        value = static_cast<T>(n);
        if (static_cast<uint64_t>(value) != n)
            throw std::ios_base::failure("CompactSize exceeds limit of type");
    }
};

struct VarIntFormatter {
    static void Write(auto& sink, const auto& value) { WriteVarInt(sink, value); }

    template <typename T>
    static void Read(auto& source, T& value)
    {
        value = ReadVarInt<T>(source);
    }
};

// An unsigned integer or enumeration in a fixed number of bytes.
template <size_t BYTES, std::endian ORDER = std::endian::little>
struct CustomUintFormatter {
    static_assert(BYTES >= 1 && BYTES <= 8);

    static void Write(auto& sink, const auto& value)
    {
        const auto n = static_cast<uint64_t>(value);
        if constexpr (BYTES < 8) {
            if (n >> (8 * BYTES) != 0) throw std::ios_base::failure("CustomUintFormatter value out of range");
        }
        std::array<unsigned char, 8> bytes;
        if constexpr (ORDER == std::endian::little) {
            WriteLittleEndian64(bytes.data(), n);
            sink.write(std::span<const unsigned char>{bytes}.first(BYTES));
        } else {
            WriteBigEndian64(bytes.data(), n);
            sink.write(std::span<const unsigned char>{bytes}.last(BYTES));
        }
    }

    template <typename T>
    static void Read(auto& source, T& value)
    {
        std::array<unsigned char, 8> bytes{};
        if constexpr (ORDER == std::endian::little) {
            source.read(std::span<unsigned char>{bytes}.first(BYTES));
            value = static_cast<T>(ReadLittleEndian64(bytes.data()));
        } else {
            source.read(std::span<unsigned char>{bytes}.last(BYTES));
            value = static_cast<T>(ReadBigEndian64(bytes.data()));
        }
    }
};

// A time point as whole seconds since the epoch, cut to the width: uint32_t or int64_t.
template <std::integral Width>
struct SecondsFormatter {
    template <typename Clock, typename Duration>
    static void Write(auto& sink, const std::chrono::time_point<Clock, Duration>& time)
    {
        const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(time.time_since_epoch());
        WriteInteger(sink, static_cast<Width>(seconds.count()));
    }

    template <typename Clock, typename Duration>
    static void Read(auto& source, std::chrono::time_point<Clock, Duration>& time)
    {
        time = std::chrono::time_point<Clock, Duration>{std::chrono::seconds{ReadInteger<Width>(source)}};
    }
};

template <size_t LIMIT>
struct LimitedStringFormatter {
    static void Write(auto& sink, const std::string& text) { Serialize(sink, text); }

    static void Read(auto& source, std::string& text)
    {
        const uint64_t length = ReadCompactSize(source);
        if (length > LIMIT) throw std::ios_base::failure("String length limit exceeded");
        text.resize(length);
        source.read(std::span{reinterpret_cast<unsigned char*>(text.data()), text.size()});
    }
};

// A vector whose elements are encoded by the formatter. Memory is taken as data arrives: a batch at a time,
// or half as much again once that is more, since every growth moves all elements.
template <typename ElementFormatter>
struct VectorFormatter {
    template <typename T, typename Allocator>
    static void Write(auto& sink, const std::vector<T, Allocator>& list)
    {
        WriteCompactSize(sink, list.size());
        for (const T& element : list) ElementFormatter::Write(sink, element);
    }

    template <typename T, typename Allocator>
    static void Read(auto& source, std::vector<T, Allocator>& list)
    {
        constexpr size_t BATCH = MAX_BATCH_ALLOCATION / sizeof(T);
        static_assert(BATCH > 0);
        list.clear();
        const size_t count = ReadCompactSize(source);
        while (list.size() < count) {
            const size_t allocated = std::min(count, list.size() + std::max(BATCH, list.size() / 2));
            list.reserve(allocated);
            while (list.size() < allocated) ElementFormatter::Read(source, list.emplace_back());
        }
    }
};

// The encoding of the value's own type.
struct DefaultFormatter {
    static void Write(auto& sink, const auto& value) { Serialize(sink, value); }
    static void Read(auto& source, auto& value) { Unserialize(source, value); }
};

// ---- Field lists ----

// What VisitFields is given when a record is written.
template <typename Sink>
class FieldWriter
{
public:
    explicit FieldWriter(Sink& sink) : m_sink{sink} {}

    void operator()(const auto&... fields) { (Serialize(m_sink, fields), ...); }
    // The step runs only when the record is read.
    void OnRead(const auto&, const auto&) {}
    Sink& Stream() { return m_sink; }

private:
    Sink& m_sink;
};

// What VisitFields is given when a record is read.
template <typename Source>
class FieldReader
{
public:
    explicit FieldReader(Source& source) : m_source{source} {}

    void operator()(auto&&... fields) { (Unserialize(m_source, fields), ...); }
    // Calls the step with the record, whose fields so far are filled. Write it as a generic lambda.
    void OnRead(auto& record, const auto& step) { step(record); }
    Source& Stream() { return m_source; }

private:
    Source& m_source;
};

// ---- The encodings of the types themselves ----

template <typename T>
concept ByteLike = std::same_as<T, unsigned char> || std::same_as<T, char> || std::same_as<T, signed char> ||
    std::same_as<T, std::byte>;

template <ByteLike Byte>
std::span<const unsigned char> AsBytes(const Byte* data, size_t size)
{
    return {reinterpret_cast<const unsigned char*>(data), size};
}

template <ByteLike Byte>
std::span<unsigned char> AsWritableBytes(Byte* data, size_t size)
{
    return {reinterpret_cast<unsigned char*>(data), size};
}

// Reads a length and as many bytes. The container grows by one chunk at a time, as data arrives.
template <typename Container>
void ReadByteString(ByteSource auto& source, Container& bytes)
{
    bytes.clear();
    const size_t length = ReadCompactSize(source);
    for (size_t done = 0; done < length; done = bytes.size()) {
        const size_t chunk = std::min(length - done, MAX_BATCH_ALLOCATION);
        if constexpr (requires { bytes.resize_uninitialized(0); }) {
            bytes.resize_uninitialized(done + chunk);
        } else {
            bytes.reserve(done + chunk);
            bytes.resize(done + chunk);
        }
        source.read(AsWritableBytes(bytes.data() + done, chunk));
    }
}

void WriteByteString(ByteSink auto& sink, const auto& bytes)
{
    WriteCompactSize(sink, bytes.size());
    if (bytes.size() > 0) sink.write(AsBytes(bytes.data(), bytes.size()));
}

template <typename T>
struct ValueCodec;

template <std::integral T>
struct ValueCodec<T> {
    static void Write(auto& sink, T value) { WriteInteger(sink, value); }
    static void Read(auto& source, T& value) { value = ReadInteger<T>(source); }
};

template <>
struct ValueCodec<bool> {
    static void Write(auto& sink, bool value) { WriteInteger(sink, static_cast<uint8_t>(value)); }
    static void Read(auto& source, bool& value) { value = ReadInteger<uint8_t>(source) != 0; }
};

template <>
struct ValueCodec<std::byte> {
    static void Write(auto& sink, std::byte value) { WriteInteger(sink, static_cast<uint8_t>(value)); }
    static void Read(auto& source, std::byte& value) { value = std::byte{ReadInteger<uint8_t>(source)}; }
};

// Arrays and spans of bytes are written as they are, without a length.
template <ByteLike Byte, size_t SIZE>
struct ValueCodec<std::array<Byte, SIZE>> {
    static void Write(auto& sink, const std::array<Byte, SIZE>& bytes)
    {
        sink.write(AsBytes(bytes.data(), SIZE));
    }
    static void Read(auto& source, std::array<Byte, SIZE>& bytes)
    {
        source.read(AsWritableBytes(bytes.data(), SIZE));
    }
};

template <typename Byte, size_t EXTENT>
requires ByteLike<std::remove_const_t<Byte>>
struct ValueCodec<std::span<Byte, EXTENT>> {
    static void Write(auto& sink, std::span<Byte, EXTENT> bytes)
    {
        sink.write(AsBytes(bytes.data(), bytes.size()));
    }
    static void Read(auto& source, std::span<Byte, EXTENT> bytes)
    {
        source.read(AsWritableBytes(bytes.data(), bytes.size()));
    }
};

template <typename Traits, typename Allocator>
struct ValueCodec<std::basic_string<char, Traits, Allocator>> {
    using String = std::basic_string<char, Traits, Allocator>;

    static void Write(auto& sink, const String& text) { WriteByteString(sink, text); }
    static void Read(auto& source, String& text)
    {
        text.resize(ReadCompactSize(source));
        source.read(AsWritableBytes(text.data(), text.size()));
    }
};

// For writing only.
template <>
struct ValueCodec<std::string_view> {
    static void Write(auto& sink, std::string_view text) { WriteByteString(sink, text); }
};

template <ByteLike Byte, typename Allocator>
struct ValueCodec<std::vector<Byte, Allocator>> {
    static void Write(auto& sink, const std::vector<Byte, Allocator>& bytes) { WriteByteString(sink, bytes); }
    static void Read(auto& source, std::vector<Byte, Allocator>& bytes) { ReadByteString(source, bytes); }
};

template <typename T, typename Allocator>
struct ValueCodec<std::vector<T, Allocator>> : VectorFormatter<DefaultFormatter> {
};

template <unsigned N, ByteLike Byte>
struct ValueCodec<prevector<N, Byte>> {
    static void Write(auto& sink, const prevector<N, Byte>& bytes) { WriteByteString(sink, bytes); }
    static void Read(auto& source, prevector<N, Byte>& bytes) { ReadByteString(source, bytes); }
};

template <typename First, typename Second>
struct ValueCodec<std::pair<First, Second>> {
    static void Write(auto& sink, const std::pair<First, Second>& pair)
    {
        Serialize(sink, pair.first);
        Serialize(sink, pair.second);
    }
    static void Read(auto& source, std::pair<First, Second>& pair)
    {
        Unserialize(source, pair.first);
        Unserialize(source, pair.second);
    }
};

// Of entries with the same key the first one read stays.
template <typename Key, typename Value, typename Order, typename Allocator>
struct ValueCodec<std::map<Key, Value, Order, Allocator>> {
    using Map = std::map<Key, Value, Order, Allocator>;

    static void Write(auto& sink, const Map& map)
    {
        WriteCompactSize(sink, map.size());
        for (const auto& entry : map) Serialize(sink, entry);
    }
    static void Read(auto& source, Map& map)
    {
        map.clear();
        auto hint = map.begin();
        for (uint64_t count = ReadCompactSize(source); count > 0; --count) {
            std::pair<Key, Value> entry;
            Unserialize(source, entry);
            hint = map.insert(hint, std::move(entry));
        }
    }
};

template <typename Key, typename Order, typename Allocator>
struct ValueCodec<std::set<Key, Order, Allocator>> {
    using Set = std::set<Key, Order, Allocator>;

    static void Write(auto& sink, const Set& set)
    {
        WriteCompactSize(sink, set.size());
        for (const Key& key : set) Serialize(sink, key);
    }
    static void Read(auto& source, Set& set)
    {
        set.clear();
        auto hint = set.begin();
        for (uint64_t count = ReadCompactSize(source); count > 0; --count) {
            Key key;
            Unserialize(source, key);
            hint = set.insert(hint, std::move(key));
        }
    }
};

// A shared immutable object is built from the source by its constructor T(DESERIALIZE, source).
template <typename T>
struct ValueCodec<std::shared_ptr<const T>> {
    static void Write(auto& sink, const std::shared_ptr<const T>& object) { Serialize(sink, *object); }
    static void Read(auto& source, std::shared_ptr<const T>& object)
    {
        object = std::make_shared<const T>(DESERIALIZE, source);
    }
};

template <typename Sink, typename T>
void Serialize(Sink& sink, const T& value)
{
    if constexpr (requires { value.Serialize(sink); }) {
        value.Serialize(sink);
    } else if constexpr (requires(FieldWriter<Sink> & fields) { T::VisitFields(value, fields); }) {
        FieldWriter<Sink> fields{sink};
        T::VisitFields(value, fields);
    } else {
        ValueCodec<T>::Write(sink, value);
    }
}

template <typename Source, typename T>
void Unserialize(Source& source, T&& value)
{
    using Value = std::remove_reference_t<T>;
    if constexpr (requires { value.Unserialize(source); }) {
        value.Unserialize(source);
    } else if constexpr (requires(FieldReader<Source> & fields) { Value::VisitFields(value, fields); }) {
        FieldReader<Source> fields{source};
        Value::VisitFields(value, fields);
    } else {
        ValueCodec<std::remove_const_t<Value>>::Read(source, value);
    }
}

// ---- Sizes ----

// A sink that only counts.
class SizeCounter
{
public:
    void write(std::span<const unsigned char> bytes) { m_size += bytes.size(); }
    void Add(uint64_t bytes) { m_size += bytes; }
    uint64_t size() const { return m_size; }

private:
    uint64_t m_size = 0;
};

inline void AddCompactSizeLength(SizeCounter& counter, uint64_t n) { counter.Add(CompactSizeLength(n)); }

// The number of bytes that the object serializes to.
template <typename T>
uint64_t GetSerializedSize(const T& object)
{
    SizeCounter counter;
    Serialize(counter, object);
    return counter.size();
}

template <typename T, typename Params>
uint64_t GetSerializedSize(const T& object, const Params& params)
{
    return GetSerializedSize(WithParams(params, object));
}
