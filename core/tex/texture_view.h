#pragma once

#include "core/base/Job.h"
#include "core/base/Pixels.h"
#include "core/geometry/FrameLoader.h"
#include "core/scene/TriangleMesh.h"
#include "core/tex/SavedDepth.h"
#include "core/tex/exposure.h"
#include "core/tex/settings.h"

#include <Eigen/Core>
#include <string>
#include <vector>

namespace tex {

/// A face as one view shows it.
struct FaceViewInfo {
    uint16_t view;                ///< its place in the list of views
    Sight sight = Sight::confirmed;
    float quality = 0;            ///< the visible area in pixels, weighted; 0 for what can't be used
    Eigen::Vector3f mean_colour;  ///< red, green, blue; 1 is full
};

/// One photograph prepared for texturing: where it was taken and, while a stage works on it, its pixels.
class TextureView {
public:
    /// `scale` is the size at which the photograph is used. One that can't be read gets no pixels and sees nothing.
    TextureView(const FrameData& frame, float scale);

    const std::string& image_file() const { return frame_.imagePath; }
    const FrameData& frame() const { return frame_; }
    const Camera2& camera() const { return frame_.camera; }
    int width() const { return width_; }
    int height() const { return height_; }
    /// How much larger the photograph itself is.
    float reserve() const { return width_ ? float(full_.width) / float(width_) : 1; }
    const Eigen::Vector3f& camera_pos() const { return camera_pos_; }
    float motion_quality() const { return frame_.camera.motionQuality; }
    /// Whether the photograph turned out to have more than one channel; the image has three in any case.
    bool has_colour() const { return has_colour_; }
    /// Whether reading the photograph failed.
    bool damaged() const { return damaged_; }

    /// What makes the image's colours agree with the other views'.
    const Development& development() const { return development_; }
    void set_development(const Development& development) { development_ = development; }
    /// Where a pixel lies in the image, from 0 to 1, as a development asks for it.
    Eigen::Array2f place(const Eigen::Vector2f& pixel) const {
        return (pixel.array() + 0.5f) / Eigen::Array2f(float(width_), float(height_));
    }

    /// Uses the photograph at `factor` times the present size, up to its own. What was seen before is still seen, but
    /// in a smaller image it may lie up to half a pixel beyond the border.
    void scale(float factor);

    /// Decodes and scales the photograph. False when that isn't possible, which the log tells.
    bool load_image();
    const Pixels8& get_image() const { return image_; }
    void release_image() { image_ = {}; }

    /// World point to pixel position with whole numbers at pixel centres. Not finite behind the camera.
    Eigen::Vector2f pixel_coords(const Eigen::Vector3f& world) const;
    /// Whether all four pixels around a position lie in the image.
    bool valid_pixel(const Eigen::Vector2f& p) const {
        return p.x() >= 0 && p.y() >= 0 && p.x() < float(width_ - 1) && p.y() < float(height_ - 1);
    }

    /// Area and mean colour of a triangle between valid pixels. Needs the image.
    void get_face_info(const Eigen::Vector2f& a, const Eigen::Vector2f& b, const Eigen::Vector2f& c, FaceViewInfo& info) const;

private:
    void resize(int width, int height);

    FrameData frame_;
    ImageSize full_;
    int width_ = 0, height_ = 0;
    Eigen::Vector3f camera_pos_;
    Eigen::Matrix<float, 3, 4> pixel_from_world_;
    bool has_colour_ = false, damaged_ = false;
    Development development_;
    Pixels8 image_;
};

/// What the run's need of memory is estimated from.
struct TexturingParams {
    float avg_edge_length;  ///< metres
    bool is_phone;
    size_t num_faces, num_vertices, num_imgs;
};

struct TexturingEstimate {
    int image_step_size;       ///< every how many-th frame becomes a view
    float image_scale_factor;  ///< 1 is full size
};

/// Chooses the most and largest photographs whose texturing fits into the device's memory.
/// Throws std::invalid_argument with a sentence for the user when nothing fits.
TexturingEstimate estimate_texturing_params(const TexturingParams& params);

/// The views of a capture, in the order of its frames, for texturing `mesh`.
/// Throws an exception with a sentence for the user when that isn't possible. Tells the job when the scan is so large that
/// photographs are left out or reduced more than usual.
std::vector<TextureView> generate_texture_views(const zol::TriangleMesh& mesh, const LoadedFrames& frames, bool is_phone,
                                                const Settings& settings, const Job& job = {});

}
