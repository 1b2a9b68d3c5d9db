#include "app/storage/EditedModel.h"
#include "core/base/NumberText.h"
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include <Eigen/Geometry>
#include <nlohmann/json.hpp>

#include <algorithm>
#include <cstdio>
#include <optional>
#include <sstream>

using Eigen::Matrix4f;
using Eigen::Vector3f;

namespace {
/// The numbers of "1,2.5,-3"; there must be as many as `least`, or up to `most`.
std::vector<float> numbersOf(const Arguments& arguments, const std::string& option, size_t least, size_t most, const char* example) {
    std::vector<float> numbers;
    std::istringstream words(arguments.text(option));
    for (std::string word; std::getline(words, word, ',');) {
        double number = 0;
        if (!parseNumber(word, number) || !(std::abs(number) < 1e6)) throw UsageError("\"--" + option + "\" must be like " + example);
        numbers.push_back(float(number));
    }
    if (numbers.size() < least || numbers.size() > most) throw UsageError("\"--" + option + "\" must be like " + example);
    return numbers;
}

/// An axis and a number, as in "y=0.5".
std::pair<int, float> axisAndNumber(const std::string& text, const std::string& option, const char* example) {
    const std::string axes = "xyzXYZ";
    const size_t axis = text.size() > 2 && text[1] == '=' ? axes.find(text[0]) : axes.npos;
    double number = 0;
    if (axis == axes.npos || !parseNumber(text.substr(2), number) || !(std::abs(number) < 1e6)) throw UsageError("\"--" + option + "\" must be like " + example);
    return {int(axis % 3), float(number)};
}

/// What to remove: the first of two words, or the second. Without the option what the editor's tool begins with.
bool removesFirst(const Arguments& arguments, const char* first, const char* second, bool otherwise) {
    const std::string side = arguments.text("remove");
    if (side != first && side != second && arguments.has("remove"))
        throw UsageError("\"--remove\" must be \"" + std::string(first) + "\" or \"" + second + "\" here");
    return arguments.has("remove") ? side == first : otherwise;
}

std::array<Vector3f, 8> boxOf(const Arguments& arguments) {
    constexpr const char* example = "\"auto\" or X,Y,Z,WIDTH,HEIGHT,LENGTH, with DEGREES if it is turned";
    auto numbers = numbersOf(arguments, "box", 6, 7, example);
    numbers.resize(7);
    const Vector3f size(numbers[3], numbers[4], numbers[5]);
    if (!(size.minCoeff() > 0)) throw UsageError("The sides of the box must be greater than 0");
    const Eigen::AngleAxisf turn(numbers[6] * float(M_PI) / 180, Vector3f::UnitY());
    std::array<Vector3f, 8> corners;
    for (size_t i = 0; i < 8; ++i) {
        const size_t around = i % 4;
        corners[i] = Vector3f(numbers[0], numbers[1], numbers[2]) +
                     turn * size.cwiseProduct(Vector3f(around == 1 || around == 2 ? 0.5f : -0.5f, i > 3 ? 0.5f : -0.5f, around > 1 ? 0.5f : -0.5f));
    }
    return corners;
}

/// Made before the scan is read, so that senseless numbers are told at once. Empty for a box that depends on the scan.
std::function<void(SimpleMesh&)> cropOf(const Arguments& arguments) {
    if (arguments.has("plane")) {
        const auto [axis, at] = axisAndNumber(arguments.text("plane"), "plane", "y=0.5");
        return [axis, at, above = !removesFirst(arguments, "below", "above", true)](SimpleMesh& mesh) { mesh.deleteVertsBelowAxisPlane(at, axis, above); };
    }
    if (arguments.has("sphere")) {
        const auto numbers = numbersOf(arguments, "sphere", 4, 4, "X,Y,Z,RADIUS");
        if (!(numbers[3] > 0)) throw UsageError("The radius must be greater than 0");
        return [numbers, inside = removesFirst(arguments, "inside", "outside", true)](SimpleMesh& mesh) {
            mesh.deleteVertsInSphere({numbers[0], numbers[1], numbers[2]}, numbers[3], inside);
        };
    }
    const bool inside = removesFirst(arguments, "inside", "outside", false);
    if (arguments.text("box") == "auto") return {};
    return [corners = boxOf(arguments), inside](SimpleMesh& mesh) { mesh.deleteVertsForOBB(corners, inside); };
}

EditedModel openModelOf(const Scan& scan) {
    if (!scan.hasTextureFiles()) throw CommandError("The scan has no textured model; \"orvalis texture\" makes one");
    return orThrow(EditedModel::open(scan));
}

void saveAndTell(Scan& scan, EditedModel& model, size_t facesBefore) {
    if (!model.isNewest(scan)) throw CommandError("The model was made anew meanwhile; nothing was changed");
    orThrow(model.save(scan));
    const std::string output = scan.url / "textured_output.obj";
    if (wantsJson()) return printJson({{"model", output}, {"faces", model.mesh->numFaces()}, {"vertices", model.mesh->numVertices()}, {"faces_before", facesBefore}});
    std::printf("%s: %zu faces", output.c_str(), model.mesh->numFaces());
    std::printf(facesBefore == model.mesh->numFaces() ? "\n" : ", before %zu\n", facesBefore);
}

void crop(const Arguments& arguments) {
    if (arguments.has("box") + arguments.has("plane") + arguments.has("sphere") != 1) throw UsageError("crop needs one of --box, --plane and --sphere");
    auto cut = cropOf(arguments);
    const auto scan = openScan(arguments.words[0]);
    const EditedModel before = openModelOf(*scan);
    if (!cut)
        cut = [corners = before.cropBox(*scan).points, inside = arguments.text("remove") == "inside"](SimpleMesh& mesh) { mesh.deleteVertsForOBB(corners, inside); };
    EditedModel after = before.cropped(cut);
    if (!after.mesh->numFaces()) throw CommandError("That would leave nothing of the model");
    if (after.mesh->mesh.indices == before.mesh->mesh.indices) throw CommandError("That would cut nothing off the model");
    saveAndTell(*scan, after, before.mesh->numFaces());
}

void transform(const Arguments& arguments) {
    Eigen::Affine3f moved = Eigen::Affine3f::Identity();
    if (arguments.has("scale")) moved.prescale(float(arguments.number("scale", 1, 1e-4, 1e4)));
    if (arguments.has("turn")) {
        const auto [axis, degrees] = axisAndNumber(arguments.text("turn"), "turn", "y=90");
        moved.prerotate(Eigen::AngleAxisf(degrees * float(M_PI) / 180, Vector3f::Unit(axis)));
    }
    if (arguments.has("move")) {
        const auto offset = numbersOf(arguments, "move", 3, 3, "X,Y,Z");
        moved.pretranslate(Vector3f(offset[0], offset[1], offset[2]));
    }
    const bool ground = arguments.has("ground"), centre = arguments.has("centre");
    if (!arguments.has("scale") && !arguments.has("turn") && !arguments.has("move") && !ground && !centre) throw UsageError("transform needs to know what to do, for instance --ground");
    const auto scan = openScan(arguments.words[0]);
    EditedModel model = openModelOf(*scan);
    if (!moved.matrix().isIdentity()) model = model.moved(moved.matrix());
    if (ground) model = model.standingOnGround();
    if (centre) model = model.centredXZ();
    saveAndTell(*scan, model, model.mesh->numFaces());
}
}

extern const Command cropCommand{
    "crop", "SCAN", "cuts the textured model",
    {{"box", "BOX", "\"auto\", or its middle and sides X,Y,Z,WIDTH,HEIGHT,LENGTH in meters; behind them DEGREES if it is turned"},
     {"plane", "AXIS=METERS", "for instance y=0.5"},
     {"sphere", "X,Y,Z,RADIUS", "in meters"},
     {"remove", "SIDE", "inside or outside, of a plane below or above; else outside of a box, inside of a sphere, below a plane"}},
    crop};

extern const Command transformCommand{
    "transform", "SCAN", "moves, turns and scales the textured model, in the order of these options",
    {{"scale", "FACTOR", "about the origin"},
     {"turn", "AXIS=DEGREES", "about the origin, for instance y=90"},
     {"move", "X,Y,Z", "in meters"},
     {"ground", "", "puts its floor at height 0"},
     {"centre", "", "puts its middle over the origin"}},
    transform};
