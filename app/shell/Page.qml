import QtQuick
import QtQuick.Controls
import Orvalis

// A page with a title bar. Back and close buttons appear where there is something to go back to.
Rectangle {
    id: page
    property string title
    property alias buttons: right.data
    property alias leading: left.data         // in place of the buttons to go back and to close
    default property alias content: body.data
    readonly property Layer stackLayer: StackView.view?.stackLayer ?? null
    readonly property bool presented: stackLayer !== null && stackLayer.style !== Layer.Root

    color: Theme.page
    radius: presented && stackLayer.style === Layer.Form && !Theme.compact ? 22 : 0
    implicitHeight: 760

    Item {
        id: bar
        width: parent.width
        height: 64
        IconButton {
            id: back
            objectName: "back"
            visible: page.StackView.index > 0 && left.children.length === 0
            x: 12
            y: 10
            symbol: "caret-left"
            help: "Back"
            ground: Theme.card
            onClicked: Shell.back()
        }
        Row { id: left; x: 12; anchors.verticalCenter: parent.verticalCenter }
        Text {      // in the middle, unless the buttons leave more room elsewhere
            objectName: "title"
            readonly property real least: back.visible ? 68 : left.width ? left.width + 24 : 20
            readonly property real most: parent.width - corner.width - 24
            x: Math.max(least, Math.min(most - width, (parent.width - width) / 2))
            width: Math.min(implicitWidth, most - least)
            anchors.verticalCenter: parent.verticalCenter
            fontSizeMode: Text.HorizontalFit
            minimumPixelSize: 14
            elide: Text.ElideRight
            text: page.title
            textFormat: Text.PlainText
            color: Theme.text
            font { pixelSize: 18; weight: Font.DemiBold }
        }
        Row {
            id: corner
            anchors { right: parent.right; rightMargin: 12; verticalCenter: parent.verticalCenter }
            spacing: 8
            Row { id: right; spacing: 8; anchors.verticalCenter: parent.verticalCenter }
            IconButton {
                objectName: "close"
                // Beside "Back" it would be taken for the page's own, and close all that fills the window.
                visible: page.presented && left.children.length === 0 && !(back.visible && page.stackLayer.style === Layer.FullScreen)
                symbol: "x"
                help: "Close"
                ground: Theme.card
                onClicked: Shell.close()
            }
        }
    }
    Item { id: body; anchors { fill: parent; topMargin: bar.height } }
}
