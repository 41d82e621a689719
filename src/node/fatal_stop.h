#pragma once

#include <atomic>
#include <cstdint>
#include <functional>

class NodeWarnings;
struct bilingual_str;

// Records and shows an error that the node cannot recover from, and stops the node with a failure.
//
// Without a request for shutdown the node goes on. The warnings may be null. Any thread may call it, under
// any lock.
void AbortNode(const std::function<bool()>& shutdown_request, std::atomic<int32_t>& exit_status,
               const bilingual_str& message, NodeWarnings* warnings);
