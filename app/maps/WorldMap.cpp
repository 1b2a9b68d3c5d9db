#include "app/maps/WorldMap.h"

#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "platform/preferences/Folders.h"

#include <QPainter>
#include <QPainterPath>

#include <cmath>
#include <cstring>
#include <utility>

namespace {
struct Colors {
    QColor water, land, border, line, town, halo;
};
Colors colors(bool dark) {
    if (dark) return {"#121A24", "#252A32", "#4A5362", "#3E4652", "#B4BBC7", "#252A32"};
    return {"#C9DFEF", "#F5F4EF", "#BDB8AE", "#CFCDC6", "#4C5361", "#F5F4EF"};
}

/// What of a ring lies on the near side of a line across x or y; the ring may come out with edges along that line.
template <class Inside, class Cut>
std::vector<QPointF> clipped(const std::vector<QPointF>& ring, Inside inside, Cut cut) {
    std::vector<QPointF> kept;
    for (size_t i = 0; i < ring.size(); ++i) {
        const QPointF from = ring[i ? i - 1 : ring.size() - 1], to = ring[i];
        if (inside(from) != inside(to)) kept.push_back(cut(from, to));
        if (inside(to)) kept.push_back(to);
    }
    return kept;
}

/// A ring cut to a rectangle: Qt's painter takes neither huge coordinates nor thousands of points out of sight.
std::vector<QPointF> clipped(std::vector<QPointF> ring, const QRectF& box) {
    for (const auto& [x, side] : {std::pair(box.left(), 1.), {box.right(), -1.}})
        ring = clipped(ring, [=](QPointF p) { return (p.x() - x) * side >= 0; },
                       [=](QPointF a, QPointF b) { return QPointF(x, a.y() + (b.y() - a.y()) * (x - a.x()) / (b.x() - a.x())); });
    for (const auto& [y, side] : {std::pair(box.top(), 1.), {box.bottom(), -1.}})
        ring = clipped(ring, [=](QPointF p) { return (p.y() - y) * side >= 0; },
                       [=](QPointF a, QPointF b) { return QPointF(a.x() + (b.x() - a.x()) * (y - a.y()) / (b.y() - a.y()), y); });
    return ring;
}

/// Asia's ring crosses 180°: its places there lie beyond the map's side instead of on the other one. Antarctica's goes around
/// the earth and is closed along the map's lower end.
void goOnPast180(std::vector<QPointF>& places) {
    for (size_t i = 1; i < places.size(); ++i) places[i].rx() -= std::round(places[i].x() - places[i - 1].x());
    const double first = places.front().x(), last = places.back().x();
    if (std::abs(last - first) > 0.5) places.insert(places.end(), {{last, 1}, {first, 1}});
}
}

const WorldMap& WorldMap::get() {
    static const WorldMap world([] {
        const auto file = readFile(resourcesFolder() / "world/world.bin");
        if (!file) logLine("The world map can't be read: " + file.reason());
        return file ? qUncompress(QByteArray::fromRawData(file->data(), qsizetype(file->size()))) : QByteArray();
    }());
    return world;
}

