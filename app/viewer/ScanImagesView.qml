import QtQuick
import QtQuick.Controls
import Orvalis

// A slideshow with a strip of small pictures below.
Page {
    id: page
    required property ScanImagesViewController screen
    title: screen.images.length ? (slides.currentIndex + 1) + " of " + screen.images.length : "No Images"
    Keys.onLeftPressed: slides.decrementCurrentIndex()      // wherever in the page the focus is
    Keys.onRightPressed: slides.incrementCurrentIndex()

    ListView {
        id: slides
        objectName: "slides"
        anchors { fill: parent; bottomMargin: 96 }
        model: page.screen.images
        orientation: ListView.Horizontal
        snapMode: ListView.SnapOneItem
        highlightRangeMode: ListView.StrictlyEnforceRange
        highlightMoveDuration: Theme.ms(220)
        cacheBuffer: width
        clip: true
        delegate: Item {
            required property string modelData
            width: slides.width
            height: slides.height
            Image {
                anchors { fill: parent; margins: Theme.margin }
                source: parent.modelData
                sourceSize: Qt.size(1920, 1440)
                fillMode: Image.PreserveAspectFit
                asynchronous: true
            }
        }
    }
    component Arrow: IconButton {
        anchors.verticalCenter: slides.verticalCenter
        ground: Theme.raised
        visible: !Theme.compact
    }
    Arrow { objectName: "previous"; symbol: "caret-left"; help: "Previous"; x: 16; enabled: slides.currentIndex > 0; onClicked: slides.decrementCurrentIndex() }
    Arrow {
        objectName: "next"
        symbol: "caret-right"
        help: "Next"
        x: parent.width - width - 16
        enabled: slides.currentIndex < slides.count - 1
        onClicked: slides.incrementCurrentIndex()
    }
    ListView {
        anchors { left: parent.left; right: parent.right; bottom: parent.bottom; bottomMargin: 16 }
        height: 72
        leftMargin: Theme.margin
        rightMargin: Theme.margin
        model: page.screen.images
        orientation: ListView.Horizontal
        spacing: 8
        currentIndex: slides.currentIndex
        highlightMoveDuration: Theme.ms(220)
        delegate: Rectangle {
            id: small
            required property string modelData
            required property int index
            width: 96
            height: 72
            color: Theme.field
            border { width: index === slides.currentIndex ? 3 : 0; color: Theme.accent }
            Image {
                anchors { fill: parent; margins: small.border.width }
                source: small.modelData
                sourceSize: Qt.size(192, 144)
                fillMode: Image.PreserveAspectCrop
                clip: true
                asynchronous: true
            }
            Tap { onClicked: slides.currentIndex = small.index }
        }
    }
}
