#include "core/exporters/ModelUtils.h"

#include "core/base/NumberText.h"
#include "core/base/TextLines.h"
#include "core/exporters/Model.h"

#include <algorithm>

namespace {
/// Writes an array; `append` appends the element with the given number.
template <class Append>
void writeList(OutputFile& file, std::string_view name, size_t count, std::string_view separator, Append append) {
    file.write(std::string(name) + " = [");
    writeLines(file, count, [&](std::string& text, size_t begin, size_t end) {
        for (size_t i = begin; i < end; ++i) {
            if (i) text += separator;
            append(text, i);
        }
    });
    file.write("]");
}

void appendVector(std::string& text, const float* values, int components, int decimals) {
    for (int i = 0; i < components; ++i) {
        text += i ? ", " : "(";
        appendFixed(text, values[i], decimals);
    }
    text += ')';
}

std::string extentOf(const SimpleObjMesh& mesh, int decimals) {
    float low[3] = {}, high[3] = {};
    for (size_t i = 0; i < mesh.positions.size(); ++i) {
        const float value = mesh.positions[i];
        low[i % 3] = i < 3 ? value : std::min(low[i % 3], value);
        high[i % 3] = i < 3 ? value : std::max(high[i % 3], value);
    }
    std::string text = "[";
    appendVector(text, low, 3, decimals);
    text += ", ";
    appendVector(text, high, 3, decimals);
    return text + "]\n";
}
}

Result<void> convertObjToUSDA(const std::filesystem::path& obj, const std::filesystem::path& usda, const std::string& texture,
                              std::string_view header, std::string footer) {
    auto mesh = readTexturedModel(obj);
    if (!mesh) return mesh.failure();
    const int decimals = positionDecimals(*mesh);
    OutputFile file(usda);
    file.write(header);
    file.write(extentOf(*mesh, decimals));
    writeList(file, "int[] faceVertexCounts", mesh->numFaces(), ", ", [](std::string& text, size_t) { text += '3'; });
    auto index = [&](std::string& text, size_t i) { appendNumber(text, (long long)(mesh->indices[i])); };
    file.write("\n");
    writeList(file, "int[] faceVertexIndices", mesh->indices.size(), ",", index);
    file.write("\nrel material:binding = </scan/Materials/defaultMaterial>\n");
    writeList(file, "point3f[] points", mesh->numVertices(), ",",
              [&](std::string& text, size_t i) { appendVector(text, &mesh->positions[3 * i], 3, decimals); });
    file.write("\n");
    writeList(file, "texCoord2f[] primvars:st", mesh->numVertices(), ",",
              [&](std::string& text, size_t i) { appendVector(text, &mesh->texcoords[2 * i], 2, 4); });
    file.write(" (\n   interpolation = \"faceVarying\"\n)\n ");
    writeList(file, "int[] primvars:st:indices", mesh->indices.size(), ",", index);
    file.write("\n");
    constexpr std::string_view placeholder = "__texture__";
    if (size_t at = footer.find(placeholder); at != std::string::npos) footer.replace(at, placeholder.size(), texture);
    file.write(footer);
    return file.commit();
}
