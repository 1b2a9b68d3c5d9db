import QtQuick
import Orvalis

Item {
    id: page
    required property SceneViewController screen
    readonly property int edge: Theme.compact ? 12 : 20

    Shortcut { sequence: "Home"; enabled: page.visible; onActivated: page.screen.showAll() }
    SceneView { objectName: "scene"; anchors.fill: parent; screen: page.screen }
    Text {
        objectName: "no-scans"
        anchors.centerIn: parent
        width: Math.min(parent.width - 48, 360)
        visible: page.screen.empty
        text: "No scans here yet.\nCapture one with the button below, or add some on the project's page."
        horizontalAlignment: Text.AlignHCenter
        wrapMode: Text.Wrap
        color: Theme.soft
        font.pixelSize: 17
        lineHeight: 1.3
    }

    Panel {
        id: topBar
        x: page.edge
        y: page.edge
        width: Math.min(title.implicitWidth + 78, corner.x - x - 12)
        height: 52
        radius: 26
        shadow: 0.6
        IconButton { objectName: "back"; x: 4; y: 4; symbol: "caret-left"; help: "Back"; onClicked: page.screen.leave() }
        Text {
            id: title
            objectName: "title"
            anchors { left: parent.left; leftMargin: 54; right: parent.right; rightMargin: 20; verticalCenter: parent.verticalCenter }
            text: page.screen.title
            textFormat: Text.PlainText
            elide: Text.ElideRight
            color: Theme.text
            font { pixelSize: Theme.compact ? 16 : 18; weight: Font.Bold }
        }
    }
    Panel {
        id: corner
        anchors { right: parent.right; top: parent.top; margins: page.edge }
        width: buttons.width + 16
        height: 52
        radius: 26
        shadow: 0.6
        Row {
            id: buttons
            anchors.centerIn: parent
            IconButton { objectName: "frame-all"; symbol: "corners-out"; help: "Show all"; onClicked: page.screen.showAll() }
            IconButton {
                objectName: "scene-editor"
                symbol: "tree-structure"
                help: "Scans of the scene"
                ground: page.screen.panelShown ? Theme.accent : "transparent"
                tint: page.screen.panelShown ? "white" : Theme.text
                onClicked: page.screen.showSceneEditor()
            }
        }
    }

    Column {        // what runs
        id: tasks
        objectName: "tasks"
        anchors { top: topBar.bottom; topMargin: 12; left: parent.left; leftMargin: page.edge }
        spacing: 8
        Repeater {
            model: page.screen.tasks.length
            Panel {
                id: task
                required property int index
                readonly property var info: page.screen.tasks[index] ?? ({})
                objectName: "task-" + info.title
                width: Math.min(300, page.width - 2 * page.edge)
                height: 56
                radius: 18
                shadow: 0.6
                Text {
                    x: 16
                    y: 10
                    width: parent.width - x - (cancel.visible ? 52 : 16)
                    text: task.info.title ?? ""
                    textFormat: Text.PlainText
                    elide: Text.ElideRight
                    color: Theme.text
                    font { pixelSize: 15; weight: Font.DemiBold }
                }
                ProgressBar { x: 16; y: 36; width: parent.width - x - (cancel.visible ? 52 : 16); progress: task.info.progress ?? -1 }
                IconButton {
                    id: cancel
                    objectName: "cancel-" + task.info.title
                    visible: task.info.cancellable ?? false
                    anchors { right: parent.right; rightMargin: 4; verticalCenter: parent.verticalCenter }
                    symbol: "x"
                    help: "Cancel"
                    onClicked: page.screen.cancelTask(task.info.number)
                }
            }
        }
    }

    CameraControlView {
        screen: page.screen
        anchors { left: parent.left; leftMargin: page.edge; bottom: parent.bottom; bottomMargin: page.edge }
    }

    SceneEditorView {
        screen: page.screen
        visible: page.screen.panelShown
        width: Theme.compact ? page.width - 2 * page.edge : 300
        height: Math.min(wanted, Theme.compact ? page.height * 0.45 : page.height - 180)
        anchors { right: parent.right; rightMargin: page.edge; top: corner.bottom; topMargin: 12 }
    }

    Panel {
        anchors { right: parent.right; bottom: parent.bottom; margins: page.edge }
        width: 52
        height: 52
        radius: 26
        shadow: 0.6
        IconButton {
            objectName: "actions"
            anchors.centerIn: parent
            symbol: "dots-three-circle"
            help: "Actions"
            onClicked: page.screen.showActions(mapToItem(null, width / 2, 0))
        }
    }
}
