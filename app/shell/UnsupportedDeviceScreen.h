#pragma once

#include "app/shell/Screen.h"

/// All that the program shows when the sensor can't reconstruct surfaces. Nothing leads away from it.
class UnsupportedDeviceScreen : public Screen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
public:
    QString view() const override { return "UnsupportedDeviceView"; }
};
