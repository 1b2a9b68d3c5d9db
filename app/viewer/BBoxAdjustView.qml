import QtQuick
import Orvalis

// The wizard's steps, and grid and wheel while the box is turned. It leaves all touches but those of its buttons to the 3D view.
Item {
    id: view
    required property BBoxAdjustController tool
    readonly property real upperEdge: steps.y + steps.height

    component Hint: Rectangle {
        property alias text: label.text
        width: label.implicitWidth + 2.2 * height / 2
        height: label.implicitHeight + 4
        radius: height / 2
        color: Theme.field
        visible: view.tool.turning
        Text {
            id: label
            anchors.centerIn: parent
            color: Theme.text
            font.pixelSize: 20
        }
    }

    opacity: 0
    NumberAnimation on opacity { to: 1; duration: Theme.ms(750) }

    GridOverlayView {
        objectName: "wheel"
        anchors.fill: parent
        visible: view.tool.turning
        wheelAngle: view.tool.wheelAngle
        line: Theme.text
        soft: Theme.soft
        ring: Theme.field
    }
    Hint { text: "Width"; rotation: 90; x: (parent.width - width) / 2; y: 165 - height / 2 }
    Hint { text: "← Length"; x: 65 - width / 2; y: (parent.height - height) / 2 }

    Row {
        id: steps
        readonly property real button: (width - (view.tool.steps.length - 1) * spacing) / view.tool.steps.length
        y: 10
        anchors.horizontalCenter: parent.horizontalCenter
        width: parent.width * (Theme.compact ? 0.97 : 0.85)
        height: 44
        spacing: Theme.compact ? -20 : -30     // each arrow lies over the next button
        Repeater {
            model: view.tool.steps
            StepButton {
                required property int index
                required property string modelData
                objectName: "step-" + modelData
                z: view.tool.steps.length - index
                width: steps.button
                height: 44
                stepIndex: index
                fontSize: Theme.compact ? 14 : 20
                showsArrow: index < view.tool.steps.length - 1
                checked: index === view.tool.step
                text: Theme.compact && index === 1 ? "Length" : modelData
                onClicked: view.tool.stepTapped(stepIndex)
            }
        }
    }
}
