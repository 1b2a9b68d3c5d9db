import QtQuick
import QtQuick.Controls
import Orvalis

Page {
    id: page
    required property TipsScreen screen
    title: screen.title
    readonly property bool last: list.currentIndex === list.count - 1

    ListView {
        id: list
        objectName: "tips"
        anchors { left: parent.left; right: parent.right; top: parent.top; bottom: dots.top }
        orientation: ListView.Horizontal
        snapMode: ListView.SnapOneItem
        highlightRangeMode: ListView.StrictlyEnforceRange
        highlightMoveDuration: Theme.ms(300)
        boundsBehavior: Flickable.StopAtBounds
        clip: true
        focus: true
        model: page.screen.pages
        delegate: Item {
            required property var modelData
            width: list.width
            height: list.height
            Column {
                anchors.centerIn: parent
                width: Math.min(parent.width - 2 * Theme.margin, 440)
                spacing: 16
                Rectangle {
                    anchors.horizontalCenter: parent.horizontalCenter
                    width: Math.min(148, list.height * 0.22)
                    height: width
                    radius: width / 2
                    color: Theme.tint
                    Icon { anchors.centerIn: parent; name: modelData.icon; size: parent.width / 2; color: Theme.accent }
                }
                Item { width: 1; height: 6 }
                Text {
                    objectName: "tip-" + modelData.title
                    width: parent.width
                    text: modelData.title
                    textFormat: Text.PlainText
                    wrapMode: Text.Wrap
                    horizontalAlignment: Text.AlignHCenter
                    color: Theme.text
                    font { pixelSize: Theme.compact ? 26 : 30; weight: Font.Bold }
                }
                Text {
                    width: parent.width
                    text: modelData.text
                    textFormat: Text.PlainText
                    wrapMode: Text.Wrap
                    horizontalAlignment: Text.AlignHCenter
                    color: Theme.soft
                    font.pixelSize: Theme.compact ? 16 : 18
                    lineHeight: 1.3
                }
            }
        }
    }
    Row {
        id: dots
        anchors { horizontalCenter: parent.horizontalCenter; bottom: buttons.top; bottomMargin: 20 }
        spacing: 8
        Repeater {
            model: list.count
            Rectangle {
                required property int index
                width: index === list.currentIndex ? 22 : 8
                height: 8
                radius: 4
                color: index === list.currentIndex ? Theme.accent : Theme.field
                Behavior on width { NumberAnimation { duration: Theme.ms(150) } }
                Tap { onClicked: list.currentIndex = parent.index }
            }
        }
    }
    Column {
        id: buttons
        anchors { horizontalCenter: parent.horizontalCenter; bottom: parent.bottom; bottomMargin: 24 }
        width: Math.min(parent.width - 2 * Theme.margin, 360)
        spacing: 10
        PillButton {
            objectName: "tips-continue"
            width: parent.width
            solid: true
            text: "Continue"
            onClicked: if (page.last) Shell.close(); else list.currentIndex++
        }
        PillButton {
            objectName: "tips-more"
            visible: page.screen.hasMore
            width: parent.width
            text: "Read More…"
            onClicked: page.screen.readMore()
        }
    }
}
