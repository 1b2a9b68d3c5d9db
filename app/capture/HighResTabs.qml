import QtQuick
import Orvalis

// The same settings on a phone: four tabs, each of which opens its control above itself.
Item {
    id: panel
    required property CaptureScreen screen

    component Tab: TabBarButton {
        property int index: 0
        objectName: "tab-" + text
        x: panel.width / 2 + (index - 1.5) * 0.21875 * panel.width - width / 2
        y: (panel.height - height) / 2
        turn: panel.screen.turn
        selected: panel.screen.openTab === index
        onClicked: panel.screen.tabButtonTapped(index)
    }
    Rectangle {
        anchors.fill: parent
        gradient: Gradient {
            GradientStop { position: 0; color: "#00000000" }
            GradientStop { position: 0.5; color: "#66000000" }
            GradientStop { position: 1; color: "#00000000" }
        }
    }
    Tab { id: confidence; index: 0; text: "CONFIDENCE"; symbol: ["cell-signal-low", "cell-signal-medium", "cell-signal-full"][panel.screen.confidence] ?? symbol }
    Tab { id: range; index: 1; text: "MAX DEPTH"; symbol: "ruler" }
    Tab {
        id: masking
        index: 2
        text: "MASKING"
        symbol: ["selection-slash", "cube-focus", "user-focus"][panel.screen.depthMask] ?? symbol
        normalColor: panel.screen.depthMask ? Theme.bright : "#E6E6E6"
    }
    Tab { id: resolution; index: 3; text: "RESOLUTION"; symbol: "grid-nine" }

    component Choice: Segmented {
        property Item tab
        visible: tab.selected
        width: 240
        height: 40
        // Above its tab, as far as the edges let it.
        x: Math.max(8, Math.min(panel.width - width - 8, tab.x + tab.width / 2 - width / 2))
        y: tab.y - 16 - height
        ground: "#99000000"
        plate: Theme.accent
        ink: "white"
        inkOfOthers: "white"
    }
    component Level: ControlSlider {
        property Item tab
        phone: true
        visible: tab.selected
        width: panel.width - 60
        x: 30
        y: tab.y - 16 - height
        bubbleTurn: panel.screen.turn
    }
    Choice { objectName: "confidenceControl"; tab: confidence; names: ["Low", "Medium", "High"]; current: panel.screen.confidence; onPicked: index => panel.screen.confidenceChanged(index) }
    Choice { objectName: "depthMaskControl"; tab: masking; names: ["None", "Object", "Person"]; current: panel.screen.depthMask; onPicked: index => panel.screen.depthMaskModeChanged(index) }
    Level {
        tab: range
        valueText: panel.screen.maxDepthText
        slider { objectName: "maxDepthSlider"; from: 0.3; to: 5; value: panel.screen.maxDepth; onMoved: panel.screen.maxDepthSliderChanged(slider.value) }
    }
    Level {
        tab: resolution
        enabled: panel.screen.controlsEnabled
        valueText: panel.screen.voxelSizeText
        minSliderImage: "dots-nine"
        maxSliderImage: "grid-four"
        slider { objectName: "voxelSizeSlider"; from: 0.005; to: 0.02; value: panel.screen.voxelSize; onMoved: panel.screen.voxelSizeSliderChanged(slider.value) }
    }
}
