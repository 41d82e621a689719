/*
 * Reads a wallet's settings from the program's options, starting from the defaults in
 * WalletSettings and replacing what is set. ReadWalletSettings runs a SettingsReader once: its
 * steps are joined with &&, each returns false after storing a text in m_error, and the first
 * failure becomes the result. Amounts that are valid but very high only add a warning to the
 * caller's vector. Some rates are also held against the node's minimum relay fee, which needs a
 * chain and is passed over without one.
 */
#include "wallet/wallet_settings.h"

#include "common/args.h"
#include "common/messages.h"
#include "interfaces/chain_interface.h"

#include <algorithm>
#include <string_view>
#include <utility>

using tinyformat::formatBilingual;

namespace wallet {

namespace {

// Rates above a coin a hundred, fees above a coin, extra fees above a fraction: more than anyone means to
// pay.
constexpr CAmount HIGH_FEE_PER_KVB = COIN / 100;
constexpr CAmount HIGH_MAX_TX_FEE = COIN;
// Like the two limits above it is still accepted quietly itself: an extra fee of 10'000 gives no
// warning, 10'001 does.
constexpr CAmount HIGH_GROUPING_FEE = 10'000;

std::string Dashed(std::string_view option) { return "-" + std::string{option}; }

// "%s is set very high!" and what the option means.
bilingual_str VeryHighWarning(std::string_view option, TranslatableText meaning)
{
    return common::AmountTooHighWarning(Dashed(option)) + UntranslatedString(" ") +
           TranslatedLiteralToBilingual(meaning);
}

// Made for a single Read. It keeps references to the options and to the caller's warnings, so both
// must outlive it.
class SettingsReader
{
public:
    SettingsReader(const ArgsManager& args, interfaces::Chain* chain, std::vector<bilingual_str>& warnings)
        : m_args{args}, m_chain{chain}, m_warnings{warnings}
    {
    }

    util::Outcome<WalletSettings> Read()
    {
        // A value out of range is moved to the nearest limit instead of refused: -keypool=0 gives
        // 1.
        m_settings.keypool_size = std::clamp<int64_t>(m_args.OptionInt("-keypool", m_settings.keypool_size),
                                                      1, WalletSettings::MAX_KEYPOOL_SIZE);
        m_settings.notify_command = m_args.OptionString("-walletnotify", "");
        // Types are read before fees, so with a fault in both the user hears of the type first.
        // What was read until then is dropped with the reader.
        if (!ReadTypes() || !ReadFees()) return m_error;
        m_settings.confirm_target =
            static_cast<unsigned int>(m_args.OptionInt("-txconfirmtarget", m_settings.confirm_target));
        m_settings.spend_unconfirmed_change = m_args.OptionBool("-spendzeroconfchange", true);
        m_settings.signal_replaceability = m_args.OptionBool("-walletrbf", true);
        m_settings.reject_long_chains = m_args.OptionBool("-walletrejectlongchains", true);
        return m_settings;
    }

private:
    // Returns false so that a step can store its error and end in one statement.
    bool Fail(bilingual_str error)
    {
        m_error = std::move(error);
        return false;
    }

    bool ReadTypes()
    {
        const std::string address_type = m_args.OptionString("-addresstype", "");
        if (!address_type.empty()) {
            const auto type = OutputTypeFromString(address_type);
            if (!type) return Fail(formatBilingual(Tr("Unknown address type '%s'"), address_type));
            m_settings.address_type = *type;
        }
        const std::string change_type = m_args.OptionString("-changetype", "");
        if (!change_type.empty()) {
            // The change type is itself optional and stays empty when the option is not set,
            // whereas the address type keeps its default.
            m_settings.change_type = OutputTypeFromString(change_type);
            if (!m_settings.change_type) {
                return Fail(formatBilingual(Tr("Unknown change type '%s'"), change_type));
            }
        }
        return true;
    }

    // Takes a set option's amount and warns of one above `high`. False for what is no amount.
    bool ReadAmount(std::string_view option, CAmount high, TranslatableText meaning, CAmount& amount)
    {
        const auto text = m_args.OptionString(Dashed(option));
        // An option that is not set leaves the caller's default in `amount` and gives no warning
        // about it.
        if (!text) return true;
        const auto parsed = ParseCoinAmount(*text);
        if (!parsed) return Fail(common::InvalidAmountError(std::string{option}, *text));
        if (*parsed > high) m_warnings.push_back(VeryHighWarning(option, meaning));
        amount = *parsed;
        return true;
    }
    bool ReadRate(std::string_view option, TranslatableText meaning, CFeeRatePerKvB& rate)
    {
        // Starts from the present rate, so that an option that is not set writes the same rate
        // back.
        CAmount per_kvb = rate.FeePerKvB();
        if (!ReadAmount(option, HIGH_FEE_PER_KVB, meaning, per_kvb)) return false;
        rate = CFeeRatePerKvB{per_kvb};
        return true;
    }

