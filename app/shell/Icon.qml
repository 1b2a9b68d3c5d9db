import QtQuick
import Orvalis

// A picture from the icon font, whose ligatures turn a name such as "gear" into its glyph.
Text {
    property string name
    property bool fill: false
    property int size: 22

    text: name === "x" ? "\ue4f6" : fill ? name + "-fill" : name   // one letter makes no ligature
    textFormat: Text.PlainText
    color: Theme.text
    font { family: fill ? "Phosphor-Fill" : "Phosphor"; pixelSize: size }
    horizontalAlignment: Text.AlignHCenter
    verticalAlignment: Text.AlignVCenter
}
