#include "bench/Benchmark.h"

#include "core/mrf/Solver.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <random>

namespace {
// A square sheet of `side`² × 2 triangles under 300 cameras, each of which sees a disc of it.
// A face prefers near cameras, with the unrest that small triangles bring.
mrfkit::Problem sheet(uint32_t side) {
    std::mt19937 random(5);
    std::uniform_real_distribution<float> unit(0, 1);
    struct Camera { float x, y, quality; };
    std::vector<Camera> cameras(300);
    for (Camera& camera : cameras) camera = {unit(random), unit(random), 0.7f + 0.3f * unit(random)};
    constexpr float reach = 0.15f;

    mrfkit::Problem problem;
    for (uint32_t y = 0; y < side; ++y)
        for (uint32_t x = 0; x < side; ++x)
            for (uint32_t half = 0; half < 2; ++half) {
                uint32_t face = 2 * (y * side + x) + half;
                if (half) problem.edges.push_back({face, face - 1});
                if (!half && x) problem.edges.push_back({face, face - 1});
                if (!half && y) problem.edges.push_back({face, face + 1 - 2 * side});
                for (size_t c = 0; c < cameras.size(); ++c) {
                    float distance = std::hypot(float(x) / float(side) - cameras[c].x, float(y) / float(side) - cameras[c].y) / reach;
                    if (distance >= 1) continue;
                    float quality = cameras[c].quality / (1 + 3 * distance * distance) * (0.8f + 0.2f * unit(random));
                    problem.labels.push_back(int32_t(c) + 1), problem.costs.push_back(1 - quality);
                }
                if (problem.labels.size() == problem.first.back()) problem.labels.push_back(0), problem.costs.push_back(0);
                problem.first.push_back(problem.labels.size());
            }
    return problem;
}

void run() {
    std::printf("  %10s %10s %8s %12s %10s\n", "faces", "labels", "forests", "cost", "seconds");
    for (uint32_t side : {100u, 500u}) {
        mrfkit::Problem problem = sheet(side);
        mrfkit::Labelling result;
        double time = seconds([&] { result = mrfkit::solve(problem); });
        std::printf("  %10zu %10zu %8d %12.1f %10.2f\n", problem.nodes(), problem.labels.size(), result.forests, result.cost, time);
    }
}
}

extern const Benchmark viewSelection{"views", "choosing a photograph for every face", run};
