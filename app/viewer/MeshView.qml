import QtQuick
import Orvalis

Item {
    id: page
    required property MeshViewController screen
    readonly property bool hidden: screen.mainUIHidden
    readonly property int edge: Theme.compact ? 12 : 20

    Shortcut { sequence: "Home"; enabled: page.visible; onActivated: page.screen.resetView() }
    SceneView {
        objectName: "scene"
        anchors.fill: parent
        screen: page.screen
    }

    // 2D marks on the model
    component Stroke: Rectangle {
        required property SceneMark mark
        readonly property real dx: mark.to.x - mark.from.x
        readonly property real dy: mark.to.y - mark.from.y
        x: mark.from.x
        y: mark.from.y - height / 2
        width: Math.hypot(dx, dy)
        transformOrigin: Item.Left
        rotation: Math.atan2(dy, dx) * 180 / Math.PI
        antialiasing: true
    }
    component ArrowHead: Icon {
        name: "triangle"
        fill: true
        size: 13
        width: 13
        height: 13
        color: Theme.text
    }
    component Dot: Rectangle {
        width: 16
        height: 16
        radius: 8
        color: Theme.accent
        border { width: 3; color: "white" }
    }
    /// At the middle of its mark, but never under bars and panels.
    component Label: Rectangle {
        id: label
        required property SceneMark mark
        property bool strong: false
        readonly property real middleX: (mark.from.x + mark.to.x) / 2
        readonly property real middleY: (mark.from.y + mark.to.y) / 2
        readonly property bool inside: middleX > 0 && middleX < page.width && middleY > 0 && middleY < page.height
        width: words.width + 24
        height: 32
        radius: 16
        color: strong ? Theme.accent : Theme.raised
        opacity: inside ? 1 : 0
        visible: opacity > 0 && mark.text
        x: Math.max(8, Math.min(page.width - width - 8, middleX - width / 2))
        y: Math.max(page.freeTop, Math.min(page.freeBottom - height, middleY - height / 2))
        Row {
            id: words
            anchors.centerIn: parent
            spacing: 6
            Text { visible: text; text: label.mark.letter; color: label.mark.color; font { pixelSize: 15; weight: Font.Bold } }
            Text { text: label.mark.text; color: label.strong ? "white" : Theme.text; font { pixelSize: 15; weight: Font.DemiBold } }
        }
    }
    readonly property real freeTop: hidden ? 8 : topBar.y + topBar.height + 8
    readonly property real freeBottom: (hidden ? toolBar.y : panel.visible ? panel.y : bar.y) - 8
    Repeater {
        model: page.screen.boxMarks
        Item {
            id: dimension
            required property SceneMark modelData
            opacity: modelData.opacity
            visible: opacity > 0
            Stroke {
                id: line
                mark: dimension.modelData
                height: 1.5
                color: Theme.text
                ArrowHead { x: -1; y: line.height / 2 - 6.5; rotation: -90 }
                ArrowHead { x: line.width - 12; y: line.height / 2 - 6.5; rotation: 90 }
            }
            Label { objectName: "box-label-" + mark.letter; mark: dimension.modelData }
        }
    }
    Repeater {
        model: page.screen.measureMarks
        Item {
            id: measure
            required property SceneMark modelData
            required property int index
            visible: modelData.opacity > 0
            Stroke { visible: measure.modelData.text; mark: measure.modelData; height: 3; color: Theme.accent }
            Dot { x: measure.modelData.from.x - 8; y: measure.modelData.from.y - 8 }
            Dot { visible: measure.modelData.text; x: measure.modelData.to.x - 8; y: measure.modelData.to.y - 8 }
            Label { objectName: "length-" + measure.index; mark: measure.modelData; strong: true }
        }
    }

    // The screen's own controls, which make way for a modal tool
    Item {
        id: controls
        anchors.fill: parent
        opacity: page.hidden ? 0 : 1
        visible: opacity > 0
        Behavior on opacity { NumberAnimation { duration: Theme.ms(300) } }

        Panel {     // back button, title and counts, on one plate that stands out from any wall behind
            id: topBar
            x: page.edge
            y: page.edge
            width: Math.min(56 + Math.max(title.implicitWidth + 24, info.implicitWidth) + 22, corner.x - x - 12)
            height: 52
            radius: 26
            shadow: 0.6
            IconButton { id: backButton; objectName: "back"; x: 4; y: 4; symbol: "caret-left"; help: "Back"; onClicked: Shell.back() }
            Column {
                anchors { left: backButton.right; leftMargin: 6; right: parent.right; rightMargin: 20; verticalCenter: parent.verticalCenter }
                spacing: 1
                Row {
                    spacing: 8
                    Text {
                        id: title
                        objectName: "title"
                        width: Math.min(implicitWidth, topBar.width - 102)
                        text: page.screen.title
                        textFormat: Text.PlainText
                        elide: Text.ElideRight
                        color: Theme.text
                        font { pixelSize: Theme.compact ? 16 : 18; weight: Font.Bold }
                    }
                    Icon { name: "pencil-simple"; size: 16; color: Theme.soft; height: title.height }
                    TapHandler { onTapped: page.screen.navigationTitleTapped() }
                }
                Text {
                    id: info
                    objectName: "scan-info"
                    width: parent.width
                    text: page.screen.loading && !page.screen.scanInfoText ? "Loading…" : page.screen.scanInfoText
                    textFormat: Text.PlainText
                    elide: Text.ElideRight
                    color: Theme.soft
                    font.pixelSize: 13
                }
            }
        }
        Panel {
            id: corner
            anchors { right: parent.right; top: parent.top; margins: page.edge }
            width: actions.width + 16
            height: 52
            radius: 26
            shadow: 0.6
            Row {
                id: actions
                anchors.centerIn: parent
                Repeater {
                    model: page.screen.buttons.filter(button => button.place === 4)
                    IconButton {
                        required property var modelData
                        objectName: "action-" + modelData.title
                        symbol: modelData.icon
                        help: modelData.title
                        enabled: modelData.enabled
                        onClicked: page.screen.performMeshAction(modelData.title)
                    }
                }
                IconButton { objectName: "more"; symbol: "dots-three"; help: "More"; onClicked: page.screen.moreActionsTapped() }
            }
        }

        Panel {     // measurements of the box
            id: panel
            readonly property var data: page.screen.measurements
            objectName: "measurements"
            visible: data.title !== undefined
            anchors { horizontalCenter: parent.horizontalCenter; bottom: bar.top; bottomMargin: 12 }
            width: Math.min(520, parent.width - 2 * page.edge)
            height: 60
            radius: 18
            shadow: 0.6
            Column {
                anchors.centerIn: parent
                spacing: 4
                Text {
                    anchors.horizontalCenter: parent.horizontalCenter
                    text: panel.data.title ?? ""
                    textFormat: Text.PlainText
                    color: Theme.soft
                    font { pixelSize: 13; weight: Font.DemiBold }
                }
                Text {
                    objectName: "measurement-values"
                    anchors.horizontalCenter: parent.horizontalCenter
                    text: panel.data.missing ?? (panel.data.values ?? []).join("    ")
                    textFormat: Text.PlainText
                    color: Theme.text
                    font { pixelSize: 14; weight: Font.DemiBold }
                }
            }
        }

        Panel {
            id: bar
            anchors { bottom: parent.bottom; bottomMargin: Theme.compact ? 12 : 24; horizontalCenter: parent.horizontalCenter }
            width: tools.width + 28
            height: tools.height + 24
            radius: 24
            Flow {
                id: tools
                readonly property real room: page.width - 2 * page.edge - 28
                anchors.centerIn: parent
                width: Math.min(room, modes.width + extras.width + (modes.visible ? spacing : 0))
                spacing: 12
                Segmented {
                    id: modes
                    readonly property var choices: page.screen.modes
                    visible: choices.length > 0
                    height: 44
                    width: visible ? Math.min(choices.length * 96, Math.max(choices.length * 82, tools.room - extras.width - tools.spacing - 6)) + 6 : 0
                    names: choices.map(choice => choice.title)
                    current: choices.findIndex(choice => choice.mode === page.screen.mode)
                    onPicked: index => page.screen.setMode(choices[index].mode)
                }
                Row {
                    id: extras
                    spacing: 6
                    IconButton {
                        objectName: "box"
                        visible: page.screen.modes.length > 0
                        symbol: "bounding-box"
                        help: "Bounding box"
                        ground: page.screen.boxShown ? Theme.accent : "transparent"
                        tint: page.screen.boxShown ? "white" : Theme.text
                        onClicked: page.screen.bboxButtonTapped()
                    }
                    IconButton { objectName: "measure"; symbol: "ruler"; help: "Measure"; onClicked: page.screen.measureTapped() }
                    Repeater {
                        model: page.screen.buttons.filter(button => button.place === 2)
                        IconButton {
                            required property var modelData
                            objectName: "action-" + modelData.title
                            symbol: modelData.icon
                            help: modelData.title
                            enabled: modelData.enabled
                            onClicked: page.screen.performMeshAction(modelData.title)
                        }
                    }
                    Repeater {
                        model: page.screen.buttons.filter(button => button.place === 3)
                        PillButton {
                            required property var modelData
                            objectName: "action-" + modelData.title
                            height: 44
                            solid: true
                            text: modelData.title
                            enabled: modelData.enabled
                            onClicked: page.screen.performMeshAction(modelData.title)
                        }
                    }
                }
            }
        }
    }
    ProgressBar {
        objectName: "loading"
        visible: page.screen.loading
        anchors.centerIn: parent
        width: 180
        progress: -1
    }
    ToolBottomBarView { id: toolBar; bar: page.screen.toolbar }
}
