#pragma once

// What this processor and its operating system let a program use.
struct ProcessorFeatures {
    bool sse41 = false;
    bool sha = false;
    // With the wider registers enabled by the operating system.
    bool avx2 = false;
    // The foundation with its byte, quadword and shorter-vector extensions.
    bool avx512 = false;
    // The same with multiplication of 52 bits.
    bool avx512ifma = false;
};

// Asked once for the whole process.
const ProcessorFeatures& GetProcessorFeatures();
