#include "app/storage/EditedModel.h"

#include "app/storage/Crop.h"
#include "app/storage/ScanRun.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <algorithm>
#include <sys/stat.h>
#include <utility>

using Eigen::Matrix4f;
using Eigen::Vector3f;
namespace fs = std::filesystem;

namespace {
constexpr const char* fileName = "textured_output.obj";

/// Another one after each writing. An exchange of files keeps times, so the file's number counts too.
std::string versionOf(const Scan& scan) {
    struct stat file {};
    if (stat((scan.url / fileName).c_str(), &file) != 0) return {};
    return std::to_string(file.st_ino) + " " + std::to_string(file.st_size) + " " + std::to_string(file.st_mtim.tv_sec) + "." + std::to_string(file.st_mtim.tv_nsec);
}

Matrix4f translation(const Vector3f& offset) {
    Matrix4f transform = Matrix4f::Identity();
    transform.topRightCorner<3, 1>() = offset;
    return transform;
}

/// Captured models are some metres wide and lie near the origin.
bool keepsShape(const Matrix4f& editedFromCaptured) {
    constexpr float farthest = 5000;   // metres; single precision is too coarse beyond
    const float scale = std::cbrt(std::abs(editedFromCaptured.topLeftCorner<3, 3>().determinant()));
    return scale > 1e-6f && scale < 1e6f && editedFromCaptured.topRightCorner<3, 1>().norm() < farthest * std::max(scale, 1.f);
}

/// A box around all vertices, for models too flat or too small for a search.
std::array<Vector3f, 8> plainBox(const SimpleObjMesh& mesh) {
    constexpr float thinnest = 0.01f;
    Vector3f low = Vector3f::Constant(INFINITY), high = -low;
    for (size_t i = 0; i < mesh.numVertices(); ++i) {
        const Vector3f point = Vector3f::Map(&mesh.positions[3 * i]);
        low = low.cwiseMin(point), high = high.cwiseMax(point);
    }
    if (!(low.x() <= high.x())) low.setZero(), high.setZero();
    const Vector3f middle = (low + high) / 2, half = ((high - low) / 2).cwiseMax(thinnest / 2);
    std::array<Vector3f, 8> corners;
    for (size_t i = 0; i < 8; ++i) {
        const size_t around = i % 4;
        corners[i] = middle + half.cwiseProduct(Vector3f(around == 1 || around == 2 ? 1 : -1, i > 3 ? 1 : -1, around > 1 ? 1 : -1));
    }
    return corners;
}

bool hasVolume(const std::array<Vector3f, 8>& corners) {
    for (const Vector3f& corner : corners) if (!corner.allFinite()) return false;
    const OrientedBoundingBox box(corners);
    return std::min({box.widthAxis().second, box.heightAxis().second, box.lengthAxis().second}) > 1e-5f;
}
}

Matrix4f poseBesideModel(const Matrix4f& editedFromCaptured, const Matrix4f& worldFromCamera) {
    Matrix4f pose = editedFromCaptured * worldFromCamera;
    for (int axis = 0; axis < 3; ++axis) pose.col(axis).head<3>().normalize();
    if (pose.topLeftCorner<3, 3>().determinant() < 0) pose.col(0) *= -1;   // beside a mirrored model
    return pose;
}

Result<EditedModel> EditedModel::open(const Scan& known) {
    Scan scan = known;
    scan.loadScanInfo();   // another program may have edited it
    if (!scan.hasTextureFiles()) return Failure{"Please process scan before editing"};
    if (auto textured = scan.needTexture(); !textured) return textured.failure();
    EditedModel model;
    model.version = versionOf(scan);
    if (scan.scanInfo) model.editedFromCaptured = scan.scanInfo->editedFromCaptured();
    auto mesh = std::make_shared<SimpleMesh>();
    if (mesh->loadObj(scan.url / fileName, scan.url / "textured_output.jpg") != 0 || !mesh->numFaces())
        return Failure{"The textured model can't be read: \"" + (scan.url / fileName).string() + "\""};
    model.mesh = std::move(mesh);
    if (scan.scanInfo) model.worldMap = scan.scanInfo->transformToWorldMap, model.wasCut = carriesCrop(*scan.scanInfo, ScanModel::Textured);
    std::map<std::string, std::string> picture;
    for (const char* name : {"textured_output.jpg", "textured_output.mtl"})
        if (auto bytes = readFile(scan.url / name)) picture[name] = std::move(*bytes);
    model.picture = std::make_shared<const std::map<std::string, std::string>>(std::move(picture));
    return model;
}

