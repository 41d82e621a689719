#pragma once

#include "util/outcome.h"

class ArgsManager;

// The logging options, and the log's start with them. In the order in which a node calls these:
void RegisterLoggingOptions(ArgsManager& args);
// Outputs and appearance.
void ApplyLoggingOptions(const ArgsManager& args);
void LogPackageVersion();
// -debug and -debugexclude. What stands before a bad value stays in force, here and below.
util::Outcome<void> ApplyDebugCategoryOptions(const ArgsManager& args);
util::Outcome<void> ApplyLogLevelOptions(const ArgsManager& args);
// Opens the debug log and writes how the node was started. False, and reported, when it cannot be opened.
bool StartLogging(const ArgsManager& args);
