#include "app/storage/SceneItem.h"

#include "app/storage/Scan.h"
#include "core/base/Json.h"
#include "core/geometry/MatrixCoding.h"
#include "platform/preferences/Folders.h"

#include <Eigen/Geometry>
#include <atomic>
#include <cmath>

namespace fs = std::filesystem;
using nlohmann::json;

// ---- references

std::optional<fs::path> ScanReference::folder() const {
    const bool plain = !scanDirName.empty() && scanDirName != "." && scanDirName != ".." && scanDirName.find('/') == std::string::npos && scanDirName.find('\0') == std::string::npos;
    const bool inProject = scanLocation == ScanLocation::projectRelative;
    if (!plain || (inProject && project.empty())) return {};
    return (inProject ? project : documentsFolder()) / scanDirName;
}

std::shared_ptr<Scan> ScanReference::scan() const {
    const auto path = folder();
    return path ? Scan::init(*path) : nullptr;
}

bool ScanReference::namesSameFolder(const ScanReference& other) const {
    return scanLocation == other.scanLocation && scanDirName.size() == other.scanDirName.size() && containsIgnoringCase(scanDirName, other.scanDirName);
}

json toJson(const ScanReference& reference) {
    return {{"scanDirName", reference.scanDirName}, {"scanLocation", int(reference.scanLocation)}, {"scanType", int(reference.scanType)}};
}

std::optional<ScanReference> scanReferenceFromJson(const json& document) {
    if (!document.is_object()) return {};
    const json *name = jsonMember(document, "scanDirName"), *location = jsonMember(document, "scanLocation"), *type = jsonMember(document, "scanType");
    if (!name || !name->is_string() || !location || !type) return {};
    const auto where = jsonInteger(*location), what = jsonInteger(*type);
    if (!where || !what || *where < 0 || *where > 1 || *what < 0 || *what > 1) return {};
    return ScanReference{name->get<std::string>(), ScanReference::ScanLocation(*where), ScanReference::ScanType(*what), {}};
}

// ---- the tree

SceneItem::SceneItem(SceneItemType type, std::string name, std::optional<ScanReference> scanRef)
    : type(type), name(std::move(name)), scanRef(std::move(scanRef)) {
    static std::atomic<unsigned> made = 0;
    color = Color(made++ % 6);
}

SceneItemPtr SceneItem::makeGroup(std::string name) { return SceneItemPtr(new SceneItem(SceneItemType::group, std::move(name), {})); }
SceneItemPtr SceneItem::makeScan(std::optional<ScanReference> scanRef) { return SceneItemPtr(new SceneItem(SceneItemType::scan, {}, std::move(scanRef))); }

static bool isInvertible(const Eigen::Matrix4f& matrix) { return matrix.allFinite() && matrix.inverse().allFinite(); }

std::string SceneItem::displayName() const {
    if (type == SceneItemType::group) return name;
    const auto scan = scanRef ? scanRef->scan() : nullptr;
    return scan ? scan->shownName() : "Unknown_";
}

Eigen::Matrix4f SceneItem::sceneFromFile(const Eigen::Matrix4f& shownFromCaptured) const { return placement * fileFromSession_.inverse() * shownFromCaptured.inverse(); }

void SceneItem::readFiles(const ScanInfo& info) {
    fileFromSession_ = isInvertible(info.transformToWorldMap) ? info.transformToWorldMap : Eigen::Matrix4f::Identity();
}

Eigen::Matrix4f placementByRecord(const Scan& scan) {
    const ScanInfo info = scan.scanInfo.value_or(ScanInfo());
    const Eigen::Matrix4f sceneFromModel = info.userTransform.value_or(Eigen::Matrix4f::Identity());
    const Eigen::Matrix4f modelFromSession = scan.shownFromCaptured() * info.transformToWorldMap, told = sceneFromModel * modelFromSession;
    const Eigen::Matrix3f linear = told.topLeftCorner<3, 3>();
    const float scale = std::cbrt(linear.determinant());
    if (scale > 0 && linear.isUnitary(1e-4f)) return told;
    // Scaled back about the model's origin, as it was scaled: what stood on the ground still does.
    Eigen::Vector4f back(1 / scale, 1 / scale, 1 / scale, 1);
    if (scale < 0 && linear(1, 1) > 0) back.segment<2>(1) *= -1;   // an upright mirror image stays upright
    Eigen::Affine3f place(sceneFromModel * back.asDiagonal() * modelFromSession);
    if (!isInvertible(place.matrix())) return Eigen::Matrix4f::Identity();
    place.linear() = place.rotation();   // a record may tell of an uneven scale
    return place.matrix();
}

std::vector<SceneItemPtr> SceneItem::allDescendants() const {
    std::vector<SceneItemPtr> all = children;
    for (const SceneItemPtr& child : children) {
        const auto below = child->allDescendants();
        all.insert(all.end(), below.begin(), below.end());
    }
    return all;
}

SceneItemPtr SceneItem::item(const ScanReference& scan) const {
    for (const SceneItemPtr& item : allDescendants())
        if (item->scanRef && item->scanRef->namesSameFolder(scan)) return item;
    return nullptr;
}

// ---- its file

json toJson(const SceneItem& root) {
    json item{{"scanRef", root.scanRef ? toJson(*root.scanRef) : json()}, {"opacity", root.opacity}};
    if (root.type == SceneItemType::group) item["name"] = root.name;
    if (root.sceneFromSession) item["sceneFromSession"] = keyedMatrix(*root.sceneFromSession);
    json children = json::array();
    for (const SceneItemPtr& child : root.children) children.push_back(toJson(*child));
    return {{"type", int(root.type)}, {"item", std::move(item)}, {"children", std::move(children)}};
}

Result<SceneItemPtr> sceneItemFromJson(const json& document) {
    const Failure damaged{"the tree of the scene is damaged"};
    if (!document.is_object()) return damaged;
    const json *type = jsonMember(document, "type"), *item = jsonMember(document, "item"), *children = jsonMember(document, "children");
    const auto kind = type ? jsonInteger(*type) : std::nullopt;
    if (!kind || *kind < 0 || *kind > 1 || !item || !item->is_object() || !children || !children->is_array()) return damaged;
    SceneItemPtr made;
    if (SceneItemType(*kind) == SceneItemType::group) {
        const json* name = jsonMember(*item, "name");
        if (!name || !name->is_string()) return damaged;
        made = SceneItem::makeGroup(name->get<std::string>());
    } else {
        made = SceneItem::makeScan({});
    }
    if (const json* reference = jsonMember(*item, "scanRef")) made->scanRef = scanReferenceFromJson(*reference);
    if (const json* opacity = jsonMember(*item, "opacity"); opacity && opacity->is_number() && std::isfinite(opacity->get<double>())) made->opacity = opacity->get<double>();
    if (const json* place = jsonMember(*item, "sceneFromSession")) made->sceneFromSession = matrixFromKeyed(*place);
    if (made->sceneFromSession && !isInvertible(*made->sceneFromSession)) made->sceneFromSession.reset();
    if (made->sceneFromSession) made->placement = *made->sceneFromSession;
    for (const json& child : *children) {
        auto below = sceneItemFromJson(child);
        if (!below) return below;
        made->children.push_back(std::move(*below));
    }
    return made;
}
