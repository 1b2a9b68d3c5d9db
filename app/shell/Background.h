#pragma once

#include "app/shell/Shell.h"
#include "core/base/Job.h"

/// `Screen::work` of the top screen behind a progress panel: `work(const Job&)` reports its fraction there, and the panel's
/// Cancel button, if there is one, cancels the job. `done` runs after the panel has gone, also after a cancelled run;
/// its result says what happened. What the job noted appears as a banner once the work has succeeded.
template <class Work, class Done>
void runWithHud(const QString& title, Work work, Done done, bool cancellable = true) {
    auto* hud = Shell::get().showHud(title);
    QPointer<Hud> panel(hud);
    auto notes = std::make_shared<QStringList>();
    Job job([panel](float fraction) {
        QMetaObject::invokeMethod(QCoreApplication::instance(), [panel, fraction] {
            if (panel) panel->show(panel->detail, fraction);
        }, Qt::QueuedConnection);
    }, [notes](const std::string& sentence) { *notes << QString::fromStdString(sentence); });
    if (cancellable) hud->onCancel = [job, panel] {
        job.cancel();
        if (panel) panel->onCancel = nullptr, panel->show("Stopping…", -1);
    };
    Q_EMIT hud->changed();
    QObject::connect(qApp, &QCoreApplication::aboutToQuit, hud, [job] { job.cancel(); });
    QPointer<Screen> screen(Shell::get().top());
    if (screen) screen->workBegins();
    inBackground(&Shell::get(), [work = std::move(work), job]() mutable { return work(job); },
                 [panel, screen, notes, done = std::move(done)](auto result) mutable {
                     if (panel && Shell::get().hud() == panel) Shell::get().hideHud();
                     bool succeeded = true;
                     if constexpr (requires { result.reason(); }) succeeded = bool(result);
                     done(std::move(result));
                     if (succeeded && !notes->isEmpty()) Shell::get().showBanner(notes->join("\n"));
                     if (screen) screen->workEnds();
                 });
}
