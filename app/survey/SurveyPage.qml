import QtQuick
import QtQuick.Controls
import Orvalis

// Always light, whatever the program's style is.
Rectangle {
    id: page
    required property SurveyView screen
    readonly property bool narrow: width < 640
    readonly property real keyboard: Qt.inputMethod.visible ? Qt.inputMethod.keyboardRectangle.height : 0
    color: "white"

    Loader {
        anchors { fill: parent; bottomMargin: page.keyboard }
        sourceComponent: [intro, taking, thanks][page.screen.surveyState]
    }

    // Everything in the middle, to be scrolled in a low window.
    component Centred: Flickable {
        id: centred
        default property alias content: column.data
        contentHeight: column.height + 48
        boundsBehavior: Flickable.StopAtBounds
        ScrollBar.vertical: ScrollBar {}
        Column {
            id: column
            width: Math.min(560, centred.width - 40)
            x: (centred.width - width) / 2
            y: Math.max(24, (centred.height - height) / 2)
            spacing: 24
        }
    }

    Component {
        id: intro
        Centred {
            Row {
                anchors.horizontalCenter: parent.horizontalCenter
                Text { text: "👋"; anchors.bottom: parent.bottom; font { family: "Noto Color Emoji"; pixelSize: 80 } }
                Text { text: "😀"; font { family: "Noto Color Emoji"; pixelSize: 100 } }
            }
            SurveyText { text: "Help us out?"; size: page.narrow ? 38 : 45 }
            SurveyText { text: "We could use your help and ideas to make \nOrvalis better for everyone!"; size: page.narrow ? 22 : 28 }
            SurveyText { text: "Please take this short survey, it would mean a lot!"; size: page.narrow ? 18 : 22 }
            Row {
                anchors.horizontalCenter: parent.horizontalCenter
                spacing: 14
                SurveyButton { objectName: "remind"; text: "Remind Me"; verticalPadding: 15; bgColor: "#E5E5EA"; textColor: "#55555A"; onClicked: page.screen.remindLater() }
                SurveyButton { objectName: "take"; text: "Take Survey"; verticalPadding: 15; onClicked: page.screen.takeSurvey() }
            }
            SurveyButton {
                objectName: "decline"
                anchors.horizontalCenter: parent.horizontalCenter
                text: "No Thanks"
                bold: false
                bgColor: "transparent"
                textColor: "#007AFF"
                onClicked: page.screen.decline()
            }
        }
    }

    Component {
        id: taking
        Item {
            SurveyText { id: header; objectName: "header"; topPadding: 14; bottomPadding: 10; text: page.screen.header; size: 17; font.bold: true }
            Rectangle { id: line; anchors.top: header.bottom; width: parent.width; height: 1; color: "#D1D1D6" }
            Flickable {
                id: flick
                objectName: "questions"
                anchors { top: line.bottom; bottom: footer.top }
                width: parent.width
                contentHeight: question.height + 32
                clip: true
                boundsBehavior: Flickable.StopAtBounds
                ScrollBar.vertical: ScrollBar {}

                function reveal(item) {
                    const at = item.mapToItem(contentItem, 0, 0).y
                    if (at < contentY) contentY = Math.max(0, at - 20)
                    else if (at + item.height > contentY + height) contentY = at + item.height + 20 - height
                }
                readonly property Item focused: page.Window.activeFocusItem
                onFocusedChanged: {
                    for (let item = focused; item; item = item.parent) if (item === question) return reveal(focused)
                }

                // Each question gets a page of its own, also when the next one is of the same kind.
                Loader {
                    id: question
                    readonly property int current: page.screen.currentQuestion
                    x: (flick.width - width) / 2
                    width: Math.min(620, flick.width - (page.narrow ? 32 : 70))
                    function renew() {
                        flick.contentY = 0
                        setSource(page.screen.question.kind + ".qml", { screen: page.screen })
                    }
                    onCurrentChanged: renew()
                    Component.onCompleted: renew()
                    Connections { target: question.item; ignoreUnknownSignals: true; function onReveal(item) { flick.reveal(item) } }
                }
            }
            // Grows while the next question is about to come by itself.
            Rectangle {
                id: advancing
                anchors { top: line.top; horizontalCenter: parent.horizontalCenter }
                height: 3
                color: "#007AFF"
                NumberAnimation on width { id: grow; running: false; from: 0; to: page.width; duration: Theme.ms(510); easing.type: Easing.InOutQuad }
                Connections {
                    target: page.screen
                    function onAdvancing(on) { grow.stop(); advancing.width = 0; if (on) grow.start() }
                }
            }
            Rectangle {
                id: footer
                anchors.bottom: parent.bottom
                width: parent.width
                height: 70
                color: "#F2F2F7"
                SurveyButton {
                    objectName: "previous"
                    anchors { left: parent.left; leftMargin: 22; verticalCenter: parent.verticalCenter }
                    text: "Previous"
                    bgColor: "#E5E5EA"
                    textColor: "#55555A"
                    onClicked: page.screen.previousQuestion()
                }
                SurveyButton {
                    objectName: "next"
                    anchors { right: parent.right; rightMargin: 22; verticalCenter: parent.verticalCenter }
                    text: "Next"
                    onClicked: page.screen.nextQuestion()
                }
            }
        }
    }

    Component {
        id: thanks
        Centred {
            Text { anchors.horizontalCenter: parent.horizontalCenter; text: "👍"; font { family: "Noto Color Emoji"; pixelSize: 120 } }
            SurveyText { text: "Thanks!"; size: 45 }
            SurveyText { text: "We really appreciate your help in making Orvalis even better!"; size: page.narrow ? 22 : 28 }
            BusyIndicator { anchors.horizontalCenter: parent.horizontalCenter; opacity: page.screen.processing ? 1 : 0; running: page.screen.processing }
            SurveyButton { objectName: "submit"; anchors.horizontalCenter: parent.horizontalCenter; text: "Submit Survey"; onClicked: page.screen.submit() }
            SurveyButton {
                objectName: "retake"
                anchors.horizontalCenter: parent.horizontalCenter
                text: "Retake Survey"
                bold: false
                bgColor: "transparent"
                textColor: "#007AFF"
                onClicked: page.screen.retakeSurvey()
            }
        }
    }

    // Over a touch keyboard, for text that the return key doesn't end.
    Rectangle {
        visible: page.keyboard > 0 && Boolean(page.Window.activeFocusItem?.offersDismiss)
        y: page.height - page.keyboard - height
        width: parent.width
        height: 44
        color: "#F2F2F7"
        SurveyButton { anchors.right: parent.right; text: "Dismiss"; bgColor: "transparent"; textColor: "#007AFF"; onClicked: { page.forceActiveFocus(); Qt.inputMethod.hide() } }
    }
}
