#pragma once

#include "util/uint256.h"

#include <cstddef>
#include <cstdint>
#include <optional>

// Each flag switches one script rule on. The last two are read where inputs are routed, not by the
// interpreter.
inline constexpr uint32_t SCRIPT_VERIFY_NONE = 0;
inline constexpr uint32_t SCRIPT_VERIFY_P2SH = 1U << 0;
inline constexpr uint32_t SCRIPT_VERIFY_STRICT_ENCODING = 1U << 1;
inline constexpr uint32_t SCRIPT_VERIFY_DER_SIGNATURES = 1U << 2;
inline constexpr uint32_t SCRIPT_VERIFY_LOW_S_VALUES = 1U << 3;
inline constexpr uint32_t SCRIPT_VERIFY_NULL_DUMMY = 1U << 4;
inline constexpr uint32_t SCRIPT_VERIFY_PUSH_ONLY_SCRIPTSIG = 1U << 5;
inline constexpr uint32_t SCRIPT_VERIFY_MINIMAL_PUSHES = 1U << 6;
inline constexpr uint32_t SCRIPT_VERIFY_DISCOURAGE_NOP_UPGRADES = 1U << 7;
inline constexpr uint32_t SCRIPT_VERIFY_CLEAN_STACK = 1U << 8; // needs P2SH and WITNESS
inline constexpr uint32_t SCRIPT_VERIFY_LOCKTIME_OPCODE = 1U << 9;
inline constexpr uint32_t SCRIPT_VERIFY_SEQUENCE_OPCODE = 1U << 10;
inline constexpr uint32_t SCRIPT_VERIFY_WITNESS = 1U << 11; // needs P2SH
inline constexpr uint32_t SCRIPT_VERIFY_DISCOURAGE_WITNESS_UPGRADES = 1U << 12;
inline constexpr uint32_t SCRIPT_VERIFY_MINIMAL_IF = 1U << 13;
inline constexpr uint32_t SCRIPT_VERIFY_NULL_FAIL = 1U << 14;
inline constexpr uint32_t SCRIPT_VERIFY_COMPRESSED_WITNESS_KEYS = 1U << 15;
inline constexpr uint32_t SCRIPT_VERIFY_CONST_SCRIPT_CODE = 1U << 16;
inline constexpr uint32_t SCRIPT_VERIFY_TAPROOT_RULES = 1U << 17;
inline constexpr uint32_t SCRIPT_VERIFY_DISCOURAGE_TAPROOT_VERSIONS = 1U << 18;
inline constexpr uint32_t SCRIPT_VERIFY_DISCOURAGE_SUCCESS_OPCODES = 1U << 19;
inline constexpr uint32_t SCRIPT_VERIFY_DISCOURAGE_PUBKEY_TYPES = 1U << 20;
inline constexpr uint32_t SCRIPT_VERIFY_P2QR = 1U << 21;
inline constexpr uint32_t SCRIPT_VERIFY_P2QR_TIMELOCK = 1U << 22;

// What relay, signing and PSBT code ask for: every interpreter rule except push-only input scripts.
inline constexpr uint32_t STANDARD_SCRIPT_VERIFY_FLAGS = 0x1FFFDF;

enum class SigVersion {
    BASE = 0,       // scriptSig, scriptPubKey and P2SH redeem scripts
    WITNESS_V0 = 1, // P2WPKH and P2WSH scripts
    TAPROOT = 2,    // key-path signatures; never executed as a script
    TAPSCRIPT = 3,  // leaf scripts of leaf version 0xc0
};

// What one script path leaves for the signature hash of its taproot signatures.
struct ScriptExecData {
    bool m_tapleaf_hash_init{false};
    uint256 m_tapleaf_hash;

    bool m_codeseparator_pos_init{false};
    uint32_t m_codeseparator_pos{0}; // 0xFFFFFFFF when no OP_CODESEPARATOR was executed

    bool m_annex_init{false};
    bool m_annex_present{false};
    uint256 m_annex_hash;

    bool m_validation_weight_left_init{false};
    int64_t m_validation_weight_left{0};

    std::optional<uint256> m_output_hash; // of the output that SIGHASH_SINGLE signs
};

inline constexpr int SCRIPT_MAX_COUNTED_OPS = 201;
inline constexpr size_t SCRIPT_MAX_STACK_ITEMS = 1000;

inline constexpr int64_t TAPSCRIPT_SIGOP_WEIGHT = 50;
inline constexpr int64_t TAPSCRIPT_WEIGHT_ALLOWANCE = 50;

inline constexpr size_t TAPROOT_CONTROL_BASE_SIZE = 33;
inline constexpr size_t TAPROOT_CONTROL_NODE_SIZE = 32;
inline constexpr size_t TAPROOT_CONTROL_MAX_SIZE =
    TAPROOT_CONTROL_BASE_SIZE + TAPROOT_CONTROL_NODE_SIZE * 128;
inline constexpr uint8_t TAPROOT_ANNEX_PREFIX = 0x50;
inline constexpr uint8_t TAPROOT_LEAF_VERSION_MASK = 0xfe;
inline constexpr uint8_t TAPSCRIPT_LEAF_VERSION = 0xc0;
