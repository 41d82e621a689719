/*
 * Reads payment links into a recipient, writes recipients as links, and checks that texts survive
 * the way there and back. The reading test is a table in which a refused link must leave the
 * recipient as it was. The writing test compares exact strings, so parameter order, number format
 * and percent encoding are all fixed by it.
 */
#include "kernel/chain_selection.h"
#include "qt/support/payment_uri.h"

#include <string>

#include <gtest/gtest.h>

namespace {

class PaymentUri : public ::testing::Test
{
protected:
    PaymentUri() { SelectChainParams(ChainType::MAIN); }
};

TEST_F(PaymentUri, IsReadByItsRules)
{
    // The defaults match a fresh recipient, so a refused link needs just its text and false.
    struct Case {
        const char* uri;
        bool valid;
        const char* address{""};
        CAmount amount{0};
        const char* label{""};
        const char* message{""};
    };
    // The scheme ignores case, but parameter names do not: Label is skipped as unknown. An unknown
    // name is ignored unless it starts with req-, which refuses the link. An empty second amount
    // does not replace the first. After two slashes the text is no longer taken as the address,
    // yet the link is valid. The address itself is not checked here, as ADDR passes.
    const Case cases[]{
        {"quorvane:ADDR", true, "ADDR"},
        {"QUORVANE:ADDR/", true, "ADDR"},
        {"quorvane:ADDR?amount=1.5&label=Shop%20A", true, "ADDR", 150'000'000, "Shop A"},
        {"quorvane:ADDR?amount=2&amount=", true, "ADDR", 200'000'000},
        {"quorvane:ADDR?req-message=hi&somethingelse=x", true, "ADDR", 0, "", "hi"},
        {"quorvane:ADDR?req-label=a&Label=b", true, "ADDR", 0, "a"},
        {"quorvane:ADDR?amount=231000000", true, "ADDR", MAX_MONEY_AMOUNT},
        {"quorvane:ADDR?amount=231000001", false},
        {"quorvane:ADDR?amount=-1", false},
        {"quorvane:ADDR?amount=1.123456789", false},
        {"quorvane:ADDR?amount=abc", false},
        {"quorvane:ADDR?label=x&req-somethingelse=x", false},
        {"other:ADDR", false},
        {"no link at all", false},
        {"quorvane://ADDR", true},
    };
    for (const Case& c : cases) {
        SendCoinsRecipient recipient;
        // A marker that shows whether a refused link wrote to the recipient.
        recipient.address = "untouched";
        EXPECT_EQ(GUIUtil::ParsePaymentURI(QString{c.uri}, &recipient), c.valid) << c.uri;
        EXPECT_EQ(recipient.address.toStdString(), c.valid ? c.address : "untouched") << c.uri;
        EXPECT_EQ(recipient.amount, c.amount) << c.uri;
        EXPECT_EQ(recipient.label.toStdString(), c.label) << c.uri;
        EXPECT_EQ(recipient.message.toStdString(), c.message) << c.uri;
        // The result pointer may be null when just the verdict is wanted.
        EXPECT_EQ(GUIUtil::ParsePaymentURI(QString{c.uri}, nullptr), c.valid);
    }
}

TEST_F(PaymentUri, IsWrittenInAFixedOrder)
{
    SendCoinsRecipient recipient;
    recipient.address = "zeqr1abc";
    EXPECT_EQ(GUIUtil::FormatPaymentURI(recipient).toStdString(), "quorvane:zeqr1abc");
    // This address is written in capitals, whereas the one above keeps its lower case.
    recipient.address = "zemt1qabc";
    recipient.message = "a b";
    EXPECT_EQ(GUIUtil::FormatPaymentURI(recipient).toStdString(), "quorvane:ZEMT1QABC?message=a%20b");
    recipient.amount = 123'450'000'000;
    recipient.label = "ä";
    // The amount leads although it was set after the message. 123,450,000,000 becomes
    // 1234.50000000 without grouping, and the umlaut becomes its two UTF-8 bytes. Empty texts and
    // a zero amount were left out above.
    EXPECT_EQ(GUIUtil::FormatPaymentURI(recipient).toStdString(),
              "quorvane:ZEMT1QABC?amount=1234.50000000&label=%C3%A4&message=a%20b");
}

TEST_F(PaymentUri, KeepsEveryCharacterOfItsTexts)
{
    SendCoinsRecipient recipient;
    recipient.address = "zeqr1abc";
    // Holds the characters that separate parts of a link, and one that takes two UTF-16 units. The
    // message has a literal %25, which must not come back as a bare percent sign.
    recipient.label = QString::fromUtf8("Tea, 50% off + cake/pie: a&b=c #1 \"é\" \U0001f375");
    recipient.message = "100%25 ?\nnext";
    SendCoinsRecipient read;
    ASSERT_TRUE(GUIUtil::ParsePaymentURI(GUIUtil::FormatPaymentURI(recipient), &read));
    EXPECT_EQ(read.label, recipient.label);
    EXPECT_EQ(read.message, recipient.message);
}

} // namespace
