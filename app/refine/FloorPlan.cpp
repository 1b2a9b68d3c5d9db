/*
 * Draws a scan from above, has a web service find the walls in the pictures and turns its answer
 * into places on the floor. A search exports a cloud, draws it, packs and uploads the pictures,
 * then asks until a plan comes or the patience runs out. A fresh id ties these steps together: it
 * names both the archive sent and the address asked. The frame made with the pictures has to
 * travel along, since it places the answer's pixels on the floor.
 */
#include "app/refine/FloorPlan.h"

#include "app/storage/ScanRun.h"
#include "core/base/Json.h"
#include "core/base/Log.h"
#include "core/base/Uuid.h"
#include "core/exporters/MeshToCloud.h"
#include "core/exporters/ZipArchive.h"
#include "platform/net/Http.h"
#include "platform/queues/MainQueue.h"

#include <algorithm>
#include <map>
#include <thread>

namespace fs = std::filesystem;
using nlohmann::json;

namespace {
constexpr const char *cloudName = "fp_point_cloud.ply", *densityName = "density.png", *normalName = "normal.png";
constexpr size_t largestAnswer = 1 << 20;   // bytes: thousands of walls

using Step = std::function<void(const char* title)>;

Result<void> exportFloorPlanCloud(const Scan& scan, const fs::path& cloud, const Job& job) {
    const auto mesh = scan.meshURL();
    if (!mesh) return Failure{"The scan has no mesh"};
    return convert_mesh_to_cloud(*mesh, scan.textureURL(), cloud, 0.01f, {}, job);
}

/// Seconds that pass only as long as nobody cancels.
bool sleepUnlessCancelled(double seconds, const Job& job) {
    // Sleeps in slices of at most 0.05 s, so that a cancel is noticed soon even in a long pause.
    // The clamp keeps a slice from going negative when the time runs out between the test and the
    // sleep.
    for (const double end = monotonicTime() + seconds; monotonicTime() < end && !job.cancelled();)
        std::this_thread::sleep_for(std::chrono::duration<double>(std::clamp(end - monotonicTime(), 0., 0.05)));
    return !job.cancelled();
}

/// Packs the pictures for the service, and leaves them in the scan's folder with their cloud.
Result<FloorPlanFrame> makeInputs(const Scan& scan, const fs::path& archive, const Job& job, const Step& step) {
    auto run = ScanRun::begin(scan);
    if (!run) return run.failure();
    const fs::path cloud = run->folder() / cloudName, density = run->folder() / densityName, normal = run->folder() / normalName;
    step("Exporting Cloud");
    if (auto made = exportFloorPlanCloud(scan, cloud, job.part(0, 0.8f)); !made) return made.failure();
    step("Imaging");
    const auto frame = CreateFloorPlanImages(cloud, density, normal);
    if (!frame) return frame.failure();
    // The drawing takes no job, so a cancel during it is first noticed here.
    if (!job.report(1)) return Failure::cancelled();
    if (auto packed = writeZipArchive({density, normal}, archive); !packed) return Failure{"Zip failed: " + packed.reason()};
    // Comes last: a step that fails or is cancelled returns before the files are handed over to
    // the scan.
    if (auto kept = run->finish({cloudName, densityName, normalName}); !kept) return kept.failure();
    return frame;
}

Result<void> uploadFloorPlanInputs(const fs::path& archive, const std::string& address, const Job& job) {
    // The archive's name goes along as the file name, and with it the id that pollFloorPlan asks
    // for.
    const auto answer = net::send({.method = "POST", .address = address + "/upload",
                                   .form = {{.name = "file", .file = archive, .fileName = archive.filename(), .type = "application/zip"}},
                                   .largestAnswer = largestAnswer}, job);
    if (!answer) return Failure{"Upload failed: " + answer.reason()};
    // Only 201 counts as accepted; even a 200 ends the search.
    if (answer->status == 201) return {};
    logFormat("[floor plan] the upload was refused with status %d", answer->status);
    return Failure{"Upload failed"};
}

/// Asks for the plan of this one upload, again and again: any answer that isn't a plan may only be early.
Result<FloorPlan> pollFloorPlan(const FloorPlanService& service, const std::string& id, const FloorPlanFrame& frame, const Job& job) {
    const double end = monotonicTime() + service.patience;
    // The pause comes before each question and is cut to the time left. With a pause of 4 and a
    // patience of 300 the first question goes out after 4 s, and a pause that reaches the end is
    // followed by none.
    while (sleepUnlessCancelled(std::min(service.pause, end - monotonicTime()), job) && monotonicTime() < end) {
        // Near the end a request may stay silent only as long as time is left: 20 s at most, 8 s
        // when 8 remain, but at least 1.
        const int silence = int(std::clamp(end - monotonicTime(), 1., 20.));
        const auto answer = net::send({.address = service.address + "/download/" + id, .silence = silence, .largestAnswer = largestAnswer}, job);
        const auto plan = answer && answer->ok() ? readFloorPlan(answer->body, frame) : std::nullopt;
        if (plan) return *plan;
        logFormat("[floor plan] Invalid response: %s", answer ? std::to_string(answer->status).c_str() : answer.reason().c_str());
    }
    // A cancel ends here too, and findFloorPlan then replaces this failure.
    return Failure{"Timed out"};
}

Result<FloorPlan> find(const Scan& scan, const FloorPlanService& service, const Job& job, const Step& step) {
    const TemporaryFolder temporary;
    const std::string id = newUuid();
    const fs::path archive = temporary.path() / (id + ".zip");
    const auto frame = makeInputs(scan, archive, job.part(0, 0.6f), step);
    if (!frame) return frame.failure();
    step("Uploading");
    if (auto sent = uploadFloorPlanInputs(archive, service.address, job.part(0.6f, 0.7f)); !sent) return sent.failure();
    step("Processing");
    return pollFloorPlan(service, id, *frame, job);
}
}

