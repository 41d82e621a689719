/*
 * Carries out the costly steps of ML-DSA-87 in plain loops over single coefficients and builds the
 * table of scheme functions from them. Polynomials go through Transform(), are multiplied
 * coefficient by coefficient and come back through InverseTransform(), whose last pass also takes
 * back the factor that Montgomery multiplication leaves.
 */
#include "crypto/mldsa87_scheme.h"

namespace {

// The plain form: every other one is tested against it.
struct PortableSteps {
    static void ExpandMatrix(Matrix& matrix, const unsigned char* seed)
    {
        for (size_t row = 0; row < MLDSA_ROWS; ++row) {
            for (size_t column = 0; column < MLDSA_COLUMNS; ++column) {
                SampleMatrixEntry(matrix.row[row].at[column], seed, row, column);
            }
        }
    }

    static void ExpandMatrixAndHashKey(Matrix& matrix, const unsigned char* public_key,
                                       unsigned char* key_hash)
    {
        // A public key begins with the 32 bytes of the matrix seed, so the key itself can be
        // passed as the seed.
        ExpandMatrix(matrix, public_key);
        MLDSAHash(key_hash, HASH_SIZE, {public_key, PUBLIC_KEY_SIZE});
    }

    static void ExpandMasks(ColumnVector& masks, const unsigned char* seed, uint16_t first_nonce)
    {
        for (size_t i = 0; i < MLDSA_COLUMNS; ++i) SampleMask(masks.at[i], seed, first_nonce + i);
    }

    static void Transform(Polynomial& a)
    {
        // The eight layers use roots 1 to 255 once each, in rising order; entry 0 is not used.
        size_t next_root = 1;
        for (size_t half = MLDSA_COEFFICIENTS / 2; half > 0; half /= 2) {
            for (size_t start = 0; start < MLDSA_COEFFICIENTS; start += 2 * half) {
                const int64_t root = TRANSFORM_ROOTS.root[next_root++];
                for (size_t i = start; i < start + half; ++i) {
                    const int32_t product = MontgomeryReduce(root * a.coefficient[i + half]);
                    a.coefficient[i + half] = a.coefficient[i] - product;
                    a.coefficient[i] += product;
                }
            }
        }
    }

    static void InverseTransform(Polynomial& a)
    {
        size_t last_root = MLDSA_COEFFICIENTS;
        for (size_t half = 1; half < MLDSA_COEFFICIENTS; half *= 2) {
            for (size_t start = 0; start < MLDSA_COEFFICIENTS; start += 2 * half) {
                // Undoes Transform() layer by layer, so the roots come in falling order, from 255
                // to 1, and negated.
                const int64_t root = -TRANSFORM_ROOTS.root[--last_root];
                for (size_t i = start; i < start + half; ++i) {
                    const int32_t difference = a.coefficient[i] - a.coefficient[i + half];
                    // Sums are not reduced between layers. The first coefficient ends as the sum
                    // of all 256 inputs, so these must stay below 2^31 / 256 = 8388608 in size,
                    // just above the prime.
                    a.coefficient[i] += a.coefficient[i + half];
                    a.coefficient[i + half] = MontgomeryReduce(root * difference);
                }
            }
        }
        ForEach(a, [](int32_t x) { return MontgomeryReduce(int64_t{INVERSE_TRANSFORM_FACTOR} * x); });
    }

    static void Multiply(Polynomial& product, const Polynomial& a, const Polynomial& b)
    {
        for (size_t i = 0; i < MLDSA_COEFFICIENTS; ++i) {
            product.coefficient[i] = MontgomeryReduce(int64_t{a.coefficient[i]} * b.coefficient[i]);
        }
    }

    static void MultiplyRow(Polynomial& sum, const ColumnVector& row, const ColumnVector& vector)
    {
        Multiply(sum, row.at[0], vector.at[0]);
        for (size_t column = 1; column < MLDSA_COLUMNS; ++column) {
            Polynomial product;
            Multiply(product, row.at[column], vector.at[column]);
            Combine(sum, product, [](int32_t a, int32_t b) { return a + b; });
        }
        // Seven Montgomery products add up to less than 7 * 8380417 = 58662919, well inside 32
        // bits, so one reduction at the end is enough.
        ForEach(sum, ReduceCoefficient);
    }
};

} // namespace

const MLDSAImplementation MLDSA_PORTABLE = MLDSA_IMPLEMENTATION_OF<PortableSteps>;
