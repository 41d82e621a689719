#pragma once

#include "json/univalue.h"

class CTxMemPool;

UniValue MempoolInfoToJSON(const CTxMemPool& mempool);
// The ids of all transactions, with `verbose` all that is known of them. Throws an error object when the
// sequence number is wanted too.
UniValue MempoolToJSON(const CTxMemPool& mempool, bool verbose, bool include_sequence = false);
