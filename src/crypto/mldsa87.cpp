/*
 * Wraps the ML-DSA-87 arithmetic, which comes in three implementations chosen by processor
 * features, in calls that check sizes. The outermost calls take byte strings of any length, check
 * them and pass the empty context. The middle layer turns a context into a prefix, and the
 * internal calls hand prefix and message on as separate runs, so they need not be joined here.
 * Results travel up as 0 or -1 and become a bool at the top.
 */
#include "crypto/mldsa87.h"

#include "crypto/mldsa87_implementation.h"
#include "crypto/mldsa87_poly.h"
#include "crypto/processor_features.h"
#include "util/cleanse.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <iterator>

#include <sys/random.h>

namespace {

// The prefix stores the context's length in a single byte.
constexpr size_t MOST_CONTEXT_BYTES = 255;

ByteRun ToRun(std::span<const unsigned char> bytes) { return {bytes.data(), bytes.size()}; }

// What stands before a message that is signed under a context.
class ContextPrefix
{
public:
    // Does not check the size: callers must turn away a longer context first, or the copy would
    // run past the array.
    explicit ContextPrefix(std::span<const unsigned char> context) : m_size(2 + context.size())
    {
        // In ML-DSA a zero here marks a message signed directly rather than as a hash. An empty
        // context thus gives the two bytes 0, 0.
        m_bytes[0] = 0;
        m_bytes[1] = static_cast<unsigned char>(context.size());
        std::copy(context.begin(), context.end(), m_bytes + 2);
    }
    // Points into this object, so it is valid only as long as the object lives. The callers below
    // use a temporary, which lasts until the full call has returned.
    std::span<const unsigned char> Bytes() const { return {m_bytes, m_size}; }

private:
    unsigned char m_bytes[2 + MOST_CONTEXT_BYTES];
    size_t m_size;
};

} // namespace

const MLDSAImplementation& BestMLDSAImplementation()
{
    const ProcessorFeatures& features = GetProcessorFeatures();
    if (features.avx512) return MLDSA_AVX512;
    return features.avx2 ? MLDSA_AVX2 : MLDSA_PORTABLE;
}

void MLDSARandomBytes(std::span<unsigned char> buffer)
{
    while (!buffer.empty()) {
        // May deliver fewer bytes than asked for, or be interrupted by a signal; the loop then
        // goes on with what is still unfilled.
        const ssize_t length = getrandom(buffer.data(), buffer.size(), 0);
        if (length > 0) {
            buffer = buffer.subspan(length);
        } else if (length == 0 || errno != EINTR) {
            // Callers get no status, so returning here would let them sign with bytes that are not
            // random.
            std::abort();
        }
    }
}

int MLDSAKeyPairFromSeed(std::span<unsigned char, MLDSA87_PUBLIC_KEY_SIZE> public_key,
                         std::span<unsigned char, MLDSA87_SECRET_KEY_SIZE> secret_key,
                         std::span<const unsigned char, MLDSA87_SEED_SIZE> seed,
                         const MLDSAImplementation& implementation)
{
    // The implementation gets bare pointers; the fixed extents of the spans are what guarantees
    // the sizes.
    implementation.generate_keys(public_key.data(), secret_key.data(), seed.data());
    return 0;
}

int MLDSASignInternal(std::span<unsigned char, MLDSA87_SIGNATURE_SIZE> signature, size_t& signature_length,
                      std::span<const unsigned char> message, std::span<const unsigned char> prefix,
                      std::span<const unsigned char, 32> rnd,
                      std::span<const unsigned char, MLDSA87_SECRET_KEY_SIZE> secret_key,
                      const MLDSAImplementation& implementation)
{
    implementation.sign(signature.data(), ToRun(prefix), ToRun(message), rnd.data(), secret_key.data());
    signature_length = signature.size();
    return 0;
}

