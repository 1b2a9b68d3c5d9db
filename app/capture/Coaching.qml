import QtQuick
import Orvalis

// Until the first recording: what to do, and how the sensor is moved. What was tried needs no line any more.
Rectangle {
    required property CaptureScreen screen
    property bool low: false      // the window has little room
    objectName: "coaching"
    width: Math.min((parent?.width ?? 400) - 32, 420)
    height: lines.height + 44
    radius: 24
    color: "#A6101318"

    component KeyCaps: Row {
        property var names: []
        spacing: 4
        Repeater {
            model: parent.names
            Rectangle {
                required property string modelData
                width: Math.max(26, letter.implicitWidth + 12)
                height: 26
                radius: 7
                color: "#33FFFFFF"
                border { width: 1; color: "#59FFFFFF" }
                Text { id: letter; anchors.centerIn: parent; text: parent.modelData; color: "white"; font { pixelSize: 13; weight: Font.DemiBold } }
            }
        }
    }
    component Line: Item {
        property string text
        property int gesture: 0
        objectName: "coaching-" + text
        visible: !(screen.learned & gesture)
        property alias names: keys.names
        width: parent.width
        height: 30
        KeyCaps { id: keys; anchors { right: parent.horizontalCenter; rightMargin: -8; verticalCenter: parent.verticalCenter } }
        Text { x: parent.width / 2 + 22; anchors.verticalCenter: parent.verticalCenter; text: parent.text; color: "#E8EAF0"; font.pixelSize: 15 }
    }
    Column {
        id: lines
        x: 20
        y: 22
        width: parent.width - 40
        spacing: 8
        Item {
            visible: !low
            width: parent.width
            height: 62
            Icon {
                id: device
                y: 4
                x: parent.width / 2 - width / 2 + swing
                property real swing: 0
                name: "device-tablet-camera"
                size: 50
                color: "white"
                SequentialAnimation on swing {
                    running: device.visible && screen.uncovered && Shell.motion > 0
                    loops: Animation.Infinite
                    NumberAnimation { from: -46; to: 46; duration: 1800; easing.type: Easing.InOutSine }
                    NumberAnimation { from: 46; to: -46; duration: 1800; easing.type: Easing.InOutSine }
                }
            }
        }
        Text {
            width: parent.width
            text: "Move slowly around what you scan"
            wrapMode: Text.Wrap
            horizontalAlignment: Text.AlignHCenter
            color: "white"
            font { pixelSize: Theme.compact ? 18 : 20; weight: Font.DemiBold }
        }
        Text {
            width: parent.width
            visible: !screen.steered
            text: "The camera walks by itself until you take over"
            wrapMode: Text.Wrap
            horizontalAlignment: Text.AlignHCenter
            color: "#B8BBC4"
            font.pixelSize: 15
        }
        Item { width: 1; height: 1 }
        Line { gesture: LiveView.Look; names: ["Drag"]; text: "look around" }
        Line { gesture: LiveView.Walk; names: ["W", "A", "S", "D"]; text: "walk" }
        Line { gesture: LiveView.Lift; names: ["Q", "E"]; text: "down and up" }
        Line { names: ["Space"]; text: "record" }
    }
}
