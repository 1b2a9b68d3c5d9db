#include "platform/scene/Nodes.h"

using namespace view3d;
using Eigen::Matrix4f;
using Eigen::Vector3f;

namespace {

void unlit(Node& node, const Color& color) {
    node.changeMaterial([&](Material& m) { m.color = color, m.lit = false; });
}

Eigen::Quaternionf turn(float angle, const Vector3f& axis) { return Eigen::Quaternionf(Eigen::AngleAxisf(angle, axis)); }

}

SKLine::SKLine(const Color& color, float radius) : color_(color), radius_(radius), capsuleNode_(std::make_shared<Node>()) {
    // All lines share one rod, which is stretched: a change of place or thickness makes nothing new.
    static const GeometryPtr rod = coneGeometry(1, 1, 1, 10);
    capsuleNode_->setGeometry(rod);
    unlit(*capsuleNode_, color);
    addChild(capsuleNode_);
    update();
}

void SKLine::setColor(const Color& color) {
    color_ = color;
    capsuleNode_->changeMaterial([&](Material& m) { m.color = color; });
}

void SKLine::setReadsDepth(bool reads) {
    capsuleNode_->changeMaterial([&](Material& m) { m.readsDepth = reads; });
}

void SKLine::update() {
    setWorldPosition((start_ + end_) / 2);
    lookAt(end_);
    Matrix4f rod = Matrix4f::Identity();   // its y axis along the line's z
    rod.col(0).head<3>() = Vector3f(radius_, 0, 0);
    rod.col(1).head<3>() = Vector3f(0, 0, std::max((end_ - start_).norm(), 1e-9f));
    rod.col(2).head<3>() = Vector3f(0, -radius_, 0);
    capsuleNode_->setTransform(rod);
    if (endArrowNode_ && hasEndArrow_) {
        endArrowNode_->setPosition({0, 0, -(end_ - start_).norm() / 2});
        endArrowNode_->setScale(radius_ * 5);
    }
}

void SKLine::setHasEndArrow(bool shown) {
    hasEndArrow_ = shown;
    if (!shown) {
        if (endArrowNode_) endArrowNode_->removeFromParent();
        return;
    }
    if (!endArrowNode_) {
        auto cone = std::make_shared<Node>();
        cone->setGeometry(coneGeometry(0, 1, 1));
        unlit(*cone, color_);
        cone->setRotation(turn(-float(M_PI) / 2, Vector3f::UnitX()));
        endArrowNode_ = std::make_shared<Node>();
        endArrowNode_->addChild(cone);
    }
    addChild(endArrowNode_);
    update();
}

AxisGrid::AxisGrid(float radius, float length) {
    const Color colors[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    const Eigen::Quaternionf turns[] = {turn(float(M_PI) / 2, Vector3f::UnitZ()), Eigen::Quaternionf::Identity(), turn(float(M_PI) / 2, Vector3f::UnitX())};
    const GeometryPtr capsule = capsuleGeometry(radius, length);
    for (int axis = 0; axis < 3; ++axis) {
        auto node = std::make_shared<Node>();
        node->setGeometry(capsule);
        unlit(*node, colors[axis]);
        node->setRotation(turns[axis]);
        node->setPosition(Vector3f::Unit(axis) * length / 2);
        addChild(node);
    }
}

SCNFrustrum::SCNFrustrum(const Matrix4f& worldFromCamera, TexturePtr image, bool selected, const Color& color, float size) {
    const float width = 0.75f * size, height = image ? width * float(image->height()) / float(image->width()) : width;
    const Vector3f tl(-width / 2, height / 2, -size), tr(width / 2, height / 2, -size), br(width / 2, -height / 2, -size), bl(-width / 2, -height / 2, -size), o(0, 0, 0);
    auto lines = std::make_shared<Node>();
    lines->setGeometry(tubeGeometry({tl, tr, br, bl, tl, o, tr, br, o, bl}, 0.0025f, 4));
    unlit(*lines, color);
    addChild(lines);
    if (image) {
        auto picture = std::make_shared<Node>();
        picture->setGeometry(planeGeometry(width, height));
        picture->changeMaterial([&](Material& m) { m.texture = image, m.doubleSided = true, m.lit = false; });
        picture->setPosition({0, 0, -size});
        picture->setOpacity(0.83f);
        addChild(picture);
    }
    if (selected) addChild(std::make_shared<AxisGrid>(0.002f, 0.07f));
    setTransform(worldFromCamera);
}

NodePtr makeCamerasNode(const std::vector<Matrix4f>& worldFromCamera, const std::vector<TexturePtr>& pictures, float size) {
    auto all = std::make_shared<Node>("cameras");
    std::vector<Vector3f> path;
    for (size_t i = 0; i < worldFromCamera.size(); ++i) {
        auto frustum = std::make_shared<SCNFrustrum>(worldFromCamera[i], i < pictures.size() ? pictures[i] : nullptr, false, systemBlue, 0.25f);
        frustum->setScale(0.1f * size);
        all->addChild(frustum);
        path.push_back(worldFromCamera[i].col(3).head<3>());
    }
    if (path.size() > 1) {
        auto line = std::make_shared<Node>();
        line->setGeometry(tubeGeometry(path, 0.002f * size, 12));
        unlit(*line, systemGreen);
        all->addChild(line);
    }
    return all;
}

GridPlane::GridPlane() {
    static const GeometryPtr plate = planeGeometry(50, 50);
    auto grid = std::make_shared<Node>();
    grid->setGeometry(plate);
    grid->changeMaterial([](Material& m) {
        m.shader = Shader::Grid;
        m.lit = m.writesDepth = false;
        m.doubleSided = true;
    });
    grid->setRotation(turn(-float(M_PI) / 2, Vector3f::UnitX()));
    addChild(grid);
}

void applyVizMode(MeshVizMode mode, Node& model, Node& camera, TexturePtr image) {
    const bool hasColors = image || (model.geometry() && !model.geometry()->data().colors.empty());
    model.changeMaterial([&](Material& m) {
        m.lines = false;
        m.color = {};
        m.shader = mode == MeshVizMode::normals ? Shader::Normals : Shader::Surface;
        m.lit = mode == MeshVizMode::untextured || (mode == MeshVizMode::textured && !hasColors);   // what has colours was lit when it was captured
        m.texture = mode == MeshVizMode::untextured || mode == MeshVizMode::normals ? nullptr : std::move(image);
        m.vertexColors = mode == MeshVizMode::textured;
    });
    if (mode <= MeshVizMode::normals)
        camera.changeCamera([&](Camera& c) { c.occlusion = model.material().lit ? 5.7f : 0; });
}

void applyWireframe(MeshVizMode mode, Node& model) {
    model.changeMaterial([&](Material& m) {
        if (mode != MeshVizMode::textured) m.texture = nullptr, m.vertexColors = false, m.color = systemBlue;
        m.lit = mode != MeshVizMode::textured;   // where lines lie close they still show the shape
        m.shader = Shader::Surface;
        m.lines = true;
    });
}
