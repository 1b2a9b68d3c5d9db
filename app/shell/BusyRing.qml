import QtQuick
import Orvalis

// Turns while something of unknown length goes on.
ProgressCircle {
    id: ring
    property int size: 34
    width: size
    height: size
    progress: 0.3
    ringWidth: 4
    ringColor: "white"
    ringBackgroundColor: "#50FFFFFF"
    RotationAnimator on rotation { running: ring.visible && Shell.motion > 0; from: 0; to: 360; duration: 900; loops: Animation.Infinite }
}
