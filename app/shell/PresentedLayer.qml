import QtQuick
import Orvalis

// A layer above the window's own: bottom sheet, card or whole window.
Cover {
    id: cover
    required property Layer layer
    readonly property int style: layer?.style ?? Layer.Form
    readonly property bool sheet: style === Layer.Sheet
    readonly property bool whole: style === Layer.FullScreen || style === Layer.Form && Theme.compact
    duration: 280

    // A modal popup takes the wheel from all others, even from those above it.
    property int above: 0
    modal: above === 0
    Connections {
        target: Shell
        function onPresented(other) {
            if (other === cover.layer) return
            ++cover.above
            other.dismissed.connect(() => { if (cover) --cover.above })   // unless this one went first
            other.returned.connect(() => { if (cover) ++cover.above })
        }
    }

    onClosed: if (!layer?.kept) destroy()
    // A sheet follows the finger on its grip and on the dimmed ground; far or fast enough down closes it.
    function pull(by) {
        settle.stop()
        if (sheet) panel.pulled = Math.max(0, by)
    }
    function letGo(by, seconds) {
        if (sheet && (by > 50 && by / seconds > 300 || by > 0.4 * panel.height)) Shell.close()
        settle.restart()    // also when a screen chose to stay
    }
    Connections {
        target: cover.ground
        function onPulled(by) { cover.pull(by) }
        function onLifted(by, seconds) { if (seconds < 0.3) Shell.back(); else cover.letGo(by, seconds) }
        function onLost() { settle.restart() }
    }
    Connections {
        target: cover.layer
        function onDismissed() { if (cover.visible) cover.close(); else cover.destroy() }
        function onReturned() { late.restart(); cover.open() }
    }

    Panel {
        id: panel
        property real pulled: 0     // how far a finger has dragged the sheet down
        readonly property real rest: cover.whole ? 0 : cover.sheet ? cover.height - height - (Theme.compact ? 0 : 24) : (cover.height - height) / 2
        readonly property real gap: cover.sheet ? 22 : 0

        width: cover.whole ? cover.width : Math.min(cover.width - (Theme.compact ? 0 : 48), cover.sheet ? 560 : 680)
        height: cover.whole ? cover.height
              : cover.sheet ? Math.min(cover.height - 40, stack.implicitHeight + gap)
              : Math.min(cover.height - 48, 760, Math.max(360, stack.implicitHeight))
        x: (cover.width - width) / 2
        y: rest + (1 - cover.shown) * (cover.height - rest) + pulled
        radius: cover.whole ? 0 : 22
        color: cover.sheet ? Theme.raised : Theme.page

        LayerView {
            id: stack
            anchors { fill: parent; topMargin: panel.gap; bottomMargin: cover.sheet ? 10 : 0 }
            stackLayer: cover.layer
        }
        // The further clicks on the button that opened this layer aren't meant for what now lies under the pointer.
        MouseArea {
            anchors.fill: stack
            visible: Shell.motion > 0 && late.running
            onPressed: late.restart()
            Timer { id: late; interval: Theme.ms(450); running: true }
        }
        PullArea {
            objectName: "grip"
            visible: cover.sheet
            width: parent.width
            height: 28
            onPulled: by => cover.pull(by)
            onLifted: (by, seconds) => cover.letGo(by, seconds)
            onLost: settle.restart()
            Rectangle { anchors.horizontalCenter: parent.horizontalCenter; y: 10; width: 40; height: 5; radius: 3; color: Theme.field }
        }
        NumberAnimation { id: settle; target: panel; property: "pulled"; to: 0; duration: Theme.ms(250); easing.type: Easing.OutCubic }
    }
}
