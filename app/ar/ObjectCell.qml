import QtQuick
import QtQuick.Templates as T
import Orvalis

// A scan that can be placed.
T.AbstractButton {
    id: cell
    required property var modelData    // {title, thumbnail}
    implicitWidth: 80
    implicitHeight: 80
    Accessible.name: modelData.title
    contentItem: Item {
        Image {
            anchors.fill: parent
            source: cell.modelData.thumbnail
            sourceSize: Qt.size(160, 160)
            fillMode: Image.PreserveAspectCrop
            asynchronous: true
        }
        Rectangle {
            visible: caption.text
            anchors { left: parent.left; right: parent.right; bottom: parent.bottom }
            height: 32
            radius: 6
            color: "#B3000000"
            Text {
                id: caption
                x: 6
                width: parent.width - 12
                height: parent.height
                text: cell.modelData.title
                textFormat: Text.PlainText
                verticalAlignment: Text.AlignVCenter
                elide: Text.ElideRight
                color: "white"
                font.pixelSize: 12
            }
        }
        Rectangle {
            anchors.fill: parent
            radius: 6
            color: cell.down ? "#40000000" : "transparent"
            border { width: cell.hovered || cell.visualFocus ? 2 : 0; color: Theme.accent }
        }
    }
}
