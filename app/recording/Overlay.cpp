#include "app/recording/Overlay.h"

#include <algorithm>

namespace capture {
namespace {
using view3d::Color;
using view3d::DrawItem;
using view3d::Shader;

constexpr float pointSize = 0.012f, referencePointSize = 0.008f;   // metres

/// Hides what lies behind, and shows what the camera sees there.
DrawItem window(const view3d::GeometryPtr& geometry, const Eigen::Matrix4f& transform) {
    DrawItem item;
    item.geometry = geometry, item.worldFromModel = transform;
    item.material.color = {0, 0, 0, 0};
    item.material.lit = item.material.vertexColors = false;
    item.material.doubleSided = true;
    return item;
}

DrawItem lines(const view3d::GeometryPtr& geometry, const Eigen::Matrix4f& transform, Overlay::Look look) {
    DrawItem item = window(geometry, transform);
    item.renderingOrder = 1;
    item.material.writesDepth = false;
    if (look == Overlay::Look::Wires) {
        item.material.shader = Shader::Wires, item.material.vertexColors = true;
        item.material.color = {1, 1, 1, 0.55f}, item.material.parameters = {0.62f, 0.86f, 0.72f, 0.13f};
    } else {
        item.material.shader = Shader::Squares;
        item.material.color = {0.62f, 0.36f, 0.94f, 0.6f}, item.material.parameters = {0.1f, 0.6f, 0, 0};
    }
    return item;
}
}

void Overlay::addSurface(view3d::Frame& picture, const ar::Frame& frame, Look look) {
    if (frame.meshAnchors != anchors_) {
        anchors_ = frame.meshAnchors;
        std::map<std::shared_ptr<const MeshAnchor>, Piece> pieces;
        for (const auto& anchor : anchors_) {
            Piece& piece = pieces[anchor];
            if (const auto known = pieces_.find(anchor); known != pieces_.end()) piece = known->second;
            else piece = {view3d::wireGeometry(anchor->vertices, anchor->faces),
                          std::make_shared<view3d::Geometry>(view3d::GeometryData{.positions = anchor->vertices, .normals = {}, .colors = {}, .texcoords = {}, .indices = anchor->faces})};
        }
        pieces_ = std::move(pieces);
    }
    for (const auto& [anchor, piece] : pieces_) {
        picture.items.push_back(window(piece.hull, anchor->transform));
        picture.items.push_back(lines(piece.surface, anchor->transform, look));
    }
}

void Overlay::addPoints(view3d::Frame& picture, const PointRing& ring) {
    const auto points = ring.points();
    const size_t count = (points.size() + PointRing::part - 1) / PointRing::part;
    parts_.resize(count);
    for (size_t p = 0; p < count; ++p) {
        Part& part = parts_[p];
        if (const uint64_t changes = ring.changes(p); changes != part.changes || !part.points) {
            part.changes = changes;
            view3d::GeometryData data;
            data.primitive = view3d::Primitive::Points, data.pointSize = pointSize;
            for (const ParticleUniforms& point : points.subspan(p * PointRing::part, std::min(PointRing::part, points.size() - p * PointRing::part))) {
                if (point.confidence < 1 || point.depth > 10) continue;
                data.positions.insert(data.positions.end(), point.position, point.position + 3);
                data.colors.push_back(view3d::packColor(point.color[0], point.color[1], point.color[2]));
            }
            part.points = std::make_shared<view3d::Geometry>(std::move(data));
        }
        DrawItem item;
        item.geometry = part.points;
        item.material.lit = false;
        picture.items.push_back(std::move(item));
    }
}

void Overlay::addReference(view3d::Frame& picture, Reference& reference) {
    const SimpleObjMesh& mesh = reference.mesh;
    if (!reference.drawn) {
        if (mesh.numFaces()) {
            reference.drawn = view3d::wireGeometry(mesh.positions, mesh.indices);
        } else {
            view3d::GeometryData data;
            data.primitive = view3d::Primitive::Points, data.pointSize = referencePointSize;
            data.positions = mesh.positions;
            reference.drawn = std::make_shared<view3d::Geometry>(std::move(data));
        }
    }
    const Color colour{reference.color.x(), reference.color.y(), reference.color.z(), 1};
    if (!mesh.numFaces()) {
        DrawItem item;
        item.geometry = reference.drawn, item.worldFromModel = reference.transform;
        item.material.lit = false, item.material.color = colour;
        return picture.items.push_back(std::move(item));
    }
    picture.items.push_back(window(reference.drawn, reference.transform));
    DrawItem drawn = lines(reference.drawn, reference.transform, Overlay::Look::Wires);
    drawn.material.color = colour.withAlpha(0.7f), drawn.material.parameters = {0.6f, 0.8f, 0.6f, 0.45f};
    picture.items.push_back(std::move(drawn));
}

}
