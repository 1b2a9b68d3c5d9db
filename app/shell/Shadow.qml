import QtQuick

// Behind a panel. A stretched image, since Qt's software renderer knows no blur.
BorderImage {
    anchors { fill: parent; margins: -26; topMargin: -18; bottomMargin: -34 }
    source: "image://shadow/"
    border { left: 47; right: 47; top: 47; bottom: 47 }
}
