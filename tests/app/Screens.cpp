/*
 * Implements the fixture through which tests operate the one window that `main` creates and keeps
 * in `shared`. Input helpers look items up by name, send Qt test events to the window and mostly
 * end in `settle`, so that the next line of a test sees the result. `touch` and `loseTouch` don't
 * settle, which lets a test string several finger positions into one gesture. Messages of QML
 * gather in `warnings` from `SetUp` on and are judged at the end of `TearDown`.
 */
#include "Screens.h"

#include "app/shell/Form.h"
#include "platform/net/WebLogin.h"

#include <QStyleHints>
#include <QtTest>

#include <stdexcept>

namespace {
Window* shared = nullptr;
QStringList warnings;

double motion() { return qEnvironmentVariable("MOTION").toDouble(); }

void hear(QtMsgType type, const QMessageLogContext&, const QString& message) {
    // Debug and info messages are dropped. The others are printed, but only those that mention QML
    // or a qrc path fail the test.
    if (type == QtDebugMsg || type == QtInfoMsg) return;
    std::fprintf(stderr, "%s\n", qPrintable(message));
    if (message.contains("qrc:") || message.contains("QML")) warnings << message;
}
}

Window& Screens::window() { return *shared; }

void Screens::SetUp() {
    warnings.clear();
    Shell::get().setMotion(motion());
    Shell::get().setDark(false);
}

void Screens::TearDown() {
    Shell::get().reset();
    if (Shell::get().top()) Shell::get().replace(new FormScreen("Nothing"));   // what one test opened first mustn't go on below the next
    Shell::get().setMotion(motion());
    // This settles too, so warnings that the clean-up causes are still counted below.
    resize({1180, 820});
    EXPECT_TRUE(warnings.isEmpty()) << qPrintable(warnings.join('\n'));
}

void Screens::settle() {
    // Gives animations half a second to run before the window is asked whether it rests.
    if (Shell::get().motion() > 0) QTest::qWait(500);
    EXPECT_TRUE(shared->settle()) << "something never came to rest";
}

void Screens::waitFor(const std::function<bool()>& condition, std::source_location where) {
    if (QTest::qWaitFor(condition, 300000)) return;   // so long only for something that is broken: the machine may be very busy
    std::string message = "what line " + std::to_string(where.line()) + " of " + where.file_name() + " waits for didn't happen";
    if (has("alert-message")) message += "; the screen says: " + text("alert-message").toStdString();
    throw std::runtime_error(message);
}

QQuickItem* Screens::item(const QString& name) {
    QQuickItem* found = shared->item(name);
    EXPECT_TRUE(found) << "no visible item " << qPrintable(name);
    return found;
}

QPoint Screens::at(const QString& name, double x, double y) {
    QQuickItem* found = item(name);
    // A missing item has failed the test in `item` already; the point returned then lies outside
    // the window.
    return found ? found->mapToScene({found->width() * x, found->height() * y}).toPoint() : QPoint(-1, -1);
}

void Screens::click(const QString& name, Qt::KeyboardModifiers modifiers) {
    // Comes before `at`, because revealing an item can move it. The lookup is silent here, as `at`
    // reports a missing one.
    if (QQuickItem* found = shared->item(name)) Window::reveal(found);
    QTest::mouseClick(shared->quick(), Qt::LeftButton, modifiers, at(name));
    settle();
}

void Screens::rightClick(const QString& name) {
    QTest::mouseClick(shared->quick(), Qt::RightButton, {}, at(name));
    settle();
}

void Screens::drag(QPoint from, QPoint to, Qt::MouseButton button, int held) {
    QTest::mousePress(shared->quick(), button, {}, from);
    if (held) QTest::qWait(held);
    // Eight equal steps: over 80 pixels the moves land at 10, 20 and so on up to 80.
    for (int i = 1; i <= 8; ++i) QTest::mouseMove(shared->quick(), from + (to - from) * i / 8);
    QTest::mouseRelease(shared->quick(), button, {}, to);
    settle();
}

static QPointingDevice* pad() {
    static QPointingDevice* device = QTest::createTouchDevice();
    return device;
}
// Where the fingers were after the last `touch`; the next call derives presses, moves and releases
// from the difference.
static std::map<int, QPoint> touching;

void Screens::touch(const std::map<int, QPoint>& fingers) {
    QTest::QTouchEventSequence events = QTest::touchEvent(shared->quick(), pad(), false);
    // Fingers no longer listed lift where they last were, so an empty map ends the gesture.
    for (auto [finger, at] : touching)
        if (!fingers.contains(finger)) events.release(finger, at);
    for (auto [finger, at] : fingers) {
        if (!touching.contains(finger)) events.press(finger, at);
        else if (touching[finger] != at) events.move(finger, at);
        else events.stationary(finger);
    }
    events.commit();
    touching = fingers;
}

void Screens::loseTouch() {
    QTouchEvent cancel(QEvent::TouchCancel, pad());
    QCoreApplication::sendEvent(shared->quick(), &cancel);
    // Otherwise the next `touch` would move or release fingers that the window no longer knows.
    touching.clear();
}

void Screens::resize(QSize size) {
    shared->quick()->resize(size);
    settle();
}

void Screens::type(const QString& text) {
    for (QChar letter : text) QTest::keyClick(shared->quick(), letter.toLatin1());
    settle();
}

void Screens::press(Qt::Key key, Qt::KeyboardModifiers modifiers) {
    QTest::keyClick(shared->quick(), key, modifiers);
    settle();
}

int main(int count, char** arguments) {
    if (count == 3 && arguments[1] == std::string("login-answer")) return net::handOver(arguments[2]) ? 0 : 1;  // started by a browser
    testing::InitGoogleTest(&count, arguments);
    // Listing the tests needs no window, so it ends before one is made.
    if (testing::GTEST_FLAG(list_tests)) return RUN_ALL_TESTS();
    // QT_QPA_PLATFORM=xcb shows the tests on a display, MOTION=1 runs them with animations.
    if (qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "offscreen");
    // The environment has to be set before the window and its application are constructed, since
    // Qt reads the platform at that point.
    qputenv("QTEST_DISABLE_STACK_DUMP", "1");
    qputenv("QML_NO_TOUCH_COMPRESSION", "1");   // fingers arrive at once, not with the next frame
    Window window(count, arguments);
    shared = &window;
    qInstallMessageHandler(hear);
    // A press counts as held after 60 milliseconds, so that tests of long presses stay short.
    window.application().styleHints()->setMousePressAndHoldInterval(60);
    Shell::get().setMotion(motion());
    window.show();
    return RUN_ALL_TESTS();
}
