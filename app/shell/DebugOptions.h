#pragma once

#include <QObject>
#include <QQmlEngine>
#include <QStringList>

#include <atomic>
#include <cstdint>
#include <functional>

/// A row of the debug panel: shows a value of the running program, or changes one. Values that other threads read are
/// atomic, and outlive the row; everything else goes through functions, which run on the main thread.
class DebugOption : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(Kind kind MEMBER kind CONSTANT)
    Q_PROPERTY(QString label READ label NOTIFY changed)
    Q_PROPERTY(double value READ value NOTIFY changed)
    Q_PROPERTY(double least MEMBER least CONSTANT)
    Q_PROPERTY(double most MEMBER most CONSTANT)
    Q_PROPERTY(QStringList modes MEMBER modes CONSTANT)
    Q_PROPERTY(int height READ height CONSTANT)
public:
    enum Kind { Info, Modes, Slider, Switch };
    Q_ENUM(Kind)

    static DebugOption* InfoFloatPointerOption(const QString& name, std::function<float()> read, const QString& format);
    static DebugOption* ModeCallbackSlider(const QString& name, const QStringList& modes, int initialValue, std::function<void(int)> callback);
    static DebugOption* FloatCallbackSlider(const QString& name, float min, float max, float initialValue, std::function<void(float)> callback);
    static DebugOption* FloatPointerSlider(const QString& name, float min, float max, std::atomic<float>& value);
    static DebugOption* IntPointerSlider(const QString& name, int64_t min, int64_t max, std::atomic<int64_t>& value);
    static DebugOption* Int32PointerSlider(const QString& name, int32_t min, int32_t max, std::atomic<int32_t>& value);
    static DebugOption* BoolPointerSwitch(const QString& name, std::atomic<bool>& value);

    QString label() const { return label_(value()); }
    double value() const { return read_(); }
    int height() const { return height_; }
    /// The user has moved the row's control.
    Q_INVOKABLE void valueChanged(double value);
    Q_INVOKABLE void refresh() { Q_EMIT changed(); }

    Kind kind = Info;
    double least = 0, most = 1;
    QStringList modes;
Q_SIGNALS:
    void changed();

private:
    DebugOption(Kind kind, int height, double least, double most) : kind(kind), least(least), most(most), height_(height) {}
    template <class Value>
    static DebugOption* pointerSlider(const QString& name, Value min, Value max, std::atomic<Value>& value, int decimals);
    int height_;
    std::function<double()> read_;
    std::function<void(double)> write_;
    std::function<QString(double)> label_;
};

/// The rows of the panel that the debug console opens.
class DebugOptions : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(QList<QObject*> options READ options NOTIFY changed)
    Q_PROPERTY(bool visible READ visible WRITE setVisible NOTIFY changed)
public:
    static DebugOptions& get();
    static DebugOptions* create(QQmlEngine*, QJSEngine*);

    /// They show until `owner` is gone.
    void offer(QObject* owner, const QList<DebugOption*>& options);
    QList<QObject*> options() const { return options_; }
    bool visible() const { return visible_; }
    void setVisible(bool visible);
Q_SIGNALS:
    void changed();

private:
    DebugOptions() = default;
    QList<QObject*> options_;
    bool visible_ = false;
};
