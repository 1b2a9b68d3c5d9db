#pragma once

#include <QSocketNotifier>

#include <memory>

/// While it lives, Ctrl-C, SIGTERM and a closed terminal close the window as its own button does: a recording is saved
/// first. A second signal ends the program at once; a recording's journal then keeps it.
class ClosingSignals {
public:
    ClosingSignals();
    ~ClosingSignals();

private:
    std::unique_ptr<QSocketNotifier> notifier_;
};
