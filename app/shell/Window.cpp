#include "app/shell/Window.h"

#include "app/shell/Thumbnails.h"
#include "app/shell/DebugConsole.h"
#include "app/shell/MainLoop.h"
#include "app/shell/Shell.h"
#include "platform/scene/Renderer.h"

#include <QElapsedTimer>
#include <QFontDatabase>
#include <QMouseEvent>
#include <QPalette>
#include <QQuickImageProvider>
#include <QQuickItem>
#include <QQuickStyle>
#include <QThread>

#include <cmath>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

// Named here, or the linker drops the registrations of a static library.
extern void qml_register_types_Orvalis();

namespace {
/// The soft shadow behind panels, a nine-patch: Qt's software renderer knows no blur.
class ShadowImage : public QQuickImageProvider {
public:
    ShadowImage() : QQuickImageProvider(Image) {}

    QImage requestImage(const QString&, QSize* size, const QSize&) override {
        QImage image(96, 96, QImage::Format_ARGB32_Premultiplied);
        for (int y = 0; y < 96; ++y) {
            for (int x = 0; x < 96; ++x) {
                double dx = std::max(0., std::abs(x - 47.5) - 1), dy = std::max(0., std::abs(y - 47.5) - 1);
                double distance = std::hypot(dx, dy) / 46.5;
                double shade = distance < 1 ? std::pow(1 - distance * distance, 2) : 0;
                image.setPixel(x, y, qPremultiply(qRgba(10, 16, 32, int(shade * 56))));
            }
        }
        if (size) *size = image.size();
        return image;
    }
};

int& prepare(int& count) {
    if (!Window::hasDisplay()) qputenv("QT_QPA_PLATFORM", "offscreen");
    if (qEnvironmentVariableIsEmpty("XDG_RUNTIME_DIR")) {  // Qt would do the same, and warn at each start
        std::string folder = "/tmp/runtime-" + std::to_string(getuid());
        mkdir(folder.c_str(), 0700);
        qputenv("XDG_RUNTIME_DIR", folder.c_str());
    }
    // Our own renderer draws the 3D views; the rest needs no graphics card.
    if (qgetenv("QT_QPA_PLATFORM") == "offscreen") QQuickWindow::setGraphicsApi(QSGRendererInterface::Software);
    return count;
}

template <class Visit>
void forEachVisible(QQuickItem* item, const Visit& visit) {
    if (!item->isVisible()) return;
    visit(item);
    for (QQuickItem* child : item->childItems()) forEachVisible(child, visit);
}

/// Qt doesn't tell a button that the pointer left once a panel covers it: it would stay lit.
void endHover(QQuickWindow* window) {
    forEachVisible(window->contentItem(), [](QQuickItem* item) {
        if (!item->property("hovered").toBool()) return;
        QHoverEvent left(QEvent::HoverLeave, {-1, -1}, {-1, -1}, {0, 0});
        QCoreApplication::sendEvent(item, &left);
    });
}
}

