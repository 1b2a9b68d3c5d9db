import QtQuick
import Orvalis

// From where to look at the floor, and the wheel that tilts the scan.
Item {
    id: view
    required property LevelFloorTool tool
    readonly property real upperEdge: sides.y + sides.height

    Panel {
        id: sides
        anchors.horizontalCenter: parent.horizontalCenter
        y: 12
        width: choice.width + 16
        height: choice.height + 16
        radius: 18
        shadow: 0.6
        Segmented {
            id: choice
            x: 8
            y: 8
            names: ["Front", "Side"]
            current: view.tool.side
            onPicked: index => view.tool.sideTapped(index)
        }
    }
    Panel {
        objectName: "tilt"
        visible: view.tool.side >= 0
        anchors { horizontalCenter: parent.horizontalCenter; bottom: parent.bottom; bottomMargin: Theme.compact ? 122 : 116 }
        width: 400 > parent.width - 16 ? parent.width - 16 : 400
        height: 67
        radius: 18
        shadow: 0.6
        WheelControlView {
            id: wheel
            objectName: "tilt-wheel"
            x: 16
            y: 14
            width: parent.width - 100
            help: "Tilt"
            onWheelMoved: delta => view.tool.wheelMoved(delta)
        }
        Text {
            objectName: "tilt-angle"
            anchors { left: wheel.right; right: parent.right; verticalCenter: wheel.verticalCenter }
            text: view.tool.angle
            color: Theme.text
            font { pixelSize: 17; weight: Font.DemiBold }
            horizontalAlignment: Text.AlignHCenter
        }
    }
}
