import QtQuick
import Orvalis

// Slides the settings of a mode in from the bottom edge, and out again.
Item {
    id: host
    property bool controlsHidden: true
    default property alias content: panel.data

    implicitHeight: 90
    clip: controlsHidden || slide.running
    Item {
        id: panel
        width: host.width
        height: host.height
        y: host.controlsHidden ? height : 0
        opacity: host.controlsHidden ? 0 : 1
        visible: opacity > 0
        Behavior on y { NumberAnimation { id: slide; duration: Theme.ms(275); easing.type: Easing.OutCubic } }
        Behavior on opacity { NumberAnimation { duration: Theme.ms(275) } }
    }
}
