#pragma once

#include "app/shell/Shell.h"
#include "core/base/Job.h"

#include <QCoreApplication>
#include <QPointer>
#include <QThreadPool>

#include <memory>
#include <type_traits>

/// Runs `work` on another thread and hands its result to `done` on the main thread,
/// unless `owner` is gone by then.
template <class Work, class Done>
void inBackground(QObject* owner, Work work, Done done) {
    QThreadPool::globalInstance()->start([guard = QPointer<QObject>(owner), work = std::move(work), done = std::move(done)]() mutable {
        // Shared, because what is posted must be copyable while a mesh need not be.
        auto result = std::make_shared<std::invoke_result_t<Work>>(work());
        auto finish = [guard = std::move(guard), done = std::move(done), result]() mutable { if (guard) done(std::move(*result)); };
        QMetaObject::invokeMethod(QCoreApplication::instance(), std::move(finish), Qt::QueuedConnection);
    });
}

/// The same behind a progress panel: `work(const Job&)` reports its fraction there, and the panel's
/// Cancel button, if there is one, cancels the job. `done` runs after the panel has gone, also after a cancelled run;
/// its result says what happened.
template <class Work, class Done>
void runWithHud(const QString& title, Work work, Done done, bool cancellable = true) {
    auto* hud = Shell::get().showHud(title);
    QPointer<Hud> panel(hud);
    Job job([panel](float fraction) {
        QMetaObject::invokeMethod(QCoreApplication::instance(), [panel, fraction] {
            if (panel) panel->show(panel->detail, fraction);
        }, Qt::QueuedConnection);
    });
    if (cancellable) hud->onCancel = [job, panel] {
        job.cancel();
        if (panel) panel->onCancel = nullptr, panel->show("Stopping…", -1);
    };
    Q_EMIT hud->changed();
    QObject::connect(qApp, &QCoreApplication::aboutToQuit, hud, [job] { job.cancel(); });
    inBackground(&Shell::get(), [work = std::move(work), job]() mutable { return work(job); },
                 [panel, done = std::move(done)](auto result) mutable {
                     if (panel && Shell::get().hud() == panel) Shell::get().hideHud();
                     done(std::move(result));
                 });
}
