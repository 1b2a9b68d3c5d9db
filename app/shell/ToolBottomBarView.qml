import QtQuick
import Orvalis

// Shows a tool's bar at the bottom of its parent.
Panel {
    id: view
    property ToolBottomBar bar: null
    property ToolBottomBar last: null        // still there while it slides out
    readonly property bool shown: bar?.shown ?? false
    readonly property int gap: Theme.compact ? 16 : 24
    readonly property bool labelled: last?.info ?? false
    onBarChanged: if (bar) last = bar

    objectName: "toolbar"
    height: Theme.compact && labelled ? 110 : 80
    width: Theme.compact ? parent.width : Math.min(parent.width - 48, row.buttons > 2 ? 900 : 760)
    radius: Theme.compact ? 0 : 24
    x: (parent.width - width) / 2
    y: parent.height - (shown ? height + (Theme.compact ? 0 : 24) : -40)
    visible: y < parent.height
    Behavior on y { NumberAnimation { duration: Theme.ms(200); easing.type: Easing.OutCubic } }

    component Info: Text {
        objectName: "tool-info"
        text: view.last?.info ?? ""
        textFormat: Text.PlainText
        color: Theme.text
        font { pixelSize: Theme.compact ? 17 : 20; weight: Font.DemiBold }
        horizontalAlignment: Text.AlignHCenter
        verticalAlignment: Text.AlignVCenter
        elide: Text.ElideRight
        fontSizeMode: Text.HorizontalFit
        minimumPixelSize: 13
    }
    Loader {
        active: Theme.compact && view.labelled
        x: 12
        y: 8
        width: parent.width - 24
        sourceComponent: Info { height: 30 }
    }
    Row {
        id: row
        // A phone has the text above: what it would take here goes to the buttons, unless two of them stand apart.
        readonly property var items: (view.last?.items ?? []).map((item, place) => Object.assign({ place: place }, item))
            .filter((item, place, all) => !Theme.compact || item.kind === 0 || all.filter(one => one.kind === 0).length < 3)
        readonly property int buttons: items.filter(item => item.kind === 0).length
        readonly property real button: Math.min(128, (width - (items.length - 1) * spacing) / Math.max(1, buttons))
        readonly property real free: (width - buttons * button - (items.length - 1) * spacing) / Math.max(1, items.length - buttons)
        anchors { left: parent.left; right: parent.right; bottom: parent.bottom; leftMargin: view.gap; rightMargin: view.gap; bottomMargin: 18 }
        height: 44
        spacing: view.gap
        Repeater {
            model: row.items
            Loader {
                id: slot
                required property var modelData
                width: modelData.kind === 0 ? row.button : row.free
                height: 44
                sourceComponent: modelData.kind === 0 ? action : Theme.compact ? null : info
                Component { id: info; Info {} }
                Component {
                    id: action
                    PillButton {
                        objectName: "tool-" + slot.modelData.title
                        visible: !(view.last?.hidden ?? []).includes(slot.modelData.place)
                        text: slot.modelData.title
                        solid: slot.modelData.color !== 2
                        tint: [Theme.accent, Theme.danger, Theme.text, Theme.good][slot.modelData.color]
                        onClicked: view.last.tap(slot.modelData.place)
                    }
                }
            }
        }
    }
}
