#include "app/storage/ScanInfo.h"

#include "core/base/Json.h"
#include "core/geometry/MatrixCoding.h"

#include <Eigen/LU>
#include <type_traits>

using nlohmann::json;

namespace {
template <class Info, class Visit>
void eachField(Info& info, Visit visit) {
    visit("numVertices", info.numVertices);
    visit("numFaces", info.numFaces);
    visit("numImages", info.numImages);
    visit("numVertices_orig", info.numVertices_orig);
    visit("numFaces_orig", info.numFaces_orig);
    visit("title", info.title);
    visit("projectVersion", info.projectVersion);
    visit("isFavorite", info.isFavorite);
    visit("userOBB", info.userOBB);
    visit("uuid", info.uuid);
    visit("meta_code", info.meta_code);
    visit("meta_notes", info.meta_notes);
    visit("transformToWorldMap", info.transformToWorldMap);
    visit("userTransform", info.userTransform);
    visit("editTransform", info.editTransform);
    visit("editBox", info.editBox);
    visit("refinedBox", info.refinedBox);
    visit("captureMode", info.captureMode);
    visit("captureResolution", info.captureResolution);
    visit("editStatusTexturedModel", info.editStatusTexturedModel);
    visit("editCutNothing", info.editCutNothing);
    visit("modifiedStatusRefinedModel", info.modifiedStatusRefinedModel);
    visit("refinedSinceTextured", info.refinedSinceTextured);
    visit("gpsLongitude", info.gpsLongitude);
    visit("gpsLatitude", info.gpsLatitude);
    visit("gpsAltitude", info.gpsAltitude);
    visit("appVersionString", info.appVersionString);
    visit("appBuildString", info.appBuildString);
}

constexpr int lastValue(ScanMode) { return int(ScanMode::TrueDepth); }
constexpr int lastValue(ScanInfo::EditStatus) { return int(ScanInfo::EditStatus::Edited); }
constexpr int lastValue(ScanInfo::ModifiedStatus) { return int(ScanInfo::ModifiedStatus::Modified); }

// Each `read` leaves the field alone when the value doesn't fit.
void read(const json& value, int64_t& field) { field = jsonInteger(value).value_or(field); }
void read(const json& value, bool& field) { field = jsonInteger(value) == 1; }
void read(const json& value, std::string& field) { if (value.is_string()) field = value.get<std::string>(); }
void read(const json& value, Eigen::Matrix4f& field) { field = matrixFromKeyed(value).value_or(field); }

void read(const json& value, float& field) {
    if (value.is_number() && std::isfinite(value.get<float>())) field = value.get<float>();
}

template <class Enum>
    requires std::is_enum_v<Enum>
void read(const json& value, Enum& field) {
    auto number = jsonInteger(value);
    if (number && *number >= 0 && *number <= lastValue(field)) field = Enum(*number);
}

void read(const json& value, std::shared_ptr<OrientedBoundingBox>& field) {
    if (!value.is_object()) return;
    const json* corners = jsonMember(value, "points");
    if (!corners || !corners->is_array() || corners->size() != 8) return;
    std::array<Eigen::Vector3f, 8> points;
    for (size_t i = 0; i < 8; ++i) {
        const json& corner = (*corners)[i];
        if (!corner.is_array() || corner.size() != 3) return;
        for (size_t k = 0; k < 3; ++k) {
            if (!corner[k].is_number() || !std::isfinite(corner[k].get<float>())) return;
            points[i][long(k)] = corner[k].get<float>();
        }
    }
    field = std::make_shared<OrientedBoundingBox>(points);
}

void read(const json& value, std::optional<std::string>& field) { if (value.is_string()) field = value.get<std::string>(); }
void read(const json& value, std::optional<double>& field) { if (value.is_number()) field = value.get<double>(); }
void read(const json& value, std::optional<Eigen::Matrix4f>& field) { field = matrixFromKeyed(value); }

json write(bool field) { return field ? json(1) : json(nullptr); }
json write(const Eigen::Matrix4f& field) { return keyedMatrix(field); }

json write(const std::shared_ptr<OrientedBoundingBox>& field) {
    if (!field) return nullptr;
    json corners = json::array();
    for (const Eigen::Vector3f& point : field->points) corners.push_back({point.x(), point.y(), point.z()});
    return {{"points", corners}};
}

template <class T>
json write(const T& field) {
    if constexpr (std::is_enum_v<T>) return int(field);
    else return field;
}

template <class T>
json write(const std::optional<T>& field) { return field ? write(*field) : json(nullptr); }
}

ScanInfo::ScanInfo() : appVersionString(ORVALIS_VERSION), appBuildString(ORVALIS_BUILD) {}

ScanInfo scanInfoFromJson(const json& document) {
    ScanInfo info;
    info.projectVersion = 0;
    info.editStatusTexturedModel = ScanInfo::EditStatus::Unknown;
    info.modifiedStatusRefinedModel = ScanInfo::ModifiedStatus::Unknown;
    info.appVersionString = info.appBuildString = "-1";
    if (!document.is_object()) return info;
    eachField(info, [&](const char* key, auto& field) {
        if (const json* value = jsonMember(document, key)) read(*value, field);
    });
    if (info.editTransform && !info.editTransform->inverse().allFinite()) info.editTransform.reset();   // no edit flattens a model
    if (info.title == "" || info.title == "Untitled Scan") info.title.reset();   // earlier versions wrote it into every scan
    return info;
}

json toJson(const ScanInfo& info) {
    json document = json::object();
    eachField(info, [&](const char* key, const auto& field) {
        json value = write(field);
        if (!value.is_null()) document[key] = std::move(value);
    });
    return document;
}
