import QtQuick
import Orvalis

// A ring that fills clockwise from the top.
Canvas {
    id: ring
    property real progress: 0       // 0 to 1
    property real angleOffset: 0    // radians
    property real ringWidth: 4
    property color ringColor: Theme.accent
    property color ringBackgroundColor: Theme.field
    implicitWidth: 64
    implicitHeight: 64
    onProgressChanged: requestPaint()
    onAngleOffsetChanged: requestPaint()
    onRingColorChanged: requestPaint()
    onRingBackgroundColorChanged: requestPaint()
    onPaint: {
        const context = getContext("2d"), radius = Math.min(width, height) / 2 - ringWidth * 0.55
        const arc = (from, to, color) => {
            context.beginPath()
            context.arc(width / 2, height / 2, radius, from, to)
            context.strokeStyle = color
            context.stroke()
        }
        context.reset()
        context.lineWidth = ringWidth * 1.1
        arc(0, 2 * Math.PI, ringBackgroundColor)
        if (progress > 0) arc(angleOffset - Math.PI / 2, angleOffset - Math.PI / 2 + Math.min(1, progress) * 2 * Math.PI, ringColor)
    }
}
