/*
 * Checks when, in what order and on which thread queued work runs. The timing tests use a clock
 * moved by hand: advance runs what falls due on the way, each at its own moment, so exact
 * milliseconds can be expected. The background tests use real threads and wait until the work has
 * reported or the queue is empty. The notification test shows that subscribers are called within
 * post itself.
 */
#include "platform/queues/BackgroundQueue.h"
#include "platform/queues/MainQueue.h"
#include "platform/queues/NotificationCenter.h"
#include "platform/queues/QueueUtils.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <optional>

namespace {
/// Notes what ran, and when in milliseconds since the start of the test.
struct QueuesTest : testing::Test {
    // Stands before start, because members are initialised in this order and start must be read
    // from the manual clock.
    ManualClock clock;
    double start = monotonicTime();
    std::vector<std::pair<std::string, long>> ran;

    // Calling it records nothing yet: the returned function does so when a queue runs it.
    std::function<void()> note(std::string name) {
        return [this, name] { ran.emplace_back(name, std::lround((monotonicTime() - start) * 1000)); };
    }
};
using Ran = std::vector<std::pair<std::string, long>>;
}

TEST_F(QueuesTest, TimersRunInOrderOfTime) {
    MainQueue& queue = MainQueue::shared();
    // The returned timer is thrown away and the work still runs, so dropping the handle isn't the
    // same as cancelling.
    queue.after(0.2, note("late"));
    Timer dropped = queue.after(0.1, note("dropped"));
    // Asked for at 100 ms, nested is due at 150 and must still run within the same advance, ahead
    // of late at 200.
    queue.after(0.1, [&] { note("early")(); queue.after(0.05, note("nested")); });
    queue.post(note("first"));
    queue.post(note("second"));
    dropped.cancel();
    clock.advance(1);
    EXPECT_EQ(ran, (Ran{{"first", 0}, {"second", 0}, {"early", 100}, {"nested", 150}, {"late", 200}}));
    EXPECT_FALSE(queue.untilNext());
}

TEST_F(QueuesTest, ThrottleEndsWithTheLatest) {
    auto ask = [&](const char* name) { QueueUtils::throttle("slider", 0.33, note(name)); };
    ask("a");
    EXPECT_EQ(ran.size(), 1u);  // before the call returns
    // With an interval of 330 ms after a, b at 100 has to wait and c at 200 takes its place, to
    // run at 330. Then d, asked at 400, waits until 660.
    clock.advance(0.1), ask("b");
    clock.advance(0.1), ask("c");
    clock.advance(0.2), ask("d");
    clock.advance(0.261), ask("e");    // right after d's run
    // It is now 989.96 ms, 0.04 ms short of the 990 at which e was due.
    clock.advance(0.32896), ask("f");  // as good as the whole interval: at once, in place of e
    clock.advance(1);
    EXPECT_EQ(ran, (Ran{{"a", 0}, {"c", 330}, {"d", 660}, {"f", 990}}));
}

TEST_F(QueuesTest, DebounceWaitsForSilence) {
    // Asked at 0, 1, 2 and 3 s, each call comes within 1.1 s of the one before and replaces it.
    // The last runs at 3 + 1.1 = 4.1 s. The loop ends at 4 s, in time to cancel "other".
    for (int i = 0; i < 4; ++i) {
        QueueUtils::debounce("slider", 1.1, note(std::to_string(i)));
        QueueUtils::debounce("other", 1.1, note("other"));
        clock.advance(1);
    }
    QueueUtils::cancelDebounce("other");
    // Cancelling a name that was never used does nothing.
    QueueUtils::cancelDebounce("none");
    clock.advance(5);
    EXPECT_EQ(ran, (Ran{{"3", 4100}}));
}

TEST_F(QueuesTest, OtherThreadsAreHandedToTheMainThread) {
    std::thread([&] {
        QueueUtils::throttle("threads", 1, [&] { EXPECT_TRUE(MainQueue::isMainThread()); note("a")(); });
        QueueUtils::throttle("threads", 1, note("b"));
    }).join();
    // Both calls have been made, yet nothing runs until the main thread gets to its queue. Then a
    // runs at once and b waits out the interval.
    EXPECT_TRUE(ran.empty());
    clock.advance(2);
    EXPECT_EQ(ran, (Ran{{"a", 0}, {"b", 1000}}));
}

TEST(MainQueue, RunsUntilBackgroundWorkReports) {
    // Several threads add to sum, so it is atomic. The reports are counted on the main thread
    // alone and need no protection.
    std::atomic<int> sum = 0;
    int reports = 0;
    for (int i = 1; i <= 100; ++i)
        runInBackground(i % 2 ? Priority::UserInitiated : Priority::Background, [&, i] {
            sum += i;
            MainQueue::shared().post([&] { ++reports; });
            // Thrown after the report was posted, so the count still reaches 100, and the worker
            // must survive it.
            if (i == 50) throw std::runtime_error("only a line in the log");
        });
    // Each task adds before it posts, so with 100 reports the sum is complete: 100 * 101 / 2 =
    // 5050.
    MainQueue::shared().runUntil([&] { return reports == 100; });
    EXPECT_EQ(sum, 5050);

    for (int i = 0; i < 100; ++i) runInBackground(Priority::Default, [&] { --sum; });
    waitForBackground();
    EXPECT_EQ(sum, 4950);
}

TEST(SerialQueue, KeepsTheOrderAndCanBeWaitedFor) {
    std::vector<int> order;
    {
        SerialQueue queue;
        for (int i = 0; i < 1000; ++i) queue.async([&, i] { order.push_back(i); });
        queue.wait();
        EXPECT_EQ(order.size(), 1000u);
        // The inner call already runs on the queue and has to go ahead in place. Waiting for its
        // turn would block for ever.
        queue.sync([&] { queue.sync([&] { order.push_back(1000); }); });
        EXPECT_THROW(queue.sync([] { throw std::runtime_error("x"); }), std::runtime_error);
        // Nobody waits for this one: the queue's destructor must finish it before the vector is
        // looked at, hence the inner scope.
        queue.async([&] { order.push_back(1001); });
    }
    EXPECT_TRUE(std::is_sorted(order.begin(), order.end()));
    EXPECT_EQ(order.size(), 1002u);
}

TEST(NotificationCenter, SubscriptionsEndWithTheirOwner) {
    auto& center = NotificationCenter::shared();
    std::string heard;
    // Optional, so that the first handler can end this subscription while a notice is being
    // delivered.
    std::optional<Subscription> second;
    Subscription first = center.subscribe("moved", [&](const std::any& payload) {
        heard += "1" + std::any_cast<std::string>(payload);
        second.reset();  // must not be called any more, though it was there when the notice was posted
    });
    second = center.subscribe("moved", [&](const std::any&) { heard += "2"; });
    Subscription other = center.subscribe("else", [&](const std::any&) { heard += "3"; });
    // The first handler adds "1a" and ends the second before its turn comes, so no "2" appears.
    // After first.end(), "c" is heard by nobody.
    center.post("moved", std::string("a"));
    center.post("moved", std::string("b"));
    first.end();
    center.post("moved", std::string("c"));
    EXPECT_EQ(heard, "1a1b");
}
