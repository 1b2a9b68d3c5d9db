#pragma once

#include "core/base/Result.h"
#include "platform/scene/Geometry.h"

#include <functional>
#include <string>
#include <vector>

namespace view3d {

struct Color {
    float red = 1, green = 1, blue = 1, alpha = 1;  ///< as shown on screen, 0 to 1
    Color withAlpha(float a) const { return {red, green, blue, a}; }
    bool operator==(const Color&) const = default;
};

/// The colours that a surface can get besides its plain one. `parameters` belongs to the shader.
enum class Shader {
    Surface,     ///< colour, vertex colours and texture multiplied
    Normals,     ///< the normal's direction in the model as colour: |x| red, |z| green, |y| blue
    CloudTint,   ///< the colour, brighter where the normal faces the viewer
    Grid,        ///< ground grid of 1 m cells on the model's x-y plane, x axis red, the other blue
    Ground,      ///< soft grid that fades out: cell metres, radius metres; the texture's alpha is the shadow
    SphereCrop,  ///< reddens what a sphere cuts off: x, y, z, radius; outside if `direction` > 0.5
    SphereRim,   ///< only the rim of a surface, as a yellow line
    PlaneCrop,   ///< reddens what a plane cuts off: threshold, axis 0 to 2; above it if `direction` isn't 0
    BoxCrop,     ///< reddens what lies outside a box, or inside if `direction` isn't 0; `parameterMatrix`: unit cube from world
    Bands,       ///< bright bands that run along the model's z: time in seconds
    Wires,       ///< fine lines along the triangles' edges on a tint, for `wireGeometry`: tint's red, green, blue, alpha
    Squares,     ///< a shaded surface with lines of the world's coordinates on it: metres between them, their alpha
};

enum class Blend { Alpha, Add, Subtract };

struct Material {
    Color color;
    TexturePtr texture;
    Shader shader = Shader::Surface;
    bool lit = true;          ///< else the colour as it is
    bool lines = false;       ///< the triangles' edges in `color`, on a pale surface
    bool vertexColors = true; ///< used when the geometry has some
    bool doubleSided = false; ///< else a room shows its inside from everywhere, as its near walls face away
    bool translucent = false; ///< texture or vertex colours have an alpha of their own
    bool readsDepth = true, writesDepth = true;
    Blend blend = Blend::Alpha;
    Eigen::Vector4f parameters = Eigen::Vector4f::Zero();
    float direction = 0;
    Eigen::Matrix4f parameterMatrix = Eigen::Matrix4f::Identity();

    bool transparent() const;
};

struct DrawItem {
    GeometryPtr geometry;
    Material material;
    Eigen::Matrix4f worldFromModel = Eigen::Matrix4f::Identity();
    float opacity = 1;
    int renderingOrder = 0;   ///< higher ones later
    bool outlined = false;
};

/// One picture to draw: a value, made on the main thread and drawn on the renderer's.
struct Frame {
    int width = 0, height = 0;         ///< pixels
    bool resting = true;               ///< fine edges and ambient occlusion; false while the camera moves
    Eigen::Matrix4f viewFromWorld = Eigen::Matrix4f::Identity();
    Eigen::Matrix4f clipFromView = Eigen::Matrix4f::Identity();  ///< from Camera::clipFromView
    float ambientLight = 100;          ///< as of a light node; 1000 lights a white surface fully
    float headLight = 800;             ///< shines from the camera
    float occlusion = 5.7f;            ///< intensity; 0 draws none
    float occlusionRadius = 0.75f;     ///< metres; smaller near small things
    Color top{.965f, .972f, .984f}, bottom{.85f, .868f, .90f};   ///< of the background
    bool clearBackground = false;      ///< alpha 0 where nothing is drawn; the colours count for nothing
    Color outline{1, .62f, .04f};
    std::vector<DrawItem> backdrop;    ///< what lies behind all items, however near it is: a camera image
    Color veil{0, 0, 0, 0};            ///< laid over all that no item covers
    std::vector<DrawItem> items;
};

/// A drawn frame: rows from the top, four bytes a pixel in the order blue, green, red, alpha
/// (QImage::Format_RGB32, or Format_ARGB32_Premultiplied with a clear background).
struct Picture {
    int width = 0, height = 0;
    std::vector<uint8_t> bgra;
    double milliseconds = 0;           ///< it took to draw

    bool empty() const { return bgra.empty(); }
    Pixels8 rgb() const;
};

/// Draws frames on a thread of its own with OpenGL 4.5, without any window system.
/// `draw` waits for its picture (thumbnails, files, tests). A window posts: of the frames that one
/// client posts while the renderer is busy only the newest is drawn.
class Renderer {
public:
    static Renderer& shared();
    ~Renderer();

    Result<Picture> draw(Frame frame);
    /// `done` runs on the renderer's thread; its picture is empty when there is no OpenGL.
    void post(const void* client, Frame frame, std::function<void(Picture)> done);
    /// Brings the geometry and texture of something large onto the graphics card, while pictures are drawn, so that the
    /// first with them doesn't take longer. Returns when all is there: for workers.
    void prepare(const DrawItem& item);
    /// Forgets what `client` posted. None of its callbacks runs after this returns.
    void cancel(const void* client);
    /// For a window's program, before it ends: the driver goes first then, so nothing may still be drawn.
    /// Waits for the picture under way. Later ones are empty.
    void end();
    /// The same for any other program, where perhaps nobody asked for pictures.
    static void endIfStarted();
    /// Whether there is OpenGL.
    bool works();
    /// Name and version of the driver, or why there is none.
    std::string description();

private:
    Renderer();
    struct State;
    std::unique_ptr<State> state_;
};

}
