import QtQuick
import Orvalis

// A raised surface with a shadow. It keeps touches from what lies below.
Item {
    id: panel
    property real radius: 22
    property color color: Theme.raised
    property real shadow: 1
    default property alias content: body.data

    Shadow { opacity: panel.shadow }
    Rectangle {
        anchors.fill: parent
        radius: panel.radius
        color: panel.color
        border { width: Theme.dark ? 1 : 0; color: Theme.line }
    }
    MouseArea {
        anchors.fill: parent
        acceptedButtons: Qt.AllButtons
        hoverEnabled: true
        onWheel: {}
    }
    Item { id: body; anchors.fill: parent }
}
