// Keeps the listening port open on the gateway (-natpmp).
#pragma once

// Starts the thread that does it, or asks it to end. Not from several threads at once.
void EnablePortMapping(bool enable);
// Asks the thread to end. Mappings are left to expire.
void InterruptPortMapping();
// Waits for the end, which takes seconds while the gateway is silent.
void StopPortMapping();