bool Window::hasDisplay() {
    if (!qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM")) return qgetenv("QT_QPA_PLATFORM") != "offscreen";
    return !qEnvironmentVariableIsEmpty("DISPLAY") || !qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY");
}

Window::Window(int& count, char** arguments) : application_(prepare(count), arguments) {
    QGuiApplication::setApplicationName("orvalis");
    QGuiApplication::setApplicationDisplayName("Orvalis");
    for (const char* file : {":/icons/Phosphor.ttf", ":/icons/Phosphor-Fill.ttf"}) QFontDatabase::addApplicationFont(file);
    QFont font("Inter");
    font.setPixelSize(15);
    font.setHintingPreference(QFont::PreferNoHinting);
    QGuiApplication::setFont(font);

    qml_register_types_Orvalis();
    QQuickStyle::setStyle("Basic");
    engine_.addImportPath("qrc:/qt/qml");
    engine_.addImageProvider("shadow", new ShadowImage);
    engine_.addImageProvider("scan", new Thumbnails);
    DebugConsole::get().listen();
    MainLoop::start();
}

Window::~Window() {
    delete window_;
    window_ = nullptr;
    waitForBackground();
    view3d::Renderer::shared().end();
}

void Window::show(QSize size) {
    engine_.setInitialProperties({{"width", size.width()}, {"height", size.height()}});
    engine_.load(QUrl("qrc:/qt/qml/Orvalis/Main.qml"));
    window_ = engine_.rootObjects().isEmpty() ? nullptr : qobject_cast<QQuickWindow*>(engine_.rootObjects().first());
    if (!window_) qFatal("The window's views can't be loaded");
    for (auto covers : {&Shell::dialogChanged, &Shell::hudChanged})
        QObject::connect(&Shell::get(), covers, window_, [this] { endHover(window_); });
    QObject::connect(&Shell::get(), &Shell::presented, window_, [this] { endHover(window_); });
}

bool Window::settle(int limit) {
    QElapsedTimer time;
    time.start();
    int frames = 0;
    QObject here;
    QObject::connect(window_, &QQuickWindow::afterRendering, &here, [&] { ++frames; }, Qt::QueuedConnection);
    // Two drawn frames in a row with nothing going on: lists lay out their rows just before a frame.
    for (int quiet = 0; quiet < 2;) {
        window_->update();
        for (int before = frames; frames == before; QThread::usleep(200)) {
            QCoreApplication::processEvents();
            if (time.elapsed() > limit) return false;
        }
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        bool busy = false;
        // A progress panel is what there is to see until its work has ended.
        if (!Shell::get().hud()) for (QObject* layer : Shell::get().layers())
            if (Screen* screen = static_cast<Layer*>(layer)->top()) busy |= screen->busy();
        forEachVisible(window_->contentItem(), [&](QQuickItem* item) {
            if (item->inherits("SceneView") || item->inherits("MapItem")) busy |= !item->property("settled").toBool();
            else if (item->inherits("QQuickImage")) busy |= item->property("status").toInt() == 2;  // loading
            else if (item->inherits("QQuickStackView")) busy |= item->property("busy").toBool();
        });
        quiet = busy ? 0 : quiet + 1;
    }
    return true;
}

QQuickItem* Window::item(const QString& objectName) const {
    QQuickItem* found = nullptr;
    forEachVisible(window_->contentItem(), [&](QQuickItem* item) { if (item->objectName() == objectName) found = item; });
    return found;
}

void Window::reveal(QQuickItem* target) {
    for (QQuickItem* outer = target->parentItem(); outer; outer = outer->parentItem()) {
        if (!outer->inherits("QQuickFlickable")) continue;
        double bottom = target->mapToItem(outer, {0, target->height()}).y(), top = target->mapToItem(outer, {}).y();
        double most = std::max(0., outer->property("contentHeight").toDouble() - outer->height());
        double moved = bottom > outer->height() ? bottom - outer->height() : std::min(0., top);
        if (moved != 0) outer->setProperty("contentY", std::clamp(outer->property("contentY").toDouble() + moved, 0., most));
    }
}

bool Window::click(const QString& objectName) {
    QQuickItem* target = item(objectName);
    if (!target) return false;
    reveal(target);
    QPointF at = target->mapToScene({target->width() / 2, target->height() / 2}), screen = window_->mapToGlobal(at);
    static ulong time = 0;
    time += 1000;  // no double click
    auto send = [&](QEvent::Type type, Qt::MouseButton button, Qt::MouseButtons buttons) {
        QMouseEvent event(type, at, at, screen, button, buttons, Qt::NoModifier);
        event.setTimestamp(++time);
        QCoreApplication::sendEvent(window_, &event);
    };
    send(QEvent::MouseMove, Qt::NoButton, Qt::NoButton);
    send(QEvent::MouseButtonPress, Qt::LeftButton, Qt::LeftButton);
    send(QEvent::MouseButtonRelease, Qt::LeftButton, Qt::NoButton);
    return settle();
}

std::unique_ptr<Window> hiddenWindow() {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    static int count = 1;   // the application refers to both until its end
    static char name[] = "orvalis", *arguments[] = {name, nullptr};
    auto window = std::make_unique<Window>(count, arguments);
    Shell::get().setMotion(0);
    return window;
}
