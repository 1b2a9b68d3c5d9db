import QtQuick
import QtQuick.Controls
import Orvalis

// Each control in the states that it knows; the slider at the top moves all progress.
Page {
    id: page
    required property ControlsScreen screen
    property int step: 1
    title: "Controls"

    component Group: Rectangle {
        default property alias content: row.data
        property string name
        property alias spacing: row.spacing
        width: Math.min(page.width - 2 * Theme.margin, 900)
        height: row.height + 64
        anchors.horizontalCenter: parent?.horizontalCenter
        radius: 18
        color: Theme.card
        Text { x: 20; y: 14; text: parent.name; color: Theme.soft; font { pixelSize: 13; weight: Font.Medium } }
        Flow { id: row; x: 20; y: 42; width: parent.width - 40; spacing: 24 }
    }

    Flickable {
        anchors.fill: parent
        contentHeight: groups.height + 24
        clip: true
        Column {
            id: groups
            width: parent.width
            spacing: 12
            Group {
                name: "SliderView"
                SliderView { id: amount; width: parent.width; title: "Progress"; valueText: Math.round(slider.value * 100) + "%"; slider.value: 0.35 }
            }
            Group {
                name: "StepButton"
                spacing: 2
                Repeater {
                    model: ["Floor", "Turn", "Size", "Save"]
                    StepButton {
                        required property int index
                        required property string modelData
                        objectName: "step-" + modelData
                        stepIndex: index
                        text: modelData
                        width: (page.width > 640 ? 150 : 78)
                        showsArrow: index < 3
                        checked: index === page.step
                        onClicked: page.step = index
                    }
                }
            }
            Group {
                name: "ProgressCircle"
                Repeater {
                    model: [amount.slider.value, 0.25, 1]
                    ProgressCircle {
                        required property real modelData
                        width: 72
                        height: 72
                        progress: modelData
                        ringWidth: 8
                        ringColor: Theme.accent
                        ringBackgroundColor: Theme.field
                    }
                }
            }
            Group {
                name: "ProgressBar · AnimatedProgressBar"
                ProgressBar { width: Math.min(300, parent.width); height: 16; inset: 2; progress: amount.slider.value }
                AnimatedProgressBar { width: Math.min(300, parent.width); progress: amount.slider.value }
            }
            Group {
                name: "ShutterButton"
                Repeater {
                    model: 3
                    ShutterButton {
                        required property int index
                        objectName: "shutter-" + index
                        shutterButtonState: index
                        onClicked: shutterButtonState = (shutterButtonState + 1) % 3
                    }
                }
            }
            Group {
                name: "FullScreenMessageView"
                PillButton { objectName: "show-message"; text: "Show"; onClicked: message.visible = true }
            }
        }
    }
    FullScreenMessageView {
        id: message
        parent: page
        visible: false
        title: "One Thing First"
        message: "• It covers the whole screen\n• One button leads on"
        onContinued: visible = false
    }
}
