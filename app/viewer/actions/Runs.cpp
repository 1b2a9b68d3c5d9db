/*
 * Gives a scan a new model: questions come first, then the work on a copy of the scan, then the
 * viewer loads what came out. Plain edits and processes both end in `start`, whose callback
 * reports the outcome and restores the stage before it loads anything. For a process, lost edits
 * are checked before the run, and a refusal from the run itself leads back to the same question.
 */
#include "app/viewer/actions/Runs.h"

#include "app/shell/Background.h"
#include "app/shell/Text.h"
#include "app/storage/UnitsUtils.h"

static void start(Viewer& viewer, const ProcessRun& run, ScanWork work, std::function<void()> refused) {
    runWithHud(run.title,
               [scan = std::make_shared<Scan>(*viewer.currentScan()), work = std::move(work)](const Job& job) { return work(*scan, job); },
               [viewer = QPointer(&viewer), result = run.result, newPlaces = run.newPlaces, refused = std::move(refused)]
               (const Result<SaveAnchorReturnInfo>& made) {
                   // Only a caller that passed `refused` gets to ask; without it the same reason
                   // is shown as an ordinary alert.
                   const bool asks = !made && refused && made.reason() == editsWouldGo;
                   if (made.cancelled()) Shell::get().showBanner("Canceled. The scan is as it was.");
                   else if (!made && !asks) Shell::get().alert("Alert", text(made.reason()));
                   // The viewer can be gone by the end of the run, so the outcome is reported
                   // above and everything that touches the viewer stays below.
                   if (!viewer) return;
                   if (made && newPlaces) viewer->forgetPlaces();
                   viewer->restoreStage();
                   if (asks) return refused();
                   if (!made) return;
                   viewer->currentScan()->loadScanInfo();
                   viewer->loadScan(result);
                   if (const Scan& scan = *viewer->currentScan(); scan.hasTextureFiles() && !scan.hasTexturedModel())
                       Shell::get().alert("Refined", "Its texture fits the earlier mesh.",
                                          {{.text = "Later", .role = Action::Cancel},
                                              {.text = "Texture", .run = [viewer] { if (viewer) viewer->performMeshAction("Texture"); }}});
               });
    Shell::get().hud()->aside = viewer.stageCleared();
    Shell::get().hud()->show(run.detail, 0);
}

void runOnScan(Viewer& viewer, const QString& title, const QString& detail, Viewer::ModelTypeToLoad result, ScanWork work) {
    start(viewer, {title, detail, result}, std::move(work), nullptr);
}

// After a "Yes" it calls itself with `Edits::MayGo`, which skips the check; `begins` then runs
// again if the first attempt had already got that far.
void runProcess(Viewer& viewer, const ProcessRun& run, Edits edits) {
    auto ask = [=, &viewer] {
        confirm({{true, "Process Again?", QString(editsWouldGo) + ".", "Yes", "No"}},
                [=, &viewer] { runProcess(viewer, run, Edits::MayGo); });
    };
    if (edits == Edits::Stay && run.process->losesEdits(*viewer.currentScan())) return ask();
    if (run.begins) run.begins();
    auto work = [process = run.process, edits](Scan& scan, const Job& job) { return process->run(scan, job, edits); };
    start(viewer, run, work, ask);
}

QString estimateText(double seconds) {
    return seconds > 12 ? "Estimated time: " + text(UnitsUtils::formatDuration(seconds)) : QString("Please Wait");
}

// Leading questions that don't apply are dropped, and each "Yes" calls this again with the rest.
// "No" or the `instead` action ends the chain without calling `run`. With one question not asked
// and one asked, a single alert appears and its "Yes" starts the run.
void confirm(QList<Question> questions, std::function<void()> run) {
    while (!questions.isEmpty() && !questions.first().asked) questions.removeFirst();
    if (questions.isEmpty()) return run();
    const Question now = questions.takeFirst();
    const Action no{.text = now.no, .role = Action::Cancel};
    const Action yes{.text = now.yes, .run = [=] { confirm(questions, run); }, .role = Action::Destructive};
    Shell::get().alert(now.title, now.message, now.instead ? QList<Action>{*now.instead, yes, no} : QList<Action>{no, yes});
}

Question textureGoes(const Viewer& viewer, ModelChange change) {
    const Scan& scan = *viewer.currentScan();
    const QString lost = text(lostEdits(scan, change).sentences("\n"));
    return {scan.hasTextureFiles(), "Existing texture", "Existing texture will be removed." + lost + "\nContinue?", "OK"};
}
