import QtQuick
import Orvalis

Page {
    id: page
    required property VideoView screen
    title: "Tracks"

    VideoPicture {
        objectName: "video"
        anchors { fill: parent; bottomMargin: 84 }
        screen: page.screen
    }
    Row {
        anchors { horizontalCenter: parent.horizontalCenter; bottom: parent.bottom; bottomMargin: 16 }
        spacing: 16
        component Control: IconButton { width: 52; height: 52; ground: Theme.card; fill: true }
        Control { objectName: "backward"; symbol: "skip-back"; help: "One picture back"; onClicked: page.screen.step(-1) }
        Control {
            objectName: "play"
            symbol: page.screen.isPlaying ? "pause" : "play"
            help: page.screen.isPlaying ? "Pause" : "Play"
            onClicked: page.screen.togglePlay()
        }
        Control { objectName: "forward"; symbol: "skip-forward"; help: "One picture on"; onClicked: page.screen.step(1) }
    }
}
