/*
 * Turns the JSON record of one captured frame into optional fields and judges whether its camera
 * can have taken a given photograph. `read` loads the file and passes its object to `from`, which
 * takes the fields one by one and leaves empty what is missing or unfit, without reporting it.
 * Only `flaw` treats an empty field as an error: it asks for both matrices and the intrinsics
 * first, then tests the numbers with `isRigid` and `lensFlaw`.
 */
#include "core/geometry/FrameRecord.h"

#include "core/base/Json.h"
#include "core/geometry/MatrixCoding.h"

#include <Eigen/LU>
#include <algorithm>
#include <cmath>

using nlohmann::json;

namespace {
// Finiteness is tested in the field's own type: 1e300 fills a double, but is infinite as a float
// and leaves such a field empty.
template <class Number>
void readNumber(const json& record, const char* key, std::optional<Number>& field) {
    const json* value = jsonMember(record, key);
    if (value && value->is_number() && std::isfinite(value->get<Number>())) field = value->get<Number>();
}

/// The numbers under `key`; none when it is no list of finite numbers.
std::vector<float> numbersOf(const json& record, const char* key) {
    const json* list = jsonMember(record, key);
    if (!list || !list->is_array()) return {};
    std::vector<float> numbers;
    for (const json& number : *list) {
        // One bad element drops the whole list. Matrices are read by place, so skipping it would
        // shift all later elements.
        if (!number.is_number() || !std::isfinite(number.get<float>())) return {};
        numbers.push_back(number.get<float>());
    }
    return numbers;
}
}

bool isRigid(const Eigen::Matrix4f& pose) {
    // The tolerance applies to squared lengths: axes scaled by 1.004 give 1.008 on the diagonal
    // and pass, 1.006 gives 1.012 and fails.
    constexpr float tolerance = 0.01f, farthest = 5000;  // metres; single precision is too coarse beyond
    const Eigen::Matrix3f turn = pose.topLeftCorner<3, 3>();
    // A mirrored pose has perpendicular unit axes too; only the sign of the determinant tells it
    // from a turn.
    return (turn.transpose() * turn - Eigen::Matrix3f::Identity()).cwiseAbs().maxCoeff() < tolerance && turn.determinant() > 0 &&
           (pose.row(3) - Eigen::RowVector4f(0, 0, 0, 1)).cwiseAbs().maxCoeff() < tolerance &&
           pose.topRightCorner<3, 1>().cwiseAbs().maxCoeff() < farthest;
}

Result<FrameRecord> FrameRecord::read(const std::filesystem::path& path) {
    auto document = readJson(path);
    if (!document) return document.failure();
    if (!document->is_object()) return Failure{"\"" + path.string() + "\" is damaged: it holds no record"};
    return from(*document);
}

FrameRecord FrameRecord::from(const json& stored) {
    FrameRecord record;
    if (const json* index = jsonMember(stored, "frame_index")) record.frame_index = jsonInteger(*index);
    readNumber(stored, "time", record.time);
    record.cameraPoseARFrame = matrix4FromArray(numbersOf(stored, "cameraPoseARFrame"));
    std::vector<float> intrinsics = numbersOf(stored, "intrinsics");
    // Stored row by row, eight numbers lack just the lower right element, which is 1 in an
    // intrinsic matrix.
    if (intrinsics.size() == 8) intrinsics.push_back(1);
    record.intrinsics = matrix3FromArray(intrinsics);
    record.projectionMatrix = matrix4FromArray(numbersOf(stored, "projectionMatrix"));
    readNumber(stored, "motionQuality", record.motionQuality);
    readNumber(stored, "averageVelocity", record.averageVelocity);
    readNumber(stored, "averageAngularVelocity", record.averageAngularVelocity);
    readNumber(stored, "cameraGrain", record.cameraGrain);
    readNumber(stored, "exposureDuration", record.exposureDuration);
    if (const json* hasGPS = jsonMember(stored, "hasGPS")) record.hasGPS = *hasGPS == true;
    readNumber(stored, "latitude", record.latitude);
    readNumber(stored, "longitude", record.longitude);
    readNumber(stored, "altitude", record.altitude);
    readNumber(stored, "horizontalAccuracy", record.horizontalAccuracy);
    readNumber(stored, "verticalAccuracy", record.verticalAccuracy);
    readNumber(stored, "gpsTime", record.gpsTime);
    return record;
}

// The order matters: the later checks dereference the optionals that the first ones found filled.
// The first flaw found is the one reported.
std::string FrameRecord::flaw(ImageSize photograph) const {
    if (!cameraPoseARFrame) return "it has no \"cameraPoseARFrame\"";
    if (!intrinsics) return "it has no \"intrinsics\"";
    if (!projectionMatrix) return "it has no \"projectionMatrix\"";
    if (!isRigid(*cameraPoseARFrame)) return "its pose is none that a camera can have";
    return lensFlaw(*intrinsics, photograph);
}

std::string lensFlaw(const Eigen::Matrix3f& k, ImageSize picture) {
    const float width = float(picture.width), height = float(picture.height), side = std::max(width, height);
    // Both limits scale with the longer side: a picture of 4032 x 3024 takes focal lengths from
    // 403.2 to 80640 pixels. The comparison is negated so that NaN is refused as well.
    for (float focal : {k(0, 0), k(1, 1)})
        if (!(focal >= 0.1f * side && focal <= 20 * side)) return "its focal length doesn't fit the picture";
    if (!(k(0, 2) >= 0 && k(0, 2) <= width && k(1, 2) >= 0 && k(1, 2) <= height)) return "its principal point lies outside the picture";
    return {};
}
