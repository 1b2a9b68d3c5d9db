import QtQuick
import Orvalis

Column {
    id: page
    required property SurveyView screen
    readonly property var question: screen.question
    spacing: 18

    SurveyText { topPadding: 16; text: page.question.title ?? ""; size: 28; font.bold: true }
    Repeater {
        model: [["Name (optional)", "Name", "name"], ["Email Address", "Email Address", "emailAddress"],
                ["Company ( optional )", "Company", "company"], ["Comments ( optional )", "Comments / Feedback", "feedback"]]
        SurveyField {
            required property var modelData
            label: modelData[0]
            placeholder: modelData[1]
            field.objectName: modelData[2]
            text: page.question[modelData[2]] ?? ""
            onEdited: text => page.screen.setField(modelData[2], text)
        }
    }
}
