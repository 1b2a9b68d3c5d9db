#pragma once

#include "app/storage/Scan.h"

#include <Eigen/Geometry>
#include <memory>
#include <string>

/// An empty documents folder for one test.
void clearDocuments();

/// Saves a scan of a room of 4 x 2.5 x 4 m with photographs around a block, and gives it this title.
std::shared_ptr<Scan> saveRoomScan(const std::string& title);

/// Gives the scan a textured model: its captured mesh, moved so, in one color.
void addTexturedModel(const Scan& scan, const Eigen::Affine3f& moved = Eigen::Affine3f::Identity());

/// A scan without photographs, and with a single triangle: quick to make in numbers.
std::shared_ptr<Scan> saveSmallScan(const std::string& title);
