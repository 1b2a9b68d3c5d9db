import QtQuick
import QtQuick.Templates as T
import Orvalis

// A round plate with an icon above a small caption, for what a 3D view offers at its border.
T.AbstractButton {
    id: button
    property string symbol
    property bool selected: false
    property color ground: Theme.raised
    onSelectedChanged: ground = selected ? Qt.rgba(0.8, 0.8, 0.8, 0.2) : "transparent"

    implicitWidth: 60
    implicitHeight: 60
    opacity: enabled ? 1 : 0.4
    Accessible.name: text

    background: Rectangle {
        radius: height / 2
        color: button.ground
        border { width: button.visualFocus ? 2 : 0; color: Theme.accent }
        Rectangle {
            anchors.fill: parent
            radius: parent.radius
            color: Theme.text
            opacity: button.down ? 0.15 : button.hovered ? 0.06 : 0
        }
    }
    contentItem: Item {
        Icon {
            anchors { centerIn: parent; verticalCenterOffset: -6.5 }
            name: button.symbol
        }
        Text {
            y: parent.height - 28
            width: parent.width
            height: 30
            text: button.text
            textFormat: Text.PlainText
            color: Theme.soft
            font.pixelSize: 10
            horizontalAlignment: Text.AlignHCenter
            verticalAlignment: Text.AlignVCenter
        }
    }
}
