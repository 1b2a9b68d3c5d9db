#pragma once

#include "app/storage/MeshEdit.h"
#include "tools/Command.h"

/// The options of every command that turns a mesh into another one, with the command's own.
std::vector<Option> meshOptions(std::vector<Option> own);

/// Runs `work` on the mesh of the scan or the OBJ file that the user named, and prints what became of it.
void runOnMesh(const Arguments& arguments, const std::string& title, const MeshFileWork& work);
