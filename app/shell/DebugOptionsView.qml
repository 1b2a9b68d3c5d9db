import QtQuick
import QtQuick.Controls
import Orvalis

// Rows that show and change values of the running program, beside the console.
Rectangle {
    id: panel
    objectName: "debugOptions"
    visible: DebugConsole.visible && DebugOptions.visible && DebugOptions.options.length > 0
    width: Math.min(340, (parent?.width ?? 0) - 24)
    height: Math.min(rows.height + 24, (parent?.height ?? 0) - 260)
    radius: 12
    color: "#E0101216"

    MouseArea { anchors.fill: parent; acceptedButtons: Qt.AllButtons; hoverEnabled: true; onWheel: {} }
    component Label: Text { color: "#D8DCE6"; font.pixelSize: 12; textFormat: Text.PlainText; elide: Text.ElideRight; verticalAlignment: Text.AlignVCenter }
    Flickable {
        anchors { fill: parent; margins: 12 }
        contentHeight: rows.height
        clip: true
        Column {
            id: rows
            width: parent.width
            spacing: 4
            Repeater {
                model: DebugOptions.options
                Item {
                    id: row
                    required property DebugOption modelData
                    objectName: "option-" + modelData?.label.split(" ")[0]
                    width: rows.width
                    height: modelData?.height ?? 0
                    Label {
                        y: row.modelData?.kind === DebugOption.Switch ? row.height * 0.25 : 0
                        width: row.modelData?.kind === DebugOption.Switch ? row.width * 0.6 : row.width
                        height: row.modelData?.kind === DebugOption.Info ? row.height : row.modelData?.kind === DebugOption.Switch ? row.height / 2 : row.height * 0.4
                        text: row.modelData?.label ?? ""
                        font.weight: row.modelData?.kind === DebugOption.Info ? Font.DemiBold : Font.Normal
                    }
                    Timer { interval: 250; repeat: true; running: panel.visible && row.modelData?.kind === DebugOption.Info; onTriggered: row.modelData.refresh() }
                    Loader {
                        active: row.modelData?.kind === DebugOption.Slider
                        y: row.height * 0.42
                        width: row.width
                        height: row.height * 0.6
                        sourceComponent: ValueSlider {
                            objectName: "slider-" + row.modelData.label.replace(/ [-0-9.]+$/, "")
                            implicitHeight: 20
                            track: "#40FFFFFF"
                            from: row.modelData.least
                            to: row.modelData.most
                            value: row.modelData.value
                            onMoved: row.modelData.valueChanged(value)
                        }
                    }
                    Loader {
                        active: row.modelData?.kind === DebugOption.Modes
                        y: row.height * 0.42
                        width: row.width
                        height: row.height * 0.6
                        sourceComponent: Segmented {
                            names: row.modelData.modes
                            current: row.modelData.value
                            ground: "#33FFFFFF"
                            plate: "#66FFFFFF"
                            ink: "white"
                            inkOfOthers: "white"
                            onPicked: index => row.modelData.valueChanged(index)
                        }
                    }
                    Loader {
                        active: row.modelData?.kind === DebugOption.Switch
                        x: row.width - width
                        anchors.verticalCenter: parent.verticalCenter
                        sourceComponent: ToggleSwitch {
                            scale: 0.8
                            checked: row.modelData.value !== 0
                            onToggled: row.modelData.valueChanged(checked ? 1 : 0)
                        }
                    }
                }
            }
        }
    }
}
