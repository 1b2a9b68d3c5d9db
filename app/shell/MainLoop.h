#pragma once

#include <QObject>
#include <QTimer>

#include <atomic>

/// Runs the work of MainQueue within the window's event loop.
class MainLoop : public QObject {
public:
    static void start();

private:
    MainLoop();
    void run();

    QTimer next_;
    std::atomic<bool> called_ = false;
};
