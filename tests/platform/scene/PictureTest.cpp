/*
 * Draws small scenes with the shared renderer and looks at the pixels. The fixture keeps a picture
 * of the empty view, a square model and a four-coloured texture; a test changes materials, nodes
 * or the camera, draws again, and either reads the colour where a point of the world shows or
 * measures the share of pixels that changed. Most expectations are therefore colours or areas
 * worked out by hand, with some room for rounding and smoothing. Other tests cover threads that
 * share the renderer and visuals that must follow the camera.
 */
#include "platform/scene/DefaultCameraController.h"
#include "platform/scene/Nodes.h"
#include "platform/scene/OBBVisuals.h"
#include "platform/scene/OVSCNView.h"

#include <atomic>
#include <cstdlib>
#include <gtest/gtest.h>
#include <thread>

using namespace view3d;
using Eigen::Vector3f;

namespace {

/// Draws, and keeps the picture in the folder that PICTURES names, for people to look at.
Pixels8 draw(const OVSCNView& view, const char* name, bool resting = true) {
    // The frame has the size of the view, so what projectPoint returns can be used directly as a
    // pixel of the picture.
    auto picture = Renderer::shared().draw(view.frame(int(view.size().x()), int(view.size().y()), resting));
    EXPECT_TRUE(picture) << (picture ? "" : picture.reason());
    // A failed drawing is already noted above; a picture of the right size lets the caller go on
    // reading pixels without leaving its bounds.
    if (!picture) return Pixels8(int(view.size().x()), int(view.size().y()), 3);
    const Pixels8 image = picture->rgb();
    if (const char* folder = std::getenv("PICTURES")) writePng(std::filesystem::path(folder) / (std::string(name) + ".png"), image);
    return image;
}

// Brings the bytes to the range from 0 to 1, in which materials state their colours.
Vector3f at(const Pixels8& image, int x, int y) { return Vector3f(image.at(x, y, 0), image.at(x, y, 1), image.at(x, y, 2)) / 255; }

/// The colour where a point of the world shows.
Vector3f at(const Pixels8& image, const OVSCNView& view, const Vector3f& world) {
    // The point must show within the picture, since the pixel is not checked against its borders.
    const Vector3f p = view.projectPoint(world);
    return at(image, int(p.x()), int(p.y()));
}

/// The share of pixels that differ from the picture without the things.
double covered(const Pixels8& image, const Pixels8& empty) {
    // Both pictures must have the same size and three channels, because one index serves for both.
    size_t different = 0, count = size_t(image.width) * image.height;
    for (size_t i = 0; i < count; ++i) {
        int most = 0;
        for (int c = 0; c < 3; ++c) most = std::max(most, std::abs(image.data[i * 3 + c] - empty.data[i * 3 + c]));
        // A pixel counts when its most changed channel differs by more than 8 of 255, so slight
        // differences in shading do not add up to a covered area.
        different += most > 8;
    }
    return double(different) / double(count);
}

/// A unit square in x and y, 2 m away, with a texture of four colours.
struct PictureTest : testing::Test {
    OVSCNView view;
    NodePtr model = std::make_shared<Node>("model");
    TexturePtr texture;
    Pixels8 empty;

    PictureTest() {
        view.setSize({400, 300});
        view.pointOfView->setPosition({0, 0, 2});
        // Must be drawn before the model joins the scene, as it is the background that covered
        // compares with.
        empty = draw(view, "empty");
        const SimpleObjMesh square{{-0.5f, -0.5f, 0, 0.5f, -0.5f, 0, 0.5f, 0.5f, 0, -0.5f, 0.5f, 0}, {0, 0, 1, 0, 1, 1, 0, 1}, {0, 1, 2, 0, 2, 3}};
        model->setGeometry(meshGeometry(square));
        Pixels8 image(64, 64, 3);
        // The row picks red or green and the column blue or green. That gives magenta at the top
        // left (red and blue), yellow at the top right, cyan at the bottom left, and plain green
        // at the bottom right, where both choices fall on the same channel.
        for (int y = 0; y < 64; ++y)
            for (int x = 0; x < 64; ++x) image.at(x, y, y < 32 ? 0 : 1) = image.at(x, y, x < 32 ? 2 : 1) = 255;
        texture = std::make_shared<const Texture>(image);
        view.scene->root->addChild(model);
    }
};

}

