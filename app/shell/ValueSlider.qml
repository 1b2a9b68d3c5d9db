import QtQuick
import QtQuick.Templates as T
import Orvalis

T.Slider {
    id: control
    property color track: Theme.field
    implicitWidth: 220
    implicitHeight: 32
    opacity: enabled ? 1 : 0.4
    background: Rectangle {
        x: 13
        y: (control.height - height) / 2
        width: control.width - 26
        height: 6
        radius: 3
        color: control.track
        Rectangle {
            width: control.visualPosition * parent.width
            height: 6
            radius: 3
            color: Theme.accent
        }
    }
    handle: Rectangle {
        x: control.visualPosition * (control.width - 26)
        y: (control.height - height) / 2
        width: 26
        height: 26
        radius: 13
        color: "white"
        border { width: control.visualFocus ? 2 : 1; color: control.visualFocus ? Theme.accent : "#30000000" }
    }
}
