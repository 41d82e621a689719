/*
 * Encrypts a wallet and follows how walletpassphrase opens it for a time and how it gets locked
 * again. The relocking task is not waited for: the simulated chain keeps it in chain.waiting under
 * a timer name, and a test runs it when it wants. m_relock_time holds the end of the unlocked time
 * and is 0 while the wallet is locked.
 */
#include "test/unit/wallet/rpc/wallet_method_test.h"
#include "util/clock.h"

#include <set>
#include <thread>

namespace wallet {
namespace {

constexpr const char* TIMER = "lockwallet(test)";
constexpr const char* RETRY_TIMER = "lockwallet again(test)";

class EncryptedWallet : public WalletMethodTest
{
protected:
    // Encryption leaves the wallet locked, and the tests of this fixture start from there.
    EncryptedWallet() { Call(encryptwallet(), R"(["p"])"); }

    // Throws if no timer of that name was set, which fails the test.
    void RunTimer(const char* name) { chain.waiting.at(name)(); }
};

TEST_F(EncryptedWallet, UnlocksUntilItsTimeIsOver)
{
    EXPECT_TRUE(wallet->IsKeysLocked());
    EXPECT_EQ(CallText(walletpassphrase(), R"(["p",60])"), "null");
    EXPECT_FALSE(wallet->IsKeysLocked());
    RunTimer(TIMER);
    EXPECT_TRUE(wallet->IsKeysLocked());
    EXPECT_EQ(wallet->m_relock_time, 0);
}

TEST_F(EncryptedWallet, StaysUnlockedWhenALaterCallGaveItMoreTime)
{
    Call(walletpassphrase(), R"(["p",1])");
    // Copied, because the second call puts its own task under the same name. The old task must see
    // that the end has moved and leave the wallet open.
    const std::function<void()> first = chain.waiting.at(TIMER);
    Call(walletpassphrase(), R"(["p",60])");
    first();
    EXPECT_FALSE(wallet->IsKeysLocked());
    EXPECT_EQ(CallText(walletlock()), "null");
    EXPECT_TRUE(wallet->IsKeysLocked());
}

// The task runs on the thread that answers the server's clients.
TEST_F(EncryptedWallet, IsLockedLaterWhenSomebodyHoldsIt)
{
    Call(walletpassphrase(), R"(["p",1])");
    const std::function<void()> relock = chain.waiting.at(TIMER);
    for (RecursiveMutex* mutex : {&wallet->m_relock_mutex, &wallet->m_wallet_mutex}) {
        const UniqueLock busy{*mutex};
        // The mutexes are recursive, so this thread could enter them again; another thread finds
        // them busy. That join returns shows that the task does not wait for the mutex but sets a
        // retry timer.
        std::thread{relock}.join();
        EXPECT_TRUE(chain.waiting.contains(RETRY_TIMER));
    }
    EXPECT_FALSE(wallet->IsKeysLocked());
    RunTimer(RETRY_TIMER);
    EXPECT_TRUE(wallet->IsKeysLocked());
}

// However long somebody keeps it busy.
TEST_F(EncryptedWallet, GivesNobodyItsKeysAfterItsTime)
{
    Call(walletpassphrase(), R"(["p",60])");
    // Write keeps the quotes, so the text goes into the parameters as it is. It is fetched first,
    // while the wallet is open.
    const std::string address = Call(getnewaddress()).Write();
    SetMockTime(wallet->m_relock_time); // unlocked late in a second, it has a part of this one left
    EXPECT_EQ(CallText(dumpquorvanep2qrseed(), "[" + address + "]").substr(0, 1), "{");
    // One second past the end the keys are refused although the timer has not run and the wallet
    // still counts as unlocked.
    SetMockTime(wallet->m_relock_time + 1);
    EXPECT_FALSE(wallet->IsKeysLocked());
    EXPECT_TRUE(CallError(dumpquorvanep2qrseed(), "[" + address + "]").starts_with("-13 "));
    // Gives the real clock back to the tests that follow.
    SetMockTime(0);
}

TEST_F(EncryptedWallet, IsLockedAgainWhenNothingElseWouldDoIt)
{
    // Without a timer nothing would ever end the unlocked time, so the call has to fail and undo
    // the unlocking.
    chain.has_timers = false;
    EXPECT_TRUE(CallError(walletpassphrase(), R"(["p",60])").starts_with("-32603 "));
    EXPECT_TRUE(wallet->IsKeysLocked());
    EXPECT_EQ(wallet->m_relock_time, 0);
}

TEST_F(EncryptedWallet, SaysThatItIsLockedBeforeItsTime)
{
    Call(walletpassphrase(), R"(["p",60])");
    EXPECT_GT(Call(getwalletinfo())["unlocked_until"].get_int<int64_t>(), 0);
    CallError(walletpassphrasechange(), R"(["wrong","r"])"); // locks it
    EXPECT_EQ(Call(getwalletinfo())["unlocked_until"].get_int<int64_t>(), 0);
}

TEST_F(EncryptedWallet, ChangesItsPassphrase)
{
    // Makes storing the new passphrase fail. The wallet must keep the old one, which the
    // successful change below proves by using it.
    store->FailWrite(1);
    EXPECT_EQ(CallError(walletpassphrasechange(), R"(["p","q"])"),
              "-4 The new passphrase could not be stored; the old one still holds. Is the disk full?");
    EXPECT_TRUE(wallet->IsKeysLocked());
    // The passphrase has a null character inside and must be taken whole, not cut there.
    EXPECT_EQ(CallText(walletpassphrasechange(), R"(["p","new\u0000one"])"), "null");
    EXPECT_EQ(CallText(walletpassphrase(), R"(["new\u0000one",5])"), "null");
}

TEST_F(EncryptedWallet, RefusesWrongCalls)
{
    const std::string wrong = "-14 Error: The wallet passphrase entered was incorrect.";
    EXPECT_EQ(CallError(walletpassphrase(), R"(["q",60])"), wrong);
    EXPECT_EQ(CallError(walletpassphrasechange(), R"(["q","r"])"), wrong);
    EXPECT_TRUE(CallError(walletpassphrase(), R"(["p\u0000",60])").find("null character") !=
                std::string::npos);
    // An empty passphrase comes with a negative time here, which shows that the time is checked
    // first.
    EXPECT_EQ(CallError(walletpassphrase(), R"(["",-1])"), "-8 Timeout cannot be negative.");
    EXPECT_EQ(CallError(walletpassphrase(), R"(["",1])"), "-8 passphrase cannot be empty");
    EXPECT_EQ(CallError(encryptwallet(), R"(["p"])"),
              "-15 Error: running with an encrypted wallet, but encryptwallet was called.");
    EXPECT_TRUE(wallet->IsKeysLocked());

    // Imitates a running rescan that needs the keys.
    wallet->Scan().with_passphrase = true;
    EXPECT_EQ(CallError(walletlock(), "[]"),
              "-4 Error: the wallet is currently being used to rescan the blockchain for related "
              "transactions. Please call `abortrescan` before locking the wallet.");
}

TEST_F(WalletMethodTest, OneOfTwoEncryptionsIsRefused)
{
    const auto encrypt = [this](const char* params) {
        return CallError(encryptwallet(), params).substr(0, 8);
    };
    std::string first;
    std::thread other{[&] { first = encrypt(R"(["one"])"); }};
    const std::string second = encrypt(R"(["two"])");
    other.join();
    // Either thread may win, so the set ignores which one did. The cut to 8 characters leaves "no
    // error" whole and shortens the refusal to "-15 Erro".
    EXPECT_EQ((std::set{first, second}), (std::set<std::string>{"-15 Erro", "no error"}));
}

} // namespace
} // namespace wallet
