#pragma once

#include "app/shell/Screen.h"
#include "app/shell/SettingsViewController.h"

#include <QVariant>

/// A few pages of advice.
class TipsScreen : public Screen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QString title MEMBER title CONSTANT)
    Q_PROPERTY(QVariantList pages READ pages CONSTANT)   // {title, text, icon}
    Q_PROPERTY(bool hasMore READ hasMore CONSTANT)
public:
    struct Page { const char *title, *text, *icon; };

    TipsScreen(const QString& title, QList<Page> pages) : title(title), pages_(std::move(pages)) {}
    QString view() const override { return "TipsView"; }
    QVariantList pages() const {
        QVariantList list;
        for (const Page& page : pages_) list << QVariantMap{{"title", page.title}, {"text", page.text}, {"icon", page.icon}};
        return list;
    }
    static bool hasMore() { return SettingsViewController::hasHelpPage(); }
    Q_INVOKABLE void readMore() { SettingsViewController::openHelpPage(); }

    const QString title;

private:
    QList<Page> pages_;
};
