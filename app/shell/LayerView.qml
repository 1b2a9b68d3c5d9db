import QtQuick
import QtQuick.Controls
import Orvalis

// Mirrors a layer's stack: models decide, views follow.
StackView {
    id: stack
    required property Layer stackLayer
    implicitHeight: currentItem?.implicitHeight ?? 0
    clip: true

    function url(screen) { return Qt.resolvedUrl(screen.view + ".qml") }
    function how(transition) { return Shell.motion > 0 ? transition : StackView.Immediate }
    Component.onCompleted: {
        for (const screen of stackLayer.screens())
            Shell.shows(screen, push(url(screen), { screen: screen }, StackView.Immediate))
    }
    Connections {
        target: stack.stackLayer
        function onPushed(screen) {
            Shell.shows(screen, stack.push(stack.url(screen), { screen: screen }, stack.how(StackView.PushTransition)))
        }
        function onPopped(depth) { stack.pop(stack.get(depth - 1), stack.how(StackView.PopTransition)) }
        function onReplaced(screen) {
            Shell.shows(screen, stack.replace(stack.currentItem, stack.url(screen), { screen: screen }, stack.how(StackView.ReplaceTransition)))
        }
    }

    component Slide: NumberAnimation { property: "x"; duration: Theme.ms(280); easing.type: Easing.OutCubic }
    pushEnter: Transition { Slide { from: stack.width; to: 0 } }
    pushExit: Transition { Slide { from: 0; to: -stack.width / 4 } }
    popEnter: Transition { Slide { from: -stack.width / 4; to: 0 } }
    popExit: Transition { Slide { from: 0; to: stack.width } }
    replaceEnter: Transition { NumberAnimation { property: "opacity"; from: 0; to: 1; duration: Theme.ms(200) } }
    replaceExit: Transition { NumberAnimation { property: "opacity"; from: 1; to: 0; duration: Theme.ms(200) } }
}
