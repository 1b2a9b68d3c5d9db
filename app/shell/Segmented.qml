import QtQuick
import Orvalis

// One choice of a few. `picked` asks the model, whose answer comes back through `current`.
Rectangle {
    id: control
    property var names: []
    property int current: 0
    property color ground: Theme.field          // others over a camera picture
    property color plate: Theme.dark ? "#454B57" : "white"
    property color ink: Theme.text
    property color inkOfOthers: Theme.soft
    signal picked(int index)
    readonly property bool takesArrows: true

    implicitHeight: 36
    implicitWidth: 84 * names.length + 6
    radius: 11
    color: ground
    activeFocusOnTab: true
    border { width: activeFocus ? 2 : 0; color: Theme.accent }
    Keys.onLeftPressed: if (current > 0) picked(current - 1)
    Keys.onRightPressed: if (current < names.length - 1) picked(current + 1)

    Rectangle {
        visible: control.current >= 0
        width: (control.width - 6) / Math.max(1, control.names.length)
        height: control.height - 6
        x: 3 + control.current * width
        y: 3
        radius: 8
        color: control.plate
        Behavior on x { NumberAnimation { duration: Theme.ms(180); easing.type: Easing.OutCubic } }
    }
    Row {
        anchors { fill: parent; margins: 3 }
        Repeater {
            model: control.names
            Text {
                required property int index
                required property string modelData
                objectName: "segment-" + modelData
                width: (control.width - 6) / control.names.length
                height: parent.height
                text: modelData
                textFormat: Text.PlainText
                color: index === control.current ? control.ink : control.inkOfOthers
                font { pixelSize: width < 72 ? 12 : 14; weight: index === control.current ? Font.DemiBold : Font.Medium }
                horizontalAlignment: Text.AlignHCenter
                verticalAlignment: Text.AlignVCenter
                elide: Text.ElideRight
                TapHandler { onTapped: control.picked(index) }
            }
        }
    }
}
