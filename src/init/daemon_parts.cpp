/*
 * Gives the daemon one object that makes its node, chain, mining and echo interfaces, the first
 * three on the caller's NodeContext.
 */
#include "init/shutdown.h"
#include "node/interface_makers.h"
#include "node/node_context.h"
#include "node/program_parts.h"

namespace {

// What the daemon can build: everything but a window.
class QuorvanedInit : public interfaces::Init
{
public:
    explicit QuorvanedInit(node::NodeContext& node) : m_node{node}
    {
        InitContext(node);
        // The node gets a plain pointer back, so this object must live as long as node.init is
        // used.
        node.init = this;
    }

    std::unique_ptr<interfaces::Node> makeNodeObject() override { return MakeNode(m_node); }
    std::unique_ptr<interfaces::Chain> makeChainObject() override { return MakeChain(m_node); }
    std::unique_ptr<interfaces::Mining> makeMiningObject() override { return MakeMining(m_node); }
    std::unique_ptr<interfaces::Echo> makeEchoObject() override { return common::NewEcho(); }

private:
    // Not owned: the node has to outlive this object.
    node::NodeContext& m_node;
};

} // namespace

std::unique_ptr<interfaces::Init> MakeNodeInit(node::NodeContext& node)
{
    return std::make_unique<QuorvanedInit>(node);
}
