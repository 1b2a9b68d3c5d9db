import QtQuick
import Orvalis

// The four settings of the live fusion side by side.
Item {
    id: panel
    required property CaptureScreen screen
    property real rightMargin: 0        // kept free for other controls
    readonly property real column: (width - rightMargin) / 4

    Rectangle {
        anchors.fill: parent
        gradient: Gradient {
            GradientStop { position: 0; color: "#00000000" }
            GradientStop { position: 0.35; color: "#80000000" }
            GradientStop { position: 1; color: "#B3000000" }
        }
    }
    component Choice: Item {
        property alias names: segments.names
        property alias current: segments.current
        property string title
        signal picked(int index)
        width: panel.column
        height: 70
        Segmented {
            id: segments
            anchors.horizontalCenter: parent.horizontalCenter
            width: Math.min(220, parent.width - 20)
            height: 34
            ground: "#59FFFFFF"
            plate: "white"
            ink: "black"
            inkOfOthers: "white"
            onPicked: index => parent.picked(index)
        }
        Text {
            y: 36
            width: parent.width
            height: 34
            text: parent.title
            textFormat: Text.PlainText
            color: "#E6E6E6"
            font.pixelSize: 20
            horizontalAlignment: Text.AlignHCenter
            verticalAlignment: Text.AlignVCenter
            style: Text.Raised
            styleColor: "#80000000"
        }
    }
    Row {
        y: 10
        Item {
            width: panel.column
            height: 70
            ControlSlider {
                anchors.horizontalCenter: parent.horizontalCenter
                width: Math.min(210, parent.width - 24)
                title: "Max Depth"
                valueText: panel.screen.maxDepthText
                slider {
                    objectName: "maxDepthSlider"
                    from: 0.3
                    to: 5
                    value: panel.screen.maxDepth
                    onMoved: panel.screen.maxDepthSliderChanged(slider.value)
                }
            }
        }
        Item {
            width: panel.column
            height: 70
            ControlSlider {
                anchors.horizontalCenter: parent.horizontalCenter
                width: Math.min(210, parent.width - 24)
                title: "Resolution"
                valueText: panel.screen.voxelSizeText
                enabled: panel.screen.controlsEnabled
                slider {
                    objectName: "voxelSizeSlider"
                    from: 0.005
                    to: 0.02
                    value: panel.screen.voxelSize
                    onMoved: panel.screen.voxelSizeSliderChanged(slider.value)
                }
            }
        }
        Choice {
            objectName: "confidenceControl"
            title: "Confidence"
            names: ["Low", "Medium", "High"]
            current: panel.screen.confidence
            onPicked: index => panel.screen.confidenceChanged(index)
        }
        Choice {
            objectName: "depthMaskControl"
            title: "Masking"
            names: ["None", "Object", "Person"]
            current: panel.screen.depthMask
            onPicked: index => panel.screen.depthMaskModeChanged(index)
        }
    }
}
