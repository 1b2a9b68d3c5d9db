import QtQuick
import Orvalis

Rectangle {
    required property UnsupportedDeviceScreen screen

    color: Theme.page
    Column {
        objectName: "unsupportedDeviceMessage"
        anchors.centerIn: parent
        width: Math.min(520, parent.width - 48)
        spacing: 16
        Text {
            width: parent.width
            text: "This Device Can't Scan"
            wrapMode: Text.Wrap
            horizontalAlignment: Text.AlignHCenter
            color: Theme.text
            font { pixelSize: Theme.compact ? 26 : 34; weight: Font.Bold }
        }
        Text {
            width: parent.width
            text: "Scanning needs a depth sensor that can reconstruct surfaces."
            wrapMode: Text.Wrap
            horizontalAlignment: Text.AlignHCenter
            color: Theme.soft
            font.pixelSize: 18
        }
    }
}
