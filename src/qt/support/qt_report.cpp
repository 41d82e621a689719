/*
 * Writes the facts about Qt and the desktop that help to explain a problem on another computer to
 * the log: version, platform, static plugins, style, system and screens. The application object
 * must exist already, since the style and the screens are read from it.
 */
#include "qt/support/qt_report.h"

#include "logging/logger.h"

#include <QApplication>
#include <QJsonObject>
#include <QPluginLoader>
#include <QScreen>
#include <QStyle>
#include <QSysInfo>
#include <QVector>

void LogQtInfo()
{
    LOG_INFO("Qt %s (%s), plugin=%s\n", qVersion(), "dynamic", QGuiApplication::platformName().toStdString());
    const QVector<QStaticPlugin> plugins = QPluginLoader::staticPlugins();
    LOG_INFO("%s", plugins.isEmpty() ? "No static plugins.\n" : "Static plugins:\n");
    for (const QStaticPlugin& plugin : plugins) {
        // A key missing from the metadata is logged as an empty name or as version 0.
        const QJsonObject data = plugin.metaData();
        LOG_INFO(" %s, version %d\n", data["className"].toString().toStdString(), data["version"].toInt());
    }
    const QStyle* style = QApplication::style();
    LOG_INFO("Style: %s / %s\n", style->objectName().toStdString(), style->metaObject()->className());
    LOG_INFO("System: %s, %s\n", QSysInfo::prettyProductName().toStdString(),
             QSysInfo::buildAbi().toStdString());
    for (const QScreen* screen : QGuiApplication::screens()) {
        // The size is in device-independent pixels: 1920x1080 with a ratio of 2.0 means 3840x2160
        // on the hardware.
        LOG_INFO("Screen: %s %dx%d, pixel ratio=%.1f\n", screen->name().toStdString(), screen->size().width(),
                 screen->size().height(), screen->devicePixelRatio());
    }
}
