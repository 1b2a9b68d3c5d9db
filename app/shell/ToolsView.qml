import QtQuick
import QtQuick.Controls
import QtQuick.Templates as T
import Orvalis

Item {
    id: page
    required property ToolsViewController screen
    implicitHeight: Math.min(list.height + 10, 585)   // what is cut there shows that more follows

    Flickable {
        anchors.fill: parent
        contentHeight: list.height
        clip: true
        boundsBehavior: Flickable.StopAtBounds
        ScrollBar.vertical: ScrollBar { policy: list.height > page.height ? ScrollBar.AlwaysOn : ScrollBar.AlwaysOff }
        Column {
            id: list
            width: page.width
            bottomPadding: 8
            Repeater {
                model: page.screen.sections
                Column {
                    id: section
                    required property var modelData
                    required property int index
                    width: list.width
                    Text {
                        visible: text
                        text: section.modelData.title
                        textFormat: Text.PlainText
                        leftPadding: 24
                        topPadding: 14
                        bottomPadding: 4
                        color: Theme.soft
                        font { pixelSize: 14; weight: Font.DemiBold }
                    }
                    Repeater {
                        model: section.modelData.tools
                        T.AbstractButton {
                            id: tool
                            required property var modelData
                            required property int index
                            objectName: "tool-" + modelData.title
                            x: 10
                            width: section.width - 20
                            height: 64
                            enabled: modelData.enabled
                            opacity: enabled ? 1 : 0.4
                            onClicked: page.screen.selectTool(section.index, index)
                            background: Rectangle {
                                radius: 14
                                color: tool.hovered || tool.down || tool.visualFocus ? Theme.field : "transparent"
                            }
                            Rectangle {
                                id: icon
                                x: 12
                                anchors.verticalCenter: parent.verticalCenter
                                width: 42
                                height: 42
                                radius: 12
                                color: Theme.tint
                                Icon {
                                    anchors.centerIn: parent
                                    name: tool.modelData.icon
                                    color: tool.modelData.destructive ? Theme.danger : Theme.accent
                                }
                            }
                            Column {
                                anchors { left: icon.right; leftMargin: 14; right: parent.right; rightMargin: tool.modelData.checked ? 40 : 12; verticalCenter: parent.verticalCenter }
                                spacing: 3
                                Text {
                                    width: parent.width
                                    text: tool.modelData.title
                                    textFormat: Text.PlainText
                                    elide: Text.ElideRight
                                    color: tool.modelData.destructive ? Theme.danger : Theme.text
                                    font { pixelSize: 17; weight: Font.DemiBold }
                                }
                                Text {
                                    visible: text
                                    width: parent.width
                                    text: tool.modelData.detail
                                    textFormat: Text.PlainText
                                    fontSizeMode: Text.HorizontalFit
                                    minimumPixelSize: 12
                                    elide: Text.ElideRight
                                    color: Theme.soft
                                    font.pixelSize: 14
                                }
                            }
                            Icon {
                                visible: tool.modelData.checked
                                name: "check"
                                color: Theme.accent
                                anchors { right: parent.right; rightMargin: 14; verticalCenter: parent.verticalCenter }
                            }
                        }
                    }
                }
            }
        }
    }
}