TEST_F(PictureTest, ModesShowWhatTheyAreFor) {
    applyVizMode(MeshVizMode::textured, *model, *view.pointOfView, texture);
    Pixels8 image = draw(view, "textured");
    // The side of the square as a share of the picture's height. With a view angle of 45 degrees,
    // 2 * 2 * tan(22.5°) = 1.66 m are visible at a distance of 2 m, so 1 m takes 0.60 of the
    // height, or 181 of 300 pixels. Squared and times 300 / 400 that is 0.27 of the picture.
    const double half = 1 / (2 * 2 * std::tan(M_PI / 8));
    EXPECT_NEAR(covered(image, empty), half * half * 300 / 400 * 1, 0.01);
    // The image's first row is at the top, and its colours are as stored.
    EXPECT_TRUE(at(image, view, {-0.25f, 0.25f, 0}).isApprox(Vector3f(1, 0, 1), 0.02f));
    EXPECT_TRUE(at(image, view, {0.25f, 0.25f, 0}).isApprox(Vector3f(1, 1, 0), 0.02f));
    EXPECT_TRUE(at(image, view, {-0.25f, -0.25f, 0}).isApprox(Vector3f(0, 1, 1), 0.02f));

    applyVizMode(MeshVizMode::normals, *model, *view.pointOfView, texture);
    EXPECT_TRUE(at(draw(view, "normals"), 200, 150).isApprox(Vector3f(0, 1, 0), 0.1f));   // z is green

    applyVizMode(MeshVizMode::untextured, *model, *view.pointOfView, texture);
    const Vector3f white = at(draw(view, "untextured"), 230, 150);
    // Bright in its darkest channel and nearly equal in all three, which makes it white whatever
    // the exact light.
    EXPECT_TRUE(white.minCoeff() > 0.75f && white.maxCoeff() - white.minCoeff() < 0.06f) << white.transpose();

    applyWireframe(MeshVizMode::untextured, *model);
    image = draw(view, "wireframe");
    // The triangles 0 1 2 and 0 2 3 share the edge from the lower left to the upper right corner,
    // where x equals y. Blue minus red tells the line from the white surface.
    EXPECT_GT(at(image, view, {0.2f, 0.2f, 0}).z() - at(image, view, {0.2f, 0.2f, 0}).x(), 0.4f);       // on the diagonal: blue
    EXPECT_LT(at(image, view, {0.2f, -0.2f, 0}).z() - at(image, view, {0.2f, -0.2f, 0}).x(), 0.1f);     // beside it: not

    // The position comes first, because lookAt turns the camera from where it stands.
    view.pointOfView->setPosition({0, 0, -2}), view.pointOfView->lookAt({0, 0, 0});
    EXPECT_LT(covered(draw(view, "behind"), empty), 0.001);   // from behind one sees through
    model->changeMaterial([](Material& m) { m.doubleSided = true; });
    EXPECT_GT(covered(draw(view, "behind_double_sided"), empty), 0.005);
}

TEST_F(PictureTest, AMirrorImageShowsTheSameSideOfItsFaces) {
    model->changeMaterial([](Material& m) { m.doubleSided = false, m.color = {1, 0, 0}; });
    // Mirroring x reverses the order in which the corners run on the screen, yet the square still
    // faces the camera. Culling by that order alone would drop it, so the renderer has to allow
    // for the mirroring.
    model->setTransform(Eigen::Vector4f(-1, 1, 1, 1).asDiagonal());
    EXPECT_GT(covered(draw(view, "mirrored"), empty), 0.05);
    // Mirroring z reverses the order of the corners too, but here the normal turns from +z to -z,
    // so nothing may show.
    model->setTransform(Eigen::Vector4f(1, 1, -1, 1).asDiagonal());   // now it faces away
    EXPECT_EQ(covered(draw(view, "mirrored-away"), empty), 0);
}

