import QtQuick
import QtQuick.Templates as T
import Orvalis

// A small cube with one face marked, or with an arrow around it to turn it.
T.AbstractButton {
    id: button
    property int face        // front, back, right, left, top, bottom; 6: turn
    property bool selected: false

    focusPolicy: Qt.TabFocus      // the keys stay with the wheel
    implicitWidth: 44
    implicitHeight: 44
    Accessible.name: text
    background: Rectangle {
        radius: 8
        color: button.selected ? Theme.tint : button.hovered ? Theme.field : "transparent"
        border { width: button.selected || button.visualFocus ? 2 : 0; color: Theme.accent }
    }
    contentItem: Canvas {
        readonly property color line: Theme.text
        readonly property color mark: Theme.accent
        onLineChanged: requestPaint()
        onPaint: {
            const context = getContext("2d")
            context.reset()
            // Seen from the front, the right and above.
            const near = [[9, 17], [27, 17], [27, 35], [9, 35]], far = near.map(([x, y]) => [x + 8, y - 8])
            const outline = points => {
                context.beginPath()
                points.forEach(([x, y], i) => i ? context.lineTo(x, y) : context.moveTo(x, y))
                context.closePath()
            }
            const faces = [near, far, [near[1], far[1], far[2], near[2]], [near[0], far[0], far[3], near[3]],
                           [near[0], near[1], far[1], far[0]], [near[3], near[2], far[2], far[3]]]
            context.lineWidth = 1
            context.strokeStyle = line
            if (button.face < 6) {
                outline(faces[button.face])
                context.fillStyle = mark
                context.fill()
            }
            context.globalAlpha = 0.35
            for (const hidden of [1, 3, 5]) outline(faces[hidden]), context.stroke()
            context.globalAlpha = 1
            for (const seen of [0, 2, 4]) outline(faces[seen]), context.stroke()
            if (button.face === 6) {
                context.strokeStyle = context.fillStyle = mark
                context.lineWidth = 2.5
                context.beginPath()
                context.ellipse(3, 18, 38, 14)
                context.stroke()
                outline([[17, 26], [26, 32], [17, 38]])
                context.fill()
            }
        }
    }
}
