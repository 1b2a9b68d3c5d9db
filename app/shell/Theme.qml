pragma Singleton
import QtQuick
import Orvalis

QtObject {
    readonly property bool dark: Shell.dark
    property bool compact: false   // a narrow window takes the phone's arrangement

    readonly property color page: dark ? "#0E0F13" : "#F2F3F7"
    readonly property color card: dark ? "#1B1D23" : "#FFFFFF"
    readonly property color raised: dark ? "#25282F" : "#FFFFFF"
    readonly property color field: dark ? "#2A2E36" : "#E5E7ED"
    readonly property color line: dark ? "#2E323A" : "#E4E6EC"
    readonly property color text: dark ? "#F3F4F7" : "#12141A"
    readonly property color soft: dark ? "#979DAA" : "#69707F"
    readonly property color accent: dark ? "#5C8DFF" : "#2563EB"
    readonly property color tint: dark ? "#1F2B47" : "#E4ECFF"
    readonly property color good: dark ? "#3FC77F" : "#1E9E5A"
    readonly property color warning: dark ? "#FFB340" : "#D97706"
    readonly property color danger: dark ? "#FF6369" : "#DC3540"
    readonly property color bright: "#FFCC1A"      // chosen or ready, over a camera picture
    readonly property color brightText: "#12141A"
    readonly property color dim: dark ? "#99000000" : "#59101420"

    readonly property int margin: compact ? 16 : 24

    function ms(time) { return time * Shell.motion }   // 0 in tests: nothing to wait for
}
