#pragma once

#include "core/geometry/Camera2.h"

#include <cstdint>
#include <optional>
#include <vector>

/// Better poses (world from camera, in image axes) for some frames of a scan; the others have none.
using RefinedPoses = std::vector<std::optional<Eigen::Matrix4f>>;

/// Moves all refined poses as one body so that they lie as closely as possible on the recorded ones:
/// mesh, box and measurements of the scan still fit them. Up stays where the recorded cameras had it.
void fitToRecorded(RefinedPoses& refined, const std::vector<FrameData>& frames);

/// The same for poses whose place, direction and size are their own, as a reconstruction from photographs alone has
/// them. A size within 2 % of the recorded one counts as true, since the recorded path is the less exact of the two.
/// Cameras whose record lies far off have no say. False when the poses tell no size; they then stay as they were.
bool fitToRecordedPath(RefinedPoses& refined, const std::vector<FrameData>& frames);

/// How many times larger the path `to` is than `from`, point by point; 0 when there are fewer than three points or one
/// path has no length. `agreeing` receives 1 for each point but those far from where the similarity of all others has it.
double relativeSize(const std::vector<Eigen::Vector3d>& from, const std::vector<Eigen::Vector3d>& to, std::vector<uint8_t>* agreeing = nullptr);

/// The frames whose correction differs from those of both neighbours as no sensor errs between two photographs: either
/// the recorded pose is false or the refined one.
std::vector<size_t> contradictedPoses(const RefinedPoses& refined, const std::vector<FrameData>& frames);

/// Gives every frame its refined pose. Frames without one get a correction between those of the nearest frames
/// before and after that have one, by the time of their records, and beyond the first and last that one's. Where the
/// sensor jumped between the two, each frame follows the one on its side.
/// A record whose pose alone is false is mended without moving its neighbours.
/// A correction is how far a camera was turned and how far it was moved, both in the world's axes.
void applyRefinedPoses(const RefinedPoses& refined, std::vector<FrameData>& frames);
