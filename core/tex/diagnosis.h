#pragma once

#include "core/base/Result.h"
#include "core/tex/sparse_table.h"
#include "core/tex/texture_atlas.h"

#include <string>

namespace tex {

/// Remembers of a run how its texture comes about, and draws it.
class Diagnosis {
public:
    void remember(const SparseTable& costs);
    void remember(const std::vector<TexturePatch>& patches);

    /// Writes three pictures with the texture's layout into `folder`: "chart_idx_texture.jpg" has a colour for each patch,
    /// "cam_idx_texture.jpg" one for each photograph (grey: filled holes), and "cam_counts_texture.jpg" tells how many
    /// photographs show a face, from none (blue) to the most (red).
    Result<void> write(const TextureAtlas& atlas, const std::string& folder) const;

private:
    std::vector<uint32_t> patch_, view_, count_;   ///< of each face of the mesh
};

}
