#include "tests/app/Screens.h"

#include "app/shell/Background.h"
#include "app/shell/Form.h"

#include <QtTest>

namespace {
/// A form with one button for each thing that a screen can ask of the shell.
struct Asking : FormScreen {
    QString heard;
    bool stays = false;

    Asking() : FormScreen("Asking") {
        auto hear = [this](const QString& what) { return [this, what] { heard += what + ";"; }; };
        form()->button("Alert", [=] {
            Shell::get().alert("First?", "", {{.text = "No", .run = hear("no"), .role = Action::Cancel}, {.text = "Yes", .run = hear("yes")}});
            Shell::get().alert("Second?", "", {{.text = "Fine", .run = hear("fine")}});
        });
        form()->button("Menu", [=] {
            Shell::get().menu({600, 300}, {{.text = "Open", .run = hear("open")}, {.text = "Not now", .run = hear("off"), .enabled = false}});
        });
        form()->button("Name", [this] {
            Shell::get().ask("Name", "", "Chair", "Rename", [this](const QString& name) { heard += name; });
        });
        form()->link("More", [] { Shell::get().push(new FormScreen("More")); });
    }
    bool mayLeave() override { return !stays; }
};

Asking* presentAsking() {
    auto* screen = new Asking;
    Shell::get().present(screen);
    return screen;
}
}

using ShellTest = Screens;

TEST_F(ShellTest, AlertsWaitForEachOtherAndKeysAnswerThem) {
    Asking* screen = presentAsking();
    settle();
    click("press-Alert");
    EXPECT_EQ(text("alert-title"), "First?");
    press(Qt::Key_Escape);
    EXPECT_EQ(text("alert-title"), "Second?");
    press(Qt::Key_Return);
    EXPECT_EQ(screen->heard, "no;fine;");
    EXPECT_FALSE(has("alert-title"));
    EXPECT_EQ(Shell::get().top(), screen);  // the keys were the dialogs' alone
}

TEST_F(ShellTest, MenuClosesOutsideAndIgnoresDisabledActions) {
    Asking* screen = presentAsking();
    settle();
    click("press-Menu");
    click("menu-Not now");
    EXPECT_TRUE(has("menu-Open"));
    QTest::mouseClick(window().quick(), Qt::LeftButton, {}, {20, 790});
    settle();
    EXPECT_FALSE(has("menu-Open"));
    EXPECT_EQ(Shell::get().top(), screen);
    click("press-Menu");
    click("menu-Open");
    EXPECT_EQ(screen->heard, "open;");
}

TEST_F(ShellTest, EnterDestroysNothing) {
    bool deleted = false;
    Shell::get().alert("Delete <b>x</b>?", QString("One more line\n").repeated(40),
                       {{.text = "Cancel", .role = Action::Cancel}, {.text = "Delete", .run = [&] { deleted = true; }, .role = Action::Destructive}});
    settle();
    press(Qt::Key_Return);
    EXPECT_TRUE(has("alert-title"));
    EXPECT_LT(item("alert-title")->height(), 30);   // one line, as typed
    EXPECT_EQ(item("alert-title")->property("textFormat").toInt(), 0);
    // A question higher than the window scrolls to its buttons.
    resize({844, 390});
    EXPECT_GT(at("alert-Delete").y(), 390);
    window().click("alert-Delete");
    EXPECT_TRUE(deleted);
}

TEST_F(ShellTest, ASheetFollowsTheFingerAndClosesOnlyWhenMeantTo) {
    animate();
    const auto present = [] { Shell::get().present(new FormScreen("Sheet"), Layer::Sheet), settle(); };
    const auto open = [] { return Shell::get().layers().size() == 2; };
    present();
    const QPoint grip = at("grip");
    touch({{0, grip}});
    for (int i = 1; i <= 10; ++i) touch({{0, grip + QPoint(0, 40 * i)}});
    EXPECT_GT(at("grip").y(), grip.y() + 300);
    loseTouch();
    settle();
    EXPECT_TRUE(open());
    EXPECT_EQ(at("grip"), grip);

    // Beside the sheet: a long touch does nothing, a drag takes the sheet along, a tap closes it.
    drag({40, 40}, {40, 40}, Qt::LeftButton, 350);
    EXPECT_TRUE(open());
    drag({40, 40}, {40, 700}, Qt::LeftButton, 350);
    EXPECT_FALSE(open());
    present();
    QTest::mouseClick(window().quick(), Qt::LeftButton, {}, {40, 40});
    EXPECT_FALSE(open());
}

