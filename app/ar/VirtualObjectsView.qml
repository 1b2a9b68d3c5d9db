import QtQuick
import QtQuick.Controls
import QtQuick.Window
import Orvalis

// The live picture with placed scans, and around it what places them.
FocusScope {
    id: page
    required property VirtualObjectsViewController screen
    readonly property int edge: Theme.compact ? 14 : 20
    focus: true
    StackView.onActivated: picture.forceActiveFocus()
    Keys.onDeletePressed: page.screen.removeObject()

    readonly property bool windowShown: Window.visibility !== Window.Minimized && Window.visibility !== Window.Hidden
    onWindowShownChanged: screen.setWindowShown(windowShown)

    component Glass: IconButton {
        implicitWidth: 48
        implicitHeight: 48
        focusPolicy: Qt.TabFocus    // a click leaves the keys with the picture
        tint: "white"
        ground: "#8C101318"
    }

    Rectangle { anchors.fill: parent; color: "#0B0C0F" }
    VirtualObjectsPicture {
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
        visible: !picture.hasPicture && !page.screen.blurred
        BusyRing { anchors.horizontalCenter: parent.horizontalCenter }
        Text { text: "Starting the sensor"; color: "#B8BBC4"; font.pixelSize: 16 }
    }
    SurfaceCoaching {
        objectName: "coaching"
        anchors.fill: parent
        shown: page.screen.coaching && picture.hasPicture && !page.screen.blurred
        startOverShown: page.screen.startOverShown
        onStartOver: page.screen.restartSession()
    }
    Rectangle {     // behind the question after a failure
        objectName: "blur"
        anchors.fill: parent
        visible: page.screen.blurred
        color: Theme.dark ? "#E61B1D22" : "#E6E9EBF0"
    }

    StatusView {
        objectName: "upperControls"
        anchors { left: parent.left; right: parent.right; top: parent.top }
        height: 85
        enabled: !page.screen.upperControlsHidden
        opacity: enabled ? 1 : 0
        visible: opacity > 0
        Behavior on opacity { NumberAnimation { duration: Theme.ms(250) } }
        status: page.screen.status
    }

    // --- choosing ---
    MouseArea {
        anchors.fill: parent
        visible: row.visible
        acceptedButtons: Qt.AllButtons
        onClicked: page.screen.closeSelection()     // not when pressed: the click would go to what lies beneath
        onWheel: {}
    }
    Panel {
        id: row
        objectName: "selection"
        readonly property var selection: page.screen.selection
        visible: selection !== null
        anchors { horizontalCenter: parent.horizontalCenter; bottom: add.top; bottomMargin: 14 }
        width: Math.min(tiles.contentWidth + 12, page.width - 2 * page.edge)
        height: 92
        radius: 14
        ListView {
            id: tiles
            anchors { fill: parent; margins: 6 }
            orientation: ListView.Horizontal
            spacing: 6
            clip: true
            model: row.selection ? row.selection.tiles : []
            focus: row.visible
            delegate: ObjectCell {
                required property int index
                objectName: "object-" + index
                onClicked: row.selection.pick(index)
            }
        }
    }

    Glass {
        id: add
        objectName: "add"
        anchors { horizontalCenter: parent.horizontalCenter; bottom: parent.bottom; bottomMargin: page.edge }
        width: 64
        height: 64
        symbol: page.screen.loading ? "" : "plus"
        help: "Place a scan"
        enabled: !page.screen.loading
        BusyRing { anchors.centerIn: parent; size: 60; ringWidth: 3; visible: page.screen.loading }
        onClicked: page.screen.toggleVirtualObjects()
    }
    Glass {
        objectName: "remove"
        anchors { left: add.right; leftMargin: 14; verticalCenter: add.verticalCenter }
        symbol: "trash"
        help: "Remove the selected scan"
        visible: page.screen.objectSelected && !page.screen.loading
        onClicked: page.screen.removeObject()
    }
    Rectangle {
        objectName: "spinner"
        anchors.centerIn: parent
        width: 80
        height: 80
        radius: 10
        color: "#4D000000"
        visible: page.screen.loading
        BusyRing { anchors.centerIn: parent; size: 40 }
    }
    Glass {
        objectName: "close"
        anchors { left: parent.left; leftMargin: 16; bottom: parent.bottom; bottomMargin: page.edge }
        symbol: "x"
        help: "Close"
        onClicked: Shell.close()
    }
}
