// What a program can build around a node.
#pragma once

#include "common/handler.h"
#include "interfaces/chain_interface.h"
#include "node/mining_interface.h"
#include "node/node_interface.h"

#include <memory>

namespace node {
struct NodeContext;
} // namespace node

namespace interfaces {

// Each operation gives null where the program has no such part.
class Init
{
public:
    virtual ~Init() = default;

    virtual std::unique_ptr<Node> makeNodeObject() { return nullptr; }
    virtual std::unique_ptr<Chain> makeChainObject() { return nullptr; }
    virtual std::unique_ptr<Mining> makeMiningObject() { return nullptr; }
    virtual std::unique_ptr<Echo> makeEchoObject() { return nullptr; }
};

} // namespace interfaces

// Prepares the node for its start; it must outlive the object.
std::unique_ptr<interfaces::Init> MakeNodeInit(node::NodeContext& node);
// The same for the graphical program; the object owns its node.
std::unique_ptr<interfaces::Init> MakeGuiInit();
