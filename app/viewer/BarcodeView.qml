import QtQuick
import QtQuick.Controls
import QtQuick.Window
import Orvalis

// The live picture with a frame for the code, and what it says once it is found.
FocusScope {
    id: page
    required property BarcodeScreen screen
    readonly property int edge: Theme.compact ? 14 : 20
    readonly property bool found: screen.message !== ""
    focus: true

    readonly property bool windowShown: Window.visibility !== Window.Minimized && Window.visibility !== Window.Hidden
    onWindowShownChanged: screen.setWindowShown(windowShown)

    Rectangle { anchors.fill: parent; color: "#0B0C0F" }
    LiveView {
        id: picture
        objectName: "live"
        anchors.fill: parent
        screen: page.screen
        full: true
        focus: true
    }
    Column {
        anchors.centerIn: parent
        spacing: 14
        visible: !picture.hasPicture
        BusyRing { anchors.horizontalCenter: parent.horizontalCenter }
        Text { text: "Starting the sensor"; color: "#B8BBC4"; font.pixelSize: 16 }
    }
    Item {      // the corners of a frame
        id: frame
        anchors.centerIn: parent
        visible: picture.hasPicture && !page.found && !page.screen.ended
        width: Math.min(page.width, page.height) * 0.5
        height: width
        Repeater {
            model: 4
            Item {
                id: corner
                required property int index
                readonly property bool atRight: index % 2 === 1
                readonly property bool low: index > 1
                x: atRight ? frame.width - width : 0
                y: low ? frame.height - height : 0
                width: 44
                height: 44
                clip: true
                Rectangle {
                    x: corner.atRight ? -width / 2 : 0
                    y: corner.low ? -height / 2 : 0
                    width: 88
                    height: 88
                    radius: 16
                    color: "transparent"
                    border { width: 4; color: "#E0FFFFFF" }
                }
            }
        }
    }

    Panel {
        id: told
        objectName: "told"
        anchors { horizontalCenter: parent.horizontalCenter; bottom: parent.bottom; bottomMargin: page.edge + 84 }
        visible: picture.hasPicture
        width: Math.min(page.width - 2 * page.edge, 440)
        height: lines.height + 32
        radius: 20
        Column {
            id: lines
            anchors { left: parent.left; right: parent.right; margins: 18; verticalCenter: parent.verticalCenter }
            spacing: 6
            Icon {
                anchors.horizontalCenter: parent.horizontalCenter
                visible: page.found
                name: "check-circle"
                fill: true
                size: 34
                color: "#2FA45B"
            }
            Text {
                objectName: "message"
                width: parent.width
                text: page.found ? page.screen.message : page.screen.ended ? "The replay has ended without a code" : "Point the camera at a barcode"
                color: Theme.text
                wrapMode: Text.WordWrap
                horizontalAlignment: Text.AlignHCenter
                font { pixelSize: page.found ? 20 : 16; weight: page.found ? Font.Bold : Font.Medium }
            }
            Text {
                objectName: "code"
                width: parent.width
                visible: text !== ""
                text: page.screen.code
                textFormat: Text.PlainText
                color: Theme.text
                wrapMode: Text.Wrap
                maximumLineCount: 4
                elide: Text.ElideRight
                horizontalAlignment: Text.AlignHCenter
                font.pixelSize: 17
            }
            Text {
                objectName: "detail"
                width: parent.width
                visible: text !== ""
                text: page.screen.detail
                textFormat: Text.PlainText
                color: Theme.soft
                wrapMode: Text.Wrap
                maximumLineCount: 2
                elide: Text.ElideRight
                horizontalAlignment: Text.AlignHCenter
                font.pixelSize: 14
            }
            PillButton {
                objectName: "startOver"
                anchors.horizontalCenter: parent.horizontalCenter
                visible: page.screen.ended
                height: 40
                solid: true
                text: "Start Over"
                onClicked: page.screen.startOver()
            }
        }
    }
    IconButton {
        objectName: "close"
        anchors { horizontalCenter: parent.horizontalCenter; bottom: parent.bottom; bottomMargin: page.edge }
        width: 64
        height: 64
        focusPolicy: Qt.TabFocus    // a click leaves the keys with the picture
        tint: "white"
        ground: "#8C101318"
        symbol: "x"
        help: "Close"
        onClicked: Shell.close()
    }
}
