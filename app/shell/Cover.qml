import QtQuick
import QtQuick.Controls
import Orvalis

// Dims the whole window and keeps its touches and keys; panels stand inside.
Popup {
    id: cover
    default property alias panels: area.data
    property color shade: Theme.dim
    property real shown: 0          // 0 to 1 while it opens, back to 0 while it closes
    property int duration: 200
    signal outside()                // a click beside the panels
    property alias ground: area     // what lies beside them

    parent: Overlay.overlay
    width: parent?.width ?? 0
    height: parent?.height ?? 0
    padding: 0
    modal: true
    dim: false
    focus: true
    closePolicy: Popup.NoAutoClose

    enter: Transition { NumberAnimation { property: "shown"; from: 0; to: 1; duration: Theme.ms(cover.duration); easing.type: Easing.OutCubic } }
    exit: Transition { NumberAnimation { property: "shown"; to: 0; duration: Theme.ms(cover.duration * 0.7); easing.type: Easing.InCubic } }
    background: Rectangle { color: cover.shade; opacity: cover.shown }
    contentItem: FocusScope {
        focus: true
        Keys.onEscapePressed: Shell.back()
        PullArea {
            id: area
            anchors.fill: parent
            hoverEnabled: true
            acceptedButtons: Qt.AllButtons
            onClicked: cover.outside()
            onWheel: {}
        }
    }
}
