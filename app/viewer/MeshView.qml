import QtQuick
import Orvalis

Item {
    id: page
    required property MeshViewController screen
    readonly property bool hidden: screen.mainUIHidden
    readonly property int edge: Theme.compact ? 12 : 20

    SceneView {
        objectName: "scene"
        anchors.fill: parent
        screen: page.screen
    }

    // 2D marks on the model
    component Stroke: Rectangle {
        property point from
        property point to
        readonly property real dx: to.x - from.x
        readonly property real dy: to.y - from.y
        x: from.x
        y: from.y - height / 2
        width: Math.hypot(dx, dy)
        height: 3
        radius: 2
        transformOrigin: Item.Left
        rotation: Math.atan2(dy, dx) * 180 / Math.PI
        antialiasing: true
    }
    component Pill: Rectangle {
        property alias text: words.text
        property color ink: "white"
        width: words.implicitWidth + 24
        height: 34
        radius: 17
        Text { id: words; anchors.centerIn: parent; color: parent.ink; font { pixelSize: 15; weight: Font.DemiBold } }
    }
    Repeater {
        model: page.screen.boxLabels
        Rectangle {
            id: dimension
            required property var modelData
            objectName: "box-label-" + modelData.letter
            opacity: modelData.alpha
            visible: opacity > 0
            width: size.width + 24
            height: 32
            radius: 16
            color: Theme.raised
            x: modelData.at.x - width / 2
            y: modelData.at.y - height / 2
            Row {
                id: size
                anchors.centerIn: parent
                spacing: 6
                Text { text: dimension.modelData.letter; color: dimension.modelData.color; font { pixelSize: 15; weight: Font.Bold } }
                Text { text: dimension.modelData.text; color: Theme.text; font { pixelSize: 15; weight: Font.DemiBold } }
            }
        }
    }
    Repeater {
        model: page.screen.measureMarks
        Item {
            id: measure
            required property var modelData
            required property int index
            Stroke { visible: measure.modelData.complete; from: measure.modelData.start; to: measure.modelData.end; color: Theme.accent }
            Repeater {
                model: measure.modelData.complete ? [measure.modelData.start, measure.modelData.end] : [measure.modelData.start]
                Rectangle {
                    required property point modelData
                    x: modelData.x - 8
                    y: modelData.y - 8
                    width: 16
                    height: 16
                    radius: 8
                    color: Theme.accent
                    border { width: 3; color: "white" }
                }
            }
            Pill {
                objectName: "length-" + measure.index
                visible: measure.modelData.complete
                text: measure.modelData.text
                color: Theme.accent
                x: (measure.modelData.start.x + measure.modelData.end.x) / 2 + 18
                y: (measure.modelData.start.y + measure.modelData.end.y) / 2 - 17
            }
        }
    }

    // The screen's own controls, which make way for a modal tool
    Item {
        id: controls
        anchors.fill: parent
        opacity: page.hidden ? 0 : 1
        visible: opacity > 0
        Behavior on opacity { NumberAnimation { duration: Theme.ms(300) } }

        Panel {
            id: backButton
            x: page.edge
            y: page.edge
            width: 52
            height: 52
            radius: 26
            shadow: 0.6
            IconButton { objectName: "back"; anchors.centerIn: parent; symbol: "caret-left"; help: "Back"; onClicked: Shell.back() }
        }
        Column {
            anchors { left: backButton.right; leftMargin: 16; right: corner.left; rightMargin: 12; verticalCenter: backButton.verticalCenter }
            spacing: 2
            Row {
                spacing: 8
                width: parent.width
                Text {
                    id: title
                    objectName: "title"
                    width: Math.min(implicitWidth, parent.width - 28)
                    text: page.screen.title
                    textFormat: Text.PlainText
                    elide: Text.ElideRight
                    color: Theme.text
                    font { pixelSize: Theme.compact ? 18 : 20; weight: Font.Bold }
                }
                Icon { name: "pencil-simple"; size: 16; color: Theme.soft; height: title.height }
                TapHandler { onTapped: page.screen.navigationTitleTapped() }
            }
            Text {
                objectName: "scan-info"
                width: parent.width
                text: page.screen.loading && !page.screen.scanInfoText ? "Loading…" : page.screen.scanInfoText
                elide: Text.ElideRight
                color: Theme.soft
                font.pixelSize: 14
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
                    text: parent.parent.parent.data.title ?? ""
                    color: Theme.soft
                    font { pixelSize: 13; weight: Font.DemiBold }
                }
                Text {
                    objectName: "measurement-values"
                    anchors.horizontalCenter: parent.horizontalCenter
                    text: parent.parent.parent.data.missing ?? (parent.parent.parent.data.values ?? []).join("    ")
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
    ToolBottomBarView { bar: page.screen.toolbar }
}
