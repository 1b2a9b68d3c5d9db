import QtQuick
import Orvalis

Item {
    id: page
    required property MeshViewController screen
    readonly property bool hidden: screen.mainUIHidden
    readonly property bool watching: Shell.hud?.aside ?? false   // a run shows itself on the stage
    readonly property int edge: Theme.compact ? 12 : 20

    Shortcut { sequence: "Home"; enabled: page.visible; onActivated: page.screen.resetView() }
    SceneView {
        objectName: "scene"
        anchors.fill: parent
        screen: page.screen
        onPictureShown: page.screen.pictureShown(settled)
        free: {     // labels keep clear of bars and panels
            const top = page.hidden ? (toolView.item?.upperEdge ?? 0) + 8 : topBar.y + topBar.height + 8
            const bottom = page.hidden ? toolBar.y : panel.visible ? panel.y : bar.y
            return Qt.rect(8, top, width - 16, bottom - 8 - top)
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
                        width: Math.min(implicitWidth, topBar.width - (pencil.visible ? 102 : 78))
                        text: page.screen.title
                        textFormat: Text.PlainText
                        elide: Text.ElideRight
                        color: Theme.text
                        font { pixelSize: Theme.compact ? 16 : 18; weight: Font.Bold }
                    }
                    Icon { id: pencil; visible: page.width >= 360; name: "pencil-simple"; size: 16; color: Theme.soft; height: title.height }
                    Tap { onClicked: page.screen.performMeshAction("Rename") }
                }
                Text {
                    id: info
                    objectName: "scan-info"
                    visible: text
                    width: parent.width
                    text: page.screen.loading && !page.screen.scanInfoText ? "Loading…" : page.screen.scanInfoText
                    textFormat: Text.PlainText
                    elide: Text.ElideRight
                    fontSizeMode: Text.HorizontalFit
                    minimumPixelSize: 9
                    color: Theme.soft
                    font.pixelSize: 13
                }
            }
        }
        Panel {
            id: corner
            opacity: page.watching ? 0.4 : 1
            anchors { right: parent.right; top: parent.top; margins: page.edge }
            width: actions.width + 16
            height: 52
            radius: 26
            shadow: 0.6
            Row {
                id: actions
                anchors.centerIn: parent
                Repeater {
                    // Below 640 points the title needs the room; all stand in "More", too.
                    readonly property var rare: page.width < 360 ? ["Barcode", "Notes", "AR"] : page.width < 640 ? ["Barcode", "Notes"] : []
                    model: page.screen.buttons.filter(button => button.place === "top" && !rare.includes(button.title))
                    IconButton {
                        required property var modelData
                        objectName: "action-" + modelData.title
                        readonly property bool named: modelData.title === "AR"    // no icon says it as well
                        symbol: named ? "" : modelData.icon
                        help: modelData.title
                        Text { anchors.centerIn: parent; visible: parent.named; text: "AR"; color: parent.tint; font { pixelSize: 16; weight: Font.Bold } }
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
                    width: panel.width - 24
                    horizontalAlignment: Text.AlignHCenter
                    elide: Text.ElideRight
                    text: panel.data.title ?? ""
                    textFormat: Text.PlainText
                    color: Theme.soft
                    font { pixelSize: 13; weight: Font.DemiBold }
                }
                Text {
                    objectName: "measurement-values"
                    width: panel.width - 24
                    horizontalAlignment: Text.AlignHCenter
                    fontSizeMode: Text.HorizontalFit
                    minimumPixelSize: 9
                    text: panel.data.missing ?? (panel.data.values ?? []).join("    ")
                    textFormat: Text.PlainText
                    color: Theme.text
                    font { pixelSize: 14; weight: Font.DemiBold }
                }
            }
        }

        Panel {
            id: bar
            visible: !page.watching
            anchors { bottom: parent.bottom; bottomMargin: Theme.compact ? 12 : 24; horizontalCenter: parent.horizontalCenter }
            width: tools.width + 28
            height: tools.height + 24
            radius: 24
            Grid {
                id: tools
                readonly property real room: page.width - 2 * page.edge - 28
                anchors.centerIn: parent
                columns: modes.width + spacing + extras.width <= room ? 2 : 1
                horizontalItemAlignment: Grid.AlignHCenter
                spacing: 12
                Segmented {
                    id: modes
                    readonly property var choices: page.screen.modes
                    visible: choices.length > 0
                    height: 44
                    width: visible ? Math.min(tools.room, Math.min(choices.length * 96, Math.max(choices.length * 82, tools.room - extras.width - tools.spacing - 6)) + 6) : 0
                    names: choices.map(choice => choice.title)
                    current: choices.findIndex(choice => choice.mode === page.screen.mode)
                    onPicked: index => page.screen.setMode(choices[index].mode)
                }
                Row {
                    id: extras
                    spacing: 6
                    IconButton {
                        objectName: "box"
                        visible: page.screen.hasMesh
                        enabled: !page.screen.loading
                        symbol: "bounding-box"
                        help: "Bounding box"
                        ground: page.screen.boxShown ? Theme.accent : "transparent"
                        tint: page.screen.boxShown ? "white" : Theme.text
                        onClicked: page.screen.bboxButtonTapped()
                    }
                    IconButton { objectName: "measure"; symbol: "ruler"; help: "Measure"; enabled: page.screen.modes.length > 0 && !page.screen.loading; onClicked: page.screen.measureTapped() }
                    Repeater {
                        model: page.screen.buttons.filter(button => button.place === "bar")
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
                        model: page.screen.buttons.filter(button => button.place === "main")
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
        visible: (page.screen.loading || page.screen.waits) && !Shell.hud
        anchors.centerIn: parent
        width: 180
        progress: -1
    }
    Text {
        objectName: "no-model"
        anchors.centerIn: parent
        width: Math.min(parent.width - 48, 360)
        visible: !page.screen.loading && !page.hidden && !page.watching && page.screen.modes.length === 0
        text: page.screen.buttons.some(button => button.title === "Process") ? "This scan has no model yet.\n\"Process\" makes it." : "This scan has no model."
        horizontalAlignment: Text.AlignHCenter
        wrapMode: Text.Wrap
        color: Theme.soft
        font.pixelSize: 17
        lineHeight: 1.3
    }
    Loader {        // the controls of a modal tool
        id: toolView
        readonly property var tool: page.screen.tool
        anchors.fill: parent
        onToolChanged: if (tool) setSource(Qt.resolvedUrl(page.screen.toolView + ".qml"), { tool: tool }); else source = ""
    }
    ToolBottomBarView { id: toolBar; bar: page.screen.toolbar }
}
