#pragma once

#include "app/shell/Screen.h"

#include <QVariant>

/// "Scanning Tips": a few pages on how to get a good scan in the chosen mode.
class CaptureTips : public Screen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QVariantList pages READ pages CONSTANT)   // {title, text, icon}
public:
    explicit CaptureTips(bool highRes) : highRes_(highRes) {}
    QString view() const override { return "CaptureTipsView"; }
    QVariantList pages() const;
    Q_INVOKABLE void readMore();

private:
    bool highRes_;
};
