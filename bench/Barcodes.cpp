/*
 * Times two ways of reading codes on the same simulated pictures, a watch that sees them one after
 * the other and a reader that takes each alone.
 */
#include "bench/Benchmark.h"
#include "core/barcode/BarcodeReader.h"
#include "platform/ar/simulated/SimulatedSensor.h"

#include <cstdio>

namespace {
void run() {
    for (const char* name : {"room", "foot"}) {
        const auto scene = ar::SimulatedScene::named(name);
        const ar::SimulatedSensor camera(scene, {.width = 1180, .height = 885, .imageNoise = 1});
        std::vector<Pixels8> pictures;
        for (int i = 0; i < 60; ++i) {
            const Pixels8 colour = camera.colour(scene->handheldPose(30 + i * 0.5), uint32_t(i));
            Pixels8& grey = pictures.emplace_back(colour.width, colour.height);
            // The middle one of three channels, green, serves as grey.
            for (size_t k = 0; k < grey.data.size(); ++k) grey.data[k] = colour.data[3 * k + 1];
        }
        int shows = 0;
        // Each round gets a new watch, so nothing it remembers from the round before can speed it
        // up.
        const double live = seconds([&] {
            BarcodeWatch watch;
            for (const Pixels8& picture : pictures) (void)watch.look(picture);
        }, 3);
        // One round only, since every further one would add to `shows` again.
        const double alone = seconds([&] { for (const Pixels8& picture : pictures) shows += readBarcodeWell(picture).has_value(); });
        std::printf("  %-5s a live picture %5.1f ms, one that is alone %6.1f ms; %d of %zu show a code\n", name, live * 1000 / double(pictures.size()),
                    alone * 1000 / double(pictures.size()), shows, pictures.size());
    }
}
}

extern const Benchmark barcodes;
const Benchmark barcodes{"barcodes", "reading codes in pictures", run};
