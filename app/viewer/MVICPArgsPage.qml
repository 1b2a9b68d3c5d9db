import QtQuick
import Orvalis

FormScreenView {
    id: page
    readonly property MVICPArgsView args: screen as MVICPArgsView
    leading: PillButton { objectName: "cancel"; text: "Cancel"; implicitHeight: 40; onClicked: page.args.cancel() }
    buttons: PillButton { objectName: "process"; text: "Process"; implicitHeight: 40; solid: true; onClicked: page.args.process() }
}
