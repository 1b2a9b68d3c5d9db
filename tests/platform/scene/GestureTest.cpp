/*
 * Checks how a recognizer turns raw fingers and mouse buttons into gestures. A table of short
 * performances is played on Hands, which feed the recognizer, move a clock of their own and write
 * down in one string what they hear; the string is then compared with the expected one. Two
 * further tests look at numbers: the speed with which a pan ends, and the angle and scale of two
 * turning fingers. No real time has to pass, since the time is a plain number that the tests hand
 * over.
 */
#include "platform/scene/GestureRecognizer.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>

using namespace view3d;

namespace {

/// Plays fingers and notes in short what they meant: "pan1+" is a pan of one finger that begins, "." one that moves,
/// "-" one that ends, "x" one that is cancelled.
struct Hands {
    std::string heard;
    Gesture last;
    double time = 0;
    // Declared last because its callback writes to heard and last through this, so both must exist
    // first. For the same reason a Hands must stay where it was made: a copy would still write
    // into the old one.
    GestureRecognizer recognizer{[this](const Gesture& gesture) {
        // The order here, and that of the signs in "+.-x" below, must be the order of the enums,
        // whose values serve as indices.
        const char* kinds[] = {"tap", "pan", "pinch", "twist", "press"};
        if (gesture.kind != Gesture::Pinch || gesture.phase != Gesture::Changed) last = gesture;
        const std::string word = kinds[gesture.kind] + std::to_string(gesture.fingers) + (gesture.taps > 1 ? "double" : "") + "+.-x"[gesture.phase] + " ";
        // An unbroken run of equal changes is noted once, so the expected strings do not depend on
        // the number of steps in a movement.
        if (!heard.ends_with(word) || gesture.phase != Gesture::Changed) heard += word;
    }};

    // Goes on in steps of 10 ms and wakes the recognizer when the moment it asked for has come, as
    // a timer would.
    void wait(double seconds) {
        for (const double end = time + seconds; time < end; time += 0.01)
            if (auto due = recognizer.due(); due && *due <= time) recognizer.advance(time);
    }
    void fingers(std::vector<GestureRecognizer::Finger> all) { recognizer.touch(std::move(all), time); wait(0.01); }
    void mouse(int buttons, float x) { recognizer.mouse(buttons, {x, 0}, time); wait(0.01); }
};

struct Case {
    const char* name;
    // A plain function pointer, so the lambdas of the table cannot capture and must get their
    // Hands as an argument.
    void (*play)(Hands& hands);
    const char* expected;
};

// Time and place decide: a pause of 0.35 s still joins two taps into a double one, while a
// distance of 90 makes them two single taps.
const Case cases[] = {
    {"a tap is told at once and again when it stays alone", [](Hands& h) { h.mouse(1, 0), h.mouse(0, 0), h.wait(0.5); }, "tap1+ tap1- "},
    {"double tap", [](Hands& h) { for (int i = 0; i < 2; ++i) h.mouse(1, 0), h.mouse(0, 0), h.wait(0.2); h.wait(1); }, "tap1+ tap1double- "},
    {"a slow second tap still counts", [](Hands& h) { h.mouse(1, 0), h.mouse(0, 0), h.wait(0.35), h.mouse(1, 0), h.wait(0.1), h.mouse(0, 0), h.wait(1); },
     "tap1+ tap1double- "},
    {"two taps apart", [](Hands& h) { h.mouse(1, 0), h.mouse(0, 0), h.mouse(1, 90), h.mouse(0, 90), h.wait(1); }, "tap1+ tap1- tap1+ tap1- "},
    {"tap, then drag", [](Hands& h) { h.mouse(1, 0), h.mouse(0, 0), h.mouse(1, 0), h.mouse(1, 50), h.mouse(0, 50), h.wait(1); }, "tap1+ tap1- pan1+ pan1- "},
    {"a finger that rests is a press", [](Hands& h) { h.mouse(1, 0), h.wait(1), h.mouse(1, 5), h.mouse(0, 5), h.wait(1); }, "press1+ press1- "},
    {"hold, then drag", [](Hands& h) { h.mouse(1, 0), h.wait(1), h.mouse(1, 50), h.mouse(1, 80), h.wait(1), h.mouse(0, 80); }, "press1+ press1x pan1+ pan1. pan1- "},
    {"a second finger during a drag, then one leaves",
     [](Hands& h) { h.fingers({{7, {0, 0}}}), h.fingers({{7, {60, 0}}}), h.fingers({{7, {60, 0}}, {3, {200, 0}}}), h.fingers({{3, {240, 0}}, {7, {20, 0}}}),
                    h.fingers({{3, {240, 0}}}), h.wait(1), h.fingers({}), h.wait(1); },
     "pan1+ pan1- pan2+ pinch2+ twist2+ pan2- pinch2- twist2- "},
    {"a second mouse button, then back to the first",
     [](Hands& h) { h.mouse(1, 0), h.mouse(1, 50), h.mouse(2, 50), h.mouse(2, 90), h.mouse(1, 90), h.mouse(1, 150), h.mouse(0, 150); },
     "pan1+ pan1- pan2+ pan2- pan1+ pan1- "},
    {"two fingers tap", [](Hands& h) { h.fingers({{0, {0, 0}}}), h.fingers({{0, {0, 0}}, {1, {90, 0}}}), h.fingers({{1, {90, 0}}}), h.fingers({}), h.wait(1); },
     "tap2+ tap2- "},
    {"a touch that gets lost", [](Hands& h) { h.fingers({{0, {0, 0}}}), h.fingers({{0, {50, 0}}}), h.recognizer.cancel(), h.fingers({}), h.wait(1); }, "pan1+ pan1x "},
    {"a tap that gets lost", [](Hands& h) { h.fingers({{0, {0, 0}}}), h.recognizer.cancel(), h.fingers({}), h.wait(1); }, ""},
};

}

