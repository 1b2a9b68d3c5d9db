/*
 * Turns a triangle mesh, and optionally its texture, into a binary FBX file. FBXExport reads the
 * OBJ file and hands the mesh to WriteFBXFile, which builds a tree of FBXNode in memory, one
 * top-level node per function, and passes it to WriteFBXBinary at the end. Objects refer to each
 * other by the fixed numbers at the top, which WriteFBXObjects gives out and WriteFBXConnections
 * links. The writers report bad buffers or an unreadable picture by throwing, and WriteFBXFile
 * turns that into a Failure.
 */
#include "core/exporters/fbx/FBXDocument.h"

#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/exporters/Model.h"

#include <stdexcept>

namespace fs = std::filesystem;

namespace {
// These numbers must differ from each other, as the connections know objects by number alone.
// sceneRoot belongs to no object: 0 stands for the root of the scene.
constexpr int64_t sceneRoot = 0, modelId = 606054263, geometryId = 879638976, materialId = 372848197, videoId = 2295542992,
                  textureId = 2295744848, documentId = 822853185;

std::string objectName(std::string_view name, std::string_view type) {
    // FBX binary files separate name and type by the bytes 0 and 1. The length 2 is needed, since
    // a string made from the literal alone would end at the zero. "Object" and "Model" give 6 + 2
    // + 5 = 13 bytes.
    return std::string(name) + std::string("\0\1", 2) + std::string(type);
}

void WriteFBXCreationTimeStamp(FBXNode& parent) {
    // A fixed date, like the "CreationTime" of the root, so the output does not depend on the
    // clock.
    FBXNode& stamp = parent.add("CreationTimeStamp");
    stamp.add("Version", 1000);
    stamp.add("Year", 1970);
    stamp.add("Month", 1);
    stamp.add("Day", 1);
    for (const char* name : {"Hour", "Minute", "Second", "Millisecond"}) stamp.add(name, 0);
}

void WriteFBXSceneMetaData(FBXNode& parent) {
    FBXNode& data = parent.add("MetaData");
    data.add("Version", 100);
    for (const char* name : {"Title", "Subject", "Author", "Keywords", "Revision", "Comment"}) data.add(name, "");
}

void WriteFBXSceneInfoProperties(FBXNode& parent) {
    FBXNode& rows = parent.add("Properties70");
    auto text = [&](const char* name, const char* type, const char* label, const char* value) { addFBXProperty(rows, name, type, label, "", value); };
    text("DocumentUrl", "KString", "Url", "/output.fbx");
    text("SrcDocumentUrl", "KString", "Url", "/output.fbx");
    // A compound row has no value; the rows after it belong to it by the prefix "Original|" in
    // their names.
    addFBXProperty(rows, "Original", "Compound", "", "");
    text("Original|ApplicationVendor", "KString", "", "Vendor");
    text("Original|ApplicationName", "KString", "", "Application");
    text("Original|ApplicationVersion", "KString", "", "");
    text("Original|DateTime_GMT", "DateTime", "", "");
    text("Original|FileName", "DateTime", "", "/output.fbx");
    addFBXProperty(rows, "LastSaved", "Compound", "", "");
    text("LastSaved|ApplicationVendor", "KString", "", "");
    text("LastSaved|ApplicationName", "KString", "", "");
    text("LastSaved|ApplicationVersion", "KString", "", "1.0");
    text("LastSaved|DateTime_GMT", "DateTime", "", "01/01/1970 00:00:00.000");
}

void WriteFBXSceneInfo(FBXNode& parent) {
    FBXNode& info = parent.add("SceneInfo", objectName("GlobalInfo", "SceneInfo"), "UserData");
    info.add("Type", "UserData");
    info.add("Version", 100);
    WriteFBXSceneMetaData(info);
    WriteFBXSceneInfoProperties(info);
}

void WriteFBXHeaderExtension(FBXNode& root) {
    FBXNode& header = root.add("FBXHeaderExtension");
    header.add("FBXHeaderVersion", 1003);
    // Must agree with the version that WriteFBXFile passes to WriteFBXBinary.
    header.add("FBXVersion", 7400);
    header.add("EncryptionType", 0);
    WriteFBXCreationTimeStamp(header);
    header.add("Creator", "");
    WriteFBXSceneInfo(header);
}

// The unit is the centimetre, and the model is scaled by 100.
void WriteFBXGlobalSettings(FBXNode& root) {
    FBXNode& settings = root.add("GlobalSettings");
    settings.add("Version", 1000);
    FBXNode& rows = settings.add("Properties70");
    // Axes are numbered x 0, y 1, z 2: up is +y, front is +z and the remaining axis is +x. A
    // change here turns the model in the importing program, as the vertices are written as they
    // come.
    constexpr std::pair<const char*, int> axes[] = {{"UpAxis", 1}, {"UpAxisSign", 1}, {"FrontAxis", 2}, {"FrontAxisSign", 1},
                                                    {"CoordAxis", 0}, {"CoordAxisSign", 1}, {"OriginalUpAxis", -1}, {"OriginalUpAxisSign", 1}};
    for (auto [name, value] : axes) addFBXProperty(rows, name, "int", "Integer", "", value);
    // A factor of 1 means one centimetre per unit, which is why WriteFBXModel has to scale metres.
    for (const char* name : {"UnitScaleFactor", "OriginalUnitScaleFactor"}) addFBXProperty(rows, name, "double", "Number", "", 1.0);
    addFBXProperty(rows, "AmbientColor", "ColorRGB", "Color", "", 0.0, 0.0, 0.0);
    addFBXProperty(rows, "DefaultCamera", "KString", "", "", "Producer Perspective");
    addFBXProperty(rows, "TimeMode", "enum", "", "", 11);
    addFBXProperty(rows, "TimeSpanStart", "KTime", "Time", "", int64_t(0));
    addFBXProperty(rows, "TimeSpanStop", "KTime", "Time", "", int64_t(46186158000));  // a second
    addFBXProperty(rows, "CustomFrameRate", "double", "Number", "", 24.0);
}

void WriteFBXDocuments(FBXNode& root) {
    FBXNode& documents = root.add("Documents");
    documents.add("Count", 1);
    FBXNode& document = documents.add("Document", documentId, "Scene", "Scene");
    FBXNode& rows = document.add("Properties70");
    addFBXProperty(rows, "SourceObject", "object", "", "");
    addFBXProperty(rows, "ActiveAnimStackName", "KString", "", "", "");
    // The same 0 that the model is connected to in WriteFBXConnections.
    document.add("RootNode", sceneRoot);
}

// The vertex and UV arrays are written as doubles; widening a float changes no value.
std::vector<double> widened(const std::vector<float>& values) { return {values.begin(), values.end()}; }

void WriteFBXLayerElementUV(FBXNode& geometry, const SimpleObjMesh& mesh) {
    // Coordinates come in pairs, so an odd count means a damaged buffer.
    if (mesh.texcoords.size() % 2) throw std::runtime_error("wrong UV buffer size");
    FBXNode& layer = geometry.add("LayerElementUV", 0);
    layer.add("Version", 101);
    // WriteFBXTexture names this set in its "UVSet"; the two strings must stay equal for the
    // texture to find its coordinates.
    layer.add("Name", "UVChannel_1");
    layer.add("MappingInformationType", "ByPolygonVertex");
    layer.add("ReferenceInformationType", "IndexToDirect");
    layer.add("UV", widened(mesh.texcoords));
    // One index for each corner of each triangle. The mesh uses the same indices for positions and
    // texture coordinates, but here they stay as they are, without the complement that marks the
    // end of a polygon.
    layer.add("UVIndex", std::vector<int32_t>(mesh.indices.begin(), mesh.indices.end()));
}

void WriteFBXLayerElementMaterial(FBXNode& geometry) {
    FBXNode& layer = geometry.add("LayerElementMaterial", 0);
    layer.add("Version", 101);
    layer.add("Name", "");
    // "AllSame" lets the single index 0 below apply to every triangle, so no list per triangle is
    // needed.
    layer.add("MappingInformationType", "AllSame");
    layer.add("ReferenceInformationType", "IndexToDirect");
    layer.add("Materials", std::vector<int32_t>{0});
}

void WriteFBXLayer(FBXNode& geometry) {
    FBXNode& layer = geometry.add("Layer", 0);
    layer.add("Version", 100);
    for (const char* type : {"LayerElementMaterial", "LayerElementUV"}) {
        FBXNode& element = layer.add("LayerElement");
        element.add("Type", type);
        // Refers to the number 0 with which the layer elements themselves were added.
        element.add("TypedIndex", 0);
    }
}

void WriteFBXGeometry(FBXNode& objects, const SimpleObjMesh& mesh) {
    // Both checks come before any node is added. Three coordinates make a vertex and three indices
    // a triangle, and the loop below relies on the latter.
    if (mesh.positions.size() % 3) throw std::runtime_error("wrong vertex buffer size");
    if (mesh.indices.size() % 3) throw std::runtime_error("wrong index buffer size");
    FBXNode& geometry = objects.add("Geometry", geometryId, objectName("Object", "Geometry"), "Mesh");
    geometry.add("Properties70");
    geometry.add("Vertices", widened(mesh.positions));
    std::vector<int32_t> corners(mesh.indices.begin(), mesh.indices.end());
    // The triangle 4, 5, 6 becomes 4, 5, -7. The complement also works for index 0, which turns
    // into -1, where a plain minus sign would leave it unmarked.
    for (size_t i = 2; i < corners.size(); i += 3) corners[i] = ~corners[i];  // ends a polygon
    geometry.add("PolygonVertexIndex", corners);
    geometry.add("GeometryVersion", 124);
    // Without texture coordinates there is nothing to index, so the UV element is left out.
    if (mesh.isTextured()) WriteFBXLayerElementUV(geometry, mesh);
    WriteFBXLayerElementMaterial(geometry);
    WriteFBXLayer(geometry);
}

void WriteFBXModel(FBXNode& objects) {
    FBXNode& model = objects.add("Model", modelId, objectName("Object", "Model"), "Mesh");
    model.add("Version", 232);
    FBXNode& rows = model.add("Properties70");
    addFBXProperty(rows, "Lcl Rotation", "Lcl Rotation", "", "A", 0.0, 0.0, 0.0);
    // Brings metres to the centimetres of the global settings: a vertex at y = 1.8 ends up at 180,
    // while the stored vertices stay in metres.
    addFBXProperty(rows, "Lcl Scaling", "Lcl Scaling", "", "A", 100.0, 100.0, 100.0);
    addFBXProperty(rows, "DefaultAttributeIndex", "int", "Integer", "", 0);
    addFBXProperty(rows, "InheritType", "enum", "", "", 1);
    model.add("MultiLayer", 0);
    model.add("MultiTake", 0);
    model.add("Shading", true);
    model.add("Culling", "CullingOff");
}

void WriteFBXMaterial(FBXNode& objects) {
    // Only what differs from the Phong template is given below; the other properties keep the
    // defaults from WriteFBXDefinitions.
    FBXNode& material = objects.add("Material", materialId, objectName("Material 0", "Material"), "");
    material.add("Version", 102);
    material.add("ShadingModel", "Phong");
    material.add("MultiLayer", 0);
    FBXNode& rows = material.add("Properties70");
    addFBXProperty(rows, "DiffuseColor", "Color", "", "A", 0.8, 0.8, 0.8);
    addFBXProperty(rows, "DiffuseFactor", "Number", "", "A", 0.8);
    addFBXProperty(rows, "ReflectionColor", "Color", "", "A", 1.0, 1.0, 1.0);
    addFBXProperty(rows, "ReflectionFactor", "Number", "", "A", 0.0);
}

void WriteFBXVideo(FBXNode& objects, const fs::path& texture, bool embed) {
    const std::string name = texture.filename();   // no more: folders tell who the user is
    FBXNode& video = objects.add("Video", videoId, objectName("Texture 0", "Video"), "Clip");
    video.add("Type", "Clip");
    FBXNode& rows = video.add("Properties70");
    addFBXProperty(rows, "Path", "KString", "XRefUrl", "", name.c_str());
    addFBXProperty(rows, "RelPath", "KString", "XRefUrl", "", ("/" + name).c_str());
    video.add("UseMipMap", 0);
    video.add("Filename", name);
    video.add("RelativeFilename", "/" + name);
    // Without embedding, the file holds just the picture's name, and the importing program has to
    // find the picture itself.
    if (!embed) return;
    auto picture = readFile(texture);
    // Ends the whole export: WriteFBXFile catches it and returns the reason as its failure.
    if (!picture) throw std::runtime_error(picture.reason());
    // The picture's bytes go in unchanged, in the format they have on disk, and are moved to spare
    // a copy of a large buffer.
    video.add("Content", FBXProperty::raw(std::move(*picture)));
}

void WriteFBXTexture(FBXNode& objects, const fs::path& path) {
    const std::string name = objectName("Texture 0", "Texture");
    FBXNode& texture = objects.add("Texture", textureId, name, "");
    texture.add("Type", "TextureVideoClip");
    texture.add("Version", 202);
    texture.add("TextureName", name);
    FBXNode& rows = texture.add("Properties70");
    addFBXProperty(rows, "UVSet", "KString", "", "", "UVChannel_1");
    addFBXProperty(rows, "UseMaterial", "bool", "", "", 1);
    // Must equal the name that WriteFBXVideo gives its object, separator bytes included.
    texture.add("Media", objectName("Texture 0", "Video"));
    for (const char* key : {"FileName", "RelativeFilename"}) texture.add(key, "/" + path.filename().string());
    texture.add("ModelUVTranslation", 0.0, 0.0);
    texture.add("ModelUVScaling", 1.0, 1.0);
    texture.add("Texture_Alpha_Source", "None");
    texture.add("Cropping", 0, 0, 0, 0);
}

void WriteFBXObjects(FBXNode& root, const SimpleObjMesh& mesh, const fs::path& texture, bool embed) {
    FBXNode& objects = root.add("Objects");
    WriteFBXGeometry(objects, mesh);
    WriteFBXModel(objects);
    // A missing picture is no failure: the file then gets the geometry and the model only. If the
    // check for existence itself fails, `exists` throws, and WriteFBXFile returns that as a
    // failure.
    if (texture.empty() || !fs::exists(texture) || !mesh.isTextured()) return;
    logLine(" -- writing texture ");
    WriteFBXMaterial(objects);
    WriteFBXVideo(objects, texture, embed);
    WriteFBXTexture(objects, texture);
}

void WriteFBXConnections(FBXNode& root) {
    FBXNode& connections = root.add("Connections");
    // The child comes first, then its parent. "OO" links two objects, and "OP" links an object to
    // a named property, here the picture to the material's diffuse colour. The chain runs from
    // video to texture, material, model and root.
    connections.add("C", "OO", modelId, sceneRoot);
    connections.add("C", "OO", geometryId, modelId);
    connections.add("C", "OO", materialId, modelId);
    connections.add("C", "OP", textureId, materialId, "DiffuseColor");
    connections.add("C", "OO", videoId, textureId);
}

void WriteFBXTakes(FBXNode& root) { root.add("Takes").add("Current", ""); }
}

