#pragma once

#include <QObject>
#include <QQmlEngine>
#include <QStringList>

/// The newest diagnostics on screen, over every other view. Hidden unless the user knows the code.
class DebugConsole : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(bool visible READ visible WRITE setVisible NOTIFY changed)
    Q_PROPERTY(QString text READ text NOTIFY changed)
public:
    static DebugConsole& get();
    static DebugConsole* create(QQmlEngine*, QJSEngine*);

    bool visible() const { return visible_; }
    void setVisible(bool visible);
    QString text() const { return lines_.join('\n'); }
    /// From now on it also hears what `logLine` says.
    void listen();

Q_SIGNALS:
    void changed();

private:
    DebugConsole() = default;
    void add(const QString& line);

    QStringList lines_;
    bool visible_ = false;
};
