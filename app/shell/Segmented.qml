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

    // Equal parts; where a name needs more than its part, the others give of theirs.
    FontMetrics { id: metrics; font { pixelSize: 14; weight: Font.DemiBold } }
    readonly property var needs: names.map(name => metrics.advanceWidth(name) + 12)
    readonly property real room: width - 6
    readonly property bool small: needs.reduce((sum, need) => sum + need, 0) > room
    readonly property var parts: {
        const part = room / Math.max(1, names.length), all = needs.reduce((sum, need) => sum + need, 0)
        return needs.map(need => Math.max(...needs) <= part ? part : need * (small ? room / all : 1) + (small ? 0 : (room - all) / names.length))
    }
    Keys.onLeftPressed: if (current > 0) picked(current - 1)
    Keys.onRightPressed: if (current < names.length - 1) picked(current + 1)

    Rectangle {
        visible: control.current >= 0
        width: control.parts[control.current] ?? 0
        height: control.height - 6
        x: 3 + control.parts.slice(0, Math.max(0, control.current)).reduce((sum, part) => sum + part, 0)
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
                width: control.parts[index] ?? 0
                height: parent.height
                text: modelData
                textFormat: Text.PlainText
                color: index === control.current ? control.ink : control.inkOfOthers
                font { pixelSize: control.small ? 12 : 14; weight: index === control.current ? Font.DemiBold : Font.Medium }
                horizontalAlignment: Text.AlignHCenter
                verticalAlignment: Text.AlignVCenter
                elide: Text.ElideRight
                Tap { onClicked: control.picked(index) }
            }
        }
    }
}
