import QtQuick
import QtQuick.Controls
import QtQuick.Window
import Orvalis

// The live picture with everything that a capture needs around it. On a phone the controls stand along the bottom.
FocusScope {
    id: page
    required property CaptureScreen screen
    readonly property bool narrow: Theme.compact || screen.phone
    readonly property bool tight: height < 560
    focus: true
    StackView.onActivated: picture.forceActiveFocus()
    Keys.onSpacePressed: event => { if (!event.isAutoRepeat) screen.recordTapped() }

    readonly property bool windowShown: Window.visibility !== Window.Minimized && Window.visibility !== Window.Hidden
    onWindowShownChanged: screen.setWindowShown(windowShown)

    Binding { target: page.screen; property: "pictured"; value: picture.hasPicture }

    component Glass: IconButton {
        implicitWidth: 48
        implicitHeight: 48
        focusPolicy: Qt.TabFocus    // a click leaves the keys with the picture
        tint: "white"
        ground: "#73101318"
        Behavior on rotation { NumberAnimation { duration: Theme.ms(200) } }
    }
    component Fading: Item {
        property bool shown: true
        opacity: shown ? 1 : 0
        visible: opacity > 0
        enabled: shown
        Behavior on opacity { NumberAnimation { duration: Theme.ms(500) } }
    }

    Rectangle { anchors.fill: parent; color: "#0B0C0F" }
    LiveView {
        id: picture
        objectName: "live"
        width: page.width
        height: page.height - (page.narrow && !full && page.height > page.width ? 200 : 0)   // above the buttons
        screen: page.screen
        full: page.screen.fills
        focus: true
        onDoubleTapped: page.screen.fullscreenButtonTapped()
        onSteered: gesture => page.screen.steer(gesture)
        onPicturesPerSecondChanged: page.screen.picturesPerSecond = picturesPerSecond
    }
    Column {
        anchors.centerIn: parent
        spacing: 14
        visible: !picture.hasPicture
        BusyRing { anchors.horizontalCenter: parent.horizontalCenter; visible: !page.screen.sensorStopped && page.screen.uncovered }
        Text { text: page.screen.sensorStopped ? "The sensor has stopped" : "Starting the sensor"; color: "#B8BBC4"; font.pixelSize: 16 }
    }

    // --- top ---
    Glass {
        id: sensor
        objectName: "sensor"
        x: page.narrow ? 14 : 20
        y: page.narrow ? 16 : 20
        visible: !page.screen.plain
        enabled: page.screen.idle
        width: sensorLabel.width + 62
        help: "Sensor: " + page.screen.sensorName
        contentItem: Item {
            Icon { x: 14; anchors.verticalCenter: parent.verticalCenter; name: "video-camera"; color: "white"; size: 20 }
            Text {
                id: sensorLabel
                x: 42
                anchors.verticalCenter: parent.verticalCenter
                width: Math.min(implicitWidth, page.narrow ? 92 : 220)
                text: page.screen.sensorName
                textFormat: Text.PlainText
                elide: Text.ElideRight
                color: "white"
                font { pixelSize: 15; weight: Font.Medium }
            }
        }
        onClicked: page.screen.sensorTapped(mapToItem(null, 0, height + 6))
    }
    Row {
        id: views
        anchors { right: parent.right; rightMargin: page.narrow ? 14 : 20; top: parent.top; topMargin: page.narrow ? 16 : 20 }
        spacing: 8
        Glass {
            objectName: "viz"
            visible: !page.screen.highRes && !page.screen.plain
            rotation: page.screen.turn
            symbol: page.screen.grid ? "grid-four" : "polygon"
            help: "Wireframe or grid"
            onClicked: page.screen.vizToggleTapped()
        }
        Glass {
            objectName: "fullscreen"
            visible: !page.screen.plain
            symbol: page.screen.fills ? "corners-in" : "corners-out"
            help: "Fill the window, or show the whole picture"
            onClicked: page.screen.fullscreenButtonTapped()
        }
        Glass {
            objectName: "help"
            rotation: page.screen.turn
            symbol: "question"
            help: "Scanning tips"
            onClicked: page.screen.helpButtonTapped()
        }
    }
    Column {
        anchors { horizontalCenter: parent.horizontalCenter; top: parent.top; topMargin: page.narrow ? 76 : 28 }
        spacing: 12
        Text {
            id: logoLabel
            objectName: "status"
            anchors.horizontalCenter: parent.horizontalCenter
            visible: text && !page.screen.plain && page.screen.turn === 0
            text: page.screen.status
            textFormat: Text.PlainText
            color: "#CCFFFFFF"
            font { pixelSize: page.narrow ? 19 : 23; weight: Font.Bold }
            style: Text.Outline
            styleColor: "#50000000"
        }
        ProgressBar {
            id: scanMaxSizeProgressBar
            objectName: "fullness"
            anchors.horizontalCenter: parent.horizontalCenter
            visible: page.screen.fullnessShown
            width: Math.min(300, page.width - 40)
            height: 12
            inset: 3
            color: "#A6404040"
            tint: Qt.hsva((1 - Math.min(1, progress)) / 3, 0.95, 0.9, 1)
            Timer { interval: 200; repeat: true; triggeredOnStart: true; running: scanMaxSizeProgressBar.visible; onTriggered: scanMaxSizeProgressBar.progress = page.screen.fullness() }
        }
        PillButton {
            objectName: "cancelExtend"
            focusPolicy: Qt.TabFocus
            anchors.horizontalCenter: parent.horizontalCenter
            visible: page.screen.cancelExtendShown
            text: "Cancel Extend Scan"
            solid: true
            tint: "#E8453C"
            onClicked: page.screen.cancelExtendScanTapped()
        }
    }

    // --- record, modes, library ---
    ScanModeControlsView {
        id: scanControls
        objectName: "settingsPanel"
        width: page.width
        height: 90
        y: page.height - (page.narrow ? page.tight ? 180 : 196 : 90)
        controlsHidden: !page.screen.highRes || page.screen.plain
        Loader {
            width: parent.width
            height: parent.height
            sourceComponent: page.narrow ? tabs : sideBySide
        }
        Component { id: tabs; HighResTabs { screen: page.screen } }
        Component { id: sideBySide; HighResControlsView { screen: page.screen; rightMargin: 160 } }
    }
    RecordButton {
        id: recordButton
        objectName: "record"
        focusPolicy: Qt.TabFocus
        width: page.narrow ? 72 : 80
        height: width
        x: (page.narrow ? page.width / 2 : page.width - 84) - width / 2
        y: (page.narrow ? page.height - 54 : page.height / 2) - height / 2
        recording: page.screen.recording
        paused: page.screen.paused
        waits: page.screen.recordWaits
        busy: page.screen.recordBusy && !page.screen.recording && page.screen.uncovered
        enabled: page.screen.recordEnabled
        onClicked: page.screen.recordTapped()
    }
    Glass {
        objectName: "pause"
        width: 60
        height: 60
        x: (page.narrow ? page.width / 4 : page.width - 84) - width / 2
        y: (page.narrow ? page.height - 54 : page.height / 2 + 92) - height / 2
        visible: page.screen.pauseShown
        symbol: page.screen.paused ? "play" : "pause"
        fill: true
        help: page.screen.paused ? "Go on" : "Pause"
        onClicked: page.screen.pauseTapped()
    }
    Fading {
        shown: !page.screen.plain
        width: page.narrow ? 102 : 148
        height: modeSelector.implicitHeight
        x: (page.narrow ? page.width - 70 : page.width - 84) - width / 2
        y: page.narrow ? page.height - 54 - height / 2 : Math.min(Math.max(140, page.height / 4) - height / 2, page.height / 2 - 44 - height)
        ScanModeButton {
            id: modeSelector
            objectName: "modes"
            anchors.fill: parent
            rotation: page.screen.turn
            modes: page.screen.modes
            mode: page.screen.mode
            fontSize: page.narrow ? 14 : 17
            explains: !page.narrow && page.height >= 500
            enabled: page.screen.controlsEnabled && page.screen.idle
            onScanModeSelected: mode => page.screen.scanModeSelected(mode)
        }
    }
    Fading {
        shown: page.screen.idle
        width: page.narrow ? 82 : 112
        height: page.narrow ? 40 : 48
        x: page.narrow ? 24 : page.width - 84 - width / 2
        y: page.narrow ? page.height - 54 - height / 2 : page.height - height - 30
        PillButton {
            objectName: "scans"
            focusPolicy: Qt.TabFocus
            anchors.fill: parent
            rotation: page.screen.turn
            text: "Scans"
            solid: true
            tint: "#2563EB"
            onClicked: page.screen.scansButtonTapped()
        }
    }
    PillButton {
        objectName: "reference"
        focusPolicy: Qt.TabFocus
        visible: page.screen.referenceShown
        anchors.horizontalCenter: parent.horizontalCenter
        y: page.height - (page.narrow ? 140 : page.screen.highRes ? 150 : 60) - height / 2
        text: page.screen.referenceTitle
        solid: true
        tint: "#F08A24"
        onClicked: page.screen.toggleReferenceCloudTapped()
    }

    // --- messages ---
    Coaching {
        screen: page.screen
        x: page.narrow ? (page.width - width) / 2 : page.height < 500 ? 160 : 20   // beside the sensor's name
        y: page.narrow ? page.height - height - (low ? page.screen.highRes ? 200 : 130 : 220) : page.height - height - (page.screen.highRes ? 110 : 20)
        low: page.narrow && page.height < 700
        visible: page.screen.coaching && picture.hasPicture && !(page.narrow && toast.visible)
    }
    Text {
        id: toast
        objectName: "toast"
        anchors.horizontalCenter: parent.horizontalCenter
        y: page.height * 0.35 - height / 2
        width: Math.min(page.width - 24, 560)
        opacity: 0
        visible: opacity > 0
        textFormat: Text.PlainText
        wrapMode: Text.WordWrap
        horizontalAlignment: Text.AlignHCenter
        rotation: page.screen.turn
        color: "white"
        font { pixelSize: page.narrow ? 32 : 44; weight: Font.ExtraBold }
        style: Text.Outline
        styleColor: "#59000000"
        Connections {
            target: page.screen
            function onToast(text, seconds) {
                toast.text = text
                stay.duration = seconds * 1000
                showing.restart()
            }
        }
        SequentialAnimation {
            id: showing
            NumberAnimation { target: toast; property: "opacity"; from: 0; to: 1; duration: Theme.ms(650) }
            PauseAnimation { id: stay }
            NumberAnimation { target: toast; property: "opacity"; to: 0; duration: Theme.ms(1000) }
        }
    }
    Rectangle {
        id: banner
        objectName: "captureBanner"
        readonly property var now: page.screen.banner
        property var last: now
        onNowChanged: if (now.title) last = now
        visible: opacity > 0
        opacity: now.title ? 1 : 0
        Behavior on opacity { NumberAnimation { duration: Theme.ms(200) } }
        anchors.horizontalCenter: parent.horizontalCenter
        y: page.narrow ? 76 : 84
        width: Math.min(page.width - 24, 460)
        height: Math.max(64, bannerText.height + 22)
        radius: 18
        color: last.good ? "#2FA45B" : "#F2F3F7"
        readonly property color ink: last.good ? "white" : "#12141A"
        Icon { x: 16; height: parent.height; name: banner.last.good ? "check-circle" : banner.last.title === "Tip" ? "lightbulb" : "warning-circle"; fill: true; size: 26; color: banner.last.good ? "white" : "#D97706" }
        Column {
            id: bannerText
            x: 54
            anchors.verticalCenter: parent.verticalCenter
            width: banner.width - 54 - 84
            Text { width: parent.width; text: banner.last.title ?? ""; textFormat: Text.PlainText; color: banner.ink; font { pixelSize: 15; weight: Font.Bold } }
            Text { objectName: "captureBanner-text"; width: parent.width; text: banner.last.text ?? ""; textFormat: Text.PlainText; wrapMode: Text.Wrap; color: banner.ink; font { pixelSize: 15; weight: Font.Medium } }
        }
        PillButton {
            objectName: "captureBanner-hide"
            focusPolicy: Qt.TabFocus
            anchors { right: parent.right; rightMargin: 12; verticalCenter: parent.verticalCenter }
            width: 66
            height: 36
            text: "Hide"
            textColor: banner.ink
            ground: "#24000000"
            onClicked: page.screen.hideBanner()
        }
    }
    Loader {
        anchors.fill: parent
        active: page.screen.message.title !== undefined
        focus: active
        onActiveChanged: if (!active) picture.forceActiveFocus()
        sourceComponent: FullScreenMessageView {
            title: page.screen.message.title ?? ""
            message: page.screen.message.text ?? ""
            buttonTitle: page.screen.message.button ?? ""
            onContinued: page.screen.messageSeen()
        }
    }
}
