<?xml version="1.0" encoding="utf-8"?>
<!DOCTYPE TS>
<TS version="2.1" language="en">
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
    <name>TransactionDescription</name>
    <message numerus="yes">
        <source>%n confirmation(s)</source>
        <translation>
            <numerusform>%n confirmation</numerusform>
            <numerusform>%n confirmations</numerusform>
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
        <source>Mined coins can be spent after 100 more blocks. %n block(s) to go.</source>
        <translation>
            <numerusform>Mined coins can be spent after 100 more blocks. %n block to go.</numerusform>
            <numerusform>Mined coins can be spent after 100 more blocks. %n blocks to go.</numerusform>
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
</TS>