TEST(Ground, LiesUnderACloudNotUnderItsStrayPoints) {
    GeometryData cloud;
    cloud.primitive = Primitive::Points;
    // Four of 5000 points lie at y = -1 and the others at y = 2. The lower bound of the box is
    // therefore -1, while the ground has to end up at 2.
    for (int i = 0; i < 5000; ++i) cloud.positions.insert(cloud.positions.end(), {float(i % 70) / 70, i < 4 ? -1.f : 2, float(i) / 5000});
    DrawItem item;
    item.geometry = std::make_shared<const Geometry>(std::move(cloud));
    EXPECT_NEAR(ground(item.geometry->bounds(), {&item}, {}).worldFromModel(1, 3), 2, 0.01);
}

TEST_F(PictureTest, MovingAndRestingPicturesAgree) {
    view.pointOfView->setPosition({0.7f, 0.6f, 2}), view.pointOfView->lookAt({0, 0, 0});
    const Pixels8 moving = draw(view, "moving", false), resting = draw(view, "resting");
    // Here covered compares two drawings of the same scene, so the limit allows the two qualities
    // to differ in 2 percent of the pixels.
    EXPECT_LT(covered(moving, resting), 0.02);
}

TEST_F(PictureTest, OrderDepthAndBlending) {
    auto sheet = [&](float z, Color color) {
        auto node = std::make_shared<Node>();
        node->setGeometry(planeGeometry(0.4f, 0.4f));
        node->setPosition({0, 0, z});
        node->changeMaterial([&](Material& m) { m.color = color, m.lit = false; });
        view.scene->root->addChild(node);
        return node;
    };
    // The model becomes a black, unlit backdrop, so the sums below contain nothing but the sheets.
    applyVizMode(MeshVizMode::textured, *model, *view.pointOfView, nullptr);
    model->changeMaterial([](Material& m) { m.color = {0, 0, 0}, m.lit = false; });
    auto green = sheet(0.2f, {0, 1, 0, 0.5f}), red = sheet(0.1f, {1, 0, 0, 0.5f});   // the nearer one first
    // Half red over black gives 0.5, 0, 0, and half green over that gives 0.25, 0.5, 0. Drawn in
    // the order in which they were added, the result would be 0.5, 0.25, 0, so this also proves
    // the sorting by distance.
    EXPECT_TRUE(at(draw(view, "blended"), 200, 150).isApprox(Vector3f(0.25f, 0.5f, 0), 0.03f));
    green->changeMaterial([](Material& m) { m.blend = Blend::Add; });
    // Adding keeps the red below: 0.5, 0, 0 plus half of green makes 0.5, 0.5, 0.
    EXPECT_TRUE(at(draw(view, "added"), 200, 150).isApprox(Vector3f(0.5f, 0.5f, 0), 0.03f));
    green->setHidden(true);
    // Behind the black square, the depth test hides the red sheet until it is set to be on top.
    red->setPosition({0, 0, -0.5f});
    EXPECT_LT(at(draw(view, "hidden_behind"), 200, 150).x(), 0.02f);
    red->setAlwaysOnTop(true);
    EXPECT_NEAR(at(draw(view, "on_top"), 200, 150).x(), 0.5f, 0.02f);
    red->setOpacity(0.5f);
    // The opacity of the node multiplies the alpha of the colour: 0.5 * 0.5 over black leaves
    // 0.25.
    EXPECT_NEAR(at(draw(view, "on_top_fainter"), 200, 150).x(), 0.25f, 0.02f);
}

