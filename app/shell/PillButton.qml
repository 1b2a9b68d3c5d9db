import QtQuick
import QtQuick.Templates as T
import Orvalis

T.AbstractButton {
    id: button
    property color tint: Theme.accent
    property bool solid: false
    property color ground: solid ? tint : Theme.field
    property color textColor: solid ? "white" : tint
    property string symbol
    property int radius: 14

    implicitHeight: 46
    implicitWidth: row.implicitWidth + 40
    opacity: enabled ? 1 : 0.4
    Accessible.name: text

    background: Rectangle {
        radius: button.radius
        color: button.ground
        opacity: button.down ? 0.75 : button.hovered ? 0.9 : 1
        border { width: button.visualFocus ? 2 : 0; color: button.solid ? Theme.text : Theme.accent }
    }
    contentItem: Item {
        Row {
            id: row
            anchors.centerIn: parent
            spacing: 8
            Icon {
                visible: button.symbol
                name: button.symbol
                size: 20
                color: label.color
                height: label.height
            }
            Text {
                id: label
                text: button.text
                textFormat: Text.PlainText
                color: button.textColor
                font { pixelSize: 16; weight: Font.DemiBold }
                elide: Text.ElideRight
                fontSizeMode: Text.HorizontalFit
                minimumPixelSize: 13
                width: Math.min(implicitWidth, button.width - 20 - (button.symbol ? 28 : 0))
            }
        }
    }
}
