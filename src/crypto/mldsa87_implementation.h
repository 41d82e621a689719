#pragma once

#include "crypto/mldsa87_poly.h"

// One complete form of the scheme. All forms give the same bytes; sizes are those of mldsa87.h.
struct MLDSAImplementation {
    void (*generate_keys)(unsigned char* public_key, unsigned char* secret_key, const unsigned char* seed);
    void (*sign)(unsigned char* signature, ByteRun prefix, ByteRun message, const unsigned char* rnd,
                 const unsigned char* secret_key);
    bool (*verify)(const unsigned char* signature, ByteRun prefix, ByteRun message,
                   const unsigned char* public_key);
};

// The reference for the others.
extern const MLDSAImplementation MLDSA_PORTABLE;
// These need the processor features in their names.
extern const MLDSAImplementation MLDSA_AVX2;
extern const MLDSAImplementation MLDSA_AVX512;
