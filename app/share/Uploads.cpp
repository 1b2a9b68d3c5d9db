#include "app/share/Uploads.h"

#include "app/shell/Background.h"
#include "core/base/Log.h"
#include "platform/net/Browser.h"

#include <QClipboard>
#include <QGuiApplication>

static int runningUploads = 0;

/// Quitting ends the uploads, so it asks first.
static void guardQuit() {
    static bool guarded = false, ending = false;
    if (std::exchange(guarded, true)) return;
    Shell::get().askBeforeQuit([] {
        if (!runningUploads || ending) return true;
        Shell::get().alert("Upload Running", "A model is still being uploaded. Quitting ends that.",
                           {{.text = "Keep Uploading", .role = Action::Cancel}, {.text = "Quit", .run = [] { ending = true, QCoreApplication::quit(); }, .role = Action::Destructive}});
        return false;
    });
}

void Uploads::run(const QString& service, std::function<Result<std::string>(const Job&, const Text&)> work, const QString& message) {
    guardQuit();
    QPointer<Hud> panel = Shell::get().showHud("Uploading Model…");
    auto hide = [panel] { if (panel && Shell::get().hud() == panel) Shell::get().hideHud(); };
    panel->cancelText = "Hide";
    panel->onCancel = hide;
    panel->show("(0%)", 0);
    auto show = [panel](const QString& detail, double progress) {
        QMetaObject::invokeMethod(qApp, [=] { if (panel) panel->show(detail, progress); }, Qt::QueuedConnection);
    };
    const Job job([show, service, last = -1](float fraction) mutable {
        const int percent = int(std::lround(fraction * 100));
        if (std::exchange(last, percent) == percent) return;
        if (percent < 100) show(QString::number(percent) + "%", fraction);
        else show("Waiting for " + service, -1);   // all is sent
    });
    const Text text = [show](const std::string& said) { show(QString::fromStdString(said), -1); };
    auto quits = QObject::connect(qApp, &QCoreApplication::aboutToQuit, [job] { job.cancel(); });
    ++runningUploads;
    inBackground(&Shell::get(), [=] { return work(job, text); }, [=](const Result<std::string>& address) {
        --runningUploads;
        QObject::disconnect(quits);
        hide();
        if (address) {
            logLine("Upload Success");
            return showUploaded(*address, message);
        }
        logLine("Upload Failed");   // the reason may hold what the service said
        Shell::get().alert("Alert", "There was an error: " + QString::fromStdString(address.reason()));
    });
}

void Uploads::showUploaded(const std::string& address, const QString& message) {
    const QString page = QString::fromStdString(address);
    QGuiApplication::clipboard()->setText(page);
    Shell::get().alert("Model Uploaded", message.contains("%1") ? message.arg(page) : message, {{.text = "OK"}, {.text = "Open Browser", .run = [address] {
        net::openInBrowser(address, [](const Result<void>& opened) {
            if (!opened) Shell::get().alert("Alert", QString::fromStdString(opened.reason()));
        });
    }}});
}
