import QtQuick
import Orvalis

// A slider over the camera picture. Wide: its title and value below. On a phone: its value in a bubble above the handle.
Item {
    id: control
    property bool phone: false
    property string title
    property string valueText
    property string minSliderImage
    property string maxSliderImage
    property alias slider: slider
    property real bubbleTurn: 0

    implicitWidth: 210
    implicitHeight: phone ? 50 : 70
    opacity: enabled ? 1 : 0.6

    Icon { visible: control.minSliderImage; name: control.minSliderImage; color: "white"; size: 26; width: 32; height: parent.height }
    Icon { visible: control.maxSliderImage; name: control.maxSliderImage; color: "white"; size: 26; width: 32; height: parent.height; anchors.right: parent.right }
    ValueSlider {
        id: slider
        focusPolicy: Qt.TabFocus
        visible: control.phone || control.enabled
        x: control.minSliderImage ? 36 : 0
        width: control.width - x - (control.maxSliderImage ? 36 : 0)
        height: control.phone ? control.height : control.height / 2
        track: "#59FFFFFF"
    }
    Text {
        visible: !control.phone
        y: control.height / 2
        width: control.width * 0.65
        height: control.height / 2
        text: control.title
        textFormat: Text.PlainText
        color: "#E6E6E6"
        font.pixelSize: 20
        verticalAlignment: Text.AlignVCenter
        style: Text.Raised
        styleColor: "#80000000"
    }
    Text {
        objectName: "value-" + control.title
        visible: !control.phone
        x: control.width / 2
        y: control.height / 2
        width: control.width / 2
        height: control.height / 2
        text: control.valueText
        textFormat: Text.PlainText
        color: "white"
        font { pixelSize: 20; weight: Font.DemiBold }
        horizontalAlignment: Text.AlignRight
        verticalAlignment: Text.AlignVCenter
        style: Text.Raised
        styleColor: "#80000000"
    }
    Rectangle {
        visible: control.phone
        width: 90
        height: 30
        radius: 12
        x: Math.max(30, Math.min(control.width - 30, control.width * slider.visualPosition)) - width / 2
        y: -45 + 13 - height / 2
        rotation: control.bubbleTurn
        color: Theme.accent
        Text {
            anchors.centerIn: parent
            text: control.valueText
            textFormat: Text.PlainText
            color: "white"
            font { pixelSize: 20; weight: Font.DemiBold }
        }
    }
}
