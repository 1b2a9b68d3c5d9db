import QtQuick

// A tap of a finger or a click. Use it in place of TapHandler, whose choice of buttons doesn't work with fingers: a finger passes
// for any button, and in some runs Qt 6.4 takes the button for still held after it, so that no further tap arrives.
TapHandler {
    signal clicked()
    signal rightClicked()

    acceptedButtons: Qt.NoButton   // all of them, and none is waited for
    onTapped: (eventPoint, button) => {
        if (button === Qt.RightButton) rightClicked()
        else if (button === Qt.LeftButton || button === Qt.NoButton) clicked()
    }
}
