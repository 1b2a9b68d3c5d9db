import QtQuick
import Orvalis

// A progress bar on dark stripes that travel while the work goes on.
Rectangle {
    id: bar
    property real progress: 0
    property real barPadding: 1
    property color progressColor: Theme.accent

    implicitWidth: 200
    implicitHeight: 16
    radius: height / 2
    readonly property color light: "#242424"
    readonly property color dark: "#080808"
    property real travel: 0     // in widths; a stripe is one wide
    NumberAnimation on travel { running: bar.visible && Shell.motion > 0; from: 0; to: 2; duration: 1500; loops: Animation.Infinite }

    function shade(at) {        // a wave of light, dark, light over two widths
        const wave = Math.abs(((at - travel) % 2 + 2) % 2 - 1)
        return Qt.rgba(light.r * wave + dark.r * (1 - wave), light.g * wave + dark.g * (1 - wave), light.b * wave + dark.b * (1 - wave), 1)
    }
    gradient: Gradient {
        orientation: Gradient.Horizontal
        GradientStop { position: 0; color: bar.shade(0) }
        GradientStop { position: bar.travel % 1; color: bar.shade(bar.travel % 1) }
        GradientStop { position: 1; color: bar.shade(1) }
    }
    Rectangle {
        x: bar.barPadding
        y: bar.barPadding
        height: bar.height - 2 * bar.barPadding
        width: Math.max(height, (bar.width - 2 * bar.barPadding) * Math.min(1, bar.progress))
        radius: height / 2
        color: bar.progressColor
        Behavior on width { NumberAnimation { duration: Theme.ms(150) } }
    }
}
