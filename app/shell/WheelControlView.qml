import QtQuick
import Orvalis

// The jog wheel with the shadow that it throws on its panel.
WheelControl {
    id: wheel
    property string help: "Turn to adjust"
    Accessible.role: Accessible.Slider
    Accessible.name: help

    Rectangle {
        anchors { left: parent.left; right: parent.right; top: parent.bottom }
        height: 14
        opacity: 0.8
        gradient: Gradient {
            GradientStop { position: 0; color: "#66000000" }
            GradientStop { position: 1; color: "transparent" }
        }
    }
    Rectangle {     // the keys turn it
        visible: wheel.activeFocus
        anchors { fill: parent; margins: -2 }
        color: "transparent"
        border { width: 2; color: Theme.accent }
        radius: 3
    }
}
