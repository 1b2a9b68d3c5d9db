import QtQuick
import Orvalis

Item {
    id: page
    required property ProcessScanActionSheet screen
    implicitHeight: rows.height

    Column {
        id: rows
        x: Theme.margin
        width: page.width - 2 * x
        topPadding: 12
        bottomPadding: 14
        spacing: 14

        Item {
            width: parent.width
            height: title.height
            Text { id: title; text: "Process Scan"; color: Theme.text; font { pixelSize: 22; weight: Font.Bold } }
            Text {
                anchors { right: parent.right; baseline: title.baseline }
                text: "Add Texture + Detail"
                color: Theme.soft
                font.pixelSize: Theme.compact ? 14 : 16
            }
        }
        Segmented {
            width: parent.width
            height: 44
            names: page.screen.tabs
            current: page.screen.tab
            onPicked: index => page.screen.tab = index
        }
        Column {
            width: parent.width
            spacing: 6
            component Line: Text {
                width: parent.width
                horizontalAlignment: Text.AlignHCenter
                textFormat: Text.StyledText
                wrapMode: Text.Wrap
                color: Theme.text
                font.pixelSize: 16
            }
            Line { objectName: "duration"; text: page.screen.duration }
            Line { objectName: "description"; text: page.screen.description; color: Theme.soft }
        }
        Column {
            objectName: "sliders"
            visible: page.screen.custom
            width: parent.width
            SliderView {
                objectName: "voxel"
                visible: page.screen.refineable
                width: parent.width
                title: "Voxel Size"
                valueText: page.screen.voxelText
                slider { from: 0.007; to: 0.021; value: page.screen.voxelSize; onMoved: page.screen.voxelSize = slider.value }
            }
            SliderView {
                objectName: "smoothing"
                width: parent.width
                title: "Smoothing"
                valueText: page.screen.smoothingText
                slider { from: 0; to: 4.999; value: page.screen.smoothing; onMoved: page.screen.smoothing = slider.value }
            }
            SliderView {
                objectName: "simplify"
                width: parent.width
                title: "Simplify"
                valueText: page.screen.reductionText
                slider { from: 0; to: 0.9; value: page.screen.reduction; onMoved: page.screen.reduction = slider.value }
            }
        }
        Row {
            width: parent.width
            spacing: 12
            PillButton {
                objectName: "later"
                width: (parent.width - 12) / 2
                height: 50
                text: page.screen.cancelTitle
                tint: Theme.text
                onClicked: Shell.close()
            }
            PillButton {
                objectName: "start"
                width: (parent.width - 12) / 2
                height: 50
                solid: true
                tint: Theme.good
                text: "Start"
                enabled: page.screen.ready
                onClicked: page.screen.start()
            }
        }
    }
}
