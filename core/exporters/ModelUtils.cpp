#include "core/exporters/ModelUtils.h"

#include "core/base/OutputFile.h"
#include "core/exporters/Model.h"
#include "core/exporters/UsdzPacker.h"
#include "core/exporters/usd/Layer.h"

#include <algorithm>
#include <optional>

namespace fs = std::filesystem;

namespace {
// The header stops where the writer of the mesh goes on, the footer begins where it ends.
const std::string header = R"(#usda 1.0
(
    customLayerData = {
        string creator = "Orvalis"
        string url = ")" + std::string(productAddress) + R"("
    }
    defaultPrim = "scan"
    metersPerUnit = 1.0
    upAxis = "Y"
)

def Xform "scan" (
    assetInfo = {
        string name = "scan"
    }
    kind = "component"
)
{
    def Scope "Geom"
    {
        def Mesh "default" (
            prepend apiSchemas = ["MaterialBindingAPI"]
        )
        {
            float3[] extent =)";

// The texture is shown as emitted light, since the photographs hold the light already.
constexpr const char* footer = R"(uniform token subdivisionScheme = "none"
        }
    }

    def Scope "Materials"
    {
        def Material "defaultMaterial"
        {
            token outputs:surface.connect = </scan/Materials/defaultMaterial/surfaceShader.outputs:surface>

            def Shader "surfaceShader"
            {
                uniform token info:id = "UsdPreviewSurface"
                color3f inputs:emissiveColor.connect = </scan/Materials/defaultMaterial/diffuseColor_texture.outputs:rgb>
                float inputs:metallic = 0
                float inputs:roughness = 1
                color3f inputs:diffuseColor = (0.0, 0.0, 0.0)
                token outputs:surface
            }

            def Shader "uvReader_st"
            {
                uniform token info:id = "UsdPrimvarReader_float2"
                token inputs:varname = "st"
                float2 outputs:result
            }

            def Shader "diffuseColor_texture"
            {
                uniform token info:id = "UsdUVTexture"
                asset inputs:file = "__texture__"
                float2 inputs:st.connect = </scan/Materials/defaultMaterial/uvReader_st.outputs:result>
                float3 outputs:rgb
            }
        }
    }
})";

/// The surface as seen from both sides, without material.
usd::Prim geometryOf(const SimpleObjMesh& mesh) {
    usd::Floats extent(6, 0.0f);
    for (size_t i = 0; i < mesh.positions.size(); ++i) {
        const float value = mesh.positions[i];
        extent[i % 3] = i < 3 ? value : std::min(extent[i % 3], value);
        extent[i % 3 + 3] = i < 3 ? value : std::max(extent[i % 3 + 3], value);
    }
    usd::Prim prim{"Mesh", "default"};
    prim.properties = {
        usd::Attribute{"bool", "doubleSided", true, true},
        usd::Attribute{"float3[]", "extent", false, std::move(extent)},
        usd::Attribute{"int[]", "faceVertexCounts", false, usd::Integers(mesh.numFaces(), 3)},
        usd::Attribute{"int[]", "faceVertexIndices", false, usd::Integers(mesh.indices.begin(), mesh.indices.end())},
        usd::Attribute{"point3f[]", "points", false, mesh.positions},
        usd::Attribute{"token", "subdivisionScheme", true, usd::Token{"none"}},
    };
    return prim;
}

/// Layers are written where no other export meets them.
template <class Work>
Result<void> inFolderOfItsOwn(const fs::path& neighbour, Work work) {
    std::optional<TemporaryFolder> folder;
    try {
        folder.emplace(fs::absolute(neighbour).parent_path());
    } catch (const fs::filesystem_error& error) {
        return Failure{"Can't write \"" + neighbour.string() + "\": " + error.code().message()};
    }
    return work(folder->path());
}
}

Result<void> ModelUtils::exportTexturedUSDC(const fs::path& obj, const std::string& texture, const fs::path& usdc, const Job& job) {
    const fs::path usda = usdc.parent_path() / (usdc.stem().string() + ".usda");
    auto written = convertObjToUSDA(obj, usda, texture, header, footer);
    if (written && job.cancelled()) written = Failure::cancelled();
    if (written) written = convertUSDA(usda, usdc);
    std::error_code ignored;
    fs::remove(usda, ignored);
    return written;
}

Result<void> ModelUtils::exportUntexturedUSDC(const fs::path& obj, const fs::path& usdc, const Job& job) {
    auto model = readModel(obj);
    if (!model) return model.failure();
    if (job.cancelled()) return Failure::cancelled();
    usd::Prim scan{"Xform", "scan", "component", {{"name", "scan"}}};
    scan.children.push_back(geometryOf(model->mesh));
    return usd::writeBinary({{{"creator", "Orvalis"}, {"url", std::string(productAddress)}}, "scan", "Y", 1, {std::move(scan)}}, usdc);
}

Result<void> ModelUtils::exportTexturedUSDZ(const fs::path& obj, const fs::path& texture, const fs::path& usdz, const Job& job) {
    return inFolderOfItsOwn(usdz, [&](const fs::path& folder) -> Result<void> {
        const fs::path usdc = folder / (obj.stem().string() + ".usdc");
        auto written = exportTexturedUSDC(obj, texture.filename(), usdc, job);
        if (written && job.cancelled()) return Failure::cancelled();
        return written ? PackUSDZ({usdc, texture}, usdz) : written;
    });
}

Result<void> ModelUtils::exportUntexturedUSDZ(const fs::path& obj, const fs::path& usdz, const Job& job) {
    return inFolderOfItsOwn(usdz, [&](const fs::path& folder) -> Result<void> {
        const std::string name = obj.stem().string() + ".usdc";
        if (auto written = exportUntexturedUSDC(obj, folder / name, job); !written) return written;
        if (auto packed = PackUSDZ({folder / name}, usdz); !packed) return packed;
        std::error_code error;
        fs::rename(folder / name, usdz.parent_path() / name, error);
        if (error) return Failure{"Can't write \"" + (usdz.parent_path() / name).string() + "\": " + error.message()};
        return {};
    });
}