// The try block spans the whole body, so an exception from any of the writers becomes a Failure.
// The file is written by the last call, after the tree is complete, so a bad buffer is found
// before any output.
Result<void> WriteFBXFile(const SimpleObjMesh& mesh, const fs::path& texture, bool embed, const fs::path& output) try {
    FBXNode root;
    WriteFBXHeaderExtension(root);
    root.add("FileId", FBXProperty::raw("\x28\xB3\x2A\xEB\xB6\x24\xCC\xC2\xBF\xC8\xB0\x2A\xA9\x2B\xFC\xF1"));
    root.add("CreationTime", "1970-01-01 10:00:00:000");
    root.add("Creator", "Creator");
    WriteFBXGlobalSettings(root);
    WriteFBXDocuments(root);
    root.add("References");
    WriteFBXDefinitions(root);
    WriteFBXObjects(root, mesh, texture, embed);
    WriteFBXConnections(root);
    WriteFBXTakes(root);
    return WriteFBXBinary(root, output, 7400);
} catch (const std::exception& error) {
    return Failure{error.what()};
}

Result<void> FBXExport(const fs::path& obj, const fs::path& output, const fs::path& texture, bool embedTexture, const Job& job) {
    // Texture coordinates are asked for only if there is a texture to use them.
    auto content = readModel(obj, {.texcoords = !texture.empty()});
    if (!content) return content.failure();
    // The one point where a cancelled job stops; once WriteFBXFile has begun, it runs to its end.
    if (job.cancelled()) return Failure::cancelled();
    return WriteFBXFile(content->mesh, texture, embedTexture, output);
}
