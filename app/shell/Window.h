#pragma once

#include <QGuiApplication>
#include <QImage>
#include <QQmlApplicationEngine>
#include <QQuickWindow>
#include <memory>

/// Application, QML engine and window; the same for the program, its pictures and its tests.
/// Without a display everything is drawn in memory.
class Window {
public:
    Window(int& count, char** arguments);
    ~Window();

    /// Whether this machine offers a display.
    static bool hasDisplay();

    /// Loads the views of what Shell holds and shows the window.
    void show(QSize size = {1180, 820});
    int run() { return application_.exec(); }

    /// Turns the event loop until no view has anything left to load or draw. False after `limit` milliseconds.
    bool settle(int limit = 300000);
    /// The visible item with this objectName, the front one of several; null when there is none.
    QQuickItem* item(const QString& objectName) const;
    /// Clicks into the middle of the named item, as a mouse would, and settles. False when there is none.
    bool click(const QString& objectName);
    /// Scrolls the lists around an item until it shows.
    static void reveal(QQuickItem* target);
    QImage picture() { return window_->grabWindow(); }

    QQuickWindow* quick() const { return window_; }
    QGuiApplication& application() { return application_; }

private:
    QGuiApplication application_;
    QQmlApplicationEngine engine_;
    QQuickWindow* window_ = nullptr;
};

/// A window without a display in which nothing moves, for pictures. One a process.
std::unique_ptr<Window> hiddenWindow();
