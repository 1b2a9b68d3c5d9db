import QtQuick
import Orvalis

// Shows how to move until the device has found a surface.
Item {
    id: coaching
    property bool shown: false
    property bool startOverShown: false
    signal startOver
    opacity: shown ? 1 : 0
    visible: opacity > 0
    Behavior on opacity { NumberAnimation { duration: Theme.ms(400) } }

    Rectangle { anchors.fill: parent; color: "#47000000" }
    Column {
        anchors.centerIn: parent
        width: parent.width - 40
        spacing: 18
        Item {
            width: parent.width
            height: 110
            Rectangle {     // the surface that is looked for
                anchors { horizontalCenter: parent.horizontalCenter; bottom: parent.bottom }
                width: 190
                height: 3
                radius: 1.5
                color: "#B3FFFFFF"
            }
            Icon {
                id: device
                x: parent.width / 2 - width / 2 + swing
                y: 6
                property real swing: 0
                name: "device-tablet-camera"
                size: 84
                color: "white"
                SequentialAnimation on swing {
                    running: coaching.visible && Shell.motion > 0
                    loops: Animation.Infinite
                    NumberAnimation { from: -56; to: 56; duration: 1700; easing.type: Easing.InOutSine }
                    NumberAnimation { from: 56; to: -56; duration: 1700; easing.type: Easing.InOutSine }
                }
            }
        }
        Text {
            width: parent.width
            text: "Move around slowly to find a surface"
            wrapMode: Text.Wrap
            horizontalAlignment: Text.AlignHCenter
            color: "white"
            font { pixelSize: 20; weight: Font.DemiBold }
            style: Text.Outline
            styleColor: "#40000000"
        }
        PillButton {
            objectName: "startOver"
            anchors.horizontalCenter: parent.horizontalCenter
            focusPolicy: Qt.TabFocus
            visible: coaching.startOverShown
            text: "Start Over"
            solid: true
            onClicked: coaching.startOver()
        }
    }
}
