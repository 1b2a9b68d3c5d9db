import QtQuick
import QtQuick.Controls
import Orvalis

Page {
    id: page
    required property FormScreen screen
    title: screen.title
    implicitHeight: 64 + form.height + 32

    Flickable {
        id: flick
        objectName: "form"
        anchors.fill: parent
        contentHeight: form.height + 32
        clip: true
        boundsBehavior: Flickable.StopAtBounds
        ScrollBar.vertical: ScrollBar {}

        // The rows find their places only by and by.
        property bool seeks: page.screen.startsAt !== ""
        onContentHeightChanged: if (seeks) Qt.callLater(seek)
        Timer { interval: 300; running: flick.seeks; onTriggered: flick.seeks = false }
        function seek() {
            const row = form.rowOf(page.screen.startsAt, form)
            if (!row) return
            contentY = Math.max(0, Math.min(row.mapToItem(form, 0, 0).y - 60, contentHeight - height))
            row.takeFocus()
        }
        FormView {
            id: form
            x: (flick.width - width) / 2
            width: Math.min(640, flick.width - 2 * Theme.margin)
            form: page.screen.form
        }
    }
}
