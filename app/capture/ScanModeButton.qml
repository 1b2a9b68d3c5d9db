import QtQuick
import Orvalis

// The capture modes one below the other, with a bright pill behind the chosen one.
Rectangle {
    id: picker
    property var modes: []          // {mode, title}
    property int mode: -1
    property int fontSize: 18
    readonly property int chosen: modes.findIndex(one => one.mode === mode)
    signal scanModeSelected(int mode)

    implicitHeight: 40 * modes.length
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
        height: 28
        y: (picker.chosen + 0.5) * picker.height / Math.max(1, picker.modes.length) - height / 2
        radius: 12
        color: picker.enabled ? Theme.bright : "#C9CBD0"
        Behavior on y { NumberAnimation { duration: Theme.ms(250); easing.type: Easing.OutCubic } }
    }
    Column {
        anchors.fill: parent
        Repeater {
            model: picker.modes
            Text {
                required property int index
                required property var modelData
                objectName: "mode-" + modelData.title.trim()
                width: picker.width
                height: picker.height / picker.modes.length
                text: modelData.title
                textFormat: Text.PlainText
                color: index === picker.chosen ? "black" : "white"
                Behavior on color { ColorAnimation { duration: Theme.ms(150) } }
                font { pixelSize: picker.fontSize; weight: Font.Medium }
                fontSizeMode: Text.HorizontalFit
                leftPadding: 10
                rightPadding: 10
                horizontalAlignment: Text.AlignHCenter
                verticalAlignment: Text.AlignVCenter
                TapHandler { onTapped: picker.scanModeSelected(modelData.mode) }
            }
        }
    }
}