TEST_F(PictureTest, APictureLeavesNothingForTheNext) {
    model->setGeometry(boxGeometry({0.6f, 0.6f, 0.6f}));
    view.pointOfView->setPosition({0.7f, 0.6f, 2}), view.pointOfView->lookAt({0, 0, 0});
    const Pixels8 before = draw(view, "before");
    auto last = std::make_shared<Node>();   // drawn last, with every state turned round
    last->setGeometry(planeGeometry(1, 1));
    last->changeMaterial([](Material& m) { m.color.alpha = 0.3f, m.blend = Blend::Subtract, m.writesDepth = false, m.doubleSided = true; });
    last->setAlwaysOnTop(true);
    view.scene->root->addChild(last);
    // Shows that the additional node does change the picture; without this the equality below
    // would prove nothing.
    EXPECT_NE(draw(view, "between"), before);
    last->removeFromParent();
    // Compared byte for byte. A blend mode, depth or culling setting left over from the last node
    // would show up here.
    EXPECT_EQ(draw(view, "after"), before);
}

TEST_F(PictureTest, SelectedNodesGetAnOutline) {
    applyVizMode(MeshVizMode::textured, *model, *view.pointOfView, texture);
    view.setupOutlineTechnique();
    // Drawn with the outline technique already set up, so the comparison below is between selected
    // and not selected.
    const Pixels8 plain = draw(view, "not_outlined");
    // The mask marks the model as selected; nothing else about it changes.
    model->setCategoryBitMaskRecursively(2);
    const Pixels8 image = draw(view, "outlined");
    // The middle of the square's right edge falls at x = 200 + 90.5. One pixel further is just
    // outside, where much red and little blue mean the outline.
    const Vector3f beside = view.projectPoint({0.5f, 0, 0});
    EXPECT_GT(at(image, int(beside.x()) + 1, 150).x(), 0.9f);
    EXPECT_LT(at(image, int(beside.x()) + 1, 150).z(), 0.4f);
    EXPECT_EQ(at(image, 180, 130), at(plain, 180, 130));   // the inside stays
    EXPECT_EQ(at(image, 10, 10), at(plain, 10, 10));
}

TEST_F(PictureTest, GridAndCrops) {
    model->setHidden(true);
    auto grid = std::make_shared<GridPlane>();
    view.scene->root->addChild(grid);
    // The view goes straight down, along the usual up direction, so another one has to be given.
    view.pointOfView->setPosition({2.2f, 1.2f, 0.2f}), view.pointOfView->lookAt({2.2f, 0, 0.2f}, {0, 0, -1});
    // The first picture shows the grid and the second does not. The order matters, since the
    // lambda hides the grid for good.
    const Pixels8 without = draw(view, "grid"), bare = [&] { grid->setHidden(true); return draw(view, "no_grid"); }();
    // Keeps the sign: a negative value means that the grid darkens the background there.
    auto change = [&](const Vector3f& p) { return Vector3f(at(without, view, p) - at(bare, view, p)); };
    EXPECT_LT(change({2.005f, 0, 0.3f}).maxCoeff(), -0.02f);                                          // a grey line
    EXPECT_LT(change({2.2f, 0, 0.3f}).cwiseAbs().maxCoeff(), 0.01f);                                 // nothing
    // Red stays as it was while green falls, which a grey line could not do.
    EXPECT_TRUE(change({2.2f, 0, 0.003f}).x() > -0.01f && change({2.2f, 0, 0.003f}).y() < -0.15f);     // the red x axis

    // Resets the rotation as well, because setting the position alone would leave the camera
    // looking down.
    view.pointOfView->setTransform(Eigen::Matrix4f::Identity()), view.pointOfView->setPosition({0, 0, 2});
    model->setHidden(false);
    applyVizMode(MeshVizMode::untextured, *model, *view.pointOfView, nullptr);
    // Samples at y = 0.2; an untextured surface is nearly white, so a clear lead of red over blue
    // comes from the crop.
    auto reddened = [&](const Pixels8& image, float x) { const Vector3f c = at(image, view, {x, 0.2f, 0}); return c.x() - c.z() > 0.15f; };
    model->changeMaterial([](Material& m) { m.shader = Shader::PlaneCrop, m.parameters = {0.1f, 0, 0, 0}; });
    Pixels8 image = draw(view, "plane_crop");
    // The plane stands at x = 0.1, and the two samples lie on either side of it.
    EXPECT_TRUE(reddened(image, -0.1f) && !reddened(image, 0.2f));
    model->changeMaterial([](Material& m) { m.direction = 1; });
    image = draw(view, "plane_crop_other_side");
    EXPECT_TRUE(!reddened(image, -0.1f) && reddened(image, 0.2f));
    // The direction is still 1 from the step before. With a radius of 0.3 the first sample lies
    // inside, at a distance of 0.22 from the centre, and the second outside, at 0.45.
    model->changeMaterial([](Material& m) { m.shader = Shader::SphereCrop, m.parameters = {0, 0, 0, 0.3f}; });
    image = draw(view, "sphere_crop");
    EXPECT_TRUE(!reddened(image, 0.1f) && reddened(image, 0.4f));
}

