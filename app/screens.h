#pragma once

#include "app/recording/LiveSession.h"
#include "app/storage/Scan.h"

#include <memory>
#include <string>
#include <vector>

/// A screen that `orvalis screen NAME` opens, so that its picture can be looked at.
struct NamedScreen {
    std::string name;
    bool needsScan;
    /// Pushes or presents it on Shell. `scan` is null for a screen that needs none.
    void (*open)(const std::shared_ptr<Scan>& scan);
};

/// One line for each screen, in app/screens.cpp.
const std::vector<NamedScreen>& namedScreens();

/// The live picture with placed scans: this one, or the favourites to choose from.
void openPlacing(const std::shared_ptr<Scan>& scan, const capture::Sensor& sensor = {});

/// What the window shows first: the capture, or why this device can't scan.
void openFirstScreen(bool sensorReconstructs, const capture::Sensor& sensor = {});
