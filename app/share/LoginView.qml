import QtQuick
import Orvalis

Page {
    id: page
    required property LoginViewController screen
    title: screen.title

    Column {
        anchors.centerIn: parent
        width: Math.min(480, parent.width - 30)
        spacing: 30
        Text {
            objectName: "login-message"
            width: parent.width
            text: page.screen.message
            textFormat: Text.PlainText
            wrapMode: Text.Wrap
            horizontalAlignment: Text.AlignHCenter
            color: Theme.text
            font.pixelSize: 20
            lineHeight: 1.2
        }
        ProgressBar { visible: page.screen.fetching; width: 200; anchors.horizontalCenter: parent.horizontalCenter; progress: -1 }
        PillButton {
            objectName: "login"
            visible: !page.screen.fetching
            anchors.horizontalCenter: parent.horizontalCenter
            width: Math.max(200, implicitWidth)
            implicitHeight: 56
            solid: true
            text: page.screen.button
            onClicked: page.screen.requestAuth()
        }
    }
}
