// The files that keep the addresses of peers across restarts: peers.dat and anchors.dat.
#pragma once

#include "net/addrman/addrman.h"
#include "net/peer_address.h"
#include "util/outcome.h"

#include <exception>
#include <filesystem>
#include <memory>
#include <vector>

class ArgsManager;
class NetGroupManager;

// The file is not there, or cannot be opened.
class DbNotFoundError : public std::exception
{
};

// Creates the address manager with what peers.dat holds. A missing file, or one of a newer format, is made
// anew; any other that cannot be read is an error for the user.
util::Outcome<std::unique_ptr<AddrMan>> LoadAddrman(const NetGroupManager& netgroupman,
                                                    const ArgsManager& args);
// A failure is logged and leaves the old file as it was.
bool DumpPeerAddresses(const std::filesystem::path& data_directory, const AddrMan& addrman);

// The peers to connect to first after a restart. Reading deletes the file, whatever it holds.
void DumpAnchors(const std::filesystem::path& path, const std::vector<CAddress>& anchors);
std::vector<CAddress> ReadAnchors(const std::filesystem::path& path);
