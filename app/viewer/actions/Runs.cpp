#include "app/viewer/actions/Runs.h"

#include "app/shell/Background.h"
#include "app/shell/Text.h"
#include "app/storage/UnitsUtils.h"

void runOnScan(Viewer& viewer, const QString& title, const QString& detail, Viewer::ModelTypeToLoad result, ScanWork work) {
    runWithHud(title,
               [scan = std::make_shared<Scan>(*viewer.currentScan()), work = std::move(work)](const Job& job) { return work(*scan, job); },
               [viewer = QPointer(&viewer), result](const Result<SaveAnchorReturnInfo>& made) {
                   if (!made && made.reason() == "Cancelled") Shell::get().showBanner("Cancelled. The scan is as it was.");
                   else if (!made) Shell::get().alert("Alert", text(made.reason()));
                   if (!viewer) return;
                   viewer->restoreStage();
                   if (!made) return;
                   viewer->currentScan()->loadScanInfo();
                   viewer->loadScan(result);
                   if (const Scan& scan = *viewer->currentScan(); scan.hasTextureFiles() && !scan.hasTexturedModel())
                       Shell::get().alert("Refined", "Its texture fits the earlier mesh.",
                                          {{.text = "Later", .role = Action::Cancel},
                                              {.text = "Texture", .run = [viewer] { if (viewer) viewer->performMeshAction("Texture"); }}});
               });
    Shell::get().hud()->show(detail, 0);
}

QString estimateText(double seconds) {
    return seconds > 12 ? "Estimated time: " + text(UnitsUtils::formatDuration(seconds)) : QString("Please Wait");
}

void confirm(QList<Question> questions, std::function<void()> run) {
    while (!questions.isEmpty() && !questions.first().asked) questions.removeFirst();
    if (questions.isEmpty()) return run();
    const Question now = questions.takeFirst();
    const Action no{.text = now.no, .role = Action::Cancel};
    const Action yes{.text = now.yes, .run = [=] { confirm(questions, run); }, .role = Action::Destructive};
    Shell::get().alert(now.title, now.message, now.instead ? QList<Action>{*now.instead, yes, no} : QList<Action>{no, yes});
}

Question textureGoes(const Viewer& viewer) {
    return {viewer.currentScan()->hasTextureFiles(), "Existing texture", "Existing texture will be removed.\nContinue?", "Ok"};
}
