#pragma once

#include <QWindow>
#include <QtTest>

/// Tells whether the window was told to close, and keeps it open: shown again, it would draw no scene any more.
class CloseCatcher : public QObject {
public:
    explicit CloseCatcher(QWindow* window) { window->installEventFilter(this); }
    bool closes() const { return closes_; }

private:
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() != QEvent::Close) return false;
        event->ignore();
        return closes_ = true;
    }
    bool closes_ = false;
};
