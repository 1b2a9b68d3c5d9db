import QtQuick
import QtQuick.Controls
import Orvalis

// Alert, menu, progress panel and banner, each bound to a property of Shell.
Item {
    id: overlays
    anchors.fill: parent

    // What the panels show, kept while they fade out.
    property Dialog alert: null
    property Dialog menu: null
    property Hud hud: null
    property bool asking: false
    property bool choosing: false
    property bool working: false
    function follow() {
        if (Shell.dialog?.menu) menu = Shell.dialog
        else if (Shell.dialog) alert = Shell.dialog
        if (Shell.hud) hud = Shell.hud
        // Panels open only now, with their contents in place.
        asking = Shell.dialog !== null && !Shell.dialog.menu
        choosing = Shell.dialog !== null && Shell.dialog.menu
        working = Shell.hud !== null
    }
    Component.onCompleted: follow()
    Connections {
        target: Shell
        function onDialogChanged() { overlays.follow() }
        function onHudChanged() { overlays.follow() }
    }

    Cover {
        id: progress
        readonly property bool aside: overlays.hud?.aside ?? false
        visible: overlays.working
        shade: aside ? "transparent" : Theme.dim
        Panel {
            objectName: "hud"
            width: Math.min(340, progress.width - 32)
            height: work.height + 48
            x: (progress.width - width) / 2
            y: progress.aside ? 84 : (progress.height - height) / 2
            opacity: progress.shown
            Column {
                id: work
                anchors { left: parent.left; right: parent.right; top: parent.top; margins: 24 }
                spacing: 8
                Row {
                    width: parent.width
                    Text {
                        objectName: "hud-title"
                        width: parent.width - percent.width
                        text: overlays.hud?.title ?? ""
                        textFormat: Text.PlainText
                        wrapMode: Text.Wrap
                        color: Theme.text
                        font { pixelSize: 18; weight: Font.DemiBold }
                    }
                    Text {
                        id: percent
                        visible: (overlays.hud?.progress ?? -1) >= 0
                        text: Math.round((overlays.hud?.progress ?? 0) * 100) + "%"
                        textFormat: Text.PlainText
                        color: Theme.accent
                        font { pixelSize: 18; weight: Font.DemiBold }
                    }
                }
                Text {
                    objectName: "hud-detail"
                    visible: text
                    width: parent.width
                    text: overlays.hud?.detail ?? ""
                    textFormat: Text.PlainText
                    wrapMode: Text.Wrap
                    color: Theme.soft
                    font.pixelSize: 14
                }
                Item { width: 1; height: 4 }
                ProgressBar { width: parent.width; progress: overlays.hud?.progress ?? -1 }
                Item { width: 1; height: 8; visible: cancel.visible }
                PillButton {
                    id: cancel
                    objectName: "hud-cancel"
                    width: parent.width
                    text: overlays.hud?.cancelText ?? ""
                    tint: Theme.text
                    visible: overlays.hud?.cancellable ?? false
                    onClicked: Shell.hud?.cancel()
                }
            }
        }
    }

    Cover {
        id: question
        readonly property Dialog dialog: overlays.alert
        readonly property var actions: dialog?.actions ?? []
        readonly property bool stacked: actions.length > 2 || actions.some(action => action.text.length > 14)
        visible: overlays.asking
        onOpened: takeFocus()
        onDialogChanged: if (opened) takeFocus()
        function takeFocus() {
            if (!dialog?.asks) return box.forceActiveFocus()
            input.forceActiveFocus()
            input.selectAll()
        }
        // Enter means the last action, unless that destroys something.
        function accept() { if (actions.length && actions[actions.length - 1].role !== 2) Shell.choose(actions.length - 1) }
        Panel {
            id: box
            objectName: "alert"
            width: Math.min(400, question.width - 32)
            height: Math.min(words.height + 48, question.height - 24)
            anchors.centerIn: parent
            opacity: question.shown
            focus: true
            Keys.onReturnPressed: question.accept()
            Keys.onEnterPressed: question.accept()
            Flickable {     // a window lower than the question
                anchors.fill: parent
                contentHeight: words.height + 48
                interactive: contentHeight > height
                clip: interactive
                boundsBehavior: Flickable.StopAtBounds
                ScrollBar.vertical: ScrollBar { policy: parent.interactive ? ScrollBar.AlwaysOn : ScrollBar.AlwaysOff }
                Column {
                    id: words
                    x: 24
                    y: 24
                    width: box.width - 48
                    spacing: 10
                    Text {
                        objectName: "alert-title"
                        visible: text
                        width: parent.width
                        text: question.dialog?.title ?? ""
                        textFormat: Text.PlainText
                        wrapMode: Text.Wrap
                        color: Theme.text
                        font { pixelSize: 19; weight: Font.DemiBold }
                    }
                    Text {
                        objectName: "alert-message"
                        visible: text
                        width: parent.width
                        text: question.dialog?.message ?? ""
                        textFormat: Text.PlainText
                        wrapMode: Text.Wrap
                        color: Theme.soft
                        font.pixelSize: 15
                        lineHeight: 1.25
                    }
                    InputField {
                        id: input
                        objectName: "alert-input"
                        visible: question.dialog?.asks ?? false
                        width: parent.width
                        text: question.dialog?.input ?? ""
                        placeholderText: question.dialog?.placeholder ?? ""
                        onTextEdited: question.dialog.input = text
                        onAccepted: question.accept()
                    }
                    Item { width: 1; height: 6 }
                    Grid {
                        id: buttons
                        width: parent.width
                        spacing: 10
                        columns: question.stacked ? 1 : 2
                        Repeater {
                            model: question.actions
                            PillButton {
                                required property int index
                                required property var modelData
                                objectName: "alert-" + modelData.text
                                text: modelData.text
                                width: question.stacked || question.actions.length === 1 ? buttons.width : (buttons.width - 10) / 2
                                enabled: modelData.enabled
                                // What Enter means leads; without that, what destroys is marked the more.
                                solid: modelData.role === 0 ? index === question.actions.length - 1 || !question.stacked
                                     : modelData.role === 2 && question.actions[question.actions.length - 1].role !== 0
                                tint: modelData.role === 2 ? Theme.danger : modelData.role === 1 ? Theme.text : Theme.accent
                                onClicked: Shell.choose(index)
                            }
                        }
                    }
                }
            }
        }
    }

    MenuView { dialog: overlays.menu; visible: overlays.choosing }

    DebugOptionsView { parent: Overlay.overlay; z: 9; x: 12; y: (parent?.height ?? 0) - height - 244 }
    ConsoleView { parent: Overlay.overlay; z: 9; x: 12; y: (parent?.height ?? 0) - height - 12 }

    Rectangle {     // banner
        objectName: "banner"
        parent: Overlay.overlay
        z: 10
        property string last
        readonly property string current: Shell.banner
        onCurrentChanged: if (current) last = current
        visible: opacity > 0
        opacity: current ? 1 : 0
        Behavior on opacity { NumberAnimation { duration: Theme.ms(200) } }
        anchors { horizontalCenter: parent?.horizontalCenter; top: parent?.top; topMargin: 24 }
        width: Math.min(notice.implicitWidth + 40, (parent?.width ?? 400) - 32)
        height: notice.height + 22
        radius: 18
        color: Theme.dark ? "#F3F4F7" : "#1E2129"
        Text {
            id: notice
            objectName: "banner-text"
            anchors.centerIn: parent
            width: Math.min(implicitWidth, overlays.width - 72)
            text: parent.last
            textFormat: Text.PlainText
            wrapMode: Text.Wrap
            horizontalAlignment: Text.AlignHCenter
            color: Theme.dark ? "#12141A" : "white"
            font { pixelSize: 15; weight: Font.Medium }
        }
    }
}
