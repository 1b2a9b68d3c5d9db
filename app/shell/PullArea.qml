import QtQuick

// Tells how far down a touch moves, and how it ends. It may itself move along.
MouseArea {
    property real from: 0
    property real began: 0
    signal pulled(real by)
    signal lifted(real by, real seconds)
    signal lost()                   // the system took the touch away

    function way(event) { return mapToItem(null, event.x, event.y).y - from }
    preventStealing: true
    onPressed: event => { from = mapToItem(null, event.x, event.y).y; began = Date.now() }
    onPositionChanged: event => { if (pressed) pulled(way(event)) }
    onReleased: event => lifted(way(event), (Date.now() - began) / 1000)
    onCanceled: lost()
}
