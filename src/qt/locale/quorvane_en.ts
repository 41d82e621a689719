<?xml version="1.0" encoding="utf-8"?>
<!DOCTYPE TS>
<TS version="2.1" language="en">
<context>
    <name>PaymentQuestion</name>
    <message numerus="yes">
        <source>%n byte(s)</source>
        <translation>
            <numerusform>%n byte</numerusform>
            <numerusform>%n bytes</numerusform>
        </translation>
    </message>
</context>
<context>
    <name>QObject</name>
    <message numerus="yes">
        <source>%n week(s)</source>
        <translation>
            <numerusform>%n week</numerusform>
            <numerusform>%n weeks</numerusform>
        </translation>
    </message>
    <message numerus="yes">
        <source>%n second(s)</source>
        <translation>
            <numerusform>%n second</numerusform>
            <numerusform>%n seconds</numerusform>
        </translation>
    </message>
    <message numerus="yes">
        <source>%n minute(s)</source>
        <translation>
            <numerusform>%n minute</numerusform>
            <numerusform>%n minutes</numerusform>
        </translation>
    </message>
    <message numerus="yes">
        <source>%n hour(s)</source>
        <translation>
            <numerusform>%n hour</numerusform>
            <numerusform>%n hours</numerusform>
        </translation>
    </message>
    <message numerus="yes">
        <source>%n day(s)</source>
        <translation>
            <numerusform>%n day</numerusform>
            <numerusform>%n days</numerusform>
        </translation>
    </message>
    <message numerus="yes">
        <source>%n year(s)</source>
        <translation>
            <numerusform>%n year</numerusform>
            <numerusform>%n years</numerusform>
        </translation>
    </message>
</context>
<context>
    <name>QuorvaneGUI</name>
    <message numerus="yes">
        <source>%n active connection(s) to Quorvane network.</source>
        <translation>
            <numerusform>%n active connection to Quorvane network.</numerusform>
            <numerusform>%n active connections to Quorvane network.</numerusform>
        </translation>
    </message>
    <message numerus="yes">
        <source>Processed %n block(s) of transaction history.</source>
        <translation>
            <numerusform>Processed %n block of transaction history.</numerusform>
            <numerusform>Processed %n blocks of transaction history.</numerusform>
        </translation>
    </message>
</context>
<context>
    <name>Intro</name>
    <message numerus="yes">
        <source>(sufficient to restore backups %n day(s) old)</source>
        <translation>
            <numerusform>(sufficient to restore backups %n day old)</numerusform>
            <numerusform>(sufficient to restore backups %n days old)</numerusform>
        </translation>
    </message>
</context>
<context>
    <name>RPCConsole</name>
    <message numerus="yes">
        <source>%n peers selected</source>
        <translation>
            <numerusform>%n peers selected</numerusform>
            <numerusform>%n peers selected</numerusform>
        </translation>
    </message>
    <message numerus="yes">
        <source>Ban %n peer(s)? The node will neither connect to them nor accept them until then.</source>
        <translation>
            <numerusform>Ban %n peer? The node will neither connect to them nor accept them until then.</numerusform>
            <numerusform>Ban %n peers? The node will neither connect to them nor accept them until then.</numerusform>
        </translation>
    </message>
</context>
<context>
    <name>ReceiveCoinsDialog</name>
    <message numerus="yes">
        <source>Remove %n request(s) from the list? The addresses keep working, and payments to them still arrive.</source>
        <translation>
            <numerusform>Remove %n request from the list? The addresses keep working, and payments to them still arrive.</numerusform>
            <numerusform>Remove %n requests from the list? The addresses keep working, and payments to them still arrive.</numerusform>
        </translation>
    </message>
</context>
<context>
    <name>SendCoinsDialog</name>
    <message numerus="yes">
        <source>%1 (%n block(s))</source>
        <translation>
            <numerusform>%1 (%n block)</numerusform>
            <numerusform>%1 (%n blocks)</numerusform>
        </translation>
    </message>
    <message numerus="yes">
        <source>About %n block(s) until the first confirmation.</source>
        <translation>
            <numerusform>About %n block until the first confirmation.</numerusform>
            <numerusform>About %n blocks until the first confirmation.</numerusform>
        </translation>
    </message>
</context>
<context>
    <name>TransactionDescription</name>
    <message numerus="yes">
        <source>Mined coins can be spent after 100 more blocks. %n block(s) to go.</source>
        <translation>
            <numerusform>Mined coins can be spent after 100 more blocks. %n block to go.</numerusform>
            <numerusform>Mined coins can be spent after 100 more blocks. %n blocks to go.</numerusform>
        </translation>
    </message>
    <message numerus="yes">
        <source>replaced: another transaction has spent the same coins (%n confirmation(s))</source>
        <translation>
            <numerusform>replaced: another transaction has spent the same coins (%n confirmation)</numerusform>
            <numerusform>replaced: another transaction has spent the same coins (%n confirmations)</numerusform>
        </translation>
    </message>
    <message numerus="yes">
        <source>%n confirmation(s)</source>
        <translation>
            <numerusform>%n confirmation</numerusform>
            <numerusform>%n confirmations</numerusform>
        </translation>
    </message>
    <message numerus="yes">
        <source>%n byte(s)</source>
        <translation>
            <numerusform>%n byte</numerusform>
            <numerusform>%n bytes</numerusform>
        </translation>
    </message>
</context>
<context>
    <name>TransactionTableModel</name>
    <message numerus="yes">
        <source>Mined; can be spent in %n block(s)</source>
        <translation>
            <numerusform>Mined; can be spent in %n block</numerusform>
            <numerusform>Mined; can be spent in %n blocks</numerusform>
        </translation>
    </message>
    <message numerus="yes">
        <source>%n confirmation(s)</source>
        <translation>
            <numerusform>%n confirmation</numerusform>
            <numerusform>%n confirmations</numerusform>
        </translation>
    </message>
</context>
<context>
    <name>WalletController</name>
    <message numerus="yes">
        <source>Close all %n wallet(s)?</source>
        <translation>
            <numerusform>Close all %n wallet?</numerusform>
            <numerusform>Close all %n wallets?</numerusform>
        </translation>
    </message>
</context>
<context>
    <name>WalletView</name>
    <message numerus="yes">
        <source>%n new payments</source>
        <translation>
            <numerusform>%n new payments</numerusform>
            <numerusform>%n new payments</numerusform>
        </translation>
    </message>
</context>
</TS>
