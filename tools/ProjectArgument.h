#pragma once

#include "app/scene/Composition.h"
#include "core/base/Pixels.h"

/// The project that the user named: by its title, by the name of its folder in the documents folder, or by a path.
/// Throws CommandError with a sentence for the user when there is none, or when several have that title.
std::shared_ptr<Project> openProject(const std::string& titleOrFolder);

/// Runs what the composition starts from now on, such as the processing of a new scan, when `finish` is called.
class TasksInTerminal {
public:
    explicit TasksInTerminal(Composition& composition);
    /// Throws CommandError when one fails.
    void finish();

private:
    std::vector<SceneTask> tasks_;
};

/// Puts alignment scans in place that an interrupted program has left.
void finishWaitingAlignments(const std::shared_ptr<Project>& project);

/// Whether that would find one, or several.
bool namesProject(const std::string& titleOrFolder);

/// The item of a scan in the project's loaded scene, by the scan's folder or title.
SceneItemPtr findItem(const Project& project, const std::string& scan);

/// All of the project as its composer shows it, from where it was looked at last. Once in a program.
Pixels8 pictureOfProject(const std::shared_ptr<Project>& project, int width, int height);