    bool ReadFees()
    {
        // Stops at the first amount that cannot be used, but warnings given before it stay in the
        // vector. The relay fee comes last and is thus looked at only when all the options are in
        // order.
        return ReadRate("mintxfee", Tr("This is the minimum transaction fee you pay on every transaction."),
                        m_settings.min_fee_rate) &&
               ReadGroupingFee() &&
               ReadRate("fallbackfee",
                        Tr("This is the transaction fee you may pay when fee estimates are not available."),
                        m_settings.fallback_fee_rate) &&
               ReadRate("discardfee",
                        Tr("This is the transaction fee you may discard if change is smaller than dust at "
                           "this level"),
                        m_settings.discard_fee_rate) &&
               ReadPayFee() && ReadMaxFee() && ReadConsolidationRate() && WarnOfRelayFee();
    }

    bool ReadGroupingFee()
    {
        // Compared as text before any parsing, because here -1 is a mark and not an amount: the
        // setting becomes -1 itself, not minus one coin.
        if (m_args.OptionString("-maxapsfee") == "-1") {
            m_settings.max_grouping_fee = -1;
            return true;
        }
        return ReadAmount("maxapsfee", HIGH_GROUPING_FEE,
                          Tr("This is the maximum transaction fee you pay (in addition to the normal fee) to "
                             "prioritize partial spend avoidance over regular coin selection."),
                          m_settings.max_grouping_fee);
    }

    bool ReadPayFee()
    {
        if (!ReadRate("paytxfee", Tr("This is the transaction fee you will pay if you send a transaction."),
                      m_settings.pay_fee_rate)) {
            return false;
        }
        const auto text = m_args.OptionString("-paytxfee");
        // Only a rate the user has set is held against the relay minimum; the default may lie
        // below it. A rate equal to the minimum passes.
        if (!text || !m_chain || m_settings.pay_fee_rate >= m_chain->relayMinFeeRate()) return true;
        return Fail(formatBilingual(Tr("Invalid amount for %s=<amount>: '%s' (must be at least %s)"),
                                    "-paytxfee", *text, m_chain->relayMinFeeRate().ToString()));
    }

    bool ReadMaxFee()
    {
        // Does not use ReadAmount, as its warning is worded for a whole transaction and the fee
        // has a lower limit as well.
        const auto text = m_args.OptionString("-maxtxfee");
        if (!text) return true;
        const auto fee = ParseCoinAmount(*text);
        if (!fee) return Fail(common::InvalidAmountError("maxtxfee", *text));
        if (*fee > HIGH_MAX_TX_FEE) {
            m_warnings.push_back(formatBilingual(
                Tr("%s is set very high! Fees this large could be paid on a single transaction."),
                "-maxtxfee"));
        }
        // Taken as the fee for 1'000 bytes, the rate per kvB is the same number as the fee. With a
        // relay minimum of 1'000, a highest fee of 999 is refused and one of 1'000 passes.
        if (m_chain && CFeeRatePerKvB{*fee, 1'000} < m_chain->relayMinFeeRate()) {
            return Fail(
                formatBilingual(Tr("Invalid amount for %s=<amount>: '%s' (must be at least the minrelay "
                                   "fee of %s to prevent stuck transactions)"),
                                "-maxtxfee", *text, m_chain->relayMinFeeRate().ToString()));
        }
        m_settings.max_tx_fee = *fee;
        return true;
    }

    bool ReadConsolidationRate()
    {
        // Has neither a warning for high rates nor a lower limit: each amount that can be parsed
        // is taken as the rate per kvB.
        const auto text = m_args.OptionString("-consolidatefeerate");
        if (!text) return true;
        const auto rate = ParseCoinAmount(*text);
        if (!rate) return Fail(common::InvalidAmountError("consolidatefeerate", *text));
        m_settings.consolidate_fee_rate = CFeeRatePerKvB{*rate};
        return true;
    }

    bool WarnOfRelayFee()
    {
        // This rate belongs to the node, so nothing is stored in the settings. It cannot fail and
        // returns true only to fit into the chain of steps.
        if (m_chain && m_chain->relayMinFeeRate().FeePerKvB() > HIGH_FEE_PER_KVB) {
            m_warnings.push_back(VeryHighWarning(
                "minrelaytxfee", Tr("The wallet will avoid paying less than the minimum relay fee.")));
        }
        return true;
    }

    const ArgsManager& m_args;
    // Null when the wallet runs without a node. Each use must test it first.
    interfaces::Chain* m_chain;
    std::vector<bilingual_str>& m_warnings;
    // Holds the defaults until an option replaces them; several reads pass the present value as
    // their fallback.
    WalletSettings m_settings;
    bilingual_str m_error;
};

} // namespace

util::Outcome<WalletSettings> ReadWalletSettings(const ArgsManager& args, interfaces::Chain* chain,
                                                 std::vector<bilingual_str>& warnings)
{
    return SettingsReader{args, chain, warnings}.Read();
}

} // namespace wallet
