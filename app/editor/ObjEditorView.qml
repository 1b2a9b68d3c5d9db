import QtQuick
import Orvalis

Item {
    id: page
    required property ObjEditorViewController screen
    readonly property BaseEditTool tool: screen.tool
    readonly property int edge: Theme.compact ? 12 : 20

    SceneView {
        objectName: "scene"
        width: parent.width
        height: parent.height - (page.tool ? 210 : 0)    // a tool's panel hides nothing
        screen: page.screen
    }
    CameraControlView {
        objectName: "cameras"
        visible: !(page.tool?.hidesMainUI ?? false)
        enabled: page.screen.ready
        columns: Theme.compact ? 4 : 1      // a phone's model fills the width
        x: Theme.compact ? (parent.width - width) / 2 : page.edge
        readonly property real belowBar: top.y + top.height + 12
        y: !Theme.compact ? Math.max(belowBar, parent.height / 2 - 100 - height / 2) : page.tool ? page.edge : belowBar
        screen: page.screen
    }

    Item {      // makes way for a tool, whose own buttons are the only way on
        id: controls
        anchors.fill: parent
        opacity: page.tool ? 0 : 1
        visible: opacity > 0
        Behavior on opacity { NumberAnimation { duration: Theme.ms(200) } }

        Panel {
            id: top
            anchors { left: parent.left; right: parent.right; top: parent.top; margins: page.edge }
            height: 52
            radius: 26
            shadow: 0.6
            PillButton { objectName: "back"; x: 4; y: 4; height: 44; radius: 22; ground: "transparent"; text: "Back"; symbol: "caret-left"; enabled: !page.tool; onClicked: Shell.back() }
            Text {
                anchors.centerIn: parent
                text: "Editor"
                color: Theme.text
                font { pixelSize: Theme.compact ? 17 : 18; weight: Font.Bold }
            }
            PillButton {
                objectName: "save"
                anchors { right: parent.right; rightMargin: 4 }
                y: 4
                height: 44
                radius: 22
                solid: true
                text: "Save"
                enabled: page.screen.ready && !page.tool
                onClicked: page.screen.saveTapped()
            }
        }
        OptionsButton {
            objectName: "tools"
            x: 20
            y: parent.height - 85
            text: "Tools"
            symbol: "wrench"
            enabled: page.screen.ready && !page.tool
            onClicked: page.screen.actionsTapped()
        }
        OptionsButton {
            objectName: "help"
            x: parent.width - 80
            y: parent.height - 85
            text: "Help"
            symbol: "question"
            onClicked: page.screen.helpTapped()
        }
    }
    ProgressBar {
        objectName: "loading"
        visible: page.screen.loading || page.screen.waits
        anchors.centerIn: parent
        width: 180
        progress: -1
    }
    Loader {
        anchors.fill: parent
        active: page.tool !== null
        sourceComponent: Item {
            EditToolPanel {
                tool: page.tool
                enabled: page.screen.ready
            }
        }
    }
}
