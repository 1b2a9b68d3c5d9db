#include "tests/app/Screens.h"

#include "platform/queues/MainQueue.h"

#include <QtTest>

#include <thread>

TEST_F(Screens, WindowRunsTheMainQueueInOrderOfTime) {
    QString order;
    auto note = [&](const char* name) { return [&order, name] { EXPECT_TRUE(MainQueue::isMainThread()); order += name; }; };
    MainQueue::shared().after(0.5, note("c"));
    Timer cancelled = MainQueue::shared().after(0.01, note("x"));
    cancelled.cancel();
    std::thread([&] { MainQueue::shared().post(note("a")), MainQueue::shared().after(0.005, note("b")); }).join();
    EXPECT_EQ(order, "");
    waitFor([&] { return order.size() == 3; });
    EXPECT_EQ(order, "abc");
}
