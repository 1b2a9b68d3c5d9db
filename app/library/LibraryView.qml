import QtQuick
import QtQuick.Controls
import Orvalis

Rectangle {
    id: page
    required property LibraryScreen screen
    readonly property int side: Math.max(Theme.margin, (width - 920) / 2)
    readonly property Layer stackLayer: StackView.view?.stackLayer ?? null
    readonly property bool presented: stackLayer !== null && stackLayer.style !== Layer.Root
    color: Theme.page

    function current() { return list.currentItem?.value.id ?? "" }
    Shortcut { sequence: StandardKey.Find; onActivated: search.forceActiveFocus() }
    Shortcut { sequence: StandardKey.SelectAll; enabled: page.screen.selecting; onActivated: page.screen.selectAll() }
    Shortcut { sequence: StandardKey.Refresh; onActivated: page.screen.reload() }

    Column {
        id: header
        x: page.side
        width: page.width - 2 * page.side
        topPadding: Theme.compact ? 16 : 26
        bottomPadding: 14
        spacing: 16
        Item {
            width: parent.width
            height: 46
            Text {
                id: title
                height: parent.height
                verticalAlignment: Text.AlignVCenter
                visible: buttons.x > 78     // else it is too small to read, and the tab below says the same
                text: page.screen.title
                width: Math.min(implicitWidth, buttons.x - 8)
                fontSizeMode: Text.HorizontalFit
                color: Theme.text
                font { pixelSize: Theme.compact ? 28 : 34; weight: Font.Bold; letterSpacing: -0.6 }
            }
            Text {
                objectName: "summary"
                visible: width > 60 || page.screen.selecting
                anchors { left: title.right; leftMargin: 12; right: buttons.left; rightMargin: 8; baseline: title.baseline }
                fontSizeMode: Text.HorizontalFit
                minimumPixelSize: 10
                text: page.screen.summary
                textFormat: Text.PlainText
                color: Theme.soft
                font.pixelSize: 15
            }
            Row {
                id: buttons
                anchors { right: parent.right; verticalCenter: parent.verticalCenter }
                spacing: 8
                IconButton {
                    objectName: "style"
                    symbol: Theme.dark ? "sun" : "moon"
                    help: "Light or dark"
                    ground: Theme.card
                    visible: !Theme.compact
                    onClicked: Shell.dark = !Shell.dark
                }
                IconButton {
                    objectName: "new"
                    symbol: "plus"
                    help: "New project"
                    ground: Theme.card
                    visible: page.screen.makesNew && !page.screen.selecting
                    onClicked: page.screen.makeNew()
                }
                PillButton {
                    objectName: "ar"
                    width: 52
                    height: 44
                    text: "AR"
                    visible: page.screen.placesInRoom && !page.screen.selecting
                    onClicked: page.screen.arModeTapped()
                }
                IconButton {
                    objectName: "settings"
                    symbol: "gear"
                    help: "Settings"
                    ground: Theme.card
                    visible: !page.screen.selecting
                    onClicked: page.screen.showSettings()
                }
                IconButton {
                    objectName: "close"
                    visible: page.presented && !page.screen.selecting
                    symbol: "x"
                    help: "Close"
                    ground: Theme.card
                    onClicked: Shell.close()
                }
                PillButton {
                    objectName: "select"
                    height: 44
                    text: page.screen.selectTitle
                    onClicked: {
                        page.screen.toggleSelectMode()
                        list.forceActiveFocus()
                    }
                }
            }
        }
        Flow {
            width: parent.width
            spacing: 12
            Segmented {
                id: pages
                width: Theme.compact ? parent.width : 220
                height: 44
                names: ["Scans", "Projects"]
                current: page.screen.page
                onPicked: index => page.screen.showPage(index)
            }
            SearchField {
                id: search
                objectName: "search"
                width: parent.width - globe.width - 12 - (Theme.compact ? 0 : pages.width + 12)
                placeholderText: "Search " + page.screen.title
                text: page.screen.search
                onTextChanged: {
                    page.screen.search = text
                    list.currentIndex = -1
                    list.positionViewAtBeginning()
                }
                Keys.onDownPressed: {
                    list.forceActiveFocus()
                    if (list.count) list.currentIndex = 0
                }
            }
            IconButton {
                id: globe
                objectName: "map-mode"
                symbol: "globe"
                help: "Map"
                ground: Theme.card
                onClicked: page.screen.mapTapped()
            }
        }
    }

    ListView {
        id: list
        objectName: page.screen.noun + "s"
        anchors { fill: parent; topMargin: header.height }
        model: page.screen.rows
        currentIndex: -1
        focus: true
        spacing: 10
        cacheBuffer: 600
        clip: true
        leftMargin: page.side
        onLeftMarginChanged: contentX = -leftMargin   // or a narrower window leaves the rows beside it
        rightMargin: page.side
        bottomMargin: page.screen.selecting ? 110 : 24
        highlightMoveDuration: Theme.ms(120)
        ScrollBar.vertical: ScrollBar { policy: list.contentHeight > list.height ? ScrollBar.AlwaysOn : ScrollBar.AlwaysOff }

        keyNavigationEnabled: true
        Keys.onReturnPressed: if (currentItem) page.screen.tap(page.current())
        Keys.onEnterPressed: if (currentItem) page.screen.tap(page.current())
        Keys.onSpacePressed: if (currentItem && page.screen.selecting) page.screen.tap(page.current())
        Keys.onDeletePressed: {
            if (page.screen.selecting) page.screen.confirmDeleteSelected(Qt.point(-1, -1))
            else if (currentItem) page.screen.showDeleteOptions(page.current())
        }
        Keys.onPressed: event => {
            if (event.key !== Qt.Key_F2 || !currentItem) return
            page.screen.rename(page.current())
            event.accepted = true
        }

        delegate: LibraryCellView {
            required property int index
            screen: page.screen
            width: list.width - 2 * page.side
            highlighted: list.currentIndex === index && list.activeFocus
        }
        remove: Transition { enabled: Shell.motion > 0; NumberAnimation { property: "opacity"; to: 0; duration: Theme.ms(160) } }
        displaced: Transition { enabled: Shell.motion > 0; NumberAnimation { property: "y"; duration: Theme.ms(220); easing.type: Easing.OutCubic } }
    }
    Column {
        anchors.centerIn: list
        width: page.width - 100
        spacing: 14
        visible: page.screen.noDataText
        Icon { anchors.horizontalCenter: parent.horizontalCenter; name: page.screen.search ? "magnifying-glass" : page.screen.emptyIcon; size: 56; color: Theme.soft }
        Text {
            objectName: "no-data"
            width: parent.width
            text: page.screen.noDataText
            textFormat: Text.PlainText
            horizontalAlignment: Text.AlignHCenter
            wrapMode: Text.Wrap
            color: Theme.soft
            font.pixelSize: 17
            lineHeight: 1.3
        }
    }

    Panel {     // what can be done with the selection
        visible: page.screen.selecting
        anchors { bottom: parent.bottom; bottomMargin: 24; horizontalCenter: parent.horizontalCenter }
        width: tools.width + 24
        height: 68
        radius: 24
        Row {
            id: tools
            anchors.centerIn: parent
            spacing: 10
            PillButton { objectName: "select-all"; width: 130; text: "Select All"; onClicked: { page.screen.selectAll(); list.forceActiveFocus() } }
            PillButton {
                objectName: "delete-selected"
                width: 130
                text: "Delete"
                symbol: "trash"
                tint: Theme.danger
                enabled: page.screen.selectedCount > 0
                onClicked: page.screen.confirmDeleteSelected(mapToItem(null, width / 2 + 100, -130))
            }
        }
    }
}
