#pragma once

#include "app/storage/Scan.h"

#include <memory>
#include <string>

/// An empty documents folder for one test.
void clearDocuments();

/// Saves a scan of a room of 4 x 2.5 x 4 m with photographs around a block, and gives it this title.
std::shared_ptr<Scan> saveRoomScan(const std::string& title);

/// The same without photographs, and with a single triangle: quick to make in numbers.
std::shared_ptr<Scan> saveSmallScan(const std::string& title);