int MLDSASignHedged(std::span<unsigned char, MLDSA87_SIGNATURE_SIZE> signature, size_t& signature_length,
                    std::span<const unsigned char> message, std::span<const unsigned char> context,
                    std::span<const unsigned char, MLDSA87_SECRET_KEY_SIZE> secret_key)
{
    // Has to precede the construction of the ContextPrefix, whose array holds no more than this.
    if (context.size() > MOST_CONTEXT_BYTES) return -1;
    unsigned char rnd[32];
    MLDSARandomBytes(rnd);
    const int status = MLDSASignInternal(signature, signature_length, message, ContextPrefix{context}.Bytes(),
                                         rnd, secret_key);
    // These bytes enter the derivation of the signature's secret mask, so they are wiped from the
    // stack whatever the status.
    CleanseMemory(rnd, sizeof(rnd));
    return status;
}

int MLDSAVerifyInternal(std::span<const unsigned char> signature, std::span<const unsigned char> message,
                        std::span<const unsigned char> prefix,
                        std::span<const unsigned char, MLDSA87_PUBLIC_KEY_SIZE> public_key,
                        const MLDSAImplementation& implementation)
{
    // The signature's length is not part of its type here, and the implementation receives only a
    // pointer, so the size must be settled before the call.
    if (signature.size() != MLDSA87_SIGNATURE_SIZE) return -1;
    return implementation.verify(signature.data(), ToRun(prefix), ToRun(message), public_key.data()) ? 0 : -1;
}

int MLDSAVerifyWithContext(std::span<const unsigned char> signature, std::span<const unsigned char> message,
                           std::span<const unsigned char> context,
                           std::span<const unsigned char, MLDSA87_PUBLIC_KEY_SIZE> public_key)
{
    if (context.size() > MOST_CONTEXT_BYTES) return -1;
    return MLDSAVerifyInternal(signature, message, ContextPrefix{context}.Bytes(), public_key);
}

bool MLDSA87Verify(std::span<const unsigned char> public_key, std::span<const unsigned char> message,
                   std::span<const unsigned char> signature)
{
    if (public_key.size() != MLDSA87_PUBLIC_KEY_SIZE || signature.size() != MLDSA87_SIGNATURE_SIZE)
        return false;
    return MLDSAVerifyWithContext(signature, message, {}, public_key.first<MLDSA87_PUBLIC_KEY_SIZE>()) == 0;
}

bool MLDSA87SeedFitsKey(std::span<const unsigned char> seed, std::span<const unsigned char> public_key)
{
    if (seed.size() != MLDSA87_SEED_SIZE || public_key.size() != MLDSA87_PUBLIC_KEY_SIZE) return false;
    static constexpr unsigned char DIMENSIONS[2] = {MLDSA_ROWS, MLDSA_COLUMNS};
    unsigned char matrix_seed[MLDSA87_SEED_SIZE];
    // Repeats just the first step of key generation: the seed and the two dimensions are hashed,
    // and the first 32 bytes of the result open the public key. The costly matrix arithmetic is
    // left out.
    MLDSAHash(matrix_seed, sizeof(matrix_seed), ToRun(seed), {DIMENSIONS, sizeof(DIMENSIONS)});
    // May stop at the first difference, because the matrix seed is public.
    return std::equal(std::begin(matrix_seed), std::end(matrix_seed), public_key.begin());
}

bool MLDSA87Sign(std::span<const unsigned char> secret_key, std::span<const unsigned char> message,
                 std::vector<unsigned char>& signature)
{
    // Returns before the output is touched, whereas a failure further down leaves it empty.
    if (secret_key.size() != MLDSA87_SECRET_KEY_SIZE) return false;
    // The fixed-size span below needs a vector that already has its full length.
    signature.resize(MLDSA87_SIGNATURE_SIZE);
    size_t length = 0;
    const int status = MLDSASignHedged(std::span{signature}.first<MLDSA87_SIGNATURE_SIZE>(), length, message,
                                       {}, secret_key.first<MLDSA87_SECRET_KEY_SIZE>());
    if (status == 0 && length == MLDSA87_SIGNATURE_SIZE) return true;
    signature.clear();
    return false;
}
