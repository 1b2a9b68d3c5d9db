#include "core/Fusion/debug/Inspect.h"

#include "core/Fusion/MarchingCubes.h"
#include "core/Fusion/DensePipeline.h"
#include "core/Fusion/OVFusion.h"
#include "core/Fusion/debug/ReferenceGrid.h"
#include "core/base/Log.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/ObjText.h"

#include <Eigen/Geometry>
#include <chrono>
#include <cmath>
#include <sstream>

namespace {

class Stopwatch {
public:
    double seconds() const { return std::chrono::duration<double>(std::chrono::steady_clock::now() - start_).count(); }

private:
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

struct InspectionError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

void require(const Result<void>& done) {
    if (!done) throw InspectionError(done.reason());
}

std::string text(const Eigen::Matrix4f& matrix) {
    std::ostringstream text;
    text << matrix.format(Eigen::IOFormat(Eigen::StreamPrecision, Eigen::DontAlignCols));
    return text.str();
}

/// Of the photograph, at whose size pictures are drawn.
CameraParameters pictureCamera(const FrameData& frame) {
    const Eigen::Matrix3f& k = frame.camera.intrinsics;
    return {int(frame.camera.imageWidth), int(frame.camera.imageHeight), k(0, 0), k(1, 1), k(0, 2), k(1, 2)};
}

/// Calls `visit(frame's data, frame)` for all frames whose depth can be read.
template <class Visit>
void forEachFrame(const LoadedFrames& frames, bool hasOffset, const Job& job, Visit&& visit) {
    logFormat("Loaded %zu frames", frames.size());
    size_t used = 0;
    for (size_t i = 0; i < frames.size(); ++i) {
        if (!job.report(0.9f * float(i) / float(frames.size()))) throw InspectionError(Failure::cancelled().reason);
        auto frame = load_depth_image(frames[i], 0, hasOffset);
        if (!frame) {
            logLine("Left out a frame: " + frame.reason());
            continue;
        }
        if (!used++) logFormat(" - Loaded depth frame  %i x %i ", frame->depth.width, frame->depth.height);
        visit(frames[i], *frame);
    }
    frames.tell(job, frames.size() - used);
    if (!used) throw InspectionError("There are no depth images that can be read");
}

/// Makes the folder, and a sentence of whatever goes wrong.
template <class Work>
Result<void> inspect(const std::filesystem::path& out, const Job& job, Work&& work) {
    try {
        std::error_code error;
        std::filesystem::create_directories(out, error);
        if (error) return Failure{"The folder \"" + out.string() + "\" can't be created: " + error.message()};
        const Stopwatch watch;
        work();
        logFormat(" [Reconstruction]   Took  %5.2f seconds ", watch.seconds());
        job.report(1);
        return {};
    } catch (const std::bad_alloc&) {
        return Failure{"There is not enough memory for the volume"};
    } catch (const std::exception& error) {
        return Failure{error.what()};
    }
}

/// Blue, green, yellow, red for 0 to 1.
Pixels8 heatPicture(const PixelsF& tiles, float most, int width, int height) {
    Pixels8 picture(width, height, 3);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const float value = std::min(tiles.at(x / rangeTile, y / rangeTile) / most, 1.f);
            for (int channel = 0; channel < 3; ++channel)
                picture.at(x, y, channel) = uint8_t(255 * std::clamp(1.5f - std::abs(4 * value - float(3 - channel)), 0.f, 1.f));
        }
    return picture;
}

Pixels8 withoutAlpha(const Pixels8& rgba) {
    Pixels8 rgb(rgba.width, rgba.height, 3);
    for (size_t i = 0; i < rgb.data.size(); ++i) rgb.data[i] = rgba.data[i / 3 * 4 + i % 3];
    return rgb;
}

Pixels8 normalPicture(const std::vector<SurfacePoint>& seen, int width, int height) {
    Pixels8 picture(width, height, 3);
    for (size_t i = 0; i < picture.data.size(); ++i)
        picture.data[i] = uint8_t(std::clamp(seen[i / 3].normal[long(i % 3)] * 254, 0.f, 255.f));
    return picture;
}

void writeMesh(const std::filesystem::path& path, const IsoMesh& mesh, float scale, const Eigen::Vector3f& offset) {
    require(writeObj(path, inMetres(mesh, scale, offset), {"# " + std::string(productAddress) + "\n"}));
}

/// `ReferenceGrid`, 3 m wide, from half a metre before the first camera.
const Eigen::Affine3f cameraFromGrid(Eigen::Translation3f(-1.5f, -1.5f, 0.5f));

std::unique_ptr<ReferenceGrid> fusedGrid(const LoadedFrames& frames, bool hasOffset, const Job& job) {
    auto grid = std::make_unique<ReferenceGrid>(500, 0.006f, 0.03f);
    if (frames.empty()) throw InspectionError("There are no frames with depth");
    const Eigen::Affine3f baseFromWorld = Eigen::Affine3f(frames[0].camera.imagePose).inverse();
    logLine("base2world: " + text(frames[0].camera.imagePose));
    forEachFrame(frames, hasOffset, job, [&](const FrameData& data, const DepthFrame& frame) {
        logLine("Fusing: " + data.depthPath);
        const Stopwatch watch;
        grid->integrate(frame.depth, cameraOf(frame), (cameraFromGrid.inverse() * baseFromWorld).matrix() * data.camera.imagePose);
        logFormat(" -- Done in %5.2f ms ", watch.seconds() * 1000);
    });
    return grid;
}

}  // namespace

