#pragma once

#include <QColor>
#include <QObject>
#include <QPointF>
#include <QQmlEngine>

/// A line over a 3D view with a text at its middle. The screen's model moves it with the camera, and the window keeps
/// the item that shows it. Colour and letter stay for its whole life.
class SceneMark : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QPointF from MEMBER from NOTIFY moved)
    Q_PROPERTY(QPointF to MEMBER to NOTIFY moved)
    Q_PROPERTY(double opacity MEMBER opacity NOTIFY moved)
    Q_PROPERTY(QString text MEMBER text NOTIFY renamed)
    Q_PROPERTY(QString letter MEMBER letter CONSTANT)
    Q_PROPERTY(QColor color MEMBER color CONSTANT)
public:
    explicit SceneMark(QObject* owner, const QString& letter = {}, const QColor& color = {}) : QObject(owner), letter(letter), color(color) {}

    QPointF from, to;      ///< in the view's points
    double opacity = 0;    ///< 0 while it can't be seen
    QString text;          ///< empty for a point alone
    const QString letter;
    const QColor color;

    void move(QPointF newFrom, QPointF newTo, double newOpacity) {
        if (newFrom == from && newTo == to && newOpacity == opacity) return;
        from = newFrom, to = newTo, opacity = newOpacity;
        Q_EMIT moved();
    }
    void rename(const QString& newText) {
        if (newText == text) return;
        text = newText;
        Q_EMIT renamed();
    }

Q_SIGNALS:
    void moved();
    void renamed();
};
