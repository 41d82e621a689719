#include "qt/wallet/coin_summary.h"

#include "address/address_text.h"
#include "consensus/p2qr_weight.h"
#include "policy/standardness.h"
#include "qt/support/window_helpers.h"
#include "script/p2qr_scripts.h"
#include "wallet/interface/wallet_interface.h"

#include <QAction>
#include <QLabel>
#include <QVariant>

#include <map>
#include <string>

namespace {

constexpr auto NUMBER_PROPERTY = "number";

// Of a transaction before signatures are discounted, in bytes.
constexpr int64_t FRAME_SIZE = 10;
constexpr int64_t OUTPUT_FRAME_SIZE = 9;
constexpr int64_t NATIVE_INPUT_SIZE = 7'268;
constexpr int64_t WRAPPING_SIZE = 35;
constexpr CFeeRatePerKvB USUAL_DUST_RATE{3'000};
constexpr int64_t DISCOUNT_OF_INPUT = 3 * P2QR_SINGLE_KEY_PUSHES; // in weight units

constexpr int64_t VaultInputSize(int64_t signers, int64_t approvals)
{
    return 33 * signers + 7'228 * approvals + 84;
}

// What is charged for a transaction while it grows.
class SizeEstimate
{
public:
    explicit SizeEstimate(interfaces::Wallet& wallet)
    {
        std::map<std::string, int64_t> input_sizes;
        for (const interfaces::VaultSummary& vault : wallet.listVaults()) {
            input_sizes[vault.program_hex] = VaultInputSize(vault.total, vault.required);
        }
        for (const interfaces::VaultCoin& coin : wallet.listVaultCoins()) {
            m_vault_inputs[COutPoint{coin.txid, coin.vout}] = input_sizes[coin.program_hex];
        }
    }

    void AddOutput(const CScript& script) { m_bytes += OUTPUT_FRAME_SIZE + script.size(); }

    void AddInput(const COutPoint& outpoint, const CScript& script)
    {
        Blob160 script_hash;
        const bool is_wrapped = ExtractP2SHHash(script, script_hash);
        if (const auto vault_input = m_vault_inputs.find(outpoint); vault_input != m_vault_inputs.end()) {
            m_bytes += vault_input->second - (is_wrapped ? 0 : WRAPPING_SIZE);
            return;
        }
        m_bytes += NATIVE_INPUT_SIZE + (is_wrapped ? WRAPPING_SIZE : 0);
        uint256 program;
        P2QRTimeLockDescriptor lock;
        if (!ExtractP2QRTimeLockProgram(script, program, lock)) m_discount += DISCOUNT_OF_INPUT;
    }

    int64_t Bytes() const { return (4 * m_bytes - m_discount + 3) / 4; }

private:
    std::map<COutPoint, int64_t> m_vault_inputs; // their sizes when they are wrapped
    int64_t m_bytes{FRAME_SIZE};
    int64_t m_discount{0};
};

void ShowNumber(QLabel* label, const QString& text, const QString& number)
{
    label->setText(text);
    label->setProperty(NUMBER_PROPERTY, number);
}

} // namespace

CoinSummary SummariseCoins(interfaces::Wallet& wallet, const wallet::CoinControlSettings& settings,
                           const std::vector<SendCoinsRecipient>& recipients)
{
    CoinSummary summary;
    SizeEstimate size{wallet};
    const std::vector<COutPoint> outpoints = settings.SelectedOutpoints();
    const std::vector<interfaces::OwnedOutput> coins = wallet.getCoins(outpoints);
    for (size_t i = 0; i < coins.size(); ++i) {
        if (coins[i].depth_in_main_chain < 0 || coins[i].is_spent) continue;
        ++summary.count;
        summary.amount += coins[i].txout.nValue;
        size.AddInput(outpoints[i], coins[i].txout.scriptPubKey);
    }
    if (summary.count == 0) return summary;

    const CTxOut change_output{0, GetScriptForP2QR(uint256{})};
    size.AddOutput(change_output.scriptPubKey);
    CAmount paid = 0;
    bool recipients_pay_fee = false;
    for (const SendCoinsRecipient& recipient : recipients) {
        const TxDestination destination = ParseAddress(recipient.address.toStdString());
        size.AddOutput(DestinationHasAddress(destination) ? ScriptForDestination(destination)
                                                          : change_output.scriptPubKey);
        paid += recipient.amount;
        recipients_pay_fee |= recipient.subtract_fee;
    }

    summary.bytes = size.Bytes();
    summary.fee = wallet.getMinimumFee(summary.bytes, settings, nullptr, nullptr);
    const CAmount rest = summary.amount - paid - (recipients_pay_fee ? 0 : summary.fee);
    summary.insufficient = rest < 0;
    if (!recipients.empty() && rest > 0) {
        const bool is_dust = rest < DustThresholdFor(change_output, USUAL_DUST_RATE);
        (is_dust ? summary.fee : summary.change) += rest;
    }
    summary.after_fee = summary.amount - summary.fee;
    return summary;
}

void CoinSummaryLabels::AddCopyActions() const
{
    for (QLabel* label : {m_count, m_bytes, m_amount, m_fee, m_after_fee, m_change}) {
        auto* copy = new QAction(QObject::tr("Copy"), label);
        QObject::connect(copy, &QAction::triggered, label,
                         [label] { GUIUtil::SetClipboardText(label->property(NUMBER_PROPERTY).toString()); });
        label->addAction(copy);
    }
}

void CoinSummaryLabels::Show(const CoinSummary& summary, QuorvaneUnit unit) const
{
    const auto show_amount = [unit](QLabel* label, const QString& prefix, CAmount amount) {
        ShowNumber(label, prefix + QuorvaneUnits::FormatAmountWithUnit(unit, amount),
                   QuorvaneUnits::FormatAmount(unit, amount, /*plus=*/false, QuorvaneUnits::GroupNever));
    };
    const QString estimated = summary.count > 0 ? "~" : "";
    ShowNumber(m_count, QString::number(summary.count), QString::number(summary.count));
    ShowNumber(m_bytes, estimated + QString::number(summary.bytes), QString::number(summary.bytes));
    show_amount(m_amount, QString(), summary.amount);
    show_amount(m_fee, estimated, summary.fee);
    show_amount(m_after_fee, estimated, summary.after_fee);
    show_amount(m_change, estimated, summary.change);
}
