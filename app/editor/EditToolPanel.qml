import QtQuick
import Orvalis

// Covers the bottom of its parent while a tool is open.
Panel {
    id: panel
    property BaseEditTool tool: null
    readonly property var segments: tool?.segments ?? []

    objectName: "edit-tool"
    width: parent.width
    height: 210
    y: parent.height - height
    radius: 0
    readonly property real side: Math.max(8, (width - 600) / 2)    // the buttons stand near the wheel

    component Choice: PillButton {
        focusPolicy: Qt.TabFocus      // the keys stay with the wheel
        height: 32
        width: Math.min(90, (panel.width - 2 * panel.side - 3 * 6) / 4)
    }
    Choice { objectName: "tool-Cancel"; x: panel.side; y: 8; text: "Cancel"; onClicked: panel.tool.cancelTapped() }
    Row {
        anchors.horizontalCenter: parent.horizontalCenter
        y: 8
        spacing: Theme.compact ? 6 : 14
        Choice { objectName: "tool-Reset"; text: "Reset"; onClicked: panel.tool.resetTapped() }
        Choice { objectName: "tool-Crop"; visible: panel.tool?.crops ?? false; text: "Crop"; tint: Theme.danger; onClicked: panel.tool.cropTapped() }
    }
    Choice { objectName: "tool-Done"; x: parent.width - width - panel.side; y: 8; solid: true; text: "Done"; onClicked: panel.tool.doneTapped() }

    Repeater {
        model: panel.segments.length     // the controls stay when a choice changes
        Segmented {
            required property int index
            readonly property var data: panel.segments[index] ?? {}
            objectName: "choice-" + index
            visible: data.shown ?? false
            names: data.names ?? []
            current: data.current ?? 0
            height: 32
            width: Math.min(parent.width - 24, 94 * names.length + 6)
            x: (parent.width - width) / 2
            y: 45 + 37 * index
            onPicked: choice => panel.tool.select(index, choice)
        }
    }
    Row {
        anchors.horizontalCenter: parent.horizontalCenter
        y: 84
        spacing: Math.min(10, (panel.width - 24 - 7 * 44) / 6)
        Repeater {
            model: panel.tool?.faces ?? []
            FaceButton {
                required property int index
                required property string modelData
                objectName: "face-" + modelData
                face: index
                text: modelData
                selected: panel.tool?.face === index
                onClicked: panel.tool.faceTapped(index)
            }
        }
    }
    WheelControlView {
        objectName: "wheel"
        width: Math.min(280, parent.width - 24)
        height: 35
        x: (parent.width - width) / 2
        y: panel.tool?.faces.length ? 142 : 132
        onWheelMoved: delta => panel.tool.wheelMoved(delta)
    }
}
