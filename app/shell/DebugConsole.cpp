#include "app/shell/DebugConsole.h"

#include "core/base/Log.h"

#include <utility>

DebugConsole& DebugConsole::get() {
    static auto* console = new DebugConsole;  // never deleted: threads may log to the very end
    return *console;
}

DebugConsole* DebugConsole::create(QQmlEngine*, QJSEngine*) {
    QJSEngine::setObjectOwnership(&get(), QJSEngine::CppOwnership);
    return &get();
}

void DebugConsole::setVisible(bool visible) {
    visible_ = visible;
    Q_EMIT changed();
}

void DebugConsole::listen() {
    LogSink before = setLogSink([](std::string_view) {});   // threads may log meanwhile, so the new sink comes when it is whole
    setLogSink([this, before = std::move(before)](std::string_view line) {
        if (before) before(line);
        QMetaObject::invokeMethod(this, [this, text = QString::fromUtf8(line.data(), int(line.size()))] { add(text); }, Qt::QueuedConnection);
    });
}

void DebugConsole::add(const QString& line) {
    lines_ << line;
    if (lines_.size() > 200) lines_.removeFirst();
    if (visible_) Q_EMIT changed();
}
