#pragma once

#include "core/base/Job.h"
#include "core/exporters/fbx/FBXNode.h"
#include "core/geometry/SimpleObjMesh.h"

/// One mesh in metres, y up, with its texture if that exists and every vertex has its place in it.
/// `embed` puts the picture into the file.
Result<void> WriteFBXFile(const SimpleObjMesh& mesh, const std::filesystem::path& texture, bool embed, const std::filesystem::path& output);

/// Adds the node "Definitions": what the objects' classes hold unless an object says otherwise. The same in every file.
void WriteFBXDefinitions(FBXNode& root);

/// Adds the node "P" of a named property to "Properties70".
template <class... Values>
void addFBXProperty(FBXNode& properties, const char* name, const char* type, const char* label, const char* flags, Values... values) {
    properties.add("P", name, type, label, flags, values...);
}

/// Writes the triangles of an OBJ file as FBX.
Result<void> FBXExport(const std::filesystem::path& obj, const std::filesystem::path& output, const std::filesystem::path& texture,
                       bool embedTexture, const Job& job = {});
