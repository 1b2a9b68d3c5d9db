import QtQuick
import QtQuick.Templates as T
import Orvalis

// A list of actions: beside the point it was asked at, or as a list at the bottom of a narrow window.
Cover {
    id: menu
    required property Dialog dialog
    readonly property bool anchored: (dialog?.anchor.x ?? -1) >= 0 && !Theme.compact
    readonly property point place: dialog?.anchor ?? Qt.point(0, 0)
    shade: anchored ? (Theme.dark ? "#60000000" : "#1A101420") : Theme.dim
    onOutside: Shell.choose(-1)
    FontMetrics { id: metrics; font { pixelSize: 16; weight: Font.Medium } }
    readonly property real widest: (dialog?.actions ?? []).reduce((most, action) => Math.max(most, metrics.advanceWidth(action.text)), 0)

    Panel {
        objectName: "menu"
        width: menu.anchored ? Math.min(menu.width - 24, Math.max(280, menu.widest + 100)) : Math.min(440, menu.width - (Theme.compact ? 16 : 48))
        height: Math.min(menu.height - 24, heading.height + list.contentHeight + 16)
        x: menu.anchored ? Math.min(menu.width - width - 12, Math.max(12, menu.place.x - width + 22)) : (menu.width - width) / 2
        y: menu.anchored ? Math.max(12, Math.min(menu.height - height - 12, menu.place.y + 6))
         : Theme.compact ? menu.height - height * menu.shown - 8 : (menu.height - height) / 2
        opacity: menu.shown
        Column {
            id: heading
            visible: !!(menu.dialog?.title || menu.dialog?.message)
            height: visible ? implicitHeight : 0
            x: 20
            width: parent.width - 40
            topPadding: 18
            bottomPadding: 8
            spacing: 4
            Text {
                objectName: "menu-title"
                width: parent.width
                text: menu.dialog?.title ?? ""
                textFormat: Text.PlainText
                wrapMode: Text.Wrap
                color: Theme.text
                font { pixelSize: 17; weight: Font.DemiBold }
            }
            Text {
                visible: text
                width: parent.width
                text: menu.dialog?.message ?? ""
                textFormat: Text.PlainText
                wrapMode: Text.Wrap
                color: Theme.soft
                font.pixelSize: 14
            }
        }
        ListView {
            id: list
            focus: true
            clip: contentHeight > height
            anchors { fill: parent; margins: 8; topMargin: heading.height + 8 }
            model: menu.dialog?.actions ?? []
            currentIndex: -1
            onCountChanged: currentIndex = -1
            keyNavigationEnabled: true
            Keys.onReturnPressed: Shell.choose(currentIndex)
            Keys.onEnterPressed: Shell.choose(currentIndex)
            boundsBehavior: Flickable.StopAtBounds
            delegate: T.AbstractButton {
                id: entry
                required property int index
                required property var modelData
                readonly property color ink: modelData.role === 2 ? Theme.danger : Theme.text
                objectName: "menu-" + modelData.text
                width: ListView.view.width
                height: modelData.detail ? 62 : 46
                enabled: modelData.enabled
                opacity: enabled ? 1 : 0.4
                background: Rectangle {
                    radius: 12
                    color: entry.hovered || entry.down || entry.ListView.isCurrentItem ? Theme.field : "transparent"
                }
                Icon {
                    id: symbol
                    visible: entry.modelData.icon
                    name: entry.modelData.icon
                    size: 20
                    x: 12
                    height: parent.height
                    color: entry.modelData.role === 2 ? Theme.danger : Theme.soft
                }
                Column {
                    anchors { left: parent.left; leftMargin: symbol.visible ? 44 : 12; right: parent.right; rightMargin: 36; verticalCenter: parent.verticalCenter }
                    spacing: 3
                    Text {
                        width: parent.width
                        text: entry.modelData.text
                        textFormat: Text.PlainText
                        elide: Text.ElideRight
                        color: entry.ink
                        font { pixelSize: 16; weight: entry.modelData.role === 1 ? Font.DemiBold : Font.Medium }
                    }
                    Text {
                        visible: text
                        width: parent.width
                        text: entry.modelData.detail
                        textFormat: Text.PlainText
                        elide: Text.ElideRight
                        color: Theme.soft
                        font.pixelSize: 13
                    }
                }
                Icon {
                    visible: entry.modelData.checked
                    name: "check"
                    size: 18
                    color: Theme.accent
                    anchors { right: parent.right; rightMargin: 12; verticalCenter: parent.verticalCenter }
                }
                onClicked: Shell.choose(index)
            }
        }
    }
}
