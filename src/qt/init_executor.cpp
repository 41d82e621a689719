/*
 * Runs the node's start and shutdown in a separate thread, so that the caller need not wait. Jobs
 * are posted to m_context, which lives in that thread, and run one after another; their outcome
 * comes back as signals.
 */
#include "qt/init_executor.h"

#include "system/exception_report.h"
#include "util/thread_names.h"

#include <QDebug>

InitExecutor::InitExecutor(interfaces::Node& node) : m_node{node}
{
    m_context.moveToThread(&m_thread);
    m_thread.start();
}

InitExecutor::~InitExecutor()
{
    qDebug() << "~InitExecutor"
             << ": Stopping thread";
    // A running job finishes first, and wait() keeps this object alive for it, since the jobs use
    // it.
    m_thread.quit();
    m_thread.wait();
    qDebug() << "~InitExecutor"
             << ": Stopped thread";
}

void InitExecutor::initialize()
{
    Run([this] {
        RenameCurrentThread("qt-init");
        qDebug() << "Running initialization in thread";
        interfaces::BlockAndHeaderTipInfo tip_info;
        const bool success = m_node.runAppInitMain(&tip_info);
        Q_EMIT initializeResult(success, tip_info);
    });
}

void InitExecutor::shutdown()
{
    Run([this] {
        qDebug() << "Running Shutdown in thread";
        m_node.runAppShutdown();
        qDebug() << "Shutdown finished";
        Q_EMIT shutdownResult();
    });
}

void InitExecutor::Run(const std::function<void()>& job)
{
    // An exception must not pass through Qt's event loop, so it is turned into a signal here.
    QMetaObject::invokeMethod(&m_context, [this, job] {
        try {
            job();
        } catch (...) {
            PrintExceptionContinue("Runaway exception");
            Q_EMIT runawayException(QString::fromStdString(m_node.getWarnings().translated));
        }
    });
}
