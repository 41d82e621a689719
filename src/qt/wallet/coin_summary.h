#pragma once

#include "primitives/amount.h"
#include "qt/support/payment_recipient.h"
#include "qt/support/units.h"

#include <cstdint>
#include <vector>

class QLabel;
namespace interfaces {
class Wallet;
} // namespace interfaces
namespace wallet {
class CoinControlSettings;
} // namespace wallet

// What a choice of coins means for a payment. Sizes and what follows from them are estimates.
struct CoinSummary {
    int count{0};
    int64_t bytes{0}; // that fees are charged on
    CAmount amount{0};
    CAmount fee{0};
    CAmount after_fee{0};
    CAmount change{0};
    bool insufficient{false};
};

// For the wallet's own thread. Coins that are gone do not count.
CoinSummary SummariseCoins(interfaces::Wallet& wallet, const wallet::CoinControlSettings& settings,
                           const std::vector<SendCoinsRecipient>& recipients);

// The labels that show a summary. Each value can be copied as a plain number.
class CoinSummaryLabels
{
public:
    template <typename Form>
    explicit CoinSummaryLabels(const Form& form)
        : m_count{form.labelCoinControlQuantity}, m_bytes{form.labelCoinControlBytes},
          m_amount{form.labelCoinControlAmount}, m_fee{form.labelCoinControlFee},
          m_after_fee{form.labelCoinControlAfterFee}, m_change{form.labelCoinControlChange}
    {
    }

    void AddCopyActions() const;
    void Show(const CoinSummary& summary, QuorvaneUnit unit) const;

private:
    QLabel* const m_count;
    QLabel* const m_bytes;
    QLabel* const m_amount;
    QLabel* const m_fee;
    QLabel* const m_after_fee;
    QLabel* const m_change;
};
