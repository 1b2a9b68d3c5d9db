#pragma once

#include <QObject>
#include <QQmlEngine>
#include <QVariant>

#include <functional>

/// One item in the bar of a modal tool.
struct ToolbarItem {
    enum Kind { Action, InfoLabel };
    enum Color { Blue, Red, Grey, Green };

    Kind kind = Action;
    QString title = {};
    std::function<void()> callback = {};
    Color color = Blue;
};

/// The bar that slides up from the bottom while a modal tool runs. In a narrow window the text
/// of the info label stands above the buttons, else between them.
class ToolBottomBar : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QVariantList items READ items CONSTANT)
    Q_PROPERTY(QVariantList hidden READ hidden NOTIFY changed)   ///< numbers of items that keep their place unseen
    Q_PROPERTY(QString info READ info NOTIFY changed)
    Q_PROPERTY(bool shown READ shown NOTIFY changed)
public:
    explicit ToolBottomBar(std::vector<ToolbarItem> items) : items_(std::move(items)) {}

    QVariantList items() const;
    QVariantList hidden() const { return hidden_; }
    void setHidden(int item, bool hidden);
    QString info() const;
    void setInfo(const QString& text);
    bool shown() const { return shown_; }
    void show() { shown_ = true; Q_EMIT changed(); }
    void hide() { shown_ = false; Q_EMIT changed(); }
    Q_INVOKABLE void tap(int item);

Q_SIGNALS:
    void changed();

private:
    std::vector<ToolbarItem> items_;
    QVariantList hidden_;
    bool shown_ = false;
};
