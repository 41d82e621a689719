/*
 * Checks which address getauxblock mines to and when it moves on to another. Called without
 * arguments it hands out a block, whose payout script the simulated miner records; called with a
 * hash and a proof it submits that block. The payout stays the same until a submitted block is
 * accepted, and the wallet must be unlocked for the change to happen.
 */
#include "test/unit/wallet/rpc/wallet_method_test.h"

#include <memory>
#include <stdexcept>
#include <string>

namespace wallet {
namespace {

class MiningWallet : public WalletMethodTest
{
protected:
    std::string MineFor(const CScript& expected)
    {
        const std::string hash = Call(getauxblock())["hash"].get_str();
        EXPECT_EQ(chain.miner.payouts.back(), expected);
        return hash;
    }
    CScript NextPayout()
    {
        Call(getauxblock());
        return chain.miner.payouts.back();
    }
    void Submit(const std::string& hash) { Call(getauxblock(), "[\"" + hash + "\",\"00\"]"); }
};

TEST_F(MiningWallet, MinesToOneAddressUntilABlockIsFound)
{
    const CScript payout = NextPayout();
    {
        const UniqueLock lock{wallet->m_wallet_mutex};
        // The wallet knows how to spend the payout, so it is one of its own.
        EXPECT_TRUE(wallet->GetP2QRSpendInfo(payout));
    }
    chain.miner.accepts = false;
    Submit(MineFor(payout));
    chain.miner.accepts = true;
    Submit(std::string(64, 'f')); // somebody else's
    const std::string found = MineFor(payout);
    Submit(found);
    EXPECT_NE(NextPayout(), payout);
}

TEST_F(MiningWallet, GoesOnWithTheOldAddressWhileItIsLocked)
{
    const CScript payout = NextPayout();
    ASSERT_TRUE(wallet->EncryptWithPassphrase("p"));
    ASSERT_TRUE(wallet->UnlockWithPassphrase("p"));
    Submit(MineFor(payout));
    // The block was accepted while unlocked, yet the old payout goes on. The new address is
    // therefore drawn at the next request and not at submission.
    wallet->LockKeys(); // before anybody asked for the next block
    Submit(MineFor(payout));
    MineFor(payout);
    ASSERT_TRUE(wallet->UnlockWithPassphrase("p"));
    EXPECT_NE(NextPayout(), payout);
}

TEST_F(MiningWallet, NeverMinesForAnotherOfTheSameName)
{
    const CScript payout = NextPayout();
    ASSERT_TRUE(Reload());
    MineFor(payout);
    wallet->DetachFromChain();
    // Same name over an empty store. The remembered payout must not be found by name alone.
    wallet = std::make_shared<CWallet>(&chain, "test",
                                       std::make_unique<MemoryDatabase>(std::make_shared<MemoryStore>()));
    ASSERT_TRUE(Attach());
    EXPECT_NE(NextPayout(), payout);
}

TEST_F(MiningWallet, WantsNoneOrTwoArguments)
{
    // One argument fails the count check. Two pass it and reach the check for private keys.
    EXPECT_THROW(Call(getauxblock(), R"(["00"])"), std::runtime_error);
    wallet->SetWalletFlag(WALLET_FLAG_DISABLE_PRIVATE_KEYS);
    EXPECT_EQ(CallError(getauxblock(), R"(["00","00"])"),
              "-4 Error: Private keys are disabled for this wallet");
}

} // namespace
} // namespace wallet
