#pragma once

#include "core/geometry/MinimumBox.h"
#include "core/geometry/SimpleObjMesh.h"

#include <Eigen/Core>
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
    void applyTransform(const Eigen::Matrix4f& transform);
    void alignModelToMinY();        ///< puts the estimated floor at y = 0
    void alignModelToCentroidXZ();  ///< puts the vertices' mean at x = 0, z = 0

    bool getMinOBB(OBBPoints& box, float tolerance, float voxelSize) const {
        return get_min_vertical_obb_mesh(mesh.positions, box, tolerance, voxelSize);
    }
};
