import QtQuick
import QtQuick.Dialogs
import Orvalis

// Read only when somebody asks for a file.
Item {
    function open(title, folder, filter) {
        dialog.title = title
        dialog.currentFolder = folder
        dialog.nameFilters = [filter]
        dialog.open()
    }
    FileDialog { id: dialog; onAccepted: FileChooser.answer(selectedFile) }
}
