/*
 * Brings up the app's window in two ways. showScreen opens one named screen in a hidden window,
 * clicks what it is told to and writes the picture to a PNG file, while openWindow runs the window
 * for a user until it closes. In both, the window exists before the shell is used, and the style
 * is set before the first screen opens.
 */
#include "app/library/Interrupted.h"
#include "app/survey/SurveyHelper.h"
#include "app/screens.h"
#include "app/shell/ClosingSignals.h"
#include "app/shell/Shell.h"
#include "app/shell/Window.h"
#include "core/base/OutputFile.h"
#include "core/base/Pixels.h"
#include "platform/ar/Session.h"
#include "platform/preferences/Preferences.h"
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include <QPalette>

#include <algorithm>
#include <nlohmann/json.hpp>
#include <sstream>

namespace {
QSize parseSize(const std::string& text) {
    int width = 0, height = 0;
    char x = 0;
    std::istringstream stream(text);
    // Reads a number, one character and a number: "1180x820" gives 1180, 'x' and 820. Both sides
    // have to be 320 to 8000.
    if (!(stream >> width >> x >> height) || x != 'x' || width < 320 || height < 320 || width > 8000 || height > 8000)
        throw UsageError("\"--size\" must be like 1180x820");
    return {width, height};
}
}

static void showScreen(const Arguments& arguments) {
    if (!arguments.has("png")) throw UsageError("screen needs --png FILE");
    const auto& screens = namedScreens();
    auto named = std::find_if(screens.begin(), screens.end(), [&](auto& one) { return one.name == arguments.words[0]; });
    if (named == screens.end()) {
        std::string names;
        for (const NamedScreen& one : screens) names += (names.empty() ? "" : ", ") + one.name;
        throw UsageError("There is no screen \"" + arguments.words[0] + "\"; there are " + names);
    }
    if (named->needsScan && arguments.words.size() < 2) throw UsageError("The screen \"" + named->name + "\" needs a scan");
    // The screen "ar" takes a scan but also works without one, so the second word is opened there
    // only if it was given. Other screens that need no scan get a null pointer.
    std::shared_ptr<Scan> scan = named->needsScan || (named->name == "ar" && arguments.words.size() > 1) ? openScan(arguments.words[1]) : nullptr;
    QSize size = parseSize(arguments.text("size", "1180x820"));
    const capture::Sensor sensor = chosenSensor(arguments);

    const auto hidden = hiddenWindow();
    Window& window = *hidden;
    Shell::get().setDark(arguments.has("dark"));
    // These two depend on the chosen sensor, which the open function of a named screen has no
    // parameter for.
    if (named->name == "capture") openFirstScreen(true, sensor);
    else if (named->name == "ar") openPlacing(scan, sensor);
    else named->open(scan);
    window.show(size);
    window.settle();
    std::istringstream clicks(arguments.text("click"));
    // Each line of the text names one item, clicked in the order given. Without the option there
    // is no line and nothing is clicked.
    for (std::string item; std::getline(clicks, item);)
        if (!window.click(QString::fromStdString(item))) throw CommandError("The screen has no \"" + item + "\" to click");

    QImage image = window.picture().convertToFormat(QImage::Format_RGB888);
    Pixels8 pixels(image.width(), image.height(), 3);
    // Copied row by row because QImage pads its lines to multiples of four bytes: 1181 pixels take
    // 3543 bytes, but the line is 3544 long.
    for (int y = 0; y < image.height(); ++y) std::copy_n(image.constScanLine(y), size_t(image.width()) * 3, pixels.row(y));
    if (auto written = writeWhereNamed(arguments.text("png"), [&](const auto& path) { return writePng(path, pixels); }); !written) throw CommandError(written.reason());
    if (wantsJson()) printJson({{"picture", arguments.text("png")}, {"width", pixels.width}, {"height", pixels.height}});
}

extern const Command screenCommand{
    "screen", "NAME [SCAN]", "saves a picture of a screen of the window",
    {{"png", "FILE", "where to save it"},
     {"size", "WxH", "of the window, 1180x820 unless given"},
     {"dark", "", "in the dark style"},
     {"scene", "NAME", "for the capture and ar: room, table, corridor or foot"},
     {"replay", "SCAN", "for the capture and ar: the frames of a saved scan with depth"},
     {"click", "ITEM", "clicks an item by its name before; may be repeated"}},
    showScreen};

// Returns false if no display could be reached, and true after the window ran and was closed.
bool openWindow(const Arguments& arguments) {
    const capture::Sensor sensor = chosenSensor(arguments);
    // A display that is named but doesn't answer would end the program, so Qt gets something to fall back to.
    const bool usersPlatform = !qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM");
    // Qt tries the listed platforms in order and reads the variable when its application starts,
    // so this has to come before the Window is made.
    if (!usersPlatform) qputenv("QT_QPA_PLATFORM", qEnvironmentVariableIsEmpty("DISPLAY") ? "wayland;offscreen" : "xcb;offscreen");
    int count = 1;
    // Stand in for argc and argv. Qt refers to them as long as its application lives, so they are
    // declared ahead of the window and outlive it.
    char name[] = "orvalis";
    char* none[] = {name, nullptr};
    Window window(count, none);
    // Offscreen means failure only as the fallback from above; a user who asked for it gets a
    // running window.
    if (!usersPlatform && QGuiApplication::platformName() == "offscreen") return false;
    // The style that was chosen last, at first the desktop's.
    Preferences& preferences = Preferences::standard();
    bool darkDesktop = QGuiApplication::palette().color(QPalette::Window).lightness() < 128;
    auto chosen = preferences.value("darkStyle");
    Shell& shell = Shell::get();
    // A stored value that isn't a bool counts as no choice, and the desktop decides.
    shell.setDark(chosen && std::holds_alternative<bool>(*chosen) ? std::get<bool>(*chosen) : darkDesktop);
    // Connected after the first setDark, so that the desktop's style isn't stored as if the user
    // had chosen it.
    QObject::connect(&shell, &Shell::styleChanged, &shell, [&] { preferences.set("darkStyle", shell.dark()); });
    openFirstScreen(ar::Session::supportsSceneReconstruction(), sensor);
    window.show();
    finishInterruptedRecordings();
    SurveyHelper::sendKeptSurveys();
    const ClosingSignals signals;
    window.run();
    return true;
}
