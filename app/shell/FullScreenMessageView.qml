import QtQuick
import Orvalis

// A notice over the whole parent with one button, which takes it away.
Rectangle {
    id: view
    property string title
    property string message
    property string buttonTitle: "Continue"
    signal continued()

    anchors.fill: parent
    color: "#D9101216"
    MouseArea { anchors.fill: parent; hoverEnabled: true; onWheel: {} }
    Column {
        anchors.centerIn: parent
        width: Math.min(560, parent.width - 48)
        spacing: 28
        Text {
            width: parent.width
            text: view.title
            wrapMode: Text.Wrap
            horizontalAlignment: Text.AlignHCenter
            color: "white"
            font { pixelSize: Theme.compact ? 32 : 42; weight: Font.Bold }
        }
        Text {
            width: parent.width
            text: view.message
            wrapMode: Text.Wrap
            horizontalAlignment: Text.AlignHCenter
            color: "white"
            font.pixelSize: Theme.compact ? 18 : 22
            lineHeight: 1.3
        }
        PillButton {
            objectName: "continue"
            anchors.horizontalCenter: parent.horizontalCenter
            implicitWidth: 200
            solid: true
            text: view.buttonTitle
            onClicked: { view.visible = false; view.continued() }
        }
    }
}
