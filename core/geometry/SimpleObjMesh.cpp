#include "core/geometry/SimpleObjMesh.h"

#include "core/base/Log.h"
#include "core/geometry/ObjText.h"

bool simple_obj_load(const char* path, SimpleObjMesh& mesh) {
    mesh = {};
    auto content = readObj(path, {.texcoords = true});
    if (!content) {
        logFormat("[simple_obj] %s", content.reason().c_str());
        return false;
    }
    mesh = std::move(content->mesh);
    logFormat("[simple_obj] parsed %s", path);
    logFormat("[simple_obj] parse obj with %zu verts, %zu faces", mesh.numVertices(), mesh.numFaces());
    return true;
}

uint64_t ReadObjInfo(const char* path) { return simple_obj_count(path); }
