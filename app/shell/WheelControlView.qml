import QtQuick
import Orvalis

// The jog wheel with the shadow that it throws on its panel.
WheelControl {
    id: wheel
    property string help: "Turn to adjust"
    Accessible.role: Accessible.Slider
    Accessible.name: help

    // A button that was clicked keeps the focus, but has no use for arrows.
    readonly property bool takesKeys: visible && !activeFocus && !(Window.activeFocusItem?.takesArrows ?? false)
    Shortcut { sequences: ["Right", "Up"]; enabled: wheel.takesKeys; onActivated: wheel.move(1) }
    Shortcut { sequences: ["Left", "Down"]; enabled: wheel.takesKeys; onActivated: wheel.move(-1) }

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
