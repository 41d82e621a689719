#pragma once

class ArgsManager;

// Sets what the user left open as the other options want it; each change is logged.
void InitParameterInteraction(ArgsManager& args);
