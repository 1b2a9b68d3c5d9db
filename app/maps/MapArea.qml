import QtQuick
import Orvalis

// A map with its buttons, and the callout of the pin that was clicked.
Item {
    id: area
    property alias content: map.content
    property alias map: map
    property bool embedded: false   // a small one among other things

    MapItem {
        id: map
        objectName: "map"
        anchors.fill: parent
        dark: Theme.dark
        embedded: area.embedded
        animationTime: Theme.ms(260)
        focus: !area.embedded
        onSelectedChanged: area.showCallout()
        onWidthChanged: resized.restart()
        onHeightChanged: resized.restart()
    }
    Timer { id: resized; interval: 0; onTriggered: area.showCallout() }   // once the callout has its new place
    function showCallout() {
        if (map.canOpen) map.makeRoom(callout.x - 8, callout.y - 8, callout.width + 16, callout.height + 60)
    }
    Rectangle {
        anchors.fill: parent
        color: "transparent"
        border { width: map.activeFocus && area.embedded ? 2 : 0; color: Theme.accent }
    }

    component Note: Rectangle {
        property alias text: words.text
        visible: text !== ""
        width: words.width + 16
        height: 24
        radius: 8
        color: Qt.alpha(Theme.card, 0.85)
        Text { id: words; anchors.centerIn: parent; color: Theme.text; textFormat: Text.PlainText; font.pixelSize: 12 }
    }
    Note {
        objectName: "grid-width"
        anchors { left: parent.left; bottom: parent.bottom; margins: 10 }
        text: map.gridText ? "Grid " + map.gridText : ""
    }
    Note {
        objectName: "credit"
        anchors { right: parent.right; bottom: parent.bottom; margins: 10 }
        text: map.credit
    }

    PillButton {
        objectName: "map-pictures"
        anchors { horizontalCenter: parent.horizontalCenter; bottom: parent.bottom; bottomMargin: area.width < 480 ? 42 : 14 }   // a phone has the notes below it
        visible: map.wantsTiles && !area.embedded
        ground: Theme.card
        text: "Add Map Pictures"
        onClicked: map.showSettings()
    }
    Column {
        anchors { right: parent.right; top: parent.top; margins: area.embedded ? 8 : 14 }
        spacing: 8
        visible: !area.embedded
        IconButton { objectName: "zoom-in"; symbol: "plus"; help: "Zoom in"; ground: Theme.card; onClicked: map.zoomBy(1) }
        IconButton { objectName: "zoom-out"; symbol: "minus"; help: "Zoom out"; ground: Theme.card; onClicked: map.zoomBy(-1) }
        IconButton { objectName: "fit-all"; symbol: "corners-out"; help: "Show everything"; ground: Theme.card; onClicked: map.showAll() }
    }

    Panel {
        id: callout
        objectName: "callout"
        visible: map.canOpen
        readonly property real side: Math.max(120, Math.min(300, area.width - 44, area.height - 140))
        x: map.selectedHead.x - width / 2
        y: map.selectedHead.y - height - 10
        width: side + 20
        height: side + 58
        radius: 20
        Text {
            objectName: "callout-title"
            x: 14
            y: 12
            width: parent.width - 28
            text: map.selectedTitle
            textFormat: Text.PlainText
            elide: Text.ElideRight
            color: Theme.text
            font { pixelSize: 17; weight: Font.DemiBold }
        }
        Image {
            objectName: "callout-picture"
            x: 10
            y: 48
            width: callout.side
            height: width
            sourceSize: Qt.size(width, height)
            source: map.selectedPicture
            PillButton {
                objectName: "callout-open"
                anchors.horizontalCenter: parent.horizontalCenter
                y: parent.height - 54 - height / 2
                width: 140
                height: 44
                solid: true
                text: area.content?.openText ?? ""
                onClicked: map.openSelected()
            }
        }
    }
}
