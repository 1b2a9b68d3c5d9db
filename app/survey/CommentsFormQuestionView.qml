import QtQuick
import QtQuick.Controls
import Orvalis

Column {
    id: page
    required property SurveyView screen
    readonly property var question: screen.question
    spacing: 18

    SurveyText { topPadding: 12; text: page.question.title ?? ""; size: 28; font.bold: true }
    SurveyText { text: page.question.subtitle ?? ""; color: "#8C8C8C"; font.italic: true }
    SurveyField {
        label: "Email Address"
        placeholder: "Email Address"
        field { objectName: "emailAddress"; inputMethodHints: Qt.ImhEmailCharactersOnly | Qt.ImhNoPredictiveText }
        text: page.question.emailAddress ?? ""
        onEdited: text => page.screen.setField("emailAddress", text)
    }
    SurveyText { text: "Comments"; size: 16; font.bold: true; horizontalAlignment: Text.AlignLeft; bottomPadding: -12 }
    Rectangle {
        width: parent.width
        height: 140
        radius: 12
        border { width: comments.activeFocus ? 2 : 1; color: comments.activeFocus ? "#007AFF" : "#BFBFBF" }
        ScrollView {
            anchors.fill: parent
            TextArea {
                id: comments
                property bool offersDismiss: true
                objectName: "feedback"
                text: page.question.feedback ?? ""
                textFormat: TextEdit.PlainText
                wrapMode: TextEdit.Wrap
                color: "black"
                font.pixelSize: 16
                padding: 14
                selectByMouse: true
                background: null
                inputMethodHints: Qt.ImhNoPredictiveText
                Accessible.name: "Comments"
                KeyNavigation.priority: KeyNavigation.BeforeItem   // Tab leads on; nobody types one here
                KeyNavigation.tab: nextItemInFocusChain()
                onTextChanged: if (activeFocus) page.screen.setField("feedback", text)
            }
        }
    }
}
