#pragma once

#include "app/shell/Screen.h"

/// Shows the shared controls side by side, also those that no other screen places.
class ControlsScreen : public Screen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
public:
    QString view() const override { return "ControlsView"; }
};
