#pragma once

#include "core/geometry/ObjText.h"

/// Adds what the material library of a model says. One that is missing, or lies elsewhere, costs a log line.
void readMaterials(const std::filesystem::path& model, ObjText& content);
