import QtQuick
import QtQuick.Dialogs

// Asks for a folder. In a file of its own, which is read only when somebody asks.
Item {
    id: chooser
    signal chosen(url folder)
    function open(folder) {
        dialog.currentFolder = folder
        dialog.open()
    }
    FolderDialog { id: dialog; title: "Save To"; onAccepted: chooser.chosen(selectedFolder) }
}