Result<FloorPlanFrame> drawFloorPlan(const Scan& scan, const fs::path& folder, const Job& job) {
    const TemporaryFolder temporary;
    const fs::path cloud = temporary.path() / cloudName;
    if (auto made = exportFloorPlanCloud(scan, cloud, job.part(0, 0.8f)); !made) return made.failure();
    return CreateFloorPlanImages(cloud, folder / densityName, folder / normalName);
}

Result<FloorPlan> findFloorPlan(const Scan& scan, const FloorPlanService& service, const Job& job, const Step& step) {
    // Calling an empty function would throw, so a missing `step` becomes one that does nothing.
    auto plan = find(scan, service, job, step ? step : Step([](const char*) {}));
    return job.cancelled() ? Failure::cancelled() : plan;
}

std::optional<FloorPlan> readFloorPlan(const std::string& answer, const FloorPlanFrame& frame) {
    const auto read = parseJson(answer);
    if (!read) return {};
    const json& graph = *read;
    if (!graph.is_object() || !graph.contains("nodes") || !graph.contains("edges") || !graph["nodes"].is_array() || !graph["edges"].is_array()) return {};
    const json& nodes = graph["nodes"];
    // Holds for an array that starts with two numbers from 0 up to, but not including, `end`. It
    // guards node indices and pixel positions alike, and must come before the conversions, which
    // would fail on other types.
    auto isPair = [](const json& pair, double end) {
        return pair.is_array() && pair.size() >= 2 &&
               std::all_of(pair.begin(), pair.begin() + 2, [end](const json& number) { return number.is_number() && number >= 0 && number < end; });
    };
    FloorPlan plan;
    std::map<size_t, size_t> corners;   // by node; those without a wall say nothing
    auto cornerOf = [&](size_t node) {
        // A node gets the next free corner number when a wall first uses it. Edges [0,2] and [2,5]
        // make nodes 0, 2 and 5 the corners 0, 1 and 2, and the walls {0,1} and {1,2}.
        const auto [found, isNew] = corners.try_emplace(node, plan.corners.size());
        if (isNew) plan.corners.push_back(frame.onFloor(nodes[node][0], nodes[node][1]));
        return found->second;
    };
    for (const json& edge : graph["edges"]) {
        if (!isPair(edge, double(nodes.size()))) continue;
        const size_t a = edge[0], b = edge[1];
        // Both ends are checked before either becomes a corner, so an edge left out leaves no
        // stray corner behind.
        if (a == b || !isPair(nodes[a], FloorPlanFrame::pixels) || !isPair(nodes[b], FloorPlanFrame::pixels)) continue;
        const size_t start = cornerOf(a), end = cornerOf(b);
        plan.walls.push_back({start, end});
    }
    return plan;
}
