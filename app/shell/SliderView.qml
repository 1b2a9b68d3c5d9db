import QtQuick
import Orvalis

// A titled slider in one row: title 33 %, slider 43 %, value 19 % of the width.
Item {
    id: row
    property string title
    property string valueText
    property alias slider: slider

    implicitHeight: 38
    Text {
        width: row.width * 0.33
        height: 38
        text: row.title
        textFormat: Text.PlainText
        color: Theme.text
        font.pixelSize: Theme.compact ? 15 : 17
        elide: Text.ElideRight
        verticalAlignment: Text.AlignVCenter
    }
    ValueSlider {
        id: slider
        x: row.width * 0.33
        width: row.width * 0.43
        height: 38
    }
    Text {
        x: row.width * 0.81
        width: row.width * 0.19
        height: 38
        text: row.valueText
        textFormat: Text.PlainText
        color: Theme.text
        font { pixelSize: Theme.compact ? 15 : 17; weight: Font.DemiBold }
        horizontalAlignment: Text.AlignRight
        verticalAlignment: Text.AlignVCenter
    }
}
