#include "app/maps/WKMapViewController.h"

#include "app/shell/Background.h"
#include "platform/net/Browser.h"

#include <utility>

void WKMapViewController::appear() {
    if (std::exchange(started_, true)) return;
    struct Found {
        Result<ScanOnEarth> place;
        Result<GroundPicture> ground;
    };
    work("", [scan = *scan_, job = job_]() -> Found {
             Result<ScanOnEarth> place = ScanOnEarth::find(scan);
             if (!place || job.cancelled()) return {std::move(place), Failure::cancelled()};
             Result<GroundPicture> ground = GroundPicture::draw(scan, *place);
             return {std::move(place), std::move(ground)};
         },
         [this](Found found) {
             const auto closeWith = [this](const QString& reason) {   // the page would stay empty
                 Shell::get().dismiss(layer());
                 Shell::get().alert("Alert", reason);
             };
             if (!found.place) return closeWith(QString::fromStdString(found.place.reason()));
             onEarth_ = std::move(*found.place);
             infoLabel = QString::fromStdString(onEarth_.accuracyText());
             if (!found.ground) return closeWith("Could not export model");
             const GroundPicture& ground = *found.ground;
             const view3d::Picture& picture = ground.picture;
             map_.setPicture({QImage(picture.bgra.data(), picture.width, picture.height, QImage::Format_ARGB32_Premultiplied).copy(), ground.latitude, ground.longitude, ground.metresPerPixel});
         });
}

void WKMapViewController::showRoutesTapped() {
    show_routes_toggle = !show_routes_toggle;
    map_.setRoute(show_routes_toggle ? onEarth_.tracks.path : std::vector<GeodeticPosition>());
    Q_EMIT changed();
}

void WKMapViewController::openInBrowserTapped() {
    runWithHud("Exporting…", [scan = *scan_, place = onEarth_](const Job& job) -> Result<std::filesystem::path> {
                   const auto page = newScanMapPage(scan);
                   if (!page) return page;
                   if (const auto written = writeScanMapPage(scan, place, *page, job); !written) return written.failure();
                   return page;
               },
               [](const Result<std::filesystem::path>& page) {
                   if (!page && !page.cancelled()) Shell::get().alert("Alert", QString::fromStdString(page.reason()));
                   if (page) net::openPageInBrowser(*page, [page = *page](const Result<void>& opened) {
                       if (!opened) Shell::get().alert("Alert", QString::fromStdString(opened.reason() + ".\nThe page is \"" + page.string() + "\""));
                   });
               });
}
