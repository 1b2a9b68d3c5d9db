#include "core/exporters/Collada.h"

#include "core/base/NumberText.h"
#include "core/base/TextLines.h"
#include "core/exporters/Model.h"

namespace {
/// Replaces the first occurrence; false when there is none.
bool fill(std::string& text, std::string_view placeholder, const std::string& value) {
    const size_t at = text.find(placeholder);
    if (at != std::string::npos) text.replace(at, placeholder.size(), value);
    return at != std::string::npos;
}

/// Blanks stand between the numbers of a list, and none at its end.
void writeNumbers(OutputFile& file, const std::vector<float>& values, int decimals) {
    writeLines(file, values.size(), [&](std::string& text, size_t begin, size_t end) {
        for (size_t i = begin; i < end; ++i) {
            if (i) text += ' ';
            appendFixed(text, values[i], decimals);
        }
    });
}
}

Result<void> convertObjToDAE_textured(const std::filesystem::path& obj, const std::filesystem::path& dae, const std::string& texture,
                                      std::string text, const Job& job) {
    auto mesh = readTexturedModel(obj);
    if (!mesh) return mesh.failure();
    if (job.cancelled()) return Failure::cancelled();
    const std::string vertices = std::to_string(mesh->numVertices());
    const bool filled = fill(text, "__texture_name__", texture) && fill(text, "__positions_count__", std::to_string(mesh->positions.size())) &&
                        fill(text, "__vertex_count__", vertices) && fill(text, "__coord_count__", std::to_string(mesh->texcoords.size())) &&
                        fill(text, "__uv_count__", vertices) && fill(text, "__face_count__", std::to_string(mesh->numFaces()));
    const size_t positions = text.find("__positions__"), uvs = text.find("__uvs__", positions), faces = text.find("__faces__", uvs);
    if (!filled || faces == std::string::npos) return Failure{"The COLLADA template lacks a placeholder"};

    OutputFile file(dae);
    const std::string_view view = text;
    file.write(view.substr(0, positions));
    writeNumbers(file, mesh->positions, positionDecimals(*mesh));
    file.write(view.substr(positions + 13, uvs - positions - 13));
    writeNumbers(file, mesh->texcoords, 4);
    file.write(view.substr(uvs + 7, faces - uvs - 7));
    writeLines(file, mesh->indices.size(), [&](std::string& list, size_t begin, size_t end) {
        for (size_t i = begin; i < end; ++i) {
            if (i) list += ' ';
            const size_t start = list.size();
            appendNumber(list, (long long)(mesh->indices[i]));
            const std::string number = list.substr(start);  // once for the position, once for the texture coordinate
            list += ' ', list += number;
        }
    });
    file.write(view.substr(faces + 9));
    return file.commit();
}
