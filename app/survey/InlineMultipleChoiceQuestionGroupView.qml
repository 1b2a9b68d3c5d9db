import QtQuick
import Orvalis

Column {
    id: page
    required property SurveyView screen
    readonly property var rows: screen.question.rows ?? []
    spacing: 8

    SurveyText { topPadding: 12; text: page.screen.question.title ?? ""; size: 28; font.bold: true; bottomPadding: 4 }
    Repeater {
        model: page.rows.length
        Rectangle {
            id: row
            required property int index
            readonly property var content: page.rows[index] ?? {}
            readonly property var choices: content.choices ?? []
            readonly property bool answered: choices.some(choice => choice.selected)
            visible: !content.hidden
            width: page.width
            height: column.height + 20
            radius: 14
            border { width: 2; color: "#BFBFBF" }

            Column {
                id: column
                x: 10
                y: 10
                width: parent.width - 20
                spacing: 8
                SurveyText { text: row.content.title ?? ""; font.weight: Font.DemiBold; opacity: 0.8 }
                Flow {
                    id: cells
                    readonly property int perRow: Math.max(1, Math.min(row.choices.length, Math.floor((column.width + 8) / 108)))
                    anchors.horizontalCenter: parent.horizontalCenter
                    spacing: 8
                    width: perRow * cell + (perRow - 1) * 8
                    readonly property real cell: Math.min(150, (column.width - (perRow - 1) * 8) / perRow)
                    Repeater {
                        model: row.choices.length
                        SurveyButton {
                            id: button
                            required property int index
                            readonly property var choice: row.choices[index] ?? {}
                            readonly property color tone: ["#FF3B30", "#FF9500", "#34C759"][index] ?? "#8E8E93"
                            objectName: "cell-" + row.index + "-" + index
                            width: cells.cell
                            height: 44
                            text: choice.text ?? ""
                            opacity: down ? 0.7 : !row.answered || choice.selected ? 1 : 0.5
                            onClicked: page.screen.choose(index, row.index)
                            background: Rectangle {
                                radius: 12
                                color: Qt.tint("white", Qt.rgba(button.tone.r, button.tone.g, button.tone.b, button.choice.selected ? 0.25 : 0.1))
                                border { width: button.choice.selected || button.visualFocus ? 2 : 0; color: button.visualFocus ? "#007AFF" : button.tone }
                            }
                            contentItem: SurveyText {
                                text: button.text
                                size: 14
                                verticalAlignment: Text.AlignVCenter
                                opacity: button.choice.selected ? 1 : 0.65
                                font.weight: button.choice.selected ? Font.Bold : Font.DemiBold
                            }
                            horizontalPadding: 2
                        }
                    }
                }
            }
        }
    }
}
