#pragma once

#include "platform/queues/BackgroundQueue.h"

#include <QCoreApplication>
#include <QPointer>

#include <memory>
#include <type_traits>

/// Runs `work` on another thread and hands its result to `done` on the main thread,
/// unless `owner` is gone by then. Screens use `Screen::work`, which also tells the user.
template <class Work, class Done>
void inBackground(QObject* owner, Work work, Done done) {
    // Nobody would call `done` after an exception: better to end there than to wait for ever.
    runInBackground(Priority::UserInitiated, [guard = QPointer<QObject>(owner), work = std::move(work), done = std::move(done)]() mutable noexcept {
        // Shared, because what is posted must be copyable while a mesh need not be.
        auto result = std::make_shared<std::invoke_result_t<Work>>(work());
        auto finish = [guard = std::move(guard), done = std::move(done), result]() mutable { if (guard) done(std::move(*result)); };
        QMetaObject::invokeMethod(QCoreApplication::instance(), std::move(finish), Qt::QueuedConnection);
    });
}
