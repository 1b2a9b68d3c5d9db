import QtQuick
import Orvalis

// Hints on the left, the restart button on the right.
Item {
    id: view
    required property StatusViewController status

    Rectangle {
        objectName: "message"
        anchors { left: parent.left; leftMargin: 16; verticalCenter: restart.verticalCenter }
        width: label.width + 32
        height: label.height + 16
        radius: 5
        color: "#D9F2F3F7"
        opacity: view.status.panelHidden ? 0 : 1
        visible: opacity > 0
        Behavior on opacity { NumberAnimation { duration: Theme.ms(200) } }
        Text {
            id: label
            objectName: "message-text"
            anchors.centerIn: parent
            width: Math.min(Math.ceil(unwrapped.implicitWidth), restart.x - 16 - 16 - 32)
            text: view.status.text
            textFormat: Text.PlainText
            wrapMode: Text.Wrap
            maximumLineCount: 3
            elide: Text.ElideRight
            color: "#12141A"
            font { pixelSize: 16; weight: Font.DemiBold }
        }
        // Where lines may wrap, a text takes several of them for one wide line.
        Text { id: unwrapped; visible: false; text: label.text; textFormat: Text.PlainText; font: label.font }
    }
    IconButton {
        id: restart
        objectName: "restart"
        anchors { right: parent.right; rightMargin: 16; top: parent.top; topMargin: 14 }
        width: 48
        height: 48
        focusPolicy: Qt.TabFocus
        symbol: "arrows-clockwise"
        help: "Start over"
        tint: "white"
        ground: "#8C101318"
        onClicked: view.status.restartSession()
    }
}
