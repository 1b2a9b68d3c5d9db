#include "app/shell/DebugOptions.h"

#include <memory>

namespace {
/// Whole numbers drop what stands behind the point.
template <class Number>
std::function<void(double)> writeTo(std::atomic<Number>& value) { return [&value](double changed) { value = Number(changed); }; }

std::function<QString(double)> named(const QString& name, int decimals) {
    return [=](double value) { return name + " " + QString::number(value, 'f', decimals); };
}
}

DebugOption* DebugOption::InfoFloatPointerOption(const QString& name, std::function<float()> read, const QString& format) {
    auto* option = new DebugOption(Info, 25, 0, 0);
    option->read_ = [read] { return double(read()); };
    option->label_ = [=](double value) { return name + " " + QString::asprintf(format.toUtf8().constData(), value); };
    return option;
}

DebugOption* DebugOption::ModeCallbackSlider(const QString& name, const QStringList& modes, int initialValue, std::function<void(int)> callback) {
    auto* option = new DebugOption(Modes, 40, 0, double(modes.size() - 1));
    auto now = std::make_shared<double>(initialValue);
    option->modes = modes;
    option->read_ = [now] { return *now; };
    option->write_ = [=](double value) { callback(int(*now = value)); };
    option->label_ = [name](double) { return name; };
    return option;
}

DebugOption* DebugOption::FloatCallbackSlider(const QString& name, float min, float max, float initialValue, std::function<void(float)> callback) {
    auto* option = new DebugOption(Slider, 40, double(min), double(max));
    auto now = std::make_shared<double>(initialValue);
    option->read_ = [now] { return *now; };
    option->write_ = [=](double value) { callback(float(*now = value)); };
    option->label_ = named(name, 3);
    return option;
}

template <class Value>
DebugOption* DebugOption::pointerSlider(const QString& name, Value min, Value max, std::atomic<Value>& value, int decimals) {
    auto* option = new DebugOption(Slider, 34, double(min), double(max));
    option->read_ = [&value] { return double(value); };
    option->write_ = writeTo(value);
    option->label_ = named(name, decimals);
    return option;
}

DebugOption* DebugOption::FloatPointerSlider(const QString& name, float min, float max, std::atomic<float>& value) {
    return pointerSlider(name, min, max, value, 3);
}
DebugOption* DebugOption::IntPointerSlider(const QString& name, int64_t min, int64_t max, std::atomic<int64_t>& value) {
    return pointerSlider(name, min, max, value, 0);
}
DebugOption* DebugOption::Int32PointerSlider(const QString& name, int32_t min, int32_t max, std::atomic<int32_t>& value) {
    return pointerSlider(name, min, max, value, 0);
}

DebugOption* DebugOption::BoolPointerSwitch(const QString& name, std::atomic<bool>& value) {
    auto* option = new DebugOption(Switch, 28, 0, 1);
    option->read_ = [&value] { return value ? 1.0 : 0.0; };
    option->write_ = [&value](double on) { value = on != 0; };
    option->label_ = [name](double on) { return name + (on != 0 ? " On" : " Off"); };
    return option;
}

void DebugOption::valueChanged(double value) {
    if (write_) write_(value);
    Q_EMIT changed();
}

DebugOptions& DebugOptions::get() {
    static auto* options = new DebugOptions;
    return *options;
}

DebugOptions* DebugOptions::create(QQmlEngine*, QJSEngine*) {
    QJSEngine::setObjectOwnership(&get(), QJSEngine::CppOwnership);
    return &get();
}

void DebugOptions::offer(QObject* owner, const QList<DebugOption*>& options) {
    for (DebugOption* option : options) {
        option->setParent(owner);
        QJSEngine::setObjectOwnership(option, QJSEngine::CppOwnership);
        connect(option, &QObject::destroyed, this, [this, option] {
            options_.removeOne(option);
            Q_EMIT changed();
        });
        options_ << option;
    }
    // All at once and before the first of them goes: a view would ask the others, which read what is left of the owner.
    connect(owner, &QObject::destroyed, this, [this, options] {
        options_.removeIf([&](const auto& option) { return options.contains(option); });
        Q_EMIT changed();
    });
    Q_EMIT changed();
}

void DebugOptions::setVisible(bool visible) {
    visible_ = visible;
    Q_EMIT changed();
}
