// Keeps the listening port open on the gateway (-natpmp).
#pragma once

// Starts the thread that does it, or ends it. Not from several threads at once.
void EnablePortMapping(bool enable);
// Asks the thread to end; StopPortMapping() waits for that. Mappings are left to expire.
void InterruptPortMapping();
void StopPortMapping();
