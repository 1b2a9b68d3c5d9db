#pragma once

#include "core/geometry/MinimumBox.h"
#include "core/geometry/SimpleObjMesh.h"

#include <Eigen/Core>
#include <array>
#include <string>

/// A scan's model as the screens hold it: the mesh and the image that colours it. Metres, y up.
/// A copy is independent, so assigning it back undoes what happened since.
class SimpleMesh {
public:
    std::string texture_path;  ///< empty without texture
    SimpleObjMesh mesh;

    size_t numVertices() const { return mesh.numVertices(); }
    size_t numFaces() const { return mesh.numFaces(); }

    /// Both answer 0, or 1 after a failure. A file that can't be read leaves an empty mesh;
    /// one that can't be written stays as it was.
    int loadObj(const std::string& path);
    int loadObj(const std::string& path, const std::string& texturePath);
    int saveObj(const std::string& path) const;

    /// Appends another mesh. Both must be without texture coordinates: else false and no change.
    bool mergeWith(const SimpleMesh& other);

    void applyTranslation(const Eigen::Vector3f& translation);
    /// A mirrored mesh gets its faces turned round.
    void applyTransform(const Eigen::Matrix4f& transform);
    // Both return how far they moved the mesh.
    Eigen::Vector3f alignModelToMinY();        ///< puts the floor, else the lowest vertex, at y = 0
    Eigen::Vector3f alignModelToCentroidXZ();  ///< puts the vertices' mean at x = 0, z = 0

    // Crops (MeshCrop.cpp). Vertices that no face uses any more go too.
    /// Drops the faces that lie wholly inside or outside.
    void deleteVertsInSphere(const Eigen::Vector3f& center, float radius, bool deleteInside);
    /// Drops the faces wholly beyond a plane across axis 0, 1 or 2: below it, or above.
    void deleteVertsBelowAxisPlane(float position, int axis, bool isGreaterThan);
    /// Cuts the surface along a box whose corners stand as in `OBBPoints`, and drops one part. A flat box crops nothing.
    void deleteVertsForOBB(const std::array<Eigen::Vector3f, 8>& corners, bool deleteInside);

    bool getMinOBB(OBBPoints& box, float tolerance, float voxelSize) const {
        return get_min_vertical_obb_mesh(mesh.positions, box, tolerance, voxelSize);
    }
};
