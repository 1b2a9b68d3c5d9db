import QtQuick
import Orvalis

// A rounded bar. An empty one still shows a dot; a negative progress, of unknown length, moves.
Rectangle {
    id: bar
    property real progress: 0
    property color tint: Theme.accent
    property real inset: 0

    implicitWidth: 200
    implicitHeight: 8
    radius: height / 2
    color: Theme.field
    clip: true
    Rectangle {
        id: fill
        readonly property bool unknown: bar.progress < 0
        property real travel: 0
        x: bar.inset + (unknown ? travel * (bar.width * 0.7 - 2 * bar.inset) : 0)
        y: bar.inset
        height: bar.height - 2 * bar.inset
        width: Math.max(height, (bar.width - 2 * bar.inset) * (unknown ? 0.3 : Math.min(1, bar.progress)))
        radius: height / 2
        color: bar.tint
        Behavior on width { enabled: !fill.unknown; NumberAnimation { duration: Theme.ms(150) } }
        SequentialAnimation on travel {
            running: fill.unknown && bar.visible && Shell.motion > 0
            loops: Animation.Infinite
            NumberAnimation { from: 0; to: 1; duration: 900; easing.type: Easing.InOutSine }
            NumberAnimation { from: 1; to: 0; duration: 900; easing.type: Easing.InOutSine }
        }
    }
}