std::optional<EditedModel> EditedModel::shapeIn(const fs::path& file) {
    auto mesh = std::make_shared<SimpleMesh>();
    if (std::error_code error; !fs::exists(file, error) || mesh->loadObj(file) != 0 || !mesh->numFaces()) return {};
    EditedModel model;
    model.mesh = std::move(mesh);
    return model;
}

EditedModel EditedModel::cropped(const std::function<void(SimpleMesh&)>& crop) const {
    auto changed = std::make_shared<SimpleMesh>(*mesh);
    crop(*changed);
    EditedModel next = *this;
    next.cut = cut || changed->mesh.indices != mesh->mesh.indices;
    next.mesh = std::move(changed);
    return next;
}

EditedModel EditedModel::moved(const Matrix4f& transform) const {
    EditedModel next = cropped([&](SimpleMesh& copy) { copy.applyTransform(transform); });
    next.editedFromCaptured = transform * editedFromCaptured;
    next.cut = cut;   // a mirror only turns faces round
    return next;
}

EditedModel EditedModel::standingOnGround() const {
    Vector3f offset;
    EditedModel next = cropped([&](SimpleMesh& copy) { offset = copy.alignModelToMinY(); });
    next.editedFromCaptured = translation(offset) * editedFromCaptured;
    return next;
}

EditedModel EditedModel::centredXZ() const {
    Vector3f offset;
    EditedModel next = cropped([&](SimpleMesh& copy) { offset = copy.alignModelToCentroidXZ(); });
    next.editedFromCaptured = translation(offset) * editedFromCaptured;
    return next;
}

/// How far the vertices that belong to a box reach beyond each of its faces; negative where they end before it.
static std::array<float, 6> reachBeyond(const OrientedBoundingBox& box, const SimpleObjMesh& mesh, float near) {
    std::array<float, 6> reach;
    reach.fill(-INFINITY);
    std::array<Vector3f, 6> normals, onFace;
    for (int face = 0; face < 6; ++face) normals[size_t(face)] = box.faceNormal(face), onFace[size_t(face)] = box.faceTransform(face).col(3).head<3>();
    for (size_t i = 0; i < mesh.numVertices(); ++i) {
        const Vector3f point = Vector3f::Map(&mesh.positions[3 * i]);
        std::array<float, 6> beyond;
        for (size_t face = 0; face < 6; ++face) beyond[face] = (point - onFace[face]).dot(normals[face]);
        if (*std::max_element(beyond.begin(), beyond.end()) > near) continue;   // a stray, or outside of what the box is about
        for (size_t face = 0; face < 6; ++face) reach[face] = std::max(reach[face], beyond[face]);
    }
    return reach;
}

static constexpr float voxel = 0.05f;   // metres

static SimpleMesh inCapturedPlace(const EditedModel& model) {
    SimpleMesh captured = *model.mesh;
    captured.applyTransform(model.editedFromCaptured.inverse());
    return captured;
}

std::shared_ptr<OrientedBoundingBox> EditedModel::boxAround(const ScanInfo& record) const {
    constexpr float gap = 0.02f;   // metres
    const auto stored = boxOf(record, ScanModel::Textured);
    if (!stored || !cut || !mesh->numFaces() || !hasVolume(stored->points)) return stored;
    const auto left = reachBeyond(*stored, inCapturedPlace(*this).mesh, voxel);
    return *std::min_element(left.begin(), left.end()) > -gap ? stored : leastBox();
}

namespace {
/// How a surface lies to a box.
struct Fit {
    std::array<float, 6> reach{};   ///< beyond each side; negative where it ends before that
    double outside = 0;             ///< share of its area
};
}