// The order of the numbers is told in resources/world/pack.mjs.
WorldMap::WorldMap(const QByteArray& packed) : content_(packed) {
    if (packed.size() < 12) return;
    const char* at = content_.constData();
    auto number = [&] {
        int32_t value;
        std::memcpy(&value, at, sizeof value);
        at += sizeof value;
        return value;
    };
    auto read = [&](std::vector<QPointF>& places, int64_t& x, int64_t& y) {
        for (QPointF& place : places) {
            x += number(), y += number();
            place = QPointF(double(x), double(y)) / (1 << 24);
        }
    };
    land_.resize(size_t(number()));
    borders_.resize(size_t(number()));
    places_.resize(size_t(number()));
    for (auto* shapes : {&land_, &borders_}) for (Shape& shape : *shapes) shape.points.resize(size_t(number()));
    int64_t x = 0, y = 0;
    for (auto* shapes : {&land_, &borders_}) for (Shape& shape : *shapes) {
        read(shape.points, x, y);
        goOnPast180(shape.points);
        QPointF low = shape.points.front(), high = low;
        for (const QPointF& point : shape.points) {
            low = {std::min(low.x(), point.x()), std::min(low.y(), point.y())};
            high = {std::max(high.x(), point.x()), std::max(high.y(), point.y())};
        }
        shape.box = {low, high};
    }
    x = y = 0;
    read(places_, x, y);
    for (size_t i = 0; i < places_.size(); ++i) people_.push_back(number());
    for (size_t i = 0; i < places_.size(); ++i, at += std::strlen(at) + 1) names_.push_back(at);
}

double WorldMap::gridWidth(const MapCamera& camera) {
    if (camera.zoom < 11) return 0;
    const double least = 70 * camera.metresPerPixel();
    double width = std::pow(10, std::floor(std::log10(least)));
    for (double step : {2., 2.5, 2.}) if (width < least) width *= step;
    return width;
}

void WorldMap::drawLand(QPainter& painter, const MapCamera& camera, bool dark) const {
    const auto [water, land, border, line, town, halo] = colors(dark);
    painter.fillRect(QRectF({}, camera.size), water);
    const double width = camera.worldWidth();
    const QRectF shown = camera.shown(), view = QRectF({}, camera.size).adjusted(-8, -8, 8, 8);

    QPainterPath ground, lines;
    ground.setFillRule(Qt::OddEvenFill);
    for (double turn = std::floor(shown.left()) - 1; turn < shown.right() + 1; ++turn) {   // the earth repeats to the sides
        const QPointF origin = QPointF(turn, 0) - shown.topLeft();
        std::vector<QPointF> points;
        auto inView = [&](const Shape& shape) {
            const QRectF box((shape.box.topLeft() + origin) * width, shape.box.size() * width);
            if (!box.adjusted(-1, -1, 1, 1).intersects(view) || std::max(box.width(), box.height()) < 0.7) return false;
            points.clear();
            for (const QPointF& place : shape.points) {
                const QPointF point = (place + origin) * width;
                if (points.empty() || (point - points.back()).manhattanLength() > 0.8) points.push_back(point);
            }
            return points.size() > 1;
        };
        for (const Shape& shape : land_) {
            if (!inView(shape)) continue;
            const std::vector<QPointF> ring = clipped(points, view);
            if (ring.size() < 3) continue;
            ground.addPolygon(QPolygonF(QList<QPointF>(ring.begin(), ring.end())));
            ground.closeSubpath();
        }
        for (const Shape& shape : borders_) {
            if (!inView(shape)) continue;
            bool drawing = false;
            for (size_t i = 1; i < points.size(); ++i) {
                const QRectF box = QRectF(points[i - 1], points[i]).normalized().adjusted(-1, -1, 1, 1);
                if (!box.intersects(view)) { drawing = false; continue; }
                if (!std::exchange(drawing, true)) lines.moveTo(points[i - 1]);
                lines.lineTo(points[i]);
            }
        }
    }
    painter.setPen(QPen(land, 1));   // closes the seam at 180°
    painter.setBrush(land);
    painter.drawPath(ground);
    painter.setBrush(Qt::NoBrush);
    painter.setPen(QPen(border, 1));
    painter.drawPath(lines);

    if (const double metres = gridWidth(camera)) {
        // Counted from a place nearby that stays while the map is moved, and in metres as they are there.
        const QPointF near(std::round(camera.middle.x() * 4096) / 4096, std::round(camera.middle.y() * 4096) / 4096);
        const double step = metres / MapCamera{.middle = near, .zoom = camera.zoom}.metresPerPixel();
        const QPointF first = camera.toView(near);
        painter.setRenderHint(QPainter::Antialiasing, false);
        auto each = [&](double from, double to, auto draw) {
            for (double i = std::ceil(-from / step); from + i * step < to; ++i) {
                painter.setPen(QPen(line, std::fmod(i, 10) == 0 ? 2 : 1));
                draw(std::round(from + i * step));
            }
        };
        each(first.x(), camera.size.width(), [&](double x) { painter.drawLine(QLineF(x, 0, x, camera.size.height())); });
        each(first.y(), camera.size.height(), [&](double y) { painter.drawLine(QLineF(0, y, camera.size.width(), y)); });
        painter.setRenderHint(QPainter::Antialiasing);
    }
}

