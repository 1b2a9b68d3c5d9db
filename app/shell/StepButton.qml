import QtQuick
import QtQuick.Templates as T
import Orvalis

// One step of a wizard; all but the last point to the next.
T.AbstractButton {
    id: button
    property bool selected: false
    property bool showsArrow: true
    implicitHeight: 48
    implicitWidth: label.implicitWidth + 48
    Accessible.name: text

    background: Item {
        Rectangle {     // the tip, half of it under the plate
            visible: button.showsArrow
            width: parent.height * 0.7071
            height: width
            radius: 5
            rotation: 45
            x: plate.width - width / 2
            anchors.verticalCenter: parent.verticalCenter
            color: plate.color
        }
        Rectangle {
            id: plate
            width: parent.width - (button.showsArrow ? parent.height / 2 : 0)
            height: parent.height
            radius: 10
            color: button.selected ? Theme.accent : button.hovered ? Theme.field : Theme.raised
            Rectangle { visible: button.showsArrow; x: parent.width - 12; width: 12; height: parent.height; color: parent.color }
        }
    }
    contentItem: Text {
        id: label
        text: button.text
        color: button.selected ? "white" : Theme.text
        font { pixelSize: Theme.compact ? 15 : 18; weight: button.selected ? Font.DemiBold : Font.Normal }
        horizontalAlignment: Text.AlignHCenter
        verticalAlignment: Text.AlignVCenter
    }
}
