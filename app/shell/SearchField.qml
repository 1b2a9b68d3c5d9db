import QtQuick
import Orvalis

InputField {
    id: field
    leftPadding: 44
    rightPadding: 40
    ground: Theme.card
    Icon {
        name: "magnifying-glass"
        size: 20
        color: Theme.soft
        x: 14
        height: parent.height
    }
    IconButton {
        symbol: "x"
        help: "Clear"
        tint: Theme.soft
        visible: field.text
        focusPolicy: Qt.NoFocus
        anchors.right: parent.right
        onClicked: field.clear()
    }
}
