#include "tests/support/HostileMeshes.h"

#include <cmath>

namespace {
constexpr int size = 60;   // squares along each side of the sheet

std::string number(int value) { return std::to_string(value); }

std::string vertex(int x, int y) { return "v " + std::to_string(float(x) / size) + " " + std::to_string(float(y) / size) + " 0\n"; }

/// A square metre with shared vertices, and a texture whose coordinates are numbered the other way round.
std::string sheet(bool textured = false) {
    std::string text;
    const int count = (size + 1) * (size + 1);
    for (int i = 0; i < count; ++i) text += vertex(i % (size + 1), i / (size + 1));
    for (int i = count - 1; i >= 0 && textured; --i) text += "vt " + std::to_string(float(i % (size + 1)) / size) + " " + std::to_string(float(i / (size + 1)) / size) + "\n";
    auto corner = [&](int x, int y) {
        const int v = y * (size + 1) + x + 1;
        return " " + number(v) + (textured ? "/" + number(count + 1 - v) : "");
    };
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x) text += "f" + corner(x, y) + corner(x + 1, y) + corner(x + 1, y + 1) + corner(x, y + 1) + "\n";
    return text;
}

std::string looseVertices(int count) {
    std::string text;
    for (int i = 0; i < count; ++i) text += "v 9 " + number(i) + " 9\n";
    return text;
}

/// The same sheet in which no two faces share a vertex.
std::string looseSheet() {
    std::string text;
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x) text += vertex(x, y) + vertex(x + 1, y) + vertex(x + 1, y + 1) + vertex(x, y + 1) + "f -4 -3 -2 -1\n";
    return text;
}

/// The sheet with every seventh of its squares' corners in one more face: `corners` are counted from there.
std::string sheetAnd(std::vector<int> corners) {
    std::string text = sheet();
    for (int i = 1; i + size < size * size; i += 7) {
        text += "f";
        for (int corner : corners) text += " " + number(i + corner);
        text += "\n";
    }
    return text;
}
}

std::vector<HostileMesh> hostileMeshes() {
    return {
        {"empty", "", false},
        {"no faces", "v 0 0 0\nv 1 0 0\nv 0 1 0\n", false},
        {"missing vertex", sheet() + "f 1 2 99999999\n", false},
        {"infinite", sheet() + "v inf 0 0\nf 1 2 -1\n", false},
        {"not a number", sheet() + "v 0 nan 0\nf 1 2 -1\n", false},
        {"one face", "v 0 0 0\nv 1 0 0\nv 1 2 0\nf 1 2 3\n", true, 0},
        {"loose vertices", sheet() + "v 1e9 0 0\n" + looseVertices(2000)},
        {"seams", sheet(true)},
        {"no shared vertices", looseSheet()},
        {"faces with two equal corners", sheetAnd({0, 0, 1})},
        {"faces on one line", sheetAnd({0, 1, 2})},
        {"faces back to back", sheetAnd({0, size + 1, 1}), true, 0},
        {"one far corner", sheet() + "v 3000 0 0\nf 1 2 -1\n", true, 0},
        {"one corner beyond all", sheet() + "v 0 9e18 9e18\nf 1 2 -1\n", true, 0},
        {"flat face", "v 0 0 0\nv 0 0 0\nv 0 0 0\nf 1 2 3\n", true, 0},
    };
}
