#include "app/shell/ClosingSignals.h"

#include <QGuiApplication>

#include <csignal>
#include <fcntl.h>
#include <unistd.h>

#include <utility>

namespace {
int ends[2] = {-1, -1};
volatile std::sig_atomic_t asked = 0;

void hear(int signal) {
    if (asked && signal != SIGHUP) _exit(128 + signal);   // a closed terminal often tells it twice
    asked = 1;
    const char byte = 1;
    if (write(ends[1], &byte, 1) < 0) _exit(128 + signal);
}
}

ClosingSignals::ClosingSignals() {
    if (pipe2(ends, O_CLOEXEC | O_NONBLOCK) != 0) return;   // the signals then end the program, as without this
    notifier_ = std::make_unique<QSocketNotifier>(ends[0], QSocketNotifier::Read);
    QObject::connect(notifier_.get(), &QSocketNotifier::activated, [] {
        char byte;
        while (read(ends[0], &byte, 1) > 0) {}
        QGuiApplication::quit();
    });
    for (int signal : {SIGINT, SIGTERM, SIGHUP}) {
        struct sigaction before{};
        if (signal == SIGHUP && sigaction(signal, nullptr, &before) == 0 && before.sa_handler == SIG_IGN) continue;   // started by nohup
        std::signal(signal, hear);
    }
}

ClosingSignals::~ClosingSignals() {
    for (int signal : {SIGINT, SIGTERM}) std::signal(signal, SIG_DFL);
    notifier_.reset();
    for (int& end : ends) if (end >= 0) close(std::exchange(end, -1));
}
