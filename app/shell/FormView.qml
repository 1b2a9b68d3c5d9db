import QtQuick
import Orvalis

// The sections and rows of a Form, as high as they need.
Column {
    id: view
    required property Form form
    spacing: 22

    function rowOf(title, within) {
        for (let i = 0; i < within.children.length; ++i) {
            const item = within.children[i]
            const found = item.objectName === "row-" + title ? item : rowOf(title, item)
            if (found) return found
        }
        return null
    }

    Repeater {
        model: view.form.sections
        Column {
            id: section
            required property var modelData
            visible: modelData.rows.length === 0 || modelData.rows.some(row => row.shown)
            width: view.width
            spacing: 8
            Text {
                visible: text
                leftPadding: 16
                rightPadding: 16
                width: parent.width
                wrapMode: Text.Wrap
                text: section.modelData.header
                textFormat: Text.PlainText
                color: Theme.soft
                font { pixelSize: 14; weight: Font.DemiBold }
            }
            Rectangle {
                width: parent.width
                height: rows.height
                radius: 16
                color: Theme.card
                Column {
                    id: rows
                    width: parent.width
                    Repeater {
                        model: section.modelData.rows
                        FormRowView {
                            required property var modelData
                            required property int index
                            row: modelData
                            first: index === 0
                            width: rows.width
                        }
                    }
                }
            }
            Text {
                visible: text
                leftPadding: 16
                rightPadding: 16
                width: parent.width
                text: section.modelData.footer
                textFormat: Text.PlainText
                wrapMode: Text.Wrap
                color: Theme.soft
                font.pixelSize: 13
            }
        }
    }
}
