#pragma once

#include <cstdint>
#include <string>
#include <utility>

enum class TxValidationResult : int32_t {
    TX_UNSET = 0,
    TX_CONSENSUS,
    TX_INPUTS_NOT_STANDARD,
    TX_NOT_STANDARD,
    TX_INPUTS_MISSING, // or already spent
    TX_PREMATURE,      // spends a coinbase or a lock too early
    TX_WITNESS_BAD,
    TX_WITNESS_MISSING,
    TX_CONFLICTING,
    TX_POOL_POLICY,
    TX_NO_POOL,
    TX_RECONSIDERABLE, // may pass as part of a package
};

enum class BlockValidationResult : int32_t {
    BLOCK_RESULT_UNSET = 0,
    BLOCK_CONSENSUS,
    BLOCK_CACHED_INVALID,
    BLOCK_INVALID_HEADER,
    BLOCK_MUTATED, // the hash may still belong to a valid block
    BLOCK_MISSING_PREV,
    BLOCK_INVALID_PREV,
    BLOCK_TIME_FUTURE,
    BLOCK_CHECKPOINT,
    BLOCK_HEADER_LOW_WORK,
};

enum class PackageValidationResult : int32_t {
    PKG_UNSET = 0,
    PKG_POLICY,     // the package as a whole is refused
    PKG_TX,         // one of its transactions failed
    PKG_POOL_ERROR, // internal
};

// What a check found out: valid, invalid because of the data, or failed for a reason of this node.
template <class Result>
class ValidationState
{
public:
    // Both return false, for the caller to hand on. An error stays an error.
    bool Invalid(Result result, std::string reject_reason = {}, std::string debug_message = {})
    {
        m_result = result;
        m_reject_reason = std::move(reject_reason);
        m_debug_message = std::move(debug_message);
        if (m_mode != Mode::ERROR) m_mode = Mode::INVALID;
        return false;
    }
    bool Error(std::string reject_reason)
    {
        if (m_mode == Mode::VALID) m_reject_reason = std::move(reject_reason);
        m_mode = Mode::ERROR;
        return false;
    }

    bool IsValid() const { return m_mode == Mode::VALID; }
    bool IsInvalid() const { return m_mode == Mode::INVALID; }
    bool IsError() const { return m_mode == Mode::ERROR; }
    Result GetResult() const { return m_result; }
    const std::string& GetRejectReason() const { return m_reject_reason; }
    const std::string& GetDebugMessage() const { return m_debug_message; }

    std::string ToString() const
    {
        if (IsValid()) return "Valid";
        return m_debug_message.empty() ? m_reject_reason : m_reject_reason + ", " + m_debug_message;
    }

private:
    enum class Mode : int32_t { VALID = 0, INVALID, ERROR };

    Mode m_mode{Mode::VALID};
    Result m_result{};
    std::string m_reject_reason; // short, for programs
    std::string m_debug_message; // for people
};

using TxValidationState = ValidationState<TxValidationResult>;
using BlockValidationState = ValidationState<BlockValidationResult>;
using PackageValidationState = ValidationState<PackageValidationResult>;
