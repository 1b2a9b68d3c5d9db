#pragma once

#include "app/shell/Shell.h"
#include "app/viewer/MeshActions.h"
#include "app/viewer/MeshViewController.h"

// What a family of actions is made of: functions that take the viewer, and its rows of the menu at the end of the file.

using Viewer = MeshViewController;
using ViewerAction = MeshActionDefinition;

// For `offered`.
inline bool hasMesh(const Viewer& viewer) { return viewer.hasMesh(); }
inline bool hasModel(const Viewer& viewer) { return viewer.modelNode() != nullptr; }
inline bool hasFrames(const Viewer& viewer) { return viewer.hasFrames(); }
