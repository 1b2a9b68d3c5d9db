import QtQuick
import QtQuick.Controls
import QtQuick.Templates as T
import Orvalis

Item {
    id: view
    required property FormRow row
    property bool first: false
    readonly property bool pressable: row.kind === FormRow.Button || row.kind === FormRow.Link
    readonly property bool wide: row.kind === FormRow.Area || Theme.compact && (row.kind === FormRow.Slider || row.kind === FormRow.Choice && row.options.length > 2)

    readonly property int below: row.title ? 42 : 12   // where a wide control begins
    readonly property string name: row.title.replace(/: +[0-9.]+$/, "")   // without the value
    readonly property bool centred: row.symbol !== ""
    objectName: "row-" + row.title
    height: wide ? below + control.height + 12 : subtitle.visible ? subtitle.y + subtitle.height + 11 : 56
    visible: row.shown
    opacity: row.enabled ? 1 : 0.4
    enabled: row.enabled

    function takeFocus() { control.item?.forceActiveFocus() }

    Rectangle { visible: !view.first; x: 16; width: parent.width - 16; height: 1; color: Theme.line }
    T.AbstractButton {
        id: button
        visible: view.pressable
        objectName: "press-" + view.row.title
        anchors.fill: parent
        onClicked: view.row.press()
        Accessible.name: view.row.title
        background: Rectangle {
            radius: 16
            color: button.hovered || button.down ? Theme.field : "transparent"
            border { width: button.visualFocus ? 2 : 0; color: Theme.accent }
        }
    }
    Icon {
        visible: view.centred
        x: (view.width - title.implicitWidth - 28) / 2
        height: parent.height
        name: view.row.symbol
        size: 20
        color: title.color
    }
    Text {
        id: title
        x: view.centred ? (view.width - implicitWidth + 28) / 2 : 16
        height: view.wide || subtitle.visible ? 44 : parent.height
        width: view.wide || view.pressable ? parent.width - 32 : parent.width - control.width - 44
        text: view.row.title
        textFormat: Text.PlainText
        elide: Text.ElideRight
        wrapMode: Text.Wrap
        maximumLineCount: view.wide || subtitle.visible ? 1 : 2
        verticalAlignment: Text.AlignVCenter
        color: view.row.tint.valid ? view.row.tint : view.row.destructive ? Theme.danger : view.row.affirmative ? Theme.good : view.row.kind === FormRow.Button ? Theme.accent : Theme.text
        font { pixelSize: 16; weight: Font.Medium }
    }
    Text {
        id: subtitle
        visible: (view.pressable || view.row.kind === FormRow.Stepper) && text
        x: 16
        y: 36
        width: parent.width - (view.pressable ? 60 : control.width + 44)
        text: view.row.detail
        textFormat: Text.PlainText
        elide: view.pressable ? Text.ElideRight : Text.ElideNone
        wrapMode: view.pressable ? Text.NoWrap : Text.Wrap
        color: Theme.soft
        font { pixelSize: 14; italic: !view.pressable }
    }
    Loader {
        id: control
        x: view.wide ? 16 : view.width - width - 16
        y: view.wide ? view.below : (view.height - height) / 2
        width: view.wide ? view.width - 32 : implicitWidth
        sourceComponent: [toggle, choice, stepper, slider, field, area, null, link, label][view.row.kind]
    }

    Component {
        id: toggle
        ToggleSwitch {
            objectName: "switch-" + view.row.title
            checked: view.row.value
            onToggled: {
                view.row.value = checked
                checked = Qt.binding(() => view.row.value)   // the model may have refused
            }
        }
    }
    Component {
        id: choice
        Segmented {
            names: view.row.options
            current: view.row.value
            onPicked: index => view.row.value = index
        }
    }
    Component {
        id: stepper
        Row {
            spacing: 6
            Text {
                objectName: "value-" + view.row.title
                visible: text
                text: view.row.valueText
                textFormat: Text.PlainText
                width: 40
                height: 40
                horizontalAlignment: Text.AlignHCenter
                verticalAlignment: Text.AlignVCenter
                color: Theme.text
                font { pixelSize: 17; weight: Font.DemiBold }
            }
            IconButton {
                objectName: "less-" + view.name
                symbol: "minus"
                ground: Theme.field
                width: 40
                height: 40
                enabled: view.row.value > view.row.least
                onClicked: view.row.value = view.row.value - view.row.step
            }
            IconButton {
                objectName: "more-" + view.name
                symbol: "plus"
                ground: Theme.field
                width: 40
                height: 40
                enabled: view.row.value < view.row.most
                onClicked: view.row.value = view.row.value + view.row.step
            }
        }
    }
    Component {
        id: slider
        Row {
            spacing: 10
            ValueSlider {
                objectName: "slider-" + view.row.title
                width: view.wide ? view.width - 32 - 90 : 220
                from: view.row.least
                to: view.row.most
                stepSize: view.row.step
                value: view.row.value
                onMoved: view.row.value = value
            }
            Text {
                width: 80
                height: 32
                text: view.row.valueText
                textFormat: Text.PlainText
                horizontalAlignment: Text.AlignRight
                verticalAlignment: Text.AlignVCenter
                color: Theme.soft
                font.pixelSize: 15
            }
        }
    }
    Component {
        id: field
        InputField {
            objectName: "input-" + view.row.title
            implicitWidth: Math.min(280, Math.max(view.width * 0.5, view.width - title.implicitWidth - 48))
            implicitHeight: 40
            text: view.row.value
            placeholderText: view.row.detail
            echoMode: view.row.secret ? TextInput.Password : TextInput.Normal
            inputMethodHints: view.row.digits ? Qt.ImhDigitsOnly : Qt.ImhNone
            onTextEdited: view.row.value = text
        }
    }
    Component {
        id: area
        TextArea {
            objectName: "input-" + view.row.title
            implicitHeight: Math.max(110, contentHeight + 24)
            text: view.row.value
            placeholderText: view.row.detail
            placeholderTextColor: Theme.soft
            wrapMode: TextEdit.Wrap
            color: Theme.text
            font.pixelSize: 16
            selectByMouse: true
            selectionColor: Theme.accent
            selectedTextColor: "white"
            background: Rectangle { radius: 12; color: Theme.field }
            onTextChanged: if (text !== view.row.value) view.row.value = text
        }
    }
    Component { id: link; Icon { name: "caret-right"; size: 18; color: Theme.soft } }
    Component {
        id: label
        Text {
            objectName: "value-" + view.row.title
            text: view.row.valueText
            textFormat: Text.PlainText
            color: Theme.soft
            font.pixelSize: 16
            width: Math.min(implicitWidth, view.width * 0.6)
            elide: Text.ElideMiddle
        }
    }
}
