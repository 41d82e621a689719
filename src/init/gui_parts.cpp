#include "init/shutdown.h"
#include "node/interface_makers.h"
#include "node/node_context.h"
#include "node/program_parts.h"

namespace {

// What the graphical program can build. It brings its node along, which so outlives all windows.
class QuorvaneQtInit : public interfaces::Init
{
public:
    QuorvaneQtInit()
    {
        InitContext(m_node);
        m_node.init = this;
    }

    std::unique_ptr<interfaces::Node> makeNodeObject() override { return MakeNode(m_node); }
    std::unique_ptr<interfaces::Chain> makeChainObject() override { return MakeChain(m_node); }
    std::unique_ptr<interfaces::Mining> makeMiningObject() override { return MakeMining(m_node); }
    std::unique_ptr<interfaces::Echo> makeEchoObject() override { return common::NewEcho(); }

private:
    node::NodeContext m_node;
};

} // namespace

std::unique_ptr<interfaces::Init> MakeGuiInit() { return std::make_unique<QuorvaneQtInit>(); }
