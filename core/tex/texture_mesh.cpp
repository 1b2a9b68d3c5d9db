#include "core/tex/texture_mesh.h"

#include "core/base/Log.h"
#include "core/tex/data_costs.h"
#include "core/tex/diagnosis.h"
#include "core/tex/photographs.h"
#include "core/tex/seam_leveling.h"
#include "core/tex/textured_model.h"
#include "core/tex/view_selection.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <stdexcept>

namespace tex {
namespace {

// How long the stages of a run take.
class StageTimer {
public:
    /// Ends a stage.
    void measure(const char* name) {
        auto now = std::chrono::steady_clock::now();
        events_.emplace_back(name, std::chrono::duration<double>(now - last_).count());
        last_ = now;
    }
    void print_summary() const {
        double total = 0;
        for (auto [name, seconds] : events_) logFormat(" %50s  -  %6.2f seconds", name, seconds), total += seconds;
        logFormat(" %50s  -  %6.2f seconds", "Total", total);
    }

private:
    std::vector<std::pair<const char*, double>> events_;
    std::chrono::steady_clock::time_point last_ = std::chrono::steady_clock::now();
};

void reportOrStop(const Job& job, float fraction) {
    if (!job.report(fraction)) throw std::runtime_error(Failure::cancelled().reason);
}

SaveAnchorReturnInfo run(const std::string& mesh_path, const std::string& frames_dir, const std::string& images_dir,
                         const std::string& out_dir, uint32_t options, const Job& job) {
    StageTimer timer;
    const Settings settings(options);
    if (!std::filesystem::is_directory(out_dir)) throw std::runtime_error("Destination directory does not exist!");
    zol::TriangleMesh mesh = zol::load_obj_mesh(mesh_path);
    logFormat("  ..Mesh has %6zu faces  %6zu vertices", mesh.num_faces(), mesh.vertices.size());
    const LoadedFrames frames = load_photographs({mesh.vertices.data()->data(), 3 * mesh.vertices.size()}, frames_dir, images_dir);
    turn_towards_cameras(mesh.faces, {mesh.vertices.data()->data(), 3 * mesh.vertices.size()}, frames, job);
    mesh.ensure_normals();
    const MeshAdjacency adjacency(mesh);
    std::vector<TextureView> views = generate_texture_views(mesh, frames, options & TEXTURING_PHONE_BUDGET, settings, job);
    logFormat(" > Loaded  %zu Texture Views", views.size());
    timer.measure("Loading");
    reportOrStop(job, 0.05f);

    UniGraph graph = build_adjacency_graph(mesh, adjacency);
    timer.measure("Build adjacency graph");
    reportOrStop(job, 0.06f);

    Diagnosis diagnosis;
    {
        SparseTable costs = compute_data_costs(mesh, views, settings, job.part(0.06f, 0.21f));
        tell_left_out(frames, size_t(std::count_if(views.begin(), views.end(), [](const TextureView& view) { return view.damaged(); })), job);
        timer.measure("Calculating data costs");
        reportOrStop(job, 0.21f);
        if (options & TEXTURING_DIAGNOSE) diagnosis.remember(costs);
        view_selection(costs, graph, job.part(0.21f, 0.8f));
        timer.measure("Running MRF optimization");
        reportOrStop(job, 0.8f);
    }

    constexpr int textureSize = 8192;  // what every viewer can show
    scale_views(graph, mesh, views, textureSize, job);
    auto [patches, projections] = generate_texture_patches(graph, mesh, adjacency, views, settings, job.part(0.8f, 0.848f));
    timer.measure("Generating texture patches");
    reportOrStop(job, 0.848f);
    global_seam_leveling(graph, mesh, adjacency, projections, patches, job.part(0.848f, 0.87f));
    timer.measure("Running global seam leveling");
    reportOrStop(job, 0.87f);
    local_seam_leveling(graph, mesh, projections, patches, settings, job.part(0.87f, 0.888f));
    timer.measure("Running local seam leveling");
    reportOrStop(job, 0.888f);
    projections = {};

    if (options & TEXTURING_DIAGNOSE) diagnosis.remember(patches);
    TextureAtlas atlas = generate_texture_atlas(std::move(patches), settings, job.part(0.888f, 0.908f));
    timer.measure("Generating texture atlases");
    reportOrStop(job, 0.908f);
    if (options & TEXTURING_DIAGNOSE) {
        if (auto drawn = diagnosis.write(atlas, out_dir); !drawn) throw std::runtime_error(drawn.reason());
        timer.measure("Drawing how it came about");
    }
    bool grey = std::none_of(views.begin(), views.end(), [](const TextureView& view) { return view.has_colour(); });
    TexturedModel model = assemble_model(mesh, std::move(atlas), grey);
    timer.measure("Building OBJ model");
    if (auto saved = model.save_to_files(out_dir + "/textured_output"); !saved) throw std::runtime_error(saved.reason());
    timer.measure("Saving");
    job.report(1);
    timer.print_summary();

    SaveAnchorReturnInfo info;
    info.numVerts = model.mesh.numVertices();
    info.numFaces = model.mesh.numFaces();
    info.success = 1;
    return info;
}

}
}

SaveAnchorReturnInfo texture_mesh(const std::string& mesh_path, const std::string& frames_dir, const std::string& images_dir,
                                  const std::string& out_dir, uint32_t options, const Job& job) {
    try {
        return tex::run(mesh_path, frames_dir, images_dir, out_dir, options, job);
    } catch (const std::exception& error) {
        logFormat("[Error] %s", error.what());
        job.fail(error.what());
        return {};
    }
}
