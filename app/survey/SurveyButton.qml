import QtQuick
import QtQuick.Templates as T
import Orvalis

T.AbstractButton {
    id: button
    property color bgColor: "#007AFF"
    property color textColor: "white"
    property int radius: 20
    property int size: 17
    property bool bold: true

    horizontalPadding: 20
    implicitWidth: Math.max(104, label.implicitWidth + leftPadding + rightPadding)
    implicitHeight: Math.max(40, label.implicitHeight + topPadding + bottomPadding)
    opacity: down ? 0.7 : 1
    scale: down ? 0.8 : 1
    Accessible.name: text
    Keys.onReturnPressed: clicked()
    Keys.onEnterPressed: clicked()
    Behavior on opacity { NumberAnimation { duration: Theme.ms(200); easing.type: Easing.InOutQuad } }
    Behavior on scale { NumberAnimation { duration: Theme.ms(200); easing.type: Easing.InOutQuad } }

    background: Rectangle {
        radius: button.radius
        color: button.bgColor
        border { width: button.visualFocus ? 3 : 0; color: "black" }
    }
    contentItem: Item {
        Text {
            id: label
            anchors.centerIn: parent
            text: button.text
            textFormat: Text.PlainText
            elide: Text.ElideRight
            width: Math.min(implicitWidth, parent.width)
            color: button.textColor
            font { pixelSize: button.size; bold: button.bold }
        }
    }
}
