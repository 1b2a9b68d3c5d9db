import QtQuick
import Orvalis

// The kinds of data that a scan holds.
Row {
    id: tags
    property var names: []
    readonly property var colours: ({ "TEXTURED": Theme.accent, "POINT CLOUD": Theme.good, "GPS": Theme.good, "SCANS": "#FF2D55", "TRUEDEPTH": "#7C6BF0" })
    spacing: 6
    Repeater {
        model: tags.names
        Rectangle {
            required property string modelData
            objectName: "tag-" + modelData
            width: label.implicitWidth + 16
            height: 22
            radius: 8
            color: Qt.alpha(tags.colours[modelData] ?? Theme.accent, Theme.dark ? 0.22 : 0.13)
            Text {
                id: label
                anchors.centerIn: parent
                text: parent.modelData
                textFormat: Text.PlainText
                color: tags.colours[parent.modelData] ?? Theme.accent
                font { pixelSize: 11; weight: Font.Bold }
            }
        }
    }
}
