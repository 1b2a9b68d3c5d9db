import QtQuick
import QtQuick.Controls
import QtQuick.Templates as T
import Orvalis

Page {
    id: page
    required property ExportListScreen screen
    title: screen.title

    buttons: IconButton {
        objectName: "choose-folder"
        visible: page.screen.choosesFolder
        symbol: "folder-open"
        help: "Choose where to save"
        ground: Theme.card
        onClicked: {
            chooser.active = true
            chooser.item.open(page.screen.folder())
        }
    }
    Loader { id: chooser; active: false; source: "FolderChooser.qml" }
    Connections { target: chooser.item; function onChosen(folder) { page.screen.saveTo(folder) } }

    Flickable {
        id: flick
        objectName: "form"
        anchors.fill: parent
        contentHeight: column.height + 32
        clip: true
        boundsBehavior: Flickable.StopAtBounds
        ScrollBar.vertical: ScrollBar {}
        Column {
            id: column
            x: (flick.width - width) / 2
            width: Math.min(640, flick.width - 2 * Theme.margin)
            spacing: 22
            FormView { width: parent.width; form: page.screen.form }
            Rectangle {
                width: parent.width
                height: cells.height
                radius: 16
                color: Theme.card
                Column {
                    id: cells
                    width: parent.width
                    Repeater {
                        model: page.screen.cells
                        ExportCell {
                            required property var modelData
                            required property int index
                            info: modelData
                            first: index === 0
                            width: cells.width
                            onClicked: page.screen.select(index)
                            onOptionsClicked: page.screen.showOptions(index)
                        }
                    }
                }
            }
        }
    }
}
