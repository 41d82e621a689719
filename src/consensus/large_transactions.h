#pragma once

class CCoinsViewCache;
class CTransaction;

// Each ordinary signature may hash the whole transaction again, those of P2QR share their hashes: a large
// transaction spends P2QR coins alone. The view holds every coin that it spends.
bool IsTooLargeForItsInputs(const CTransaction& tx, const CCoinsViewCache& coins, bool zeip3_active);