TEST_F(PictureTest, OfACroppingSphereOnlyTheRimShows) {
    model->setGeometry(sphereGeometry(0.5f, 128));
    model->changeMaterial([](Material& m) { m.shader = Shader::SphereRim, m.lit = false; });
    // From 5 m the whole disc would fill about 3.5 percent of the picture, more than the limit, so
    // a filled sphere fails even there. From 1.2 m its outline is higher than the picture, and
    // only parts of the rim are in sight.
    for (const float away : {1.2f, 5.f}) {
        view.pointOfView->setPosition({0, 0, away});
        const Pixels8 image = draw(view, "rim");
        const double share = covered(image, empty);
        EXPECT_TRUE(share > 0.0005 && share < 0.03) << share;
        EXPECT_TRUE(at(image, 200, 150).isApprox(at(empty, 200, 150), 0.02f));
    }
}

TEST_F(PictureTest, ThreadsShareTheRendererAndTheNewestFrameWins) {
    std::atomic<int> drawn = 0, last = -1;
    // Only its address is used, as the key under which frames are posted and cancelled.
    const int client = 0;
    std::vector<std::thread> threads;
    // These threads draw and wait for their pictures while the main thread posts. They share the
    // view, which nobody changes until they are done.
    for (int t = 0; t < 3; ++t) threads.emplace_back([&] {
        for (int i = 0; i < 5; ++i) EXPECT_TRUE(Renderer::shared().draw(view.frame(64 + i, 48, i % 2)));
    });
    // A newer frame of the same client may take the place of one that still waits, so fewer than
    // 200 get drawn, but the last one must arrive. The index is captured by value because the
    // callback may run after the loop has moved on.
    for (int i = 0; i < 200; ++i)
        Renderer::shared().post(&client, view.frame(200, 150, false), [&, i](Picture picture) {
            EXPECT_EQ(picture.width, 200);
            ++drawn, last = i;
        });
    for (auto& thread : threads) thread.join();
    while (last != 199) std::this_thread::yield();
    EXPECT_LT(drawn, 200);
    Renderer::shared().post(&client, view.frame(200, 150, false), [&](Picture) { last = -1; });
    // The callback may have run before this call or not at all, but must not run after it: it
    // refers to variables of this test. So last is read after the cancelling and must then stay
    // the same, even after another drawing.
    Renderer::shared().cancel(&client);
    const int after = last;
    Renderer::shared().draw(view.frame(8, 8, false));
    EXPECT_EQ(last, after);
}

