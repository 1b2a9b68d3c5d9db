import QtQuick

// Text of a survey, which may come from outside: always plain.
Text {
    property int size: 20
    width: parent.width
    textFormat: Text.PlainText
    wrapMode: Text.Wrap
    horizontalAlignment: Text.AlignHCenter
    color: "black"
    font.pixelSize: size
}
