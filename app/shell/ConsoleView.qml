import QtQuick
import Orvalis

// The newest diagnostics, in the lower corner.
Rectangle {
    objectName: "console"
    visible: DebugConsole.visible
    width: Math.min(620, (parent?.width ?? 0) - 24)
    height: 220
    radius: 12
    color: "#E0101216"
    clip: true
    PillButton {
        objectName: "console-options"
        z: 1
        anchors { right: parent.right; top: parent.top; margins: 8 }
        visible: DebugOptions.options.length > 0
        height: 32
        text: DebugOptions.visible ? "Hide Options" : "Options"
        ground: "#33FFFFFF"
        textColor: "white"
        onClicked: DebugOptions.visible = !DebugOptions.visible
    }
    Text {
        objectName: "console-text"
        anchors { left: parent.left; right: parent.right; bottom: parent.bottom; margins: 12 }
        text: DebugConsole.text
        textFormat: Text.PlainText
        wrapMode: Text.WrapAnywhere
        color: "#8CF0B0"
        font { family: "monospace"; pixelSize: 12 }
    }
}
