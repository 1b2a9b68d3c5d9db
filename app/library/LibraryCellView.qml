import QtQuick
import Orvalis

// One scan or project of a library.
SwipeRow {
    id: cell
    required property var value
    property LibraryScreen screen
    property bool highlighted: false
    readonly property bool selecting: screen.selecting

    objectName: screen.noun + "-" + value.title
    height: Math.max(Theme.compact ? 108 : 112, words.height + 20)
    swipeable: !selecting
    ground: value.selected ? Theme.tint : Theme.card
    actions: [{ name: "Delete", symbol: "trash", colour: Theme.danger, run: () => cell.screen.confirmDelete(cell.value.id) }]
    onTapped: screen.tap(value.id)
    onHeld: position => screen.showActions(value.id, position)
    Component.onCompleted: screen.showSize(value.id)
    onValueChanged: if (!value.size) screen.showSize(value.id)

    Rectangle {
        anchors.fill: parent
        radius: 18
        color: "transparent"
        border { width: cell.highlighted ? 2 : 0; color: Theme.accent }
    }
    Icon {
        name: cell.value.selected ? "check-circle" : "circle"
        fill: cell.value.selected
        size: 26
        height: parent.height
        color: cell.value.selected ? Theme.accent : Theme.soft
        x: cell.selecting ? 16 : -10
        opacity: cell.selecting ? 1 : 0
        Behavior on x { NumberAnimation { duration: Theme.ms(180); easing.type: Easing.OutCubic } }
    }
    Image {
        id: thumbnail
        x: cell.selecting ? 56 : 10
        y: (parent.height - height) / 2
        width: cell.width < 340 ? 80 : Theme.compact ? 104 : 122
        height: Theme.compact ? 88 : 92
        sourceSize: Qt.size(width * 2, height * 2)
        source: cell.value.thumbnail
        Behavior on x { NumberAnimation { duration: Theme.ms(180); easing.type: Easing.OutCubic } }
    }
    Column {
        id: words
        anchors { left: thumbnail.right; leftMargin: 16; right: Theme.compact ? parent.right : buttons.left; rightMargin: 12; verticalCenter: parent.verticalCenter }
        spacing: 5
        Text {
            width: parent.width - (Theme.compact && buttons.visible ? buttons.width - 8 : 0)
            elide: Text.ElideRight
            wrapMode: Text.Wrap
            maximumLineCount: Theme.compact ? 2 : 1
            text: cell.value.title
            textFormat: Text.PlainText
            color: Theme.text
            font { pixelSize: Theme.compact ? 17 : 19; weight: Font.DemiBold }
        }
        Text {
            width: parent.width
            elide: Text.ElideRight
            visible: cell.value.date !== cell.value.title
            text: cell.value.date + (cell.value.path && !Theme.compact ? " · " + cell.value.path : "")
            textFormat: Text.PlainText
            color: Theme.soft
            font.pixelSize: 14
        }
        Text {
            objectName: "info-" + cell.value.title
            width: parent.width
            elide: Text.ElideRight
            fontSizeMode: Text.HorizontalFit
            minimumPixelSize: 12
            text: [cell.value.size, cell.value.info].filter(part => part).join(" · ")
            color: Theme.soft
            font.pixelSize: 14
        }
        Tags { visible: Theme.compact && names.length > 0; names: cell.value.tags }
    }
    Tags {
        visible: !Theme.compact
        names: cell.value.tags
        anchors { right: buttons.left; rightMargin: 12; verticalCenter: parent.verticalCenter }
    }
    Row {
        id: buttons
        visible: !cell.selecting
        anchors { right: parent.right; rightMargin: Theme.compact ? 2 : 10 }
        y: Theme.compact ? 2 : (parent.height - height) / 2
        IconButton {
            objectName: "favorite-" + cell.value.title
            visible: cell.width >= 340      // the menu has it too
            symbol: "heart"
            help: "Favorite"
            fill: cell.value.favorite
            tint: cell.value.favorite ? "#FF2D55" : Theme.soft
            onClicked: cell.screen.toggleFavorite(cell.value.id)
        }
        IconButton {
            objectName: "more-" + cell.value.title
            symbol: "dots-three"
            help: "More"
            tint: Theme.soft
            onClicked: cell.screen.showActions(cell.value.id, mapToItem(null, width / 2, height))
        }
    }
}
