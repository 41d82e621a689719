#pragma once

#include "primitives/transaction.h"

#include <span>
#include <string>

class ArgsManager;

void RegisterEditorOptions(ArgsManager& args);

// Runs commands such as "in=TXID:0" on the transaction, in their order. Throws std::runtime_error with the
// text for the user at the first that fails.
void RunEditCommands(CMutableTransaction& tx, std::span<const char* const> commands);

// Reads a transaction from its hexadecimal text, or from standard input when the text is "-".
CMutableTransaction ReadEditedTransaction(const std::string& text);
