import QtQuick
import QtQuick.Templates as T
import Orvalis

// A place where a scan can go: its icon, its name and when to choose it.
T.AbstractButton {
    id: cell
    required property var info
    property bool first: false
    signal optionsClicked

    objectName: "export-" + info.title
    implicitHeight: 66
    Accessible.name: info.title

    background: Rectangle {
        radius: 16
        color: cell.hovered || cell.down ? Theme.field : "transparent"
        border { width: cell.visualFocus ? 2 : 0; color: Theme.accent }
        Rectangle { visible: !cell.first; x: 66; width: parent.width - 66; height: 1; color: Theme.line }
    }
    contentItem: Item {
        Rectangle {
            x: 10
            y: 10
            width: 46
            height: 46
            radius: 8
            color: cell.info.color
            border { width: cell.info.color === "white" ? 1 : 0; color: Theme.line }
            Icon {
                anchors.centerIn: parent
                name: cell.info.icon
                fill: true
                size: 26
                color: cell.info.color === "white" ? "#1C2B4A" : "white"
            }
        }
        Text {
            x: 68
            y: cell.info.subtitle ? 10 : 0
            width: parent.width - x - 16 - (options.visible ? 44 : 0)
            height: cell.info.subtitle ? 26 : parent.height
            text: cell.info.title
            textFormat: Text.PlainText
            elide: Text.ElideRight
            verticalAlignment: Text.AlignVCenter
            color: Theme.text
            font { pixelSize: 17; weight: Font.Bold }
        }
        Text {
            x: 68
            y: 35
            width: parent.width - x - 16 - (options.visible ? 44 : 0)
            text: cell.info.subtitle
            textFormat: Text.PlainText
            fontSizeMode: Text.HorizontalFit
            minimumPixelSize: 12
            elide: Text.ElideRight
            color: Theme.soft
            font.pixelSize: 14
        }
        IconButton {
            id: options
            objectName: "options-" + cell.info.title
            visible: cell.info.options
            anchors { right: parent.right; rightMargin: 8; verticalCenter: parent.verticalCenter }
            symbol: "info"
            tint: Theme.accent
            help: cell.info.title + " options"
            onClicked: cell.optionsClicked()
        }
    }
}
