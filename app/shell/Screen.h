#pragma once

#include "app/shell/InBackground.h"

#include <QBasicTimer>
#include <QObject>
#include <QQmlEngine>
#include <QStringList>

class Layer;

/// What every screen's model derives from. It decides; the QML file that `view` names arranges.
class Screen : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("Screens are made in C++")
    Q_PROPERTY(QString view READ view CONSTANT)
    Q_PROPERTY(bool waits READ waits NOTIFY workChanged)
public:
    /// The QML file's name without ".qml". Its root item has `required property ThisClass screen`.
    virtual QString view() const = 0;

    /// Called each time the screen comes on screen or leaves it: another one of its stack covers it, or a layer that fills
    /// the window, or its own layer is put away.
    virtual void appear() {}
    virtual void disappear() {}

    /// Escape, a back button or a tap outside: ends the innermost thing open in the screen, such as a tool or a search.
    /// False when nothing is; then the screen itself goes.
    virtual bool back() { return false; }
    /// Asked before the screen goes or the window closes.
    /// To keep it, return false, usually after an alert about unsaved work.
    virtual bool mayLeave() { return true; }

    /// Does what takes more than a moment: `work()` runs on another thread, then `done(result)` here, unless the
    /// screen is gone by then. The screen's own signal `changed` always follows. `action` names what the user
    /// started, if anything: while it runs, `works(action)` tells so, to disable its button, and asking again does nothing.
    template <class Work, class Done>
    void work(const QString& action, Work work, Done done) {
        if (works(action)) return;
        workBegins(action);
        inBackground(this, std::move(work), [this, action, done = std::move(done)](auto result) mutable {
            done(std::move(result));
            workEnds(action);
        });
    }
    bool works(const QString& action) const { return !action.isEmpty() && running_.contains(action); }

    /// Background work runs whose result the view still misses; tests and pictures wait for it.
    virtual bool busy() const { return !running_.isEmpty(); }
    /// Work has taken so long that the view should show it.
    bool waits() const { return waits_; }

    /// For `work` and `runWithHud`.
    void workBegins(const QString& action = {});
    void workEnds(const QString& action = {});

    /// The stack that shows the screen; null before it was pushed or presented.
    Layer* layer() const { return layer_; }

Q_SIGNALS:
    void workChanged();

protected:
    void timerEvent(QTimerEvent* event) override;

private:
    friend class Layer;
    friend class Shell;
    void tellChange();
    Layer* layer_ = nullptr;
    QPointer<QObject> shownBy_;
    QStringList running_;   ///< one entry for each piece of work, empty when no action started it
    bool waits_ = false;
    QBasicTimer patience_;
};
