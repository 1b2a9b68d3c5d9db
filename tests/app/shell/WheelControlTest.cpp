#include "tests/app/Screens.h"

#include "app/shell/WheelControl.h"

#include <QtTest>

#include <numeric>

class WheelControlTest : public Screens {
protected:
    void SetUp() override {
        Screens::SetUp();
        wheel.setParentItem(window().quick()->contentItem());
        wheel.setPosition({100, 100});
        wheel.setSize({280, 35});
        QObject::connect(&wheel, &WheelControl::wheelMoved, &wheel, [this](double delta) { moves << delta; });
        settle();
    }
    void tap(int x, int held = 0) {
        moves.clear();
        QTest::mousePress(window().quick(), Qt::LeftButton, {}, {100 + x, 110});
        if (held) QTest::qWait(held);
        QTest::mouseRelease(window().quick(), Qt::LeftButton, {}, {100 + x, 110});
    }

    WheelControl wheel;
    QList<double> moves;
};

TEST_F(WheelControlTest, TellsDragsTapsNotchesAndKeys) {
    press(Qt::Key_Right);   // nobody had to click first
    press(Qt::Key_Down);
    EXPECT_EQ(moves, QList<double>({1, -1}));

    moves.clear();
    drag({200, 110}, {264, 140}, Qt::LeftButton, 260);
    EXPECT_EQ(std::accumulate(moves.begin(), moves.end(), 0.), 64);

    tap(30);
    EXPECT_EQ(moves, QList<double>{-1});
    tap(250);
    EXPECT_EQ(moves, QList<double>{1});
    for (int middle : {56, 140, 224}) {
        tap(middle);
        EXPECT_TRUE(moves.isEmpty()) << middle;
    }
    tap(30, 260);
    EXPECT_TRUE(moves.isEmpty()) << "held";

    // A touchpad's small steps add up to notches.
    for (int i = 0; i < 5; ++i) {
        QWheelEvent step({200, 110}, {200, 110}, {}, {0, 60}, Qt::NoButton, {}, Qt::NoScrollPhase, false);
        QCoreApplication::sendEvent(window().quick(), &step);
    }
    EXPECT_EQ(moves, QList<double>({1, 1}));
}

TEST_F(WheelControlTest, TicksFollowTheFingerAtAnyWidth) {
    auto tickAt = [this](int x) {
        settle();
        const QImage picture = window().picture();
        return picture.pixelColor(100 + x, 117).lightness() < picture.pixelColor(100 + x + 8, 117).lightness() - 25;
    };
    EXPECT_TRUE(tickAt(140));
    EXPECT_FALSE(tickAt(147));
    drag({200, 110}, {207, 110}, Qt::LeftButton, 260);
    EXPECT_TRUE(tickAt(147));
    for (int width : {0, 10, 20, 39}) {
        wheel.setWidth(width);
        settle();
    }
}
