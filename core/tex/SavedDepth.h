#pragma once

#include "core/base/Pixels.h"
#include "core/geometry/Camera2.h"
#include "core/tex/DepthRender.h"

namespace tex {

/// What the depth saved with a photograph says about a face, from best to worst.
enum class Sight : uint8_t {
    confirmed,   ///< it measured the face's surface
    unmeasured,  ///< nothing sure: black and shining things give no depth, and may stand before the face
    beyond,      ///< it measured what lies behind: the mesh reaches beyond the thing
    hidden,      ///< it measured what stands before the face
};

/// The depth that was saved with a photograph. It knows of what the mesh lacks: thin things, and whoever walked through.
class SavedDepth {
public:
    /// Without a depth image that can be read, every face is confirmed: the mesh alone tells who sees it.
    explicit SavedDepth(const FrameData& frame);

    /// How a face is seen that the mesh itself leaves free. All corners must lie in the photograph.
    Sight operator()(const ProjectedVertex& a, const ProjectedVertex& b, const ProjectedVertex& c) const;
    /// Whether it measured something before or behind a point of the mesh, there or in a pixel beside it.
    bool elsewhere(const ProjectedVertex& point) const;
    /// How wide one of its pixels is in the photograph; 0 without a depth image.
    float pixelWidth() const { return any_.empty() ? 0 : 1 / scaleX_; }

private:
    Sight at(int column, int row, float surface) const;

    Pixels16 any_, sure_;   // millimetres; `sure_` lacks what the sensor itself doubts
    float scaleX_ = 0, scaleY_ = 0;
};

}
