import QtQuick
import Orvalis

// A message over everything that its parent shows, with one button to go on.
FocusScope {
    id: view
    property string title
    property string message
    property string buttonTitle: "Continue"
    signal continued()

    anchors.fill: parent
    onVisibleChanged: if (visible) forceActiveFocus()
    Component.onCompleted: if (visible) forceActiveFocus()
    Keys.onReturnPressed: continued()
    Keys.onEnterPressed: continued()
    Keys.onSpacePressed: continued()

    Rectangle { anchors.fill: parent; color: "#E6101318" }
    MouseArea { anchors.fill: parent; acceptedButtons: Qt.AllButtons; hoverEnabled: true; onWheel: {} }
    Column {
        id: words
        anchors.centerIn: parent
        width: Math.min(parent.width - 2 * Theme.margin, 720)
        scale: Math.min(1, (view.height - 24) / height)     // a window lower than the message
        Text {
            objectName: "message-title"
            width: parent.width
            text: view.title
            textFormat: Text.PlainText
            wrapMode: Text.Wrap
            horizontalAlignment: Text.AlignHCenter
            color: "white"
            font { pixelSize: Theme.compact ? 38 : 48; weight: Font.Bold }
        }
        Item { width: 1; height: 30 }
        Text { id: longest; visible: false; text: view.message; textFormat: Text.PlainText; font: message.font }
        Text {
            id: message
            objectName: "message-text"
            anchors.horizontalCenter: parent.horizontalCenter
            width: Math.min(longest.implicitWidth + 1, parent.width)     // lines of a list begin below each other
            text: view.message
            textFormat: Text.PlainText
            wrapMode: Text.Wrap
            color: "#E8EAF0"
            font.pixelSize: Theme.compact ? 20 : 24
            lineHeight: 1.3
        }
        Item { width: 1; height: 44 }
        PillButton {
            objectName: "message-continue"
            anchors.horizontalCenter: parent.horizontalCenter
            width: Math.max(implicitWidth, 200)
            height: Theme.compact ? 48 : 54
            text: view.buttonTitle
            solid: true
            tint: Theme.bright
            textColor: Theme.brightText
            onClicked: view.continued()
        }
    }
}
