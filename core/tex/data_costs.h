#pragma once

#include "core/base/Job.h"
#include "core/scene/TriangleMesh.h"
#include "core/tex/settings.h"
#include "core/tex/sparse_table.h"
#include "core/tex/texture_view.h"

#include <span>
#include <vector>

namespace tex {

/// Finds which views see which faces, and how well: large, sharp, unhidden and in agreement with the other
/// views is cheap. Needs the mesh's face normals. Loads and releases every view's image,
/// and finds the factors that even out the views' exposures.
SparseTable compute_data_costs(const zol::TriangleMesh& mesh, std::vector<TextureView>& views, const Settings& settings,
                               const Job& job = {});

/// Lowers the quality of the views whose colour of one face disagrees with most others. With fewer than four
/// views, or colours that hardly differ, nothing changes.
void remove_photometric_outliers(std::span<FaceViewInfo> infos);

}
