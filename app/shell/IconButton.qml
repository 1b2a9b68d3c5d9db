import QtQuick
import QtQuick.Templates as T
import Orvalis

// A round button with an icon and, if given, a caption below it.
T.AbstractButton {
    id: button
    property string symbol
    property bool fill: false
    property color tint: Theme.text
    property color ground: "transparent"
    property string caption
    property string help: caption

    implicitWidth: caption ? Math.max(56, label.implicitWidth + 16) : 44
    implicitHeight: caption ? 56 : 44
    opacity: enabled ? 1 : 0.35
    Accessible.name: help || symbol

    background: Rectangle {
        radius: button.caption ? 14 : height / 2
        color: button.down ? Theme.field : button.ground
        border { width: button.visualFocus ? 2 : 0; color: Theme.accent }
        Rectangle {
            anchors.fill: parent
            radius: parent.radius
            color: Theme.text
            opacity: button.hovered && !button.down ? 0.06 : 0
        }
    }
    contentItem: Item {
        Icon {
            anchors { horizontalCenter: parent.horizontalCenter; verticalCenter: parent.verticalCenter; verticalCenterOffset: button.caption ? -9 : 0 }
            name: button.symbol
            fill: button.fill
            color: button.tint
        }
        Text {
            id: label
            visible: button.caption
            text: button.caption
            textFormat: Text.PlainText
            color: button.tint
            font { pixelSize: 11; weight: Font.Medium }
            anchors { horizontalCenter: parent.horizontalCenter; bottom: parent.bottom; bottomMargin: 7 }
        }
    }
}
