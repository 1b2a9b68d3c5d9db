#include "app/maps/WKMapViewController.h"

#include "app/shell/Background.h"
#include "platform/net/Browser.h"

#include <QPainter>
#include <QPainterPath>
#include <cmath>

void WKMapViewController::appear() {
    if (std::exchange(started_, true)) return;
    struct Found {
        Result<ScanOnEarth> place;
        Result<GroundPicture> ground;
    };
    work("", [scan = *scan_, job = job_]() -> Found {
             Result<ScanOnEarth> place = ScanOnEarth::find(scan);
             if (!place || job.cancelled()) return {std::move(place), Failure{"Cancelled"}};
             Result<GroundPicture> ground = GroundPicture::draw(scan, *place);
             return {std::move(place), std::move(ground)};
         },
         [this](Found found) {
             if (!found.place) return Shell::get().alert("Alert", QString::fromStdString(found.place.reason()));
             onEarth_ = std::move(*found.place);
             infoLabel = QString::fromStdString(onEarth_.accuracyText());
             if (found.ground) ground_ = std::move(*found.ground);
             else Shell::get().alert("Alert", "Could not export model");
         });
}

void WKMapViewController::showRoutesTapped() {
    show_routes_toggle = !show_routes_toggle;
    Q_EMIT changed();
}

void WKMapViewController::openInBrowserTapped() {
    runWithHud("Exporting...", [scan = *scan_, place = onEarth_](const Job& job) -> Result<std::filesystem::path> {
                   const auto page = newScanMapPage(scan);
                   if (!page) return page;
                   if (const auto written = writeScanMapPage(scan, place, *page, {}, job); !written) return written.failure();
                   return page;
               },
               [](const Result<std::filesystem::path>& page) {
                   if (!page && page.reason() != "Cancelled") Shell::get().alert("Alert", QString::fromStdString(page.reason()));
                   if (page) net::openPageInBrowser(*page, [page = *page](const Result<void>& opened) {
                       if (!opened) Shell::get().alert("Alert", QString::fromStdString(opened.reason() + ".\nThe page is \"" + page.string() + "\""));
                   });
               });
}

void ScanGroundItem::setMap(WKMapViewController* map) {
    if (map == map_) return;
    map_ = map;
    setAntialiasing(true);
    if (map) connect(map, &WKMapViewController::changed, this, [this] { update(); });
    Q_EMIT mapChanged();
    update();
}

void ScanGroundItem::paint(QPainter* painter) {
    if (!map_ || !map_->found()) return;
    const GroundPicture& ground = map_->ground();
    const view3d::Picture& picture = ground.picture;
    const double scale = std::min(0.85 * width() / picture.width, 0.85 * height() / picture.height);
    const double metre = scale / ground.metresPerPixel;
    const QPointF middle(width() / 2, height() / 2);

    // A line a metre, or every ten where those would lie too close.
    double step = 1;
    while (step * metre < 12) step *= 10;
    for (int i = -int(std::max(width(), height()) / (2 * step * metre)) - 1; i * step * metre < std::max(width(), height()) / 2; ++i) {
        const double at = i * step * metre;
        painter->setPen(QPen(QColor(128, 136, 148, i % 10 ? 50 : 110), 1));
        painter->drawLine(QLineF(middle.x() + at, 0, middle.x() + at, height()));
        painter->drawLine(QLineF(0, middle.y() + at, width(), middle.y() + at));
    }

    painter->setRenderHint(QPainter::SmoothPixmapTransform);
    const QImage image(picture.bgra.data(), picture.width, picture.height, QImage::Format_ARGB32_Premultiplied);
    const QPointF corner = middle - QPointF(picture.width, picture.height) * scale / 2;
    painter->drawImage(QRectF(corner, QSizeF(picture.width, picture.height) * scale), image);

    if (map_->show_routes_toggle) {
        QPolygonF way;
        for (const GeodeticPosition& place : map_->onEarth().tracks.path) {
            const Eigen::Vector2d pixel = ground.pixelOf(place);
            way << corner + QPointF(pixel.x(), pixel.y()) * scale;
        }
        for (const auto& [color, thick] : {std::pair(QColor(255, 255, 255, 200), 6.0), {QColor(10, 108, 255), 3.0}}) {
            painter->setPen(QPen(color, thick, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
            painter->drawPolyline(way);
        }
    }

    // How long a part of the ground is.
    double bar = step;
    while (bar * metre < 60) bar *= bar * metre < 24 ? 5 : 2;
    const QPointF left(16, height() - 16);
    const QColor ink = QColor(110, 118, 130);
    painter->setPen(QPen(ink, 2));
    painter->drawPolyline(QPolygonF{left - QPointF(0, 6), left, left + QPointF(bar * metre, 0), left + QPointF(bar * metre, -6)});
    painter->drawText(left + QPointF(6, -6), QString::number(bar) + " m");
}