Result<void> inspectHashed(const LoadedFrames& frames, bool hasOffset, const std::filesystem::path& out, const Job& job) {
    return inspect(out, job, [&] {
        OVFusion engine;
        bool ready = false;
        forEachFrame(frames, hasOffset, job, [&](const FrameData& data, DepthFrame& frame) {
            if (!ready) {
                FusionSetupArgs args = fusionSetup(frame, {frame.depth.width, frame.depth.height}, 0.01f, false);
                args.truncation_distance = 0.04f;
                args.render_width = std::max(args.render_width, int(data.camera.imageWidth) / 5);
                args.render_height = std::max(args.render_height, int(data.camera.imageHeight) / 5);
                engine.setup(args);
                ready = true;
            }
            fitToSetup(frame, engine.fusionParams());
            const Stopwatch watch;
            engine.integrate(frame);
            engine.finish();
            logFormat("  OVFusion processARFrame took %5.2f ms ", watch.seconds() * 1000);
            engine.surfacePrediction(frame.worldFromCamera);
            engine.finish();
            const Pixels8 picture = withoutAlpha(predictedPicture(engine));
            require(writePng(out / "max_z_OV.png", heatPicture(engine.getRangeImage(frame.worldFromCamera), 3, picture.width, picture.height)));
            require(writePng(out / "rgb_OV_cpu.png", picture));
        });
    });
}

Result<void> inspectDense(const LoadedFrames& frames, bool hasOffset, const std::filesystem::path& out, const Job& job) {
    return inspect(out, job, [&] {
        kinectfusion::GlobalConfiguration configuration;
        configuration.volume_size = {512, 512, 512};
        configuration.voxel_scale = 0.012f;
        std::unique_ptr<kinectfusion::Pipeline> engine;
        Eigen::Vector3f volumeFromWorld;
        std::vector<SurfacePoint> seen;
        int number = 0;
        forEachFrame(frames, hasOffset, job, [&](const FrameData& data, const DepthFrame& frame) {
            const CameraParameters camera = pictureCamera(data);
            Eigen::Matrix4f pose = flipCameraAxes(frame.worldFromCamera);
            if (!engine) {
                engine = std::make_unique<kinectfusion::Pipeline>(cameraOf(frame), configuration);
                // The first camera stands in the middle.
                volumeFromWorld = configuration.volume_size.cast<float>() * (configuration.voxel_scale / 2) - pose.topRightCorner<3, 1>();
            }
            pose.topRightCorner<3, 1>() += volumeFromWorld;
            logFormat("\n\n======= Camera %i ======= \n%s", number++, text(pose).c_str());
            engine->process_frame(frame.depth, pose);
            raycast(engine->volume(), camera, pose, seen);
            require(writeJpeg(out / "raycast_normal.jpg", normalPicture(seen, camera.image_width, camera.image_height)));
        });
        logLine("Saving obj file");
        const Job saving = job.part(0.9f, 1);
        if (!engine->save_mesh(out / "tsdf.obj", -volumeFromWorld, saving).success) throw InspectionError(saving.reason());
        writeMesh(out / "tsdf_smooth.obj", marching_cubes_tsdf(engine->volume(), {.leastWeight = 2 * sureWeight}), configuration.voxel_scale, -volumeFromWorld);
    });
}

Result<void> inspectGrid(const LoadedFrames& frames, bool hasOffset, const std::filesystem::path& out, const Job& job) {
    return inspect(out, job, [&] {
        const auto grid = fusedGrid(frames, hasOffset, job);
        const Eigen::Affine3f worldFromGrid = Eigen::Affine3f(frames[0].camera.imagePose) * cameraFromGrid;
        const Eigen::Affine3f worldFromVoxel = worldFromGrid * Eigen::Scaling(grid->voxelScale);
        auto write = [&](const char* name, IsoMesh mesh) {
            for (size_t i = 0; i < mesh.vertices.size(); i += 3) {
                Eigen::Map<Eigen::Vector3f> vertex(&mesh.vertices[i]);
                vertex = worldFromVoxel * Eigen::Vector3f(vertex);
            }
            writeMesh(out / name, mesh, 1, {0, 0, 0});
        };
        logLine("Saving surface point cloud (tsdf.ply)...");
        require(write_ply_points(out / "tsdf_old.ply", *grid, worldFromGrid));
        write("tsdf_old.obj", marching_cubes_tsdf(*grid, {.interpolate = false}));
        logLine(" .. Saving v2 MC mesh ");
        IsoMesh smooth = marching_cubes_tsdf(*grid, {});
        logLine(" .. SMOOTHING v2 MC mesh ");
        laplacian_smooth(smooth, 2);
        write("tsdf_mc2.obj", std::move(smooth));
    });
}

Result<void> processFrames(const LoadedFrames& frames, const std::filesystem::path& out, const Job& job) {
    return inspect(out, job, [&] {
        const auto grid = fusedGrid(frames, false, job);
        logLine("Saving surface point cloud (tsdf.ply)...");
        require(write_ply_points(out / "tsdf.ply", *grid, cameraFromGrid));
    });
}
