import QtQuick
import QtQuick.Controls
import Orvalis

Page {
    id: page
    required property ProjectDetailScreen screen
    readonly property int side: Math.max(Theme.margin, (width - 920) / 2)
    title: "Project"
    // The map makes the header grow above what is shown.
    readonly property bool loaded: screen.loaded
    onLoadedChanged: Qt.callLater(() => { list.forceLayout(); list.positionViewAtBeginning() })

    ListView {
        id: list
        objectName: "project-scans"
        anchors.fill: parent
        model: page.screen.rows
        clip: true
        spacing: 10
        focus: true
        currentIndex: -1
        keyNavigationEnabled: true
        Keys.onReturnPressed: if (currentItem) page.screen.openScan(currentItem.value.id)
        Keys.onDeletePressed: if (currentItem) page.screen.removeScan(currentItem.value.id)
        bottomMargin: 24
        ScrollBar.vertical: ScrollBar { policy: list.contentHeight > list.height ? ScrollBar.AlwaysOn : ScrollBar.AlwaysOff }

        header: Item {
            width: list.width
            height: column.y + column.height + 14
            MapArea {
                id: map
                objectName: "project-map"
                width: parent.width
                height: visible ? 160 : 0
                visible: page.screen.located
                embedded: true
                content: page.screen.map
            }
            Rectangle {     // a band of the accent colour behind the thumbnail
                visible: !map.visible
                width: parent.width
                height: 96
                gradient: Gradient {
                    GradientStop { position: 0; color: Qt.alpha(Theme.accent, Theme.dark ? 0.28 : 0.16) }
                    GradientStop { position: 1; color: Qt.alpha(Theme.accent, 0) }
                }
            }
            Image {
                id: picture
                x: page.side
                y: map.height + 14
                width: Theme.compact ? 92 : 120
                height: width
                sourceSize: Qt.size(width * 2, height * 2)
                source: page.screen.loaded ? page.screen.thumbnail : ""
            }
            Column {
                id: head
                anchors { left: picture.right; leftMargin: 18; right: parent.right; rightMargin: page.side; verticalCenter: picture.verticalCenter }
                spacing: 8
                Text {
                    objectName: "project-title"
                    width: parent.width
                    text: page.screen.loaded ? page.screen.title : ""
                    textFormat: Text.PlainText
                    elide: Text.ElideRight
                    wrapMode: Text.Wrap
                    maximumLineCount: 2
                    color: Theme.text
                    font { pixelSize: Theme.compact ? 23 : 28; weight: Font.Bold }
                }
                Flow {
                    width: parent.width
                    spacing: 14
                    visible: page.screen.loaded
                    Text {
                        objectName: "scan-count"
                        height: 22
                        text: page.screen.scanCount
                        color: Theme.soft
                        font.pixelSize: 15
                        verticalAlignment: Text.AlignVCenter
                    }
                    Row {
                        spacing: 5
                        height: 22
                        Icon {
                            name: page.screen.hasReference ? "seal-check" : "x-circle"
                            fill: true
                            size: 18
                            height: 22
                            color: page.screen.hasReference ? Theme.good : Theme.danger
                        }
                        Text {
                            objectName: "has-reference"
                            height: 22
                            text: page.screen.hasReference ? "Has Reference" : "No Reference"
                            color: Theme.soft
                            font.pixelSize: 15
                            verticalAlignment: Text.AlignVCenter
                        }
                    }
                }
            }
            Column {
                id: column
                x: page.side
                y: picture.y + picture.height + 20
                width: parent.width - 2 * page.side
                spacing: 18
                Flow {
                    width: parent.width
                    spacing: 10
                    PillButton { objectName: "3d-viewer"; text: "3D Viewer"; symbol: "arrow-circle-up-right"; solid: true; onClicked: page.screen.open3DViewer() }
                    PillButton { objectName: "add-scan"; text: "Add Scan"; onClicked: page.screen.addScan(mapToItem(null, width / 2 + 100, height)) }
                    PillButton { objectName: "map-view"; text: "Map View"; visible: page.screen.located; onClicked: page.screen.showMap() }
                    PillButton { objectName: "edit-title"; text: "Edit Title"; onClicked: page.screen.editTitle() }
                }
                Text { text: "Project Scans"; color: Theme.text; font { pixelSize: 21; weight: Font.DemiBold } }
            }
        }

        delegate: Item {
            id: row
            required property var value
            required property int index
            objectName: "project-scan-" + value.title
            width: list.width
            height: Theme.compact ? 96 : 112
            Rectangle {
                id: card
                x: page.side
                width: parent.width - 2 * page.side
                height: parent.height
                radius: 18
                color: touch.pressed ? Theme.field : Theme.card
                border { width: row.ListView.isCurrentItem && list.activeFocus ? 2 : 0; color: Theme.accent }
                Tap { id: touch; onClicked: page.screen.openScan(row.value.id) }
                Image {
                    id: thumbnail
                    x: 10
                    y: 10
                    width: height
                    height: parent.height - 20
                    sourceSize: Qt.size(width * 2, height * 2)
                    source: row.value.thumbnail
                }
                Column {
                    anchors { left: thumbnail.right; leftMargin: 16; right: remove.left; rightMargin: 8; verticalCenter: parent.verticalCenter }
                    spacing: 5
                    Text {
                        width: parent.width
                        text: row.value.title
                        textFormat: Text.PlainText
                        elide: Text.ElideRight
                        color: Theme.text
                        font { pixelSize: Theme.compact ? 17 : 19; weight: Font.DemiBold }
                    }
                    Text { visible: text !== row.value.title; width: parent.width; text: row.value.date; elide: Text.ElideRight; color: Theme.soft; font.pixelSize: 14 }
                }
                IconButton {
                    id: remove
                    objectName: "delete-" + row.value.title
                    anchors { right: parent.right; rightMargin: 10; verticalCenter: parent.verticalCenter }
                    symbol: "trash"
                    help: "Remove"
                    tint: Theme.danger
                    onClicked: page.screen.removeScan(row.value.id)
                }
            }
        }

        footer: Item {
            width: list.width
            height: visible ? 250 : 0
            visible: page.screen.loaded && list.count === 0
            Column {
                anchors.centerIn: parent
                spacing: 16
                Icon { anchors.horizontalCenter: parent.horizontalCenter; name: "file-text"; size: 54; color: Theme.soft; opacity: 0.5 }
                Text { anchors.horizontalCenter: parent.horizontalCenter; text: "No Scans"; color: Theme.soft; font { pixelSize: 28; weight: Font.DemiBold } }
                Text { anchors.horizontalCenter: parent.horizontalCenter; text: "Add scans here, or capture them from the 3D Viewer"; color: Theme.soft; opacity: 0.8; font.pixelSize: 15 }
            }
        }
    }
}
