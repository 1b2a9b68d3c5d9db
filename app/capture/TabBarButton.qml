import QtQuick
import QtQuick.Templates as T
import Orvalis

// A tab of the phone's settings: its icon, and while it is open its caption.
T.AbstractButton {
    id: tab
    property string symbol
    property bool selected: false
    property color normalColor: "#E6E6E6"
    property color selectedColor: "#5C9BFF"
    property real turn: 0
    readonly property color current: selected ? selectedColor : normalColor

    focusPolicy: Qt.TabFocus
    implicitWidth: 86
    implicitHeight: 86
    Accessible.name: text
    background: Rectangle {
        anchors.centerIn: parent
        width: 52
        height: 52
        radius: 26
        visible: tab.hovered || tab.visualFocus
        color: "#26FFFFFF"
        border { width: tab.visualFocus ? 2 : 0; color: "white" }
    }
    contentItem: Item {
        rotation: tab.turn
        Behavior on rotation { NumberAnimation { duration: Theme.ms(200) } }
        Icon {
            anchors.centerIn: parent
            anchors.verticalCenterOffset: -10
            name: tab.symbol
            fill: tab.selected
            size: 32
            color: tab.current
            style: Text.Raised
            styleColor: "#A0000000"
        }
        Text {
            visible: tab.selected
            anchors { horizontalCenter: parent.horizontalCenter; bottom: parent.bottom; bottomMargin: 10 }
            text: tab.text
            textFormat: Text.PlainText
            color: tab.current
            font { pixelSize: 12; weight: Font.Medium }
            style: Text.Raised
            styleColor: "#A0000000"
        }
    }
}
