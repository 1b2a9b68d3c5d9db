import QtQuick
import Orvalis

// The capture modes one below the other, with a bright pill behind the chosen one.
Rectangle {
    id: picker
    property var modes: []          // {mode, title, help}
    property int mode: -1
    property int fontSize: 18
    property bool explains: false   // what each is for, below its name
    readonly property int chosen: modes.findIndex(one => one.mode === mode)
    signal scanModeSelected(int mode)

    implicitHeight: (explains ? 62 : 40) * modes.length
    radius: 16
    color: "#73101318"
    opacity: enabled ? 1 : 0.9
    activeFocusOnTab: true
    border { width: activeFocus ? 2 : 0; color: "white" }
    Keys.onUpPressed: if (chosen > 0) scanModeSelected(modes[chosen - 1].mode)
    Keys.onDownPressed: if (chosen < modes.length - 1) scanModeSelected(modes[chosen + 1].mode)

    Rectangle {
        visible: picker.chosen >= 0
        x: 6
        width: parent.width - 12
        height: picker.height / Math.max(1, picker.modes.length) - (picker.explains ? 8 : 12)
        y: (picker.chosen + 0.5) * picker.height / Math.max(1, picker.modes.length) - height / 2
        radius: 12
        color: picker.enabled ? Theme.bright : "#C9CBD0"
        Behavior on y { NumberAnimation { duration: Theme.ms(250); easing.type: Easing.OutCubic } }
    }
    Column {
        anchors.fill: parent
        Repeater {
            model: picker.modes
            Item {
                id: entry
                required property int index
                required property var modelData
                readonly property color ink: index === picker.chosen ? "black" : "white"
                objectName: "mode-" + modelData.title.trim()
                width: picker.width
                height: picker.height / picker.modes.length
                Accessible.name: modelData.title
                Accessible.description: modelData.help
                Column {
                    anchors.centerIn: parent
                    width: parent.width - 20
                    Text {
                        width: parent.width
                        text: entry.modelData.title
                        textFormat: Text.PlainText
                        color: entry.ink
                        Behavior on color { ColorAnimation { duration: Theme.ms(150) } }
                        font { pixelSize: picker.fontSize; weight: Font.Medium }
                        fontSizeMode: Text.HorizontalFit
                        horizontalAlignment: Text.AlignHCenter
                    }
                    Text {
                        visible: picker.explains
                        width: parent.width
                        text: entry.modelData.help
                        wrapMode: Text.Wrap
                        color: entry.ink
                        font.pixelSize: 11
                        horizontalAlignment: Text.AlignHCenter
                    }
                }
                Tap { onClicked: picker.scanModeSelected(modelData.mode) }
            }
        }
    }
}