TEST_F(PictureTest, BoxVisualsFollowTheCamera) {
    // Corners 0 to 3 go round the bottom and 4 to 7 round the top in the same order. The box is 1
    // m wide, 0.6 m deep and 0.4 m high, and the three lengths come in that order.
    auto box = std::make_shared<OrientedBoundingBox>(std::array<Vector3f, 8>{
        Vector3f(-0.5f, 0, -0.3f), {0.5f, 0, -0.3f}, {0.5f, 0, 0.3f}, {-0.5f, 0, 0.3f}, {-0.5f, 0.4f, -0.3f}, {0.5f, 0.4f, -0.3f}, {0.5f, 0.4f, 0.3f}, {-0.5f, 0.4f, 0.3f}});
    model->removeFromParent();
    view.scene->root->addChild(std::make_shared<GridPlane>());
    view.pointOfView->setPosition({1.2f, 1.1f, 1.8f}), view.pointOfView->lookAt({0, 0.2f, 0});
    auto visuals = std::make_unique<OBBVisuals>(box);
    visuals->dimensionOverlay = std::make_shared<DimensionOverlayView>(box, [](float metres) { return std::to_string(int(std::lround(metres * 100))) + " cm"; });
    visuals->build(view);
    view.scene->root->addChild(visuals->linesNode);
    // A reference into the overlay that visuals hold, so it may be used only until the reset
    // below.
    const auto& dimensions = visuals->dimensionOverlay->dimensions();
    EXPECT_EQ(dimensions[0].length + dimensions[1].length + dimensions[2].length, "100 cm60 cm40 cm");
    // No advance has taken place yet, so build itself must have fitted the dimensions to the
    // camera.
    for (auto& d : dimensions) EXPECT_GT(d.alpha, 0.3f);
    const double near = covered(draw(view, "box"), empty);

    // Straight from above the height has no length on the screen.
    view.pointOfView->changeCamera([](Camera& c) { c.orthographic = true; });
    view.pointOfView->setPosition({0, 3, 0}), view.pointOfView->lookAt({0, 0, 0});
    // The visuals learn of the moved camera when the view advances, so the values below need this
    // call.
    view.advance(0);
    EXPECT_EQ(dimensions[2].alpha, 0);
    EXPECT_EQ(dimensions[0].alpha, 1);
    EXPECT_EQ(dimensions[1].alpha, 1);
    visuals->setVisualState(OBBVisuals::OBBVisualState::editing);
    const Vector3f edge = at(draw(view, "box_editing"), view, {0.2f, 0.4f, 0.3f});
    EXPECT_GT(edge.y() - edge.x(), 0.2f);
    EXPECT_GT(near, 0.005);
    visuals.reset();   // the camera moves on without it
    view.pointOfView->setPosition({0, 4, 0});
    // The visuals are gone, and the view must not call them any more.
    view.advance(1);
}

TEST_F(PictureTest, LinesAndFrustums) {
    auto line = std::make_shared<SKLine>(Color{1, 0, 0}, 0.02f);
    view.scene->root->addChild(line);
    line->setStartPos({-0.6f, 0, 0.1f}), line->setEndPos({0.6f, 0, 0.1f}), line->setHasEndArrow(true);
    const Box box = line->worldBounds();
    EXPECT_NEAR(box.low.x(), -0.6f, 1e-4);
    // The arrow reaches 0.05 beyond the end position, while the start stays exactly where it was
    // set.
    EXPECT_NEAR(box.high.x(), 0.65f, 1e-4);
    EXPECT_NEAR(box.high.y(), 0.1f, 2e-3);
    auto frustum = std::make_shared<SCNFrustrum>(lookAt({-0.5f, 0.3f, 0.8f}, {0, 0, 0}), texture, true, systemBlue, 0.25f);
    EXPECT_EQ(frustum->children().size(), 3u);
    view.scene->root->addChild(frustum);
    applyVizMode(MeshVizMode::untextured, *model, *view.pointOfView, nullptr);
    const Pixels8 image = draw(view, "lines");
    // The line runs along z = 0.1, and this point lies 0.02 in front of it, towards the camera.
    EXPECT_TRUE(at(image, view, {0, 0, 0.12f}).isApprox(Vector3f(1, 0, 0), 0.02f));
    // With start and end in one place there is no direction to normalize; dividing by the length
    // would fill the transform with values that are not finite.
    line->setEndPos({-0.6f, 0, 0.1f});   // no length, no trouble
    EXPECT_TRUE(line->worldTransform().allFinite());
}