/// Looks at points all over the faces: those of a simplified mesh may cross a box without a vertex near.
static Fit fitOf(const OrientedBoundingBox& box, const SimpleObjMesh& mesh, float near) {
    const OrientedBoundingBox::Axis axes[] = {box.widthAxis(), box.heightAxis(), box.lengthAxis()};
    const Vector3f middle = box.center();
    Fit fit;
    fit.reach.fill(-INFINITY);
    auto belongs = [&](const Vector3f& point) {
        std::array<float, 6> beyond;
        for (size_t axis = 0; axis < 3; ++axis) {
            const float along = (point - middle).dot(axes[axis].first), half = axes[axis].second / 2;
            beyond[2 * axis] = along - half, beyond[2 * axis + 1] = -along - half;
        }
        if (!(std::ranges::max(beyond) <= near)) return false;
        for (size_t side = 0; side < 6; ++side) fit.reach[side] = std::max(fit.reach[side], beyond[side]);
        return true;
    };
    auto vertex = [&](size_t corner) { return Vector3f::Map(&mesh.positions[3 * size_t(mesh.indices[corner])]); };
    double all = 0;
    for (size_t i = 0; i < mesh.indices.size(); i += 3) {
        const Vector3f first = vertex(i), u = vertex(i + 1) - first, v = vertex(i + 2) - first;
        const int steps = 1 + int(std::min(63.f, std::max(u.norm(), v.norm()) / near));
        int points = 0, outside = 0;
        for (int a = 0; a <= steps; ++a)
            for (int b = 0; a + b <= steps; ++b, ++points) outside += !belongs(first + (float(a) * u + float(b) * v) / float(steps));
        const double area = double(u.cross(v).norm());
        all += area, fit.outside += area * outside / points;
    }
    if (all > 0) fit.outside /= all;
    return fit;
}

/// The least upright box around the well-filled voxels; the higher the `tolerance`, the more it takes for strays.
static OrientedBoundingBox searchedBox(const SimpleMesh& mesh, float tolerance) {
    OBBPoints found;
    mesh.getMinOBB(found, tolerance, voxel);
    OrientedBoundingBox box(std::to_array(found.corners));
    if (!hasVolume(box.points)) return OrientedBoundingBox(plainBox(mesh.mesh));
    const auto reach = reachBeyond(box, mesh.mesh, voxel);   // the search knows only the means of its voxels
    for (int face = 0; face < 6; ++face) box.moveFace(face, std::max(reach[size_t(face)], 0.f));
    return box;
}

/// The shorter and the longer side on the ground, and the height.
static Vector3f sizesOf(const OrientedBoundingBox& box) {
    const float width = box.widthAxis().second, length = box.lengthAxis().second;
    return {std::min(width, length), std::max(width, length), box.heightAxis().second};
}

/// Whether somebody meant `box` to leave out much of the model. Not so if it is as large as the model and only lies askew, or if a
/// search left that out.
static bool isAboutAPart(const OrientedBoundingBox& box, const EditedModel& model, float slack) {
    if ((sizesOf(*model.leastBox()) - sizesOf(box)).maxCoeff() <= slack) return false;
    const SimpleMesh captured = inCapturedPlace(model);
    return std::ranges::none_of(std::array{placeBoxTolerance, thingBoxTolerance, viewerBoxTolerance}, [&](float tolerance) {
        const OrientedBoundingBox found = searchedBox(captured, tolerance);
        return (sizesOf(found) - sizesOf(box)).cwiseAbs().maxCoeff() <= 2 * slack && fitOf(found, captured.mesh, slack).outside > 0.1;
    });
}

