#include "platform/scene/OBBVisuals.h"

#include "core/geometry/MatrixCoding.h"

#include <Eigen/LU>

#include <algorithm>
#include <cfloat>
#include <optional>

using namespace view3d;
using Eigen::Vector2f;
using Eigen::Vector3f;

namespace {
constexpr int lineCorners[12][2] = {{0, 1}, {0, 4}, {3, 0}, {1, 2}, {2, 3}, {1, 5}, {2, 6}, {3, 7}, {4, 5}, {5, 6}, {6, 7}, {7, 4}};
}

void OBBVisuals::build(OVSCNView& view) {
    if (linesNode) linesNode->removeFromParent();
    linesNode = std::make_shared<Node>("obb_lines");
    lines_.clear();
    for (int i = 0; i < 12; ++i) {
        lines_.push_back(std::make_shared<SKLine>(secondaryLabel, lineRadius_));
        lines_.back()->setOpacity(lineOpacity_);
        linesNode->addChild(lines_.back());
    }
    update();
    applyDefaultColors();
    auto follow = [this](const Node& camera, const OVSCNView& view) {
        const bool orthographic = camera.camera() && camera.camera()->orthographic;
        updateScaleForCamera(orthographic, camera.worldPosition(), camera.camera() ? camera.camera()->orthographicScale : 1);
        if (dimensionOverlay) dimensionOverlay->layout(view);
    };
    subscription_ = view.observeCamera(follow);
    if (view.pointOfView) follow(*view.pointOfView, view);
}

void OBBVisuals::update() {
    for (size_t i = 0; i < lines_.size(); ++i) {
        lines_[i]->setStartPos(obb->points[lineCorners[i][0]]);
        lines_[i]->setEndPos(obb->points[lineCorners[i][1]]);
    }
    if (dimensionOverlay) dimensionOverlay->updateLabels();
}

void OBBVisuals::updateScaleForCamera(bool isOrthographic, const Vector3f& position, float scale) {
    for (auto& line : lines_) {
        float factor = scale * 1.66f;
        if (!isOrthographic) {
            factor = FLT_MAX;
            for (float t : {0.f, 0.25f, 0.5f, 0.75f})
                factor = std::min(factor, (line->startPos() + (line->endPos() - line->startPos()) * t - position).norm());
        }
        line->setRadius(factor * lineRadius_);
    }
}

void OBBVisuals::applyDefaultColors() {
    const Color first[] = {systemRed, systemGreen, systemBlue};
    for (size_t i = 0; i < lines_.size(); ++i) lines_[i]->setColor(i < 3 ? first[i] : secondaryLabel);
}

void OBBVisuals::setVisualState(OBBVisualState state) {
    state_ = state;
    const bool editing = state == OBBVisualState::editing;
    lineOpacity_ = editing ? 0.9f : 0.6f;
    if (!editing) applyDefaultColors();
    for (auto& line : lines_) {
        if (editing) line->setColor(systemGreen);
        line->setRenderingOrderRecursively(editing ? 100 : 0);
        line->setReadsDepth(!editing);
        line->setOpacity(lineOpacity_);
    }
    update();
}

void OBBVisuals::setHidden(bool hidden) {
    hidden_ = hidden;
    if (linesNode) linesNode->setHidden(hidden);
    if (dimensionOverlay) dimensionOverlay->isHidden = hidden;
}

DimensionOverlayView::DimensionOverlayView(std::weak_ptr<const OrientedBoundingBox> obb, std::function<std::string(float)> formatLength)
    : obb_(std::move(obb)), formatLength_(std::move(formatLength)) {
    dimensions_[0].letter = "W", dimensions_[0].letterColor = systemRed;
    dimensions_[1].letter = "L", dimensions_[1].letterColor = systemBlue;
    dimensions_[2].letter = "H", dimensions_[2].letterColor = systemGreen;
    updateLabels();
}

void DimensionOverlayView::updateLabels() {
    const auto box = obb_.lock();
    if (!box) return;
    const int ends[] = {1, 3, 4};
    for (int i = 0; i < 3; ++i) dimensions_[i].length = formatLength_((box->points[ends[i]] - box->points[0]).norm());
}

