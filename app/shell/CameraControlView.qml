import QtQuick
import QtQuick.Templates as T
import Orvalis

// The buttons beside a 3D view that put its camera in front of the model, above it or beside it.
Grid {
    id: view
    required property SceneScreen screen
    columns: 1
    spacing: 4

    Repeater {
        model: view.screen.cameraButtons
        T.AbstractButton {
            id: button
            required property int index
            required property var modelData
            objectName: "camera-" + modelData.title
            text: modelData.title
            implicitWidth: view.columns > 1 ? 71 : 80
            implicitHeight: 34
            Accessible.name: text
            onClicked: view.screen.cameraButtonTapped(index)
            background: Rectangle {
                radius: 17
                color: Theme.raised
                opacity: button.down ? 1 : button.hovered ? 0.9 : 0.75
                border { width: button.visualFocus ? 2 : 0; color: Theme.accent }
            }
            contentItem: Item {
                Rectangle { x: 8; width: 8; height: 8; radius: 4; color: button.modelData.color; anchors.verticalCenter: parent.verticalCenter }
                Text {
                    x: view.columns > 1 ? 20 : 23
                    anchors.verticalCenter: parent.verticalCenter
                    text: button.text
                    textFormat: Text.PlainText
                    color: Theme.text
                    font.pixelSize: view.columns > 1 ? 12 : 13
                }
            }
        }
    }
}