std::shared_ptr<OrientedBoundingBox> EditedModel::boxAfter(const std::optional<EditedModel>& earlier,
                                                           std::shared_ptr<OrientedBoundingBox> box) const {
    if (!box || !hasVolume(box->points)) return box;
    const float longest = sizesOf(*box).maxCoeff();
    const float slack = std::clamp(0.03f * longest, 0.01f, voxel);   // by which two surfaces of the same thing differ
    const Fit then = earlier ? fitOf(*box, inCapturedPlace(*earlier).mesh, slack) : Fit();
    const Fit now = fitOf(*box, inCapturedPlace(*this).mesh, slack);
    bool fits = now.outside < then.outside + 0.05;
    if (then.outside > 0.15) fits = now.outside <= 0.05 || isAboutAPart(*box, *earlier, slack);
    // Earlier versions left the whole model's box around a crop. Nobody leaves that much room by hand.
    const Vector3f sizes(box->widthAxis().second, box->heightAxis().second, box->lengthAxis().second);
    const Vector3f spans = sizes + Eigen::Matrix<float, 2, 3>::Map(now.reach.data()).colwise().sum().transpose();
    if (now.outside <= 0.05 && spans.maxCoeff() + slack < longest / 2) fits = false;
    for (size_t side = 0; side < 6; ++side) {
        const float room = then.reach[side] < -slack ? -then.reach[side] : 0;   // who left some isn't after the centimetre
        fits = fits && -now.reach[side] <= std::max(2 * room, -then.reach[side]) + slack;
    }
    if (fits) return box;
    auto least = leastBox();
    least->alignLengthAxis(box->lengthAxis().first);   // length and width keep their names
    return least;
}

std::shared_ptr<OrientedBoundingBox> EditedModel::leastBox() const {
    const SimpleMesh captured = inCapturedPlace(*this);
    // Beside high walls a bare floor fills its columns as thinly as strays do, but there is more of it.
    for (float tolerance = viewerBoxTolerance;; tolerance /= 2) {
        const OrientedBoundingBox box = searchedBox(captured, tolerance);
        if (tolerance < 0.02f || fitOf(box, captured.mesh, voxel).outside <= 0.05) return std::make_shared<OrientedBoundingBox>(box);
    }
}

OrientedBoundingBox EditedModel::cropBox(const Scan& scan) const {
    constexpr float room = 0.07f;
    std::array<Vector3f, 8> corners;
    corners.fill(Vector3f::Zero());
    if (const auto stored = scan.scanInfo ? boxAround(*scan.scanInfo) : nullptr) {
        OrientedBoundingBox box(stored->points);
        box.applyTransform(editedFromCaptured);
        corners = box.points;
    }
    if (OBBPoints found; !hasVolume(corners) && mesh->getMinOBB(found, viewerBoxTolerance, 0.05f)) std::copy_n(found.corners, 8, corners.begin());
    OrientedBoundingBox box(hasVolume(corners) ? corners : plainBox(mesh->mesh));
    box.offsetFace(room);
    return box;
}

bool EditedModel::isNewest(const Scan& scan) const { return version == versionOf(scan); }

Result<void> EditedModel::save(Scan& scan) {
    if (!mesh->numFaces()) return Failure{"Nothing is left of the model"};
    if (!keepsShape(editedFromCaptured)) return Failure{"The model would lie too far away, or be too large or too small, to keep its shape"};
    if (auto ready = scan.prepareRecord(); !ready) return ready;
    auto run = ScanRun::begin(scan);
    if (!run) return run.failure();
    scan.loadScanInfo();   // others may have moved the scan since
    if (mesh->saveObj(run->folder() / fileName) != 0) return Failure{"The model can't be written"};
    std::vector<std::string> made{fileName};
    const bool replaced = !isNewest(scan);
    if (replaced) {   // another picture, or none, is there by now
        for (const auto& [name, bytes] : *picture) {
            if (auto written = writeFile(run->folder() / name, bytes); !written) return written;
            made.push_back(name);
        }
    }
    auto finished = run->finish(scan, made, {}, [&](ScanInfo& record) {
        if (!record.transformToWorldMap.isApprox(worldMap, 1e-6f))   // the whole scan was moved meanwhile
            editedFromCaptured = editedFromCaptured * worldMap * record.transformToWorldMap.inverse();
        record.numVertices = int64_t(mesh->numVertices()), record.numFaces = int64_t(mesh->numFaces());
        recordEdit(record, *this, replaced);
    });
    if (!finished) return finished;
    wasCut |= std::exchange(cut, false);
    version = versionOf(scan);
    worldMap = scan.scanInfo->transformToWorldMap;
    return finished;
}
