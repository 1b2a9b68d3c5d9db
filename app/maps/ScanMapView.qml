import QtQuick
import Orvalis

// The scan's model on the ground where it was made.
Page {
    id: page
    required property WKMapViewController screen
    title: "Scan Map"

    Text {
        anchors.centerIn: parent
        visible: !page.screen.found && page.screen.waits
        text: "Loading…"
        color: Theme.soft
    }
    MapArea {
        visible: page.screen.found
        anchors { fill: parent; topMargin: info.height; bottomMargin: 78 }
        content: page.screen.map
    }
    Rectangle {
        id: info
        width: parent.width
        height: 28
        color: Theme.card
        visible: page.screen.infoLabel !== ""
        Text {
            objectName: "info"
            anchors.centerIn: parent
            text: page.screen.infoLabel
            color: Theme.soft
            font { pixelSize: 13; weight: Font.Medium }
        }
    }
    Row {
        anchors { horizontalCenter: parent.horizontalCenter; bottom: parent.bottom; bottomMargin: 16 }
        spacing: 12
        PillButton {
            objectName: "showRoute"
            width: Math.min(implicitWidth, (page.width - 2 * Theme.margin - 12) / 2)
            text: page.screen.show_routes_toggle ? "Hide Route" : "Show Route"
            enabled: page.screen.found
            onClicked: page.screen.showRoutesTapped()
        }
        PillButton {
            objectName: "openInBrowser"
            width: Math.min(implicitWidth, (page.width - 2 * Theme.margin - 12) / 2)
            text: "Open in Browser"
            solid: true
            enabled: page.screen.found
            onClicked: page.screen.openInBrowserTapped()
        }
    }
}
