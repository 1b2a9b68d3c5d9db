#pragma once

#include "app/shell/Shell.h"
#include "app/shell/Window.h"

#include <QPoint>
#include <QQuickItem>
#include <QStringList>

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <source_location>

/// Drives the real screens without display or graphics card: real clicks, drags and keys on the QML views.
/// A warning of QML fails the test. Each test starts with an empty shell of 1180 x 820.
class Screens : public testing::Test {
protected:
    void SetUp() override;
    void TearDown() override;

    static Window& window();
    static void settle();
    /// Turns the event loop until that has happened. If it never does, the test ends there.
    static void waitFor(const std::function<bool()>& condition, std::source_location where = std::source_location::current());
    /// The visible item with this objectName; a missing one fails the test.
    static QQuickItem* item(const QString& name);
    static bool has(const QString& name) { return window().item(name) != nullptr; }
    static QString text(const QString& name) { auto* found = item(name); return found ? found->property("text").toString() : QString(); }
    static void click(const QString& name, Qt::KeyboardModifiers modifiers = {});
    static void rightClick(const QString& name);
    /// Rests `held` milliseconds before it moves.
    static void drag(QPoint from, QPoint to, Qt::MouseButton button = Qt::LeftButton, int held = 0);
    /// All fingers that are on the screen from now on, by number.
    static void touch(const std::map<int, QPoint>& fingers);
    /// The system takes the touch away, as when another window comes up.
    static void loseTouch();
    static void resize(QSize size);
    /// From now on with animations, as users see them.
    static void animate() { Shell::get().setMotion(1); }
    /// A point of an item in the window, by fractions of its size.
    static QPoint at(const QString& name, double x = 0.5, double y = 0.5);
    static void type(const QString& text);
    static void press(Qt::Key key, Qt::KeyboardModifiers modifiers = {});
};
