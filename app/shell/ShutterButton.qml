import QtQuick
import QtQuick.Templates as T
import Orvalis

// A shutter whose picture follows its state. `setImage` gives a state another picture.
T.AbstractButton {
    id: button
    enum State { Normal, Selected, Recording }
    property int shutterButtonState: ShutterButton.Normal
    property var imageForState: [disc, ready, stop]
    function setImage(image, state) { imageForState = imageForState.map((old, i) => i === state ? image : old) }

    implicitWidth: 72
    implicitHeight: 72
    scale: down ? 0.94 : 1
    opacity: enabled ? 1 : 0.4
    Accessible.name: shutterButtonState === ShutterButton.Recording ? "Stop" : "Record"

    background: Rectangle {
        radius: height / 2
        color: "transparent"
        border { width: 4; color: button.visualFocus ? Theme.accent : Theme.text }
    }
    contentItem: Loader { sourceComponent: button.imageForState[button.shutterButtonState] ?? null }

    component Spot: Item {
        property alias color: spot.color
        property alias radius: spot.radius
        property real part: 0.8
        Rectangle {
            id: spot
            anchors.centerIn: parent
            width: parent.width * parent.part
            height: width
            radius: width / 2
        }
    }
    Component { id: disc; Spot { color: Theme.text } }
    Component { id: ready; Spot { color: Theme.danger } }
    Component { id: stop; Spot { color: Theme.danger; part: 0.42; radius: 7 } }
}