TEST(Gestures, MeanWhatTheHandsDid) {
    for (const Case& one : cases) {
        Hands hands;
        one.play(hands);
        EXPECT_EQ(hands.heard, one.expected) << one.name;
        // Nothing may be left over at the end: no finger that counts as down and no moment still
        // to wait for.
        EXPECT_FALSE(hands.recognizer.touched() || hands.recognizer.due()) << one.name;
    }
}

TEST(Gestures, OnlyAFingerThatLeavesInMotionFlings) {
    auto released = [](double pause, bool second) {
        Hands hands;
        // 10 units every 10 ms make a speed of 1000 per second.
        for (int i = 0; i <= 10; ++i) hands.fingers({{0, {float(10 * i), 0}}});
        hands.wait(pause);
        // Either the finger leaves or a second one joins it; both end the pan of one finger.
        hands.fingers(second ? std::vector<GestureRecognizer::Finger>{{0, {100, 0}}, {1, {200, 0}}} : std::vector<GestureRecognizer::Finger>{});
        EXPECT_EQ(hands.last.phase, Gesture::Ended);
        return hands.last.velocity.x();
    };
    EXPECT_NEAR(released(0, false), 1000, 150);
    EXPECT_EQ(released(0.2, false), 0);
    EXPECT_EQ(released(0, true), 0);
}

TEST(Gestures, TwoFingersTwistWithoutPinching) {
    // The recognizer tells changes, not totals, so the angles are added and the scales multiplied.
    double turned = 0, scale = 1;
    int twists = 0;
    GestureRecognizer recognizer([&](const Gesture& gesture) {
        if (gesture.kind == Gesture::Twist) turned += gesture.angle, ++twists;
        if (gesture.kind == Gesture::Pinch) scale *= gesture.scale;
    });
    for (int i = 0; i <= 40; ++i) {   // more than half a turn, clockwise on the screen
        const float angle = 0.1f * float(i);
        // The fingers stay opposite each other and 120 apart, so the scale must remain 1. Past
        // half a turn the plain difference of two directions would jump by a full turn, which the
        // sum would show.
        const Eigen::Vector2f half(60 * std::cos(angle), 60 * std::sin(angle));
        recognizer.touch({{0, Eigen::Vector2f(200, 200) - half}, {1, Eigen::Vector2f(200, 200) + half}}, 0.01 * i);
    }
    recognizer.touch({}, 1);
    EXPECT_NEAR(turned, 4, 0.21);   // but for the slack at the beginning
    EXPECT_NEAR(scale, 1, 1e-4);
    EXPECT_GT(twists, 30);
}
