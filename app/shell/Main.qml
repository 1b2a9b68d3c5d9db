import QtQuick
import QtQuick.Controls
import Orvalis

ApplicationWindow {
    id: window
    visible: true
    title: "Orvalis"
    color: Theme.page
    minimumWidth: 320
    minimumHeight: 420
    onClosing: event => event.accepted = Shell.mayQuit()

    Binding { target: Theme; property: "compact"; value: window.width < 640 }

    LayerView {
        anchors.fill: parent
        stackLayer: Shell.layers()[0]
    }
    Component { id: presentation; PresentedLayer {} }
    Connections {
        target: Shell
        function onPresented(layer) { presentation.createObject(window, { layer: layer }).open() }
    }
    Component.onCompleted: {
        for (const layer of Shell.layers().slice(1)) presentation.createObject(window, { layer: layer }).open()
    }
    Loader { id: files; active: false; source: "FileChooserView.qml" }
    Connections {
        target: FileChooser
        function onAsked(title, folder, filter) {
            files.active = true
            files.item.open(title, folder, filter)
        }
    }
    Shortcut { sequences: [StandardKey.Back, StandardKey.Cancel]; onActivated: Shell.back() }
    Shortcut { sequence: StandardKey.Quit; onActivated: window.close() }
    Overlays {}
}
