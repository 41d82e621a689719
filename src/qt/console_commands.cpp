#include "qt/console_commands.h"

bool SplitCommandLine(const std::string&, std::vector<std::string>&, std::string&) { return false; }

std::string FormatCommandResult(const UniValue&) { return {}; }

bool IsSecretCommand(const std::string&) { return false; }

const char* GuiTimerInterface::Name() { return {}; }

std::unique_ptr<RPCTimerBase> GuiTimerInterface::NewTimer(std::function<void()>, int64_t) { return {}; }
