import QtQuick
import QtQuick.Controls
import Orvalis

Page {
    id: page
    required property ScanPicker screen
    title: screen.title
    implicitHeight: 640
    buttons: PillButton {
        objectName: "import"
        height: 40
        text: "Import"
        solid: true
        onClicked: page.screen.import()
    }
    ListView {
        id: list
        objectName: "picker"
        anchors.fill: parent
        model: page.screen.rows
        clip: true
        focus: true
        currentIndex: -1
        keyNavigationEnabled: true
        Keys.onSpacePressed: if (currentItem) page.screen.toggle(currentItem.value.id)
        Keys.onReturnPressed: if (currentItem) page.screen.toggle(currentItem.value.id)
        ScrollBar.vertical: ScrollBar {}
        delegate: Item {
            id: row
            required property var value
            required property int index
            objectName: "pick-" + value.title
            width: list.width
            height: 76
            Rectangle {
                anchors { fill: parent; leftMargin: 10; rightMargin: 10; topMargin: 2; bottomMargin: 2 }
                radius: 14
                color: row.value.selected ? Theme.tint : touch.pressed ? Theme.field : "transparent"
                border { width: row.ListView.isCurrentItem && list.activeFocus ? 2 : 0; color: Theme.accent }
            }
            Image { x: 20; y: 8; width: 60; height: 60; sourceSize: Qt.size(120, 120); source: row.value.thumbnail }
            Text {
                anchors { left: parent.left; leftMargin: 96; right: parent.right; rightMargin: 60; verticalCenter: parent.verticalCenter }
                text: row.value.title
                textFormat: Text.PlainText
                elide: Text.ElideRight
                color: Theme.text
                font { pixelSize: 17; weight: Font.Medium }
            }
            Icon {
                visible: row.value.selected
                anchors { right: parent.right; rightMargin: 26; verticalCenter: parent.verticalCenter }
                name: "check"
                color: Theme.accent
            }
            Tap { id: touch; onClicked: page.screen.toggle(row.value.id) }
        }
    }
    Text {
        anchors.centerIn: parent
        visible: !page.screen.loading && list.count === 0
        text: "No Scans"
        color: Theme.soft
        font.pixelSize: 17
    }
}
