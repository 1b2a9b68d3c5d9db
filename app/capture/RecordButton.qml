import QtQuick
import QtQuick.Templates as T
import Orvalis

// The round shutter: a red disc in a white ring. While recording it is a square, and an arc turns around it unless it pauses.
// While busy it is grey, and red again when a recording waits for that to end.
T.AbstractButton {
    id: button
    property bool busy: false
    property bool recording: false
    property bool paused: false
    property bool waits: false

    implicitWidth: 80
    implicitHeight: 80
    Accessible.name: recording ? "Stop recording" : waits ? "Records as soon as the sensor is ready" : "Record"

    background: Item {
        Rectangle { anchors { fill: parent; margins: -5 } radius: width / 2; color: "#14000000" }
        Rectangle { anchors { fill: parent; margins: -2 } radius: width / 2; color: "#1C000000" }
        Rectangle {
            anchors.fill: parent
            radius: width / 2
            color: "white"
            border { width: button.visualFocus ? 3 : 0; color: Theme.accent }
        }
        ProgressCircle {
            id: progressCircle
            anchors.fill: parent
            progress: 0.2
            ringColor: "#581010"
            ringBackgroundColor: "white"
            ringWidth: 6
            scale: button.recording ? 1 : 0.8     // behind the disc
            Behavior on scale { NumberAnimation { duration: Theme.ms(250) } }
            Timer {
                interval: 33
                repeat: true
                running: button.recording && !button.paused && button.visible && Shell.motion > 0
                onTriggered: progressCircle.angleOffset = (progressCircle.angleOffset + 0.2) % (2 * Math.PI)
            }
        }
    }
    contentItem: Item {
        Rectangle {
            anchors.centerIn: parent
            width: (button.recording ? 0.4 : button.down ? 0.775 : 0.85) * button.width
            height: width
            radius: button.recording ? 6 : width / 2
            color: button.busy && !button.waits ? "#9A9CA3" : button.hovered ? "#F5453C" : "#FF3B30"
            Behavior on width { NumberAnimation { duration: Theme.ms(90) } }
            Behavior on color { ColorAnimation { duration: Theme.ms(150) } }
        }
        BusyRing { anchors.centerIn: parent; visible: button.busy }
    }
}
