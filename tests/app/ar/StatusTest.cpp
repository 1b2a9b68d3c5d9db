#include "app/ar/StatusViewController.h"

#include <gtest/gtest.h>

using Status = StatusViewController;
using ar::Tracking;
using ar::TrackingLimit;

TEST(ArStatus, MessagesComeAndGoInTime) {
    ManualClock clock;
    Status status;
    EXPECT_TRUE(status.panelHidden());
    status.displayText("ONE");
    clock.advance(5);
    status.displayText("TWO");   // its six seconds begin now
    clock.advance(5.9);
    EXPECT_FALSE(status.panelHidden());
    clock.advance(0.2);
    EXPECT_TRUE(status.panelHidden());

    for (int i = 0; i < 20; ++i) {   // asked for again and again, it waits
        status.queueMessage("LATER", 5, Status::MessageType::focusSquare);
        clock.advance(1);
    }
    EXPECT_TRUE(status.panelHidden());
    clock.advance(4.1);
    EXPECT_EQ(status.text(), "LATER");

    status.queueMessage("NEVER", 1, Status::MessageType::planeEstimation);
    status.dropAllQueuedMessages();
    clock.advance(2);
    EXPECT_EQ(status.text(), "LATER");
    EXPECT_FALSE(status.panelHidden());   // what is shown stays
}

TEST(ArStatus, PoorTrackingSaysWhatHelpsAndStays) {
    ManualClock clock;
    Status status;
    status.reportTrackingState(Tracking::Limited, TrackingLimit::ExcessiveMotion, 3);
    clock.advance(2.9);
    EXPECT_TRUE(status.panelHidden());
    clock.advance(60);
    EXPECT_FALSE(status.panelHidden());
    EXPECT_EQ(status.text(), "TRACKING LIMITED\nExcessive motion: Try slowing down your movement, or reset the session.");
    status.reportTrackingState(Tracking::Limited, TrackingLimit::Initializing, 3);
    clock.advance(3.1);
    EXPECT_EQ(status.text(), "Initializing");
}
