#include "core/exporters/Stl.h"

#include "core/base/TextLines.h"
#include "core/exporters/ByteText.h"
#include "core/exporters/Model.h"

#include <Eigen/Geometry>
#include <limits>

Result<void> convertObjToSTL(const std::filesystem::path& obj, const std::filesystem::path& stl, const Job& job) {
    auto content = readModel(obj);
    if (!content) return content.failure();
    if (job.cancelled()) return Failure::cancelled();
    const SimpleObjMesh& mesh = content->mesh;
    if (mesh.numFaces() > std::numeric_limits<uint32_t>::max()) return Failure{"The model has too many faces for STL"};
    OutputFile file(stl);
    std::string header = "Binary STL";  // "solid" would pass for the text form
    header.resize(80);
    appendBytes(header, uint32_t(mesh.numFaces()));
    file.write(header);
    writeLines(file, mesh.numFaces(), [&](std::string& records, size_t begin, size_t end) {
        for (size_t face = begin; face < end; ++face) {
            Eigen::Vector3f corners[3];
            for (size_t i = 0; i < 3; ++i) corners[i] = Eigen::Vector3f::Map(&mesh.positions[3 * size_t(mesh.indices[3 * face + i])]);
            const Eigen::Vector3f normal = (corners[1] - corners[0]).cross(corners[2] - corners[0]).normalized();
            for (const Eigen::Vector3f& v : {normal, corners[0], corners[1], corners[2]}) appendBytes(records, v.x(), v.y(), v.z());
            appendBytes(records, uint16_t(0));
        }
    });
    return file.commit();
}
