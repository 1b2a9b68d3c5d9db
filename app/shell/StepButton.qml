import QtQuick
import QtQuick.Templates as T
import Orvalis

// A step of a wizard. `checked` marks the one that is open.
T.AbstractButton {
    id: button
    property int stepIndex: -1
    property int fontSize: Theme.compact ? 16 : 22
    property bool showsArrow: false
    property real arrowWidth: Theme.compact ? 20 : 30
    property color selectedColor: Theme.accent
    property color unselectedColor: Theme.raised

    implicitWidth: label.implicitWidth + 32 + (showsArrow ? arrowWidth : 0)
    implicitHeight: Theme.compact ? 44 : 56
    opacity: enabled ? 1 : 0.5
    Accessible.name: text

    background: Item {
        StepPlate {
            anchors { fill: parent; margins: -4 }
            arrowWidth: button.showsArrow ? button.arrowWidth : 0
            color: {
                const plate = button.checked ? button.selectedColor : button.unselectedColor
                return button.down ? Qt.darker(plate, 1.15) : button.hovered && !button.checked ? Qt.darker(plate, 1.05) : plate
            }
        }
        Rectangle {
            anchors { fill: parent; margins: 3; rightMargin: button.showsArrow ? button.arrowWidth : 3 }
            visible: button.visualFocus
            radius: 6
            color: "transparent"
            border { width: 2; color: button.checked ? "white" : Theme.accent }
        }
    }
    contentItem: Item {
        Text {
            id: label
            anchors { fill: parent; leftMargin: 12; rightMargin: button.showsArrow ? button.arrowWidth * 0.6 : 12 }
            text: button.text
            textFormat: Text.PlainText
            color: button.checked ? "white" : Theme.text
            font { pixelSize: button.fontSize; weight: button.checked ? Font.DemiBold : Font.Normal }
            horizontalAlignment: Text.AlignHCenter
            verticalAlignment: Text.AlignVCenter
            elide: Text.ElideRight
            fontSizeMode: Text.HorizontalFit
            minimumPixelSize: 10
        }
    }
}