void WorldMap::drawTowns(QPainter& painter, const MapCamera& camera, const std::vector<MapTile>& tiles, bool dark) const {
    const auto [water, land, border, line, ink, halo] = colors(dark);
    const QRectF shown = camera.shown(), view({}, camera.size);
    const double fewest = 4e6 / std::exp2(1.6 * std::max(0., camera.zoom - 2.5));
    const size_t most = size_t(camera.size.width() * camera.size.height() / 14000) + 4;
    std::vector<QRectF> taken;
    for (size_t i = 0; i < places_.size() && people_[i] >= fewest && taken.size() < most; ++i) {
        QPointF place = places_[i];
        place.rx() -= std::round(place.x() - shown.center().x());   // where the earth is shown twice, in the middle, as the pins
        if (!shown.contains(place)) continue;
        if (std::any_of(tiles.begin(), tiles.end(), [&](const MapTile& tile) { return tile.area.contains(place); })) continue;
        const QPointF point = (place - shown.topLeft()) * camera.worldWidth();
        QFont font = painter.font();
        font.setPixelSize(people_[i] > 1'000'000 ? 13 : people_[i] > 100'000 ? 12 : 11);
        font.setWeight(people_[i] > 1'000'000 ? QFont::DemiBold : QFont::Normal);
        const QString name = QString::fromUtf8(names_[i]);
        const QSizeF size = QFontMetricsF(font).size(Qt::TextSingleLine, name);
        const QRectF box(point + QPointF(-4, -size.height() / 2), QSizeF(size.width() + 12, size.height()));
        const QRectF around = box.adjusted(-6, -3, 6, 3);
        if (!view.contains(box) || std::any_of(taken.begin(), taken.end(), [&](const QRectF& other) { return other.intersects(around); })) continue;
        taken.push_back(box);
        const QPointF start(point.x() + 7, box.top() + QFontMetricsF(font).ascent());
        QPainterPath text;
        text.addText(start, font, name);
        painter.setBrush(Qt::NoBrush);
        painter.setPen(QPen(halo, 3, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
        painter.drawPath(text);
        painter.fillPath(text, ink);
        painter.setPen(QPen(halo, 1));
        painter.setBrush(ink);
        painter.drawEllipse(point, 3, 3);
    }
}

QImage WorldMap::draw(const MapCamera& camera, const std::vector<MapTile>& tiles, bool dark, double scale) const {
    QImage image((camera.size * scale).toSize(), QImage::Format_RGB32);
    image.setDevicePixelRatio(scale);
    QPainter painter(&image);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    drawLand(painter, camera, dark);
    painter.setRenderHint(QPainter::Antialiasing, false);   // no seams between tiles
    for (const MapTile& tile : tiles) {
        const QPointF corner = (tile.area.topLeft() - camera.shown().topLeft()) * camera.worldWidth();
        const QPointF end = (tile.area.bottomRight() - camera.shown().topLeft()) * camera.worldWidth();
        painter.drawImage(QRectF(QPointF(corner.toPoint()), QPointF(end.toPoint())), tile.image);
    }
    painter.setRenderHint(QPainter::Antialiasing);
    drawTowns(painter, camera, tiles, dark);
    return image;
}
