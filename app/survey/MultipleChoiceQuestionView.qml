import QtQuick
import Orvalis

Column {
    id: page
    required property SurveyView screen
    readonly property var choices: screen.question.choices ?? []
    signal reveal(Item item)     // asks to be scrolled into view
    spacing: 8

    SurveyText { topPadding: 14; text: page.screen.question.title ?? ""; size: 28; font.bold: true }
    SurveyText { visible: page.screen.question.several ?? false; text: "Pick as many as you want"; color: "#6E6E73"; font.italic: true; bottomPadding: 6 }
    Repeater {
        model: page.choices.length
        Column {
            id: row
            required property int index
            readonly property var choice: page.choices[index] ?? {}
            width: page.width

            SurveyButton {
                id: button
                objectName: "choice-" + row.index
                z: 1
                width: parent.width
                height: Math.max(implicitHeight, words.height + 16)
                text: row.choice.text ?? ""
                Accessible.role: Accessible.CheckBox
                Accessible.checked: row.choice.selected ?? false
                onClicked: page.screen.choose(row.index)
                background: Rectangle {
                    radius: 28
                    color: "white"
                    border { width: button.visualFocus ? 4 : 2; color: row.choice.selected ? "#34C759" : button.visualFocus ? "#007AFF" : "#D1D1D6" }
                }
                contentItem: Row {
                    spacing: 14
                    padding: 9
                    Rectangle {
                        width: 30
                        height: 30
                        radius: 15
                        anchors.verticalCenter: parent.verticalCenter
                        color: row.choice.selected ? "#34C759" : "#BFBFBF"
                        Icon { anchors.centerIn: parent; visible: row.choice.selected ?? false; name: "check"; color: "white"; size: 20 }
                    }
                    SurveyText {
                        id: words
                        anchors.verticalCenter: parent.verticalCenter
                        width: button.width - 90
                        horizontalAlignment: Text.AlignLeft
                        text: button.text
                        font.bold: row.choice.selected ?? false
                    }
                }
            }
            // Comes out from under the row.
            Rectangle {
                readonly property bool shown: Boolean(row.choice.custom && row.choice.selected)
                visible: shown
                width: parent.width
                height: shown ? 68 : 0
                color: "transparent"
                Rectangle { y: -26; width: parent.width; height: parent.height + 22; radius: 14; color: "#D9D9D9"; border { width: 2; color: "#BFBFBF" } }
                InputField {
                    id: field
                    objectName: "custom-" + row.index
                    anchors { fill: parent; leftMargin: 12; rightMargin: 12; topMargin: 8; bottomMargin: 14 }
                    placeholderText: "Tap to Edit!"
                    text: row.choice.customText ?? ""
                    color: "#3A3A3C"
                    placeholderTextColor: "#6E6E73"
                    ground: "transparent"
                    inputMethodHints: Qt.ImhNoPredictiveText
                    onTextEdited: page.screen.setCustomText(row.index, text)
                    onAccepted: { focus = false; Qt.inputMethod.hide() }
                    onVisibleChanged: if (visible) later.restart()
                    Timer { id: later; interval: Theme.ms(100); onTriggered: page.reveal(field) }
                }
            }
        }
    }
}
