import QtQuick
import Orvalis

FormScreenView {
    id: page
    leading: PillButton { objectName: "cancel"; text: "Cancel"; implicitHeight: 40; onClicked: page.screen.cancel() }
    buttons: PillButton { objectName: "process"; text: "Process"; implicitHeight: 40; solid: true; onClicked: page.screen.process() }
}