/// Where a line enters the picture and leaves it, as fractions of its length; nothing when it passes beside.
using Part = std::pair<float, float>;
static std::optional<Part> partInPicture(const Eigen::Matrix4f& clipFromWorld, const Vector3f& from, const Vector3f& to) {
    const Eigen::Vector4f a = clipFromWorld * from.homogeneous(), b = clipFromWorld * to.homogeneous();
    float enters = 0, leaves = 1;
    const Eigen::Vector4f borders[] = {{1, 0, 0, 1}, {-1, 0, 0, 1}, {0, 1, 0, 1}, {0, -1, 0, 1}};   // inside is positive
    for (const Eigen::Vector4f& border : borders) {
        const float atA = border.dot(a), atB = border.dot(b);
        if (atA < 0 && atB < 0) return {};
        if (atA < 0) enters = std::max(enters, atA / (atA - atB));
        if (atB < 0) leaves = std::min(leaves, atA / (atA - atB));
    }
    if (enters >= leaves) return {};
    return Part{enters, leaves};
}

void DimensionOverlayView::layout(const OVSCNView& view) {
    const auto box = obb_.lock();
    for (Dimension& dimension : dimensions_) dimension.alpha = 0;
    if (!box || !view.pointOfView || !view.pointOfView->camera()) return;
    const auto& c = box->points;
    const Vector3f axes[3] = {c[1] - c[0], c[3] - c[0], c[4] - c[0]};   // width, length, height
    const Eigen::Matrix4f pose = view.pointOfView->worldTransform();
    const Vector3f eye = pose.col(3).head<3>(), z = pose.col(2).head<3>();
    const Camera& camera = *view.pointOfView->camera();
    const float distance = camera.orthographic ? camera.orthographicScale * 2.81f : (eye - box->center()).norm();

    struct Edge { int dimension, from, to; struct { int axis; float sign; } offsets[2]; };
    constexpr int W = 0, L = 1, H = 2;
    constexpr Edge edges[] = {{W, 0, 1, {{H, -1}, {L, -1}}}, {W, 2, 3, {{H, -1}, {L, 1}}}, {L, 0, 3, {{W, -1}, {H, -1}}}, {L, 1, 2, {{W, 1}, {H, -1}}},
                              {H, 0, 4, {{W, -1}, {L, -1}}}, {H, 1, 5, {{W, 1}, {L, -1}}}, {H, 2, 6, {{W, 1}, {L, 1}}}, {H, 3, 7, {{W, -1}, {L, 1}}},
                              // The upper ones float before the model, so they serve only where no lower one is in the picture.
                              {W, 4, 5, {{H, 1}, {L, -1}}}, {W, 6, 7, {{H, 1}, {L, 1}}},
                              {L, 4, 7, {{W, -1}, {H, 1}}}, {L, 5, 6, {{W, 1}, {H, 1}}}};
    float best[3] = {-1e6f, -1e6f, -1e6f};
    const Eigen::Matrix4f clipFromWorld = camera.clipFromView(view.size().x() / view.size().y()) * pose.inverse();
    constexpr float shortest = 80;   // points of an edge that is cut off by the border
    for (const Edge& edge : edges) {
        Vector3f offset = Vector3f::Zero();
        for (auto [axis, sign] : edge.offsets) {   // away from the box, as far as that direction can be seen
            const float angle = std::min(angleBetweenVectors(axes[axis], z), angleBetweenVectors(axes[axis], -z)) / (float(M_PI) / 2);
            if (axes[axis].norm() > 0) offset += angle * sign * distance * 0.07f * axes[axis].normalized();
        }
        const Vector3f start = c[edge.from] + offset, way = c[edge.to] - c[edge.from];
        if (edge.from > 3 && dimensions_[edge.dimension].alpha > 0) continue;
        const auto seen = partInPicture(clipFromWorld, start, start + way);
        if (!seen) continue;
        const Vector3f from = start + seen->first * way, to = start + seen->second * way, middle = (from + to) / 2;
        const Vector3f a = view.projectPoint(from), b = view.projectPoint(to), m = view.projectPoint(middle);
        float angle = angleBetweenVectors(z, to - from) * 180 / float(M_PI);
        if (angle > 90) angle = 180 - angle;
        const float t = std::clamp((angle / 90 - 0.2f) / 0.55f, 0.f, 1.f);
        if ((seen->first > 0 || seen->second < 1) && (a - b).head<2>().norm() < shortest) continue;
        const float score = (m.x() + m.y()) * 0.00009f - (eye - middle).norm();
        if (!(score > best[edge.dimension])) continue;
        best[edge.dimension] = score;
        Dimension& dimension = dimensions_[edge.dimension];
        dimension.from = a.head<2>(), dimension.to = b.head<2>(), dimension.middle = m.head<2>();
        dimension.alpha = t * t * (3 - 2 * t);
    }
}
