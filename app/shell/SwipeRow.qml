import QtQuick
import Orvalis

// A list row: tap, long press or right click, and actions uncovered by dragging it to the left.
Item {
    id: row
    default property alias content: front.data
    property var actions: []          // { name, symbol, colour, run }
    property bool swipeable: true
    property color ground: Theme.card
    readonly property real reach: actions.length * 104
    property real offset: 0
    signal tapped(var modifiers)
    signal held(point position)
    onSwipeableChanged: offset = 0

    Row {
        anchors.right: parent.right
        height: parent.height
        visible: front.x < 0
        Repeater {
            model: row.actions
            Item {
                required property var modelData
                objectName: "swipe-" + modelData.name
                width: 104
                height: row.height
                Rectangle { anchors { fill: parent; leftMargin: 10 } radius: 18; color: modelData.colour }
                Column {
                    x: 10
                    width: 94
                    anchors.verticalCenter: parent.verticalCenter
                    spacing: 4
                    Icon { name: modelData.symbol; color: "white"; width: 94; size: 24 }
                    Text {
                        width: 94
                        text: modelData.name
                        textFormat: Text.PlainText
                        color: "white"
                        font { pixelSize: 13; weight: Font.DemiBold }
                        horizontalAlignment: Text.AlignHCenter
                    }
                }
                Tap { onClicked: { row.offset = 0; modelData.run() } }
            }
        }
    }
    Rectangle {
        id: front
        width: parent.width
        height: parent.height
        radius: 18
        color: tap.pressed && !row.offset ? Theme.field : row.ground
        x: drag.active ? Math.max(-row.reach - 40, Math.min(0, row.offset + drag.activeTranslation.x)) : row.offset
        Behavior on x { enabled: !drag.active; NumberAnimation { duration: Theme.ms(200); easing.type: Easing.OutCubic } }
        Tap {
            id: tap
            onClicked: row.offset ? row.offset = 0 : row.tapped(point.modifiers)
            onRightClicked: row.held(point.scenePosition)
            onLongPressed: row.held(point.scenePosition)
        }
        DragHandler {
            id: drag
            target: null
            enabled: row.swipeable && row.reach > 0
            yAxis.enabled: false
            onActiveChanged: if (!active) row.offset = front.x < -row.reach / 2 ? -row.reach : 0
        }
    }
}
