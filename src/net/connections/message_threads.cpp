// The thread that gives every peer its turn with the message processor, and the one that awaits I2P peers.
#include "net/connections/connection_manager.h"

#include "net/local_addresses.h"

#include <algorithm>
#include <chrono>
#include <ctime>

#include <sys/resource.h>

using namespace std::chrono_literals;

namespace {

// The time of the thread that uses it. It stands still while the thread waits for a lock or for other
// programs, which is no fault of the peer that it works for, and goes on while it waits for the disk.
class WorkingClock
{
public:
    // `was_idle`: the thread has had nothing to do since the last call.
    std::chrono::microseconds Now(bool was_idle = false)
    {
        const Moment last = m_last;
        m_last.time = std::chrono::steady_clock::now().time_since_epoch();
        std::chrono::nanoseconds passed = m_last.time - last.time;
        if (passed < WORTH_A_LOOK) {
            m_last.processor_time += passed;
        } else {
            rusage usage{};
            getrusage(RUSAGE_THREAD, &usage);
            m_last.disk_reads = usage.ru_inblock;
            timespec processor_time{};
            clock_gettime(CLOCK_THREAD_CPUTIME_ID, &processor_time);
            m_last.processor_time = std::chrono::seconds{processor_time.tv_sec} +
                                    std::chrono::nanoseconds{processor_time.tv_nsec};
            if (!was_idle && m_last.disk_reads == last.disk_reads) {
                passed = std::max(m_last.processor_time - last.processor_time, 0ns);
            }
        }
        m_now += passed;
        return std::chrono::floor<std::chrono::microseconds>(m_now);
    }

private:
    struct Moment {
        std::chrono::nanoseconds time{0};
        std::chrono::nanoseconds processor_time{0};
        long disk_reads{0};
    };
    // Asking the system takes longer than most peers do, and there may be a hundred of them in each round.
    static constexpr std::chrono::microseconds WORTH_A_LOOK{100};

    Moment m_last;
    std::chrono::nanoseconds m_now{0};
};

// Whoever has many small things to say would fall behind those whose messages take long: it may say as many
// as fit into this time. True when there are more.
bool Hear(CNode& node, NetEventsInterface& processor, std::atomic<bool>& interrupt, WorkingClock& clock,
          TurnOrder& turn_order)
{
    std::chrono::microseconds now = clock.Now();
    const std::chrono::microseconds end = now + 1ms;
    while (!node.NextMessageGivesWay()) {
        const std::chrono::microseconds start = now;
        const bool has_more_work = processor.ProcessMessages(node, interrupt);
        now = clock.Now();
        turn_order.NoteMessage(node, now - start, now);
        if (!has_more_work) return false;
        if (interrupt || node.m_pause_send || now >= end) break;
    }
    return true;
}

} // namespace

void CConnman::ThreadMessageHandler()
{
    const UniqueLock processing_lock{MessageProcessingMutex};
    WorkingClock clock;
    while (!m_msgproc_interrupt) {
        bool more_work = false;
        {
            NodeListSnapshot snapshot{*this};
            m_turn_order.BeginRound(snapshot.Nodes(), clock.Now());
            for (CNode* node : snapshot.Nodes()) {
                if (node->IsDisconnecting()) continue;
                if (m_turn_order.MayTakeTurn(*node, /*others_wait=*/more_work, clock.Now())) {
                    const bool node_has_more_work =
                        Hear(*node, *m_msgproc, m_msgproc_interrupt, clock, m_turn_order);
                    more_work |= node_has_more_work && !node->m_pause_send;
                } else {
                    more_work = true;
                }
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
            clock.Now(/*was_idle=*/true);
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
