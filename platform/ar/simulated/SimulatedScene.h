#pragma once

#include "core/base/Pixels.h"
#include "core/geometry/SimpleObjMesh.h"
#include "platform/ar/simulated/Solid.h"

#include <Eigen/Core>
#include <Eigen/Geometry>
#include <memory>
#include <string>
#include <vector>

namespace ar {

/// A world whose truth is known: analytic solids in a closed room, metres, y up, the floor at y = 0.
/// Its colour is a pure function of the position: paint, light and shadow never depend on the camera.
class SimulatedScene {
public:
    enum class Light {
        Soft,   ///< lamps, shadows and light from wall to wall, worked out once in about half a second
        Plain,  ///< by the direction of the surface alone; costs nothing, for tests
    };

    /// "room", "table", "corridor", "foot".
    static const std::vector<std::string>& names();
    /// The scene of that name, or null. Scenes are shared: asking again costs nothing.
    static std::shared_ptr<const SimulatedScene> named(const std::string& name, Light light = Light::Soft);

    const std::string& name() const { return name_; }

    /// Metres from the nearest surface: positive in the air, negative within solids and beyond the walls.
    /// Exact in the air, and close to every surface.
    float distance(const Eigen::Vector3f& point) const;
    /// The colour (sRGB, 0 to 1) of the surface nearest to `point`, as a photograph at exposure 1 shows it.
    Eigen::Vector3f colour(const Eigen::Vector3f& point) const;
    /// The true surface within `region` (all of it when empty), with vertices about `spacing` metres apart
    /// that lie exactly on it. Faces look into the air.
    SimpleObjMesh surface(float spacing, const Eigen::AlignedBox3f& region = {}) const;
    /// The room's inside.
    Eigen::AlignedBox3f bounds() const;

    /// Pose (worldFromCamera, AR axes) of a hand-held device `seconds` into a walk that shows the whole scene.
    /// `path` 0 takes `pathSeconds()`; path 1 is another walk through the same scene, for extending a scan.
    Eigen::Matrix4f handheldPose(double seconds, int path = 0) const;
    double pathSeconds() const { return pathSeconds_; }
    /// What the walk is about: the object on the table, the foot; the whole of the other scenes.
    Eigen::AlignedBox3f subject() const { return subject_; }

    /// Many rays from one point. 64 at once, as neighbours share their candidates.
    struct Rays {
        static constexpr int count = 64;
        alignas(64) float x[count], y[count], z[count];  ///< unit directions
        alignas(64) float distance[count];               ///< out: metres along the ray
        alignas(64) int solid[count];                    ///< out: what it met
    };
    /// `coarse` takes slightly rounded edges as sharp.
    void trace(const Eigen::Vector3f& origin, Rays& rays, bool coarse = false) const;

    struct Spots {   ///< points on the surface, to be coloured
        static constexpr int count = Rays::count;
        alignas(64) float x[count], y[count], z[count];
        alignas(64) float width[count];                  ///< of the pixel there, metres: finer detail is left out
        alignas(64) int solid[count];
        alignas(64) float r[count], g[count], b[count];  ///< out: linear light
        alignas(64) int face[count];                     ///< out: the solid's face, which tells creases
    };
    void paint(Spots& spots) const;

    bool isPerson(int solid) const { return solids_[size_t(solid)].person; }

private:
    friend struct SceneBuilder;
    friend class SceneryPainter;
    struct LightMap {   ///< light that reaches each face of a solid, on a grid
        struct Face {
            int width = 0, height = 0;
            size_t first = 0;
        };
        std::vector<Face> faces;
        std::vector<Eigen::Vector3f> texels;
        Eigen::Vector3f at(int face, float u, float v) const;
    };
    struct Lamp {
        Eigen::Vector3f centre, across, along, power;
    };

    int nearestSolid(const Eigen::Vector3f& point) const;
    float solidDistanceAt(size_t solid, const Eigen::Vector3f& point) const;
    void bakeLight();
    Eigen::Vector3f lampLight(const Eigen::Vector3f& point, const Eigen::Vector3f& normal) const;
    Eigen::Vector3f bouncedLight(const Eigen::Vector3f& point, const Eigen::Vector3f& normal) const;

    static constexpr size_t walls = 6;
    std::string name_;
    std::vector<Solid> solids_;   ///< the first are the hollow room's six walls: one box, six paints
    std::vector<Lamp> lamps_;
    std::vector<LightMap> light_; ///< empty with Light::Plain
    Eigen::AlignedBox3f subject_;
    double pathSeconds_ = 60;
    enum class Walk { Stations, Orbit, Along } walk_ = Walk::Stations;
    struct Station {   ///< where the device is held, and what it looks at
        Eigen::Vector3f position, target;
    };
    std::vector<Station> stations_;   ///< passed closely, in even times, and again from the first
    float walkRadius_ = 0.8f, walkHeight_ = 1.4f;
};

/// Linear light to what a photograph stores, 0 to 1.
float displayed(float light);

}
