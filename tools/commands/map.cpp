#include "app/maps/ScanMapPage.h"
#include "core/base/FileName.h"
#include "core/base/OutputFile.h"
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include <cstdio>
#include <nlohmann/json.hpp>

namespace {
void locate(const Arguments& arguments) {
    const auto scan = openScan(arguments.words[0]);
    const auto found = ScanOnEarth::find(*scan);
    if (!found) throw CommandError(found.reason());
    const std::string page = arguments.text("out");
    std::error_code none;
    if (std::filesystem::is_regular_file(page, none) && extensionOf(page) != ".html")   // a scan's own record, say
        throw CommandError("\"" + page + "\" is there already and no page: name a file that ends in .html");
    if (!page.empty())
        orThrow(writeWhereNamed(page, [&](const std::filesystem::path& path) { return writeScanMapPage(*scan, *found, path, terminalJob("Map")); }));

    const GeoAlignInfo& place = found->place;
    const double heading = place.heading * 180 / M_PI;
    if (wantsJson()) {
        nlohmann::json document{{"latitude", place.latitude}, {"longitude", place.longitude}, {"heading", heading},
                                {"accuracy", place.meanAccuracy}, {"directionCertain", place.isDirectionCertain}};
        if (!page.empty()) document["page"] = page;
        return printJson(document);
    }
    std::printf("Latitude     %.7f\nLongitude    %.7f\nHeading      %.0f degrees from the scan's -z axis to north%s\nAccuracy     %.0f m\n", place.latitude, place.longitude,
                heading, place.isDirectionCertain ? "" : " (Direction uncertain)", place.meanAccuracy);
    if (!page.empty()) std::puts(page.c_str());
}
}

extern const Command mapCommand{
    "map", "SCAN", "tells where on earth a scan was made, by its GPS fixes",
    {{"out", "PAGE.html", "also writes a page for a browser: the model on the ground"}},
    locate};
