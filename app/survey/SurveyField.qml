import QtQuick
import QtQuick.Controls
import Orvalis

// A line of free text with its label.
Column {
    id: group
    property string label
    property alias field: field
    property alias text: field.text
    property alias placeholder: field.placeholderText
    signal edited(string text)

    width: parent.width
    spacing: 6
    SurveyText { text: group.label; size: 16; font.bold: true; horizontalAlignment: Text.AlignLeft }
    InputField {
        id: field
        width: parent.width
        color: "black"
        ground: "white"
        placeholderTextColor: "#8C8C8C"
        Accessible.name: group.label
        inputMethodHints: Qt.ImhNoPredictiveText
        onTextEdited: group.edited(text)
        onAccepted: { focus = false; Qt.inputMethod.hide() }
        Rectangle {
            anchors.fill: parent
            radius: 12
            color: "transparent"
            border { width: field.activeFocus ? 2 : 1; color: field.activeFocus ? "#007AFF" : "#BFBFBF" }
        }
    }
}
