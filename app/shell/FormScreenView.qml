import QtQuick
import QtQuick.Controls
import Orvalis

Page {
    id: page
    required property FormScreen screen
    title: screen.title

    Flickable {
        id: flick
        objectName: "form"
        anchors.fill: parent
        contentHeight: form.height + 32
        clip: true
        boundsBehavior: Flickable.StopAtBounds
        ScrollBar.vertical: ScrollBar {}
        FormView {
            id: form
            x: (flick.width - width) / 2
            width: Math.min(640, flick.width - 2 * Theme.margin)
            form: page.screen.form
        }
    }
}
