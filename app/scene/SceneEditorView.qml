import QtQuick
import QtQuick.Controls
import Orvalis

// The tree of the scene, with what can be changed of each of its items.
Panel {
    id: panel
    property SceneViewController screen
    readonly property real wanted: header.height + list.contentHeight + 20
    objectName: "scene-panel"
    radius: 20

    Item {
        id: header
        width: parent.width
        height: 52
        Text {
            objectName: "panel-title"
            x: 18
            height: parent.height
            verticalAlignment: Text.AlignVCenter
            text: panel.screen.selectionTitle
            color: Theme.text
            font { pixelSize: 17; weight: Font.Bold }
        }
        PillButton {
            objectName: "close-panel"
            anchors { right: parent.right; rightMargin: 10; verticalCenter: parent.verticalCenter }
            height: 36
            text: "Close"
            onClicked: panel.screen.showSceneEditor()
        }
        Rectangle { anchors.bottom: parent.bottom; width: parent.width; height: 1; color: Theme.line }
    }

    component Small: Text { color: Theme.soft; font.pixelSize: 13; height: 24; verticalAlignment: Text.AlignVCenter }
    component SmallSwitch: Item {
        property alias checked: control.checked
        signal toggled
        width: 36
        height: 24
        ToggleSwitch { id: control; anchors.centerIn: parent; scale: 0.66; onToggled: parent.toggled() }
    }

    ListView {
        id: list
        anchors { fill: parent; topMargin: header.height }
        model: panel.screen.items
        clip: true
        topMargin: 6
        bottomMargin: 12
        cacheBuffer: 2000
        boundsBehavior: Flickable.StopAtBounds
        ScrollBar.vertical: ScrollBar {}
        delegate: Item {
            id: row
            required property var value
            readonly property int inset: 12 + Math.min(value.depth, 4) * 14
            objectName: "item-" + value.name
            width: list.width
            height: content.height + 14
            Rectangle {
                x: row.inset
                y: 5
                width: 3
                height: parent.height - 10
                radius: 2
                color: row.value.selected ? Qt.alpha("#007AFF", 0.85) : Qt.alpha("#808080", 0.25)
            }
            Column {
                id: content
                anchors { left: parent.left; leftMargin: row.inset + 12; right: parent.right; rightMargin: 14 }
                y: 5
                spacing: 2
                Row {
                    spacing: 8
                    height: 24
                    Rectangle {
                        anchors.verticalCenter: parent.verticalCenter
                        width: 10
                        height: 10
                        radius: 5
                        color: row.value.color
                        Rectangle { anchors { fill: parent; margins: -3 } radius: 8; color: "transparent"; visible: row.value.selected; border { width: 3; color: "#007AFF" } }
                    }
                    Icon { name: row.value.icon; size: 16; height: 24; color: row.value.color }
                    Text {
                        width: content.width - 50
                        height: 24
                        verticalAlignment: Text.AlignVCenter
                        text: row.value.name
                        textFormat: Text.PlainText
                        elide: Text.ElideRight
                        color: Theme.text
                        font { pixelSize: 15; weight: Font.Medium }
                    }
                }
                Row {
                    spacing: 8
                    Small { text: "Selected"; visible: row.value.selectable }
                    SmallSwitch { objectName: "select-" + row.value.name; visible: row.value.selectable; checked: row.value.selected; onToggled: panel.screen.selectItem(row.value.id, checked) }
                    Item { visible: row.value.selectable; width: 6; height: 1 }
                    Small { text: "Hidden"; visible: row.value.shown }
                    SmallSwitch { objectName: "hide-" + row.value.name; visible: row.value.shown; checked: row.value.hidden; onToggled: panel.screen.setItemHidden(row.value.id, checked) }
                }
                Row {
                    visible: row.value.shown
                    spacing: 6
                    Small { text: "Opacity" }
                    ValueSlider {
                        objectName: "opacity-" + row.value.name
                        width: content.width - 110
                        height: 24
                        value: row.value.opacity
                        onMoved: panel.screen.setItemOpacity(row.value.id, value)
                    }
                    Small { text: Math.round(row.value.opacity * 100) + "%"; width: 44; horizontalAlignment: Text.AlignRight; font.weight: Font.Bold }
                }
                Segmented {
                    visible: row.value.cloud
                    width: content.width
                    height: 30
                    names: ["RGB", "Normal", "Solid", "Glow"]
                    current: row.value.mode
                    onPicked: index => panel.screen.setVisualMode(row.value.id, index)
                }
            }
        }
    }
}
