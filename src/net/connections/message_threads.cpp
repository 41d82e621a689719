// The thread that gives every peer its turn with the message processor, and the one that awaits I2P peers.
#include "net/connections/connection_manager.h"

#include "net/local_addresses.h"

using namespace std::chrono_literals;

void CConnman::ThreadMessageHandler()
{
    const UniqueLock processing_lock{MessageProcessingMutex};
    while (!m_msgproc_interrupt) {
        bool more_work = false;
        {
            NodeListSnapshot snapshot{*this};
            // Nobody is always the first.
            FastRandomGenerator random;
            Shuffle(snapshot.Nodes().begin(), snapshot.Nodes().end(), random);
            for (CNode* node : snapshot.Nodes()) {
                if (node->IsDisconnecting()) continue;
                const bool node_has_more_work = m_msgproc->ProcessMessages(*node, m_msgproc_interrupt);
                more_work |= node_has_more_work && !node->m_pause_send;
                if (m_msgproc_interrupt) return;
                m_msgproc->SendMessages(*node);
                if (m_msgproc_interrupt) return;
            }
        }
        UniqueLock lock{m_msgproc_mutex};
        if (!more_work) {
            m_msgproc_cond.wait_for(lock, 100ms, [this]() REQUIRES(m_msgproc_mutex) {
                return m_msgproc_wake || m_msgproc_interrupt;
            });
        }
        m_msgproc_wake = false;
    }
}

void CConnman::WakeMessageHandler()
{
    {
        const UniqueLock lock{m_msgproc_mutex};
        m_msgproc_wake = true;
    }
    m_msgproc_cond.notify_one();
}

void CConnman::ThreadI2PAccept()
{
    bool advertising = false;
    I2PConnection connection;
    while (AwaitI2PConnection(connection, advertising)) {
        CreateNodeFromAcceptedSocket(std::move(connection.sock), NetPermissionFlags::None, connection.me,
                                     connection.peer);
    }
}

bool CConnman::AwaitI2PConnection(I2PConnection& connection, bool& advertising)
{
    constexpr std::chrono::seconds MAX_PAUSE{300};
    std::chrono::seconds pause{1};
    while (!m_interrupt_net) {
        if (m_i2p_session->Listen(connection)) {
            if (!advertising) {
                AddLocal(connection.me, LOCAL_MANUAL);
                advertising = true;
            }
            if (m_i2p_session->Accept(connection)) return true;
        } else if (advertising && connection.me.IsValid()) {
            RemoveLocal(connection.me);
            advertising = false;
        }
        if (!m_interrupt_net.SleepFor(pause)) return false;
        if (pause < MAX_PAUSE) pause += 1s;
    }
    return false;
}
