#pragma once

#include <QObject>
#include <QPointer>
#include <QQmlEngine>

class Layer;

/// What every screen's model derives from. It decides; the QML file that `view` names arranges.
class Screen : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("Screens are made in C++")
    Q_PROPERTY(QString view READ view CONSTANT)
public:
    /// The QML file's name without ".qml". Its root item has `required property ThisClass screen`.
    virtual QString view() const = 0;

    /// Called each time the screen comes to the front of its stack or leaves it.
    virtual void appear() {}
    virtual void disappear() {}

    /// Escape, a back button or a tap outside: ends the innermost thing open in the screen, such as a tool or a search.
    /// False when nothing is; then the screen itself goes.
    virtual bool back() { return false; }
    /// Asked before the screen goes or the window closes.
    /// To keep it, return false, usually after an alert about unsaved work.
    virtual bool mayLeave() { return true; }

    /// Background work runs whose result the view still misses; tests and pictures wait for it.
    virtual bool busy() const { return false; }

    /// The stack that shows the screen; null before it was pushed or presented.
    Layer* layer() const { return layer_; }

private:
    friend class Layer;
    friend class Shell;
    Layer* layer_ = nullptr;
    QPointer<QObject> shownBy_;
};
