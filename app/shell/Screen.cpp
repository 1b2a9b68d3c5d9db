/*
 * Keeps account of a screen's background work: workBegins and workEnds must come in pairs with the
 * same action, and waits_ turns true once work has gone on for 300 ms.
 */
#include "app/shell/Screen.h"

#include <QTimerEvent>

void Screen::tellChange() {
    Q_EMIT workChanged();
    // Screens with properties of their own have one signal for all of them.
    if (metaObject()->indexOfSignal("changed()") >= 0) QMetaObject::invokeMethod(this, "changed");
}

void Screen::workBegins(const QString& action) {
    running_ << action;
    // Only the first piece starts the timer; overlapping ones don't restart it, and waits_ holds
    // until the last has ended.
    if (running_.size() == 1) patience_.start(300, this);
    tellChange();
}

void Screen::workEnds(const QString& action) {
    running_.removeOne(action);
    if (running_.isEmpty()) patience_.stop(), waits_ = false;
    tellChange();
}

void Screen::timerEvent(QTimerEvent* event) {
    if (event->timerId() != patience_.timerId()) return QObject::timerEvent(event);
    patience_.stop();
    waits_ = true;
    tellChange();
}
