/*
 * Exercises the operations on multisig vaults that the wallet offers to its user: making signers
 * and vaults, listing vaults with their coins, and moving a vault to another wallet through a
 * file. Most tests create signers in the wallet, combine their addresses into a vault and fund its
 * script through the test chain. They then compare the listings with amounts that can be worked
 * out by hand. The last two go through the wallet handle and check when an output counts as the
 * wallet's own, as watched or as locked.
 */
#include "wallet/interface/vault_operations.h"

#include "address/address_text.h"
#include "script/p2qr_scripts.h"
#include "test/support/temporary_directory.h"
#include "test/unit/wallet/spend/spending_wallet.h"
#include "wallet/interface/wallet_handle.h"

namespace wallet {
namespace {

class VaultOperationsTest : public SpendingTest
{
protected:
    std::string NewSigner() { return NewP2QRSignerAddress(*wallet, "signer")->native_address; }
    std::string ErrorOfVault(uint32_t required, const std::vector<std::string>& signers)
    {
        // Gives "" when the vault is accepted, and the vault then really is in the wallet.
        return OutcomeErrorText(CreateP2QRMultisigVault(*wallet, required, signers, "", false)).untranslated;
    }
    static CScript ScriptOf(const interfaces::P2QRVaultInfo& vault)
    {
        return ScriptForDestination(ParseAddress(vault.address));
    }
};

TEST_F(VaultOperationsTest, ASignerHasTwoAddressesAndAKey)
{
    const auto signer = NewP2QRSignerAddress(*wallet, "me");
    ASSERT_TRUE(signer);
    // Two hex digits for each byte: a public key of 2,592 bytes.
    EXPECT_EQ(signer->pubkey_hex.size(), 5'184);
    EXPECT_EQ(wallet->LookupAddressBookEntry(ParseAddress(signer->native_address))->label, "me");
    // Only the native address gets a label. The wrapped one has no entry in the address book, yet
    // coins sent to it still belong to the wallet.
    EXPECT_FALSE(wallet->LookupAddressBookEntry(ParseAddress(signer->wrapped_address)));
    EXPECT_EQ(wallet->IsMineDestination(ParseAddress(signer->wrapped_address)), ISMINE_SPENDABLE);
}

TEST_F(VaultOperationsTest, TheOrderOfSignersDoesNotMatter)
{
    std::vector<std::string> signers{NewSigner(), NewSigner()};
    const auto vault = CreateP2QRMultisigVault(*wallet, 2, signers, "", false);
    std::swap(signers[0], signers[1]);
    // The last argument asks for the wrapped form too, which must not change the native address.
    // Without it the wrapped address stays empty.
    const auto same = CreateP2QRMultisigVault(*wallet, 2, signers, "", true);
    ASSERT_TRUE(vault && same);
    EXPECT_EQ(vault->address, same->address);
    EXPECT_EQ(vault->signer_addresses, same->signer_addresses);
    EXPECT_EQ(vault->wrapped_address, "");
    // The 20 is the length in hex of the 32-byte program that follows.
    EXPECT_EQ(same->redeem_script_hex, "5020" + vault->program_hex);
    // 46 digits are the 23 bytes of a P2SH script: two before the hash, 20 for the hash and one
    // after it.
    EXPECT_EQ(same->wrapped_script_pubkey_hex.size(), 46);
}

TEST_F(VaultOperationsTest, VaultsThatNobodyCouldSpendFromAreRefused)
{
    const std::string signer = NewSigner();
    EXPECT_EQ(ErrorOfVault(0, {signer}), "nrequired must be between 1 and 65535");
    EXPECT_EQ(ErrorOfVault(65'536, {signer}), "nrequired must be between 1 and 65535");
    EXPECT_EQ(ErrorOfVault(1, {}), "P2QR multisig signer addresses must not be empty");
    // These 1,025 addresses are all empty, yet the complaint is about their number: the count is
    // checked before any address is parsed.
    EXPECT_EQ(ErrorOfVault(1, std::vector<std::string>(1'025)),
              "too many signer addresses: got 1025, maximum is 1024");
    EXPECT_EQ(ErrorOfVault(1, {signer, ""}), "invalid P2QR multisig signer address");
    // A time-locked address is valid and belongs to the wallet, but it cannot be a signer.
    EXPECT_EQ(ErrorOfVault(1, {DestinationToAddress(*wallet->GetNewP2QRTimeLockDestination(false, 5, ""))}),
              "invalid P2QR multisig signer address");
    EXPECT_EQ(ErrorOfVault(2, {signer}), "invalid P2QR multisig signer address policy: "
                                         "p2qr-multisig-required-greater-than-total");
    // Sorting the signers puts equal ones side by side, and a strict order does not allow that, so
    // duplicates are refused rather than dropped.
    EXPECT_EQ(ErrorOfVault(1, {signer, signer}), "invalid P2QR multisig signer address policy: "
                                                 "p2qr-multisig-signer-programs-not-strictly-sorted");
    const auto vault = CreateP2QRMultisigVault(*wallet, 1, {signer, NewSigner()}, "", false);
    // Two of two would need a signature from the inner vault. With one of two the plain signer is
    // enough, so the same pair is accepted below.
    EXPECT_EQ(ErrorOfVault(2, {signer, vault->address}),
              "Invalid QUORVANE_P2QR multisig policy: vaults cannot sign for a vault");
    EXPECT_EQ(ErrorOfVault(1, {signer, vault->address}), "");
}

TEST_F(VaultOperationsTest, VaultsAndTheirCoinsAreListedTheRichestFirst)
{
    EXPECT_TRUE(ListVaults(*wallet).empty());
    const auto empty = CreateP2QRMultisigVault(*wallet, 1, {NewSigner()}, "empty", false);
    const auto rich = CreateP2QRMultisigVault(*wallet, 1, {NewSigner(), NewSigner()}, "rich", true);
    AddCoin(COIN, ScriptOf(*rich));
    AddCoin(2 * COIN, ScriptForDestination(ParseAddress(rich->wrapped_address)));
    // An ordinary coin, which must not turn up among the coins of the vaults.
    AddCoin();
    // Somebody's jest, which no payment could spend.
    const P2QRTimeLockDescriptor late{.lock_type = 0, .lock_value = 100'000};
    AddCoin(4 * COIN, GetScriptForP2QRTimeLock(
                          std::get<QuorvaneP2QRDestination>(ParseAddress(rich->address)).program, late));

    const auto coins = ListVaultCoins(*wallet);
    ASSERT_EQ(coins.size(), 2);
    EXPECT_EQ(coins[0].amount, COIN);
    EXPECT_EQ(coins[0].kind, "Native P2QR");
    EXPECT_EQ(coins[1].kind, "Wrapped P2SH");
    // A wrapped coin is listed under the native address of its vault, so both kinds can be matched
    // to one vault.
    EXPECT_EQ(coins[1].address, rich->address);

    const auto vaults = ListVaults(*wallet);
    ASSERT_EQ(vaults.size(), 2);
    EXPECT_EQ(vaults[0].label, "rich");
    // One coin on the native address and two on the wrapped one make three; the four behind the
    // time lock are left out.
    EXPECT_EQ(vaults[0].amount, 3 * COIN);
    EXPECT_EQ(vaults[0].coin_count, 2);
    EXPECT_EQ(vaults[0].kind, "Wrapped P2SH");
    EXPECT_TRUE(vaults[0].signers.at(1).is_local);
    EXPECT_EQ(vaults[1].address, empty->address);

    // A vault that needs one key is spent like any other coin.
    settings.SelectInput({coins[0].txid, coins[0].vout});
    // Without this the wallet could add coins of its own, and the payment would not show that the
    // vault's coin can pay alone.
    settings.m_add_wallet_inputs = false;
    const auto payment = Send({To(payee, COIN / 2)});
    ASSERT_TRUE(payment) << OutcomeErrorText(payment).untranslated;
    Commit(*payment);
    EXPECT_EQ(ListVaults(*wallet)[0].spent_count, 1);

    // A payment to the vault that was given up brings nothing.
    const CAmount amount = ListVaults(*wallet)[0].amount;
    const size_t coin_count = ListVaultCoins(*wallet).size();
    const TransactionRef gift = MakeCoin(5 * COIN, ScriptOf(*rich));
    chain.AddToMempool(gift);
    // An unconfirmed gift counts while it is in the mempool, and the amount has to fall back once
    // it expires.
    EXPECT_EQ(ListVaults(*wallet)[0].amount, amount + 5 * COIN);
    chain.RemoveFromMempool(gift, MemPoolRemovalReason::EXPIRY);
    EXPECT_EQ(ListVaults(*wallet)[0].amount, amount);
    // What was just mined cannot be chosen yet.
    chain.Connect({Coinbase(ScriptOf(*rich))});
    // The new coinbase adds its 50 coins to the amount at once, but the list of coins stays as
    // long as before because it has yet to mature.
    EXPECT_EQ(ListVaults(*wallet)[0].amount, amount + 50 * COIN);
    EXPECT_EQ(ListVaultCoins(*wallet).size(), coin_count);
}

TEST_F(VaultOperationsTest, AVaultMovesToAnotherWalletInAFile)
{
    const auto vault = CreateP2QRMultisigVault(*wallet, 1, {NewSigner(), NewSigner()}, "savings", false);
    const TemporaryDirectory directory;
    const std::string file = directory.Path() / "vault.json";
    const auto exported = ExportVaultBackup(*wallet, vault->address, file);
    ASSERT_TRUE(exported) << OutcomeErrorText(exported).untranslated;
    EXPECT_EQ(OutcomeErrorText(ExportVaultBackup(*wallet, vault->address, file)),
              (bilingual_str{R"({"code":-8,"message":"Vault backup file already exists"})", ""}));

    CWallet other{&chain, "other", std::make_unique<MemoryDatabase>()};
    other.InitWalletFlags(WALLET_FLAG_DESCRIPTORS);
    const UniqueLock lock{other.m_wallet_mutex};
    // The second import finds the vault already there and has to succeed all the same.
    for (int i = 0; i < 2; ++i) {
        const auto imported = ImportVaultBackup(other, file, "");
        ASSERT_TRUE(imported) << OutcomeErrorText(imported).untranslated;
    }
    // The other wallet made no signers itself, so both of these can only have come from the file.
    EXPECT_EQ(other.GetP2QRSpendInfo(ScriptOf(*vault))->own_signers, 2);
    // The import was given no label, so the vault is named after the first 12 hex digits of its
    // program; "savings" is not used.
    EXPECT_EQ(ListVaults(other).at(0).label, "Quorvane Vault " + vault->program_hex.substr(0, 12));
}

TEST_F(VaultOperationsTest, WhatOthersCouldTakeIsNoOwnOutput)
{
    const uint256 own = wallet->GetNewP2QRDestination("")->program;
    const uint256 second = wallet->GetNewP2QRDestination("")->program;
    const uint256 stranger;
    WalletContext context;
    const auto handle = NewWalletHandle(context, wallet);
    const auto is_mine = [&](const uint256& program) {
        return handle->outputIsMine({COIN, GetScriptForP2QR(program)}) != ISMINE_NO;
    };
    EXPECT_TRUE(is_mine(own));
    // An output is the wallet's own when it holds enough keys and the others do not. Here it holds
    // two of the two needed, and the stranger only one. In the second vault the wallet has one key
    // but needs two. In the third one key is enough, but the stranger has one as well.
    EXPECT_TRUE(is_mine(*wallet->AddP2QRMultisig(2, {own, second, stranger}, "")));
    EXPECT_FALSE(is_mine(*wallet->AddP2QRMultisig(2, {own, stranger}, "")));
    EXPECT_FALSE(is_mine(*wallet->AddP2QRMultisig(1, {own, stranger}, "")));
}

TEST_F(VaultOperationsTest, RecordsJudgeMoneyAsTheBalancesDo)
{
    const uint256 own = wallet->GetNewP2QRDestination("")->program;
    const uint256 vault = *wallet->AddP2QRMultisig(2, {own, uint256{}}, "");
    const auto locked = wallet->GetNewP2QRTimeLockDestination(/*by_time=*/false, /*lock_value=*/500'000, "");
    WalletContext context;
    const auto handle = NewWalletHandle(context, wallet);
    // The ownership and the lock are judged apart: the time-locked coin is spendable by its keys
    // and still marked as locked, since the test chain is far below block 500,000.
    const struct {
        CScript script;
        IsMineResult ownership;
        bool is_locked;
    } cases[]{{GetScriptForP2QR(own), ISMINE_SPENDABLE, false},
              {GetScriptForP2QR(vault), ISMINE_WATCHED, false},
              {ScriptForDestination(*locked), ISMINE_SPENDABLE, true}};
    for (const auto& [script, ownership, is_locked] : cases) {
        const COutPoint coin = AddCoin(COIN, script);
        const interfaces::WalletTxRecord received = handle->getWalletTx(coin.hash);
        EXPECT_EQ(received.txout_is_mine, std::vector{ownership});
        EXPECT_EQ(received.txout_is_locked, std::vector{is_locked});

        // The payment carries no signature and goes straight into a block, so that even the
        // watched and the locked coin can be spent here.
        CMutableTransaction payment;
        payment.vin.emplace_back(coin);
        payment.vout.emplace_back(COIN, payee);
        const TransactionRef spender = MakeTransactionRef(std::move(payment));
        chain.Connect({spender});
        const interfaces::WalletTxRecord sent = handle->getWalletTx(spender->GetHash());
        // The input is judged like the coin it spends, also after that coin is gone.
        EXPECT_EQ(sent.txin_is_mine, std::vector{ownership});
        EXPECT_EQ(sent.txin_amount, std::vector{COIN});
    }
}

} // namespace
} // namespace wallet
