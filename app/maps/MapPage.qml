import QtQuick
import Orvalis

Page {
    id: page
    required property MapScreen screen
    title: screen.title
    MapArea { anchors.fill: parent; content: page.screen.map }
}
