// When the P2QR keys of a wallet's file were made.
#pragma once

#include <cstdint>
#include <string_view>

namespace wallet {

class WalletDatabase;

// The type of a record in files whose keys were made at their stored times. Imported ones have the time 0
// there.
inline constexpr std::string_view P2QR_TIMES{"quorvanep2qrtimes"};

// Seconds since 1970: nobody has paid to these keys before. 0 when that is not known, as with imported keys,
// and with vaults, which their other signers may have used.
int64_t OldestP2QRKeyTime(WalletDatabase& database);

} // namespace wallet
