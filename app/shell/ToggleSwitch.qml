import QtQuick
import QtQuick.Templates as T
import Orvalis

T.Switch {
    id: control
    implicitWidth: 52
    implicitHeight: 32
    opacity: enabled ? 1 : 0.4
    indicator: Rectangle {
        width: 52
        height: 32
        radius: 16
        color: control.checked ? Theme.accent : Theme.dark ? "#454B57" : Theme.field
        border { width: control.visualFocus ? 2 : 0; color: Theme.text }
        Rectangle {
            x: control.checked ? 23 : 3
            y: 3
            width: 26
            height: 26
            radius: 13
            color: "white"
            Behavior on x { NumberAnimation { duration: Theme.ms(150) } }
        }
    }
}
