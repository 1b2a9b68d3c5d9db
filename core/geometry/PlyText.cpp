/*
 * Writes a cloud as text in three steps: a header with a fixed set of properties, one line per
 * point from the caller's `append`, and a single camera line. The header promises `count` points,
 * so each call has to add exactly one.
 */
#include "core/geometry/PlyText.h"

#include "core/base/TextLines.h"

namespace {
// Readers of point clouds expect the vertex properties in this order, and the camera to be there.
constexpr const char* vertexProperties = R"(property float x
property float y
property float z
property uchar red
property uchar green
property uchar blue
property float nx
property float ny
property float nz
property float curvature
)";
constexpr const char* cameraProperties[] = {
    "float view_px", "float view_py", "float view_pz", "float x_axisx", "float x_axisy", "float x_axisz", "float y_axisx",
    "float y_axisy", "float y_axisz", "float z_axisx", "float z_axisy", "float z_axisz", "float focal", "float scalex",
    "float scaley", "float centerx", "float centery", "int viewportx", "int viewporty", "float k1", "float k2"};
}

Result<void> writePlyText(const std::filesystem::path& path, size_t count, const std::function<void(std::string& text, size_t i)>& append) {
    OutputFile file(path);
    file.write("ply\nformat ascii 1.0\nelement vertex " + std::to_string(count) + "\n" + vertexProperties +
               "element face 0\nelement camera 1\n");
    for (const char* property : cameraProperties) file.write("property " + std::string(property) + "\n");
    file.write("end_header\n");
    writeLines(file, count, [&](std::string& text, size_t begin, size_t end) {
        // Nothing is put between the points, so `append` has to end its line itself.
        for (size_t i = begin; i < end; ++i) append(text, i);
    });
    // These 21 values follow the order of `cameraProperties`: position, three unit axes, five
    // zeros, a viewport of `count` by 1, and two more zeros.
    file.write("0 0 0 1 0 0 0 1 0 0 0 1 0 0 0 0 0 " + std::to_string(count) + " 1 0 0\n");
    return file.commit();
}
