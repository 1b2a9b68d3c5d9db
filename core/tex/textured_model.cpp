#include "core/tex/textured_model.h"

#include "core/base/Log.h"
#include "core/base/NumberText.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/base/TextLines.h"
#include "core/geometry/ObjText.h"

#include <filesystem>

namespace tex {
namespace {

// One vertex for each different pair of a vertex and its place in the texture.
SimpleObjMesh pair_vertices(const zol::TriangleMesh& mesh, const TextureAtlas& atlas) {
    constexpr uint32_t none = ~0u;
    struct Pair { Eigen::Vector2f texcoord; uint32_t next; };
    std::vector<Pair> pairs(mesh.vertices.size(), {{0, 0}, none});
    std::vector<uint32_t> origin(pairs.size());
    for (uint32_t v = 0; v < origin.size(); ++v) origin[v] = v;
    std::vector<bool> used(pairs.size());

    SimpleObjMesh result;
    result.indices.reserve(atlas.texcoords.size());
    for (size_t i = 0; i < atlas.texcoords.size(); ++i) {
        const Eigen::Vector2f& texcoord = atlas.texcoords[i];
        uint32_t v = mesh.face(atlas.faces[i / 3])[i % 3];
        if (!used[v]) used[v] = true, pairs[v].texcoord = texcoord;
        uint32_t at = v;
        while (pairs[at].texcoord != texcoord && pairs[at].next != none) at = pairs[at].next;
        if (pairs[at].texcoord != texcoord) {
            at = pairs[at].next = uint32_t(pairs.size());
            pairs.push_back({texcoord, none});
            origin.push_back(v);
        }
        result.indices.push_back(at);
    }
    for (size_t i = 0; i < pairs.size(); ++i) {
        const Eigen::Vector3f& p = mesh.vertices[origin[i]];
        result.positions.insert(result.positions.end(), {p.x(), p.y(), p.z()});
        result.texcoords.insert(result.texcoords.end(), {pairs[i].texcoord.x(), 1 - pairs[i].texcoord.y()});
    }
    logLine(" ==== Done Pairing Vertices ====");
    logFormat("  Old verts:  %6zu   new:  %6zu   +%5zu", mesh.vertices.size(), pairs.size(), pairs.size() - mesh.vertices.size());
    return result;
}

Pixels8 to_single_channel(const Pixels8& image) {
    Pixels8 result(image.width, image.height);
    for (size_t i = 0; i < result.data.size(); ++i) result.data[i] = image.data[3 * i];
    return result;
}

void writeObj(OutputFile& file, const SimpleObjMesh& mesh, const std::string& name, const ModelStyle& style) {
    const int decimals = positionDecimals(mesh);
    file.write(style.head + "mtllib " + name + ".mtl\n");
    writeLines(file, mesh.numVertices(), [&](std::string& text, size_t begin, size_t end) {
        for (size_t v = begin; v < end; ++v) {
            text += 'v';
            for (size_t c = 0; c < 3; ++c) text += ' ', appendFixed(text, mesh.positions[3 * v + c], decimals);
            text += '\n';
        }
    });
    writeLines(file, mesh.numVertices(), [&](std::string& text, size_t begin, size_t end) {
        for (size_t v = begin; v < end; ++v) {
            text += "vt";
            for (size_t c = 0; c < 2; ++c) text += ' ', appendFixed(text, mesh.texcoords[2 * v + c], style.texcoordDecimals);
            text += '\n';
        }
    });
    file.write("usemtl material_0\n");
    writeLines(file, mesh.numFaces(), [&](std::string& text, size_t begin, size_t end) {
        for (size_t f = begin; f < end; ++f) {
            text += 'f';
            for (size_t k = 3 * f; k < 3 * f + 3; ++k) {
                long long number = mesh.indices[k] + 1ll;
                text += ' ', appendNumber(text, number), text += '/', appendNumber(text, number);
            }
            text += '\n';
        }
    });
}

}

TexturedModel assemble_model(const zol::TriangleMesh& mesh, TextureAtlas atlas, bool single_channel) {
    return {pair_vertices(mesh, atlas), single_channel ? to_single_channel(atlas.image) : std::move(atlas.image)};
}

Result<void> TexturedModel::save_to_files(const std::string& prefix, const ModelStyle& style) const {
    std::string name = std::filesystem::path(prefix).filename();
    OutputFile material(prefix + ".mtl"), picture(prefix + ".jpg"), model(prefix + ".obj");
    logFormat(" >>> Exporting OBJ with %zu vertices , %zu faces", mesh.numVertices(), mesh.numFaces());
    parallelFor(2, [&](size_t part) {
        if (part) writeObj(model, mesh, name, style);
        else picture.write(encodeJpeg(texture, style.jpegQuality));
    });
    if (!picture.size()) return Failure{"Can't encode the texture"};
    material.write("newmtl material_0\n" + style.material + "map_Kd " + name + ".jpg\n");
    OutputFile* files[] = {&material, &picture, &model};
    for (OutputFile* file : files)
        if (auto closed = file->close(); !closed) return closed;
    for (OutputFile* file : files)
        if (auto placed = file->commit(); !placed) return placed;
    return {};
}

}
