#pragma once

#include "tests/app/ScanFolders.h"
#include "tests/app/Screens.h"

#include "app/viewer/MeshViewController.h"

/// The viewer with the scan of a room in it.
class OpenedScan : public Screens {
protected:
    void SetUp() override {
        Screens::SetUp();
        clearDocuments();
        scan = saveRoomScan("Room");
        viewer = new MeshViewController(scan);
        Shell::get().push(viewer);
        settle();
    }

    std::shared_ptr<Scan> scan;
    MeshViewController* viewer = nullptr;
};
