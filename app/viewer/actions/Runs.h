#pragma once

#include "app/refine/Simplify.h"
#include "app/viewer/actions/Action.h"

// What the actions share that give a scan a new model.

using ScanWork = std::function<Result<SaveAnchorReturnInfo>(Scan& scan, const Job& job)>;

/// Works on a copy of the scan behind a progress panel, then shows the result from where the camera is.
void runOnScan(Viewer& viewer, const QString& title, const QString& detail, Viewer::ModelTypeToLoad result, ScanWork work);

/// How a process shows itself in the viewer.
struct ProcessRun {
    QString title, detail;
    Viewer::ModelTypeToLoad result = Viewer::BestModel;
    std::shared_ptr<const ScanProcess> process = {};
    std::function<void()> begins = {};   ///< just before it does, with all questions answered
    bool newPlaces = false;              ///< the model gets coordinates of its own
};
/// The same for a process. The user's changes to the model go only after a "Yes", also when another program made them meanwhile.
void runProcess(Viewer& viewer, const ProcessRun& run, Edits edits = Edits::Stay);
/// "Please Wait" for a short run.
QString estimateText(double seconds);

inline const Action cancelAction{.text = "Cancel", .role = Action::Cancel};

/// What a run has to ask before it takes something away.
struct Question {
    bool asked;                      ///< whether it matters now
    QString title, message, yes, no = "Cancel";
    std::optional<Action> instead = {};   ///< a better way, offered first
};
/// Asks one after the other and runs once all are answered with yes.
void confirm(QList<Question> questions, std::function<void()> run);
/// A texture is lost only with the user's consent, and only once the run has succeeded. Names the edits that go with it.
Question textureGoes(const Viewer& viewer, ModelChange change);

/// Opens the processing sheet; `wasAutoShown` when nobody asked for it.
void processTapped(Viewer& viewer, bool wasAutoShown);
void simplifyMesh(Viewer& viewer, SimplifyMethod method, float fraction);
