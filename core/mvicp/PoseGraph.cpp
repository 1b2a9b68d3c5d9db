#include "core/mvicp/PoseGraph.h"

#include "core/mvicp/PoseRun.h"

Result<PoseReport> RefinePosesWithPoseGraph(const std::string& scanFolder, const std::string& outputFolder, bool sensorOffset, const Job& job) {
    try {
        auto run = PoseRun::begin(scanFolder, sensorOffset, job.part(0, 0.5f));
        if (!run) return run.failure();
        run->settle(job.part(0.5f, 0.98f));
        if (job.cancelled()) return Failure::cancelled();
        auto report = run->finish(outputFolder);
        job.report(1);
        return report;
    } catch (const std::exception& error) {
        return Failure{std::string("The poses can't be optimized: ") + error.what()};
    }
}
