#pragma once

#include <cstddef>
#include <cstdint>

// The block-level routines of SHA-256. Data need no alignment, and a routine reads all its input before it
// writes.

// Compresses `blocks` blocks of 64 bytes into the state.
using Sha256TransformRoutine = void(uint32_t* state, const unsigned char* data, size_t blocks);
// Double SHA-256 of a fixed number of 64-byte inputs.
using DoubleSha256Routine = void(unsigned char* out, const unsigned char* in);

// The routines in use. Only the selection writes them; a multi-way routine may be missing.
extern Sha256TransformRoutine* Sha256BlockTransform;
extern DoubleSha256Routine* Sha256Double64;
extern DoubleSha256Routine* Sha256Double64x2;
extern DoubleSha256Routine* Sha256Double64x4;
extern DoubleSha256Routine* Sha256Double64x8;

Sha256TransformRoutine GenericSha256BlockTransform;
DoubleSha256Routine GenericSha256Double64;

// Each of these needs the processor features in its name.
Sha256TransformRoutine Sse4Sha256BlockTransform;
Sha256TransformRoutine Sha256TransformShaNi;
DoubleSha256Routine DoubleSha256TwoWayShaNi;
DoubleSha256Routine DoubleSha256FourWaySse41;
DoubleSha256Routine DoubleSha256EightWayAvx2;
