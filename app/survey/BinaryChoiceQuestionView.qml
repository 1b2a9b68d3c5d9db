import QtQuick
import Orvalis

Column {
    id: page
    required property SurveyView screen
    readonly property var choices: screen.question.choices ?? []

    SurveyText { text: page.screen.question.title ?? ""; size: 28; font.bold: true; padding: 16 }
    Row {
        anchors.horizontalCenter: parent.horizontalCenter
        topPadding: 40
        spacing: 12
        Repeater {
            model: Math.min(2, page.choices.length)
            SurveyButton {
                required property int index
                readonly property var choice: page.choices[index] ?? {}
                objectName: "answer-" + index
                text: choice.text ?? ""
                bgColor: choice.selected ? "#2FA84F" : "#8E8E93"
                radius: 26
                size: 28
                bold: index === 0
                verticalPadding: 20
                horizontalPadding: 40
                width: Math.min(implicitWidth, (page.width - 12) / 2)
                onClicked: page.screen.choose(index)
            }
        }
    }
}