TEST_F(ShellTest, TextFieldTakesOverTheOldText) {
    Asking* screen = presentAsking();
    settle();
    click("press-Name");
    type("Sofa");
    press(Qt::Key_Return);
    EXPECT_EQ(screen->heard, "Sofa");
}

TEST_F(ShellTest, BackTakesOneScreenAndCloseTheWholeLayer) {
    Asking* screen = presentAsking();
    settle();
    click("press-More");
    EXPECT_EQ(text("title"), "More");
    click("back");
    EXPECT_EQ(Shell::get().top(), screen);
    click("press-More");
    screen->stays = true;
    click("close");
    EXPECT_EQ(Shell::get().front()->depth(), 2);
    screen->stays = false;
    click("close");
    EXPECT_EQ(Shell::get().layers().size(), 1);
    EXPECT_FALSE(has("close"));
}

TEST_F(ShellTest, AKeptLayerComesBackAsItWasLeft) {
    struct Base : FormScreen {
        QString heard;
        Base() : FormScreen("Base") {}
        void appear() override { heard += "+"; }
        void disappear() override { heard += "-"; }
    };
    auto* base = new Base;
    Shell::get().push(base);
    auto* list = new Asking;
    Layer* layer = Shell::get().present(list, Layer::FullScreen);
    layer->kept = true;
    settle();
    click("press-More");
    QPointer<QQuickItem> view = item("title");
    EXPECT_FALSE(has("close"));   // beside "Back" it would be taken for the page's own
    Shell::get().close();
    settle();
    EXPECT_EQ(Shell::get().top(), base);
    EXPECT_EQ(text("title"), "Base");
    list->stays = true;
    EXPECT_FALSE(Shell::get().mayQuit());   // it is still asked
    Shell::get().present(new FormScreen("Between"));
    Shell::get().present(layer);
    settle();
    EXPECT_TRUE(view && item("title") == view);   // not built again
    EXPECT_EQ(text("title"), "More");
    EXPECT_EQ(base->heard, "+-+-");
    list->stays = false;
}

TEST_F(ShellTest, WorkShowsProgressAndCanBeCancelled) {
    QString result;
    runWithHud("Refining mesh", [](const Job& job) {
        while (job.report(0.4f)) QThread::msleep(1);
        return QString::fromStdString(job.reason());
    }, [&](const QString& reason) { result = reason; });
    settle();
    EXPECT_EQ(text("hud-title"), "Refining mesh");
    click("hud-cancel");
    waitFor([&] { return !result.isEmpty(); });
    EXPECT_EQ(result, "Cancelled");
    settle();
    EXPECT_FALSE(has("hud-title"));
}

TEST_F(ShellTest, FormRowsStoreEachChangeAndCanRefuse) {
    auto* screen = new FormScreen("Form");
    int decimals = 1;
    double size = 8;
    FormRow* gps = nullptr;
    screen->form()->stepper("Decimals", decimals, 0, 2, [&](int value) { decimals = value; });
    gps = screen->form()->toggle("GPS", false, [&](bool) { gps->show(false); });
    screen->form()->slider("Size", size, 2, 20, [&](double value) { size = value; });
    Shell::get().present(screen);
    settle();
    click("more-Decimals");
    EXPECT_EQ(decimals, 2);
    EXPECT_FALSE(item("more-Decimals")->isEnabled());
    click("switch-GPS");
    EXPECT_FALSE(item("switch-GPS")->property("checked").toBool());
    drag(at("slider-Size", 0.35), at("slider-Size", 0.95));
    EXPECT_GT(size, 18);
}

TEST_F(ShellTest, AButtonGoesOutWhenAPanelCoversIt) {
    presentAsking();
    settle();
    QTest::mouseMove(window().quick(), at("press-Alert"));
    settle();
    ASSERT_TRUE(item("press-Alert")->property("hovered").toBool());
    click("press-Alert");
    EXPECT_FALSE(item("press-Alert")->property("hovered").toBool());
}
