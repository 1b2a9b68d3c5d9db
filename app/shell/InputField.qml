import QtQuick
import QtQuick.Controls
import Orvalis

TextField {
    id: field
    property color ground: Theme.field
    implicitHeight: 44
    leftPadding: 14
    rightPadding: 14
    color: Theme.text
    selectionColor: Theme.accent
    selectedTextColor: "white"
    placeholderTextColor: Theme.soft
    font.pixelSize: 16
    verticalAlignment: Text.AlignVCenter
    selectByMouse: true
    background: Rectangle {
        radius: 12
        color: field.ground
        border { width: field.activeFocus ? 2 : 0; color: Theme.accent }
    }
}
