/*
 * Paints a map that can be dragged and zoomed, and turns mouse, touch, wheel and key input into
 * camera changes. A new camera goes through changeCamera() to tellMoved(), which marks the pin
 * layout stale and emits moved(); the item's own slot for that signal then asks for new ground and
 * a repaint. The ground is rendered in the background for a larger camera, and paint() shifts or
 * stretches the last finished one beneath the picture, route and pins. The pin layout is worked
 * out on demand, so code that reads marks_ runs arrange() first, directly or through pinAt().
 * While untouched_ holds, new content and new sizes refit the view; moving the map by hand ends
 * that.
 */
#include "app/maps/MapItem.h"

#include "app/shell/InBackground.h"
#include "app/shell/SettingsViewController.h"
#include "app/shell/Shell.h"
#include "app/storage/AppSettings.h"

#include <QGuiApplication>
#include <QPainter>
#include <QPainterPath>
#include <QQuickWindow>
#include <QStyleHints>

#include <algorithm>
#include <cmath>
#include <unordered_map>

namespace {
// In view units, pinHeight runs from the tip to the top of the head, so the head's middle is 38 -
// 12 = 26 from the tip.
constexpr double pinHeight = 38, headRadius = 12;

/// A pin whose tip is the middle of the picture.
const QImage& pinImage(int lean, bool chosen, double scale) {
    // Drawn once for each scale, lean and state, then kept. At scale 2 a chosen pin leaning 18
    // degrees has the key 200 * 1000 + 108 * 2 + 1 = 200217. arrange() keeps leans within 56
    // degrees, so the last part stays below 1000 and can't run into the scale.
    static std::unordered_map<int, QImage> images;
    QImage& image = images[int(scale * 100) * 1000 + (lean + 90) * 2 + chosen];
    if (!image.isNull()) return image;
    // The tip is in the middle, so 48 units are free in each direction. A chosen pin needs 38 *
    // 1.15 = 43.7 and its outline, which fits at any lean.
    image = QImage(QSizeF(96 * scale, 96 * scale).toSize(), QImage::Format_ARGB32_Premultiplied);
    image.setDevicePixelRatio(scale);
    // A new QImage holds uninitialized pixels, which would show around the pin.
    image.fill(Qt::transparent);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.translate(48, 48);
    painter.rotate(lean);
    const double grown = chosen ? 1.15 : 1;
    painter.scale(grown, grown);
    QPainterPath shape;
    const QPointF middle(0, headRadius - pinHeight);
    shape.moveTo(0, 0);
    shape.cubicTo(-3, -9, -headRadius, middle.y() + headRadius, -headRadius, middle.y());
    // From the left end over the top to the right one: a negative sweep is clockwise in Qt.
    shape.arcTo(QRectF(middle - QPointF(headRadius, headRadius), QSizeF(2 * headRadius, 2 * headRadius)), 180, -180);
    shape.cubicTo(headRadius, middle.y() + headRadius, 3, -9, 0, 0);
    painter.setPen(QPen(Qt::white, 1.6));
    painter.setBrush(chosen ? QColor("#2563EB") : QColor("#E5383B"));
    painter.drawPath(shape);
    painter.setPen(Qt::NoPen);
    painter.setBrush(Qt::white);
    painter.drawEllipse(middle, 4.5, 4.5);
    return image;
}

// From a pin's tip to the middle of its head: (0, -26) when upright, about (8, -24.7) at a lean of
// 18 degrees.
QPointF headOffset(int lean) {
    const double angle = lean * M_PI / 180, length = pinHeight - headRadius;
    return {std::sin(angle) * length, -std::cos(angle) * length};
}
}

MapItem::MapItem(QQuickItem* parent) : QQuickPaintedItem(parent) {
    setAcceptedMouseButtons(Qt::LeftButton);
    setAcceptTouchEvents(true);
    setActiveFocusOnTab(true);
    // Holds because paint() fills the whole item before anything else.
    setOpaquePainting(true);
    setClip(true);
    // The camera may be unchanged here, so only outdated_ makes drawGround() draw again.
    connect(&Shell::get(), &Shell::settingsChanged, this, [this] { outdated_ = true; drawGround(); tellMoved(); });
    connect(&tiles_, &MapTiles::arrived, this, [this] { outdated_ = true; drawGround(); });
    // Writing the dark property emits moved() as well, so a change of theme gets its new ground by
    // this way too.
    connect(this, &MapItem::moved, this, [this] { drawGround(); update(); });
    animation_.setStartValue(0.);
    animation_.setEndValue(1.);
    animation_.setEasingCurve(QEasingCurve::OutCubic);
}

void MapItem::setContent(MapContent* content) {
    if (content == content_) return;
    // Otherwise the old content's signals would still run the slots below, which read content_ and
    // not their sender.
    if (content_) content_->disconnect(this);
    content_ = content;
    auto refill = [this] {
        places_.clear();
        for (const MapPin& pin : content_->pins()) places_.push_back(MapCamera::onMap(pin.latitude, pin.longitude));
        // Pins or a route can change while the picture stays. Comparing the cache key then keeps
        // the smaller copies that drawPicture() has made.
        if (const QImage& picture = content_->picture().image; picture_.empty() || picture_.front().cacheKey() != picture.cacheKey()) picture_ = {picture};
        // These are indexes into places_ and may mean other pins, or none, after the refill.
        fanned_.clear();
        if (untouched_) changeCamera(overview());   // a route may lead out of view
        tellMoved();
    };
    if (content) {
        connect(content, &MapContent::changed, this, refill);
        connect(content, &MapContent::areaChanged, this, [this] { untouched_ = true; changeCamera(overview()); });
        connect(content, &MapContent::selectedChanged, this, [this] { tellMoved(); Q_EMIT selectedChanged(); });
        refill();
        // New content is shown whole even if the user had moved the map before; refill alone would
        // respect that.
        changeCamera(overview());
    }
    Q_EMIT contentChanged();
}

// --- what it looks at ---

void MapItem::changeCamera(const MapCamera& camera) {
    // Without a real change there is no signal, and so no new layout, ground check or repaint.
    if (camera == camera_) return;
    camera_ = camera;
    tellMoved();
}

void MapItem::animateTo(MapCamera target) {
    animation_.stop();
    // The slot of an earlier animation holds its own start and target and would fight with the new
    // one.
    animation_.disconnect(this);
    target.limit();
    if (animationTime_ <= 0) return changeCamera(target);
    MapCamera from = camera_;
    // The world is 1 wide and repeats. From 0.95 to 0.05 the difference rounds to -1, so the start
    // becomes -0.05 and the map moves 0.1 east instead of 0.9 west.
    from.middle.rx() += std::round(target.middle.x() - from.middle.x());   // the short way around
    connect(&animation_, &QVariantAnimation::valueChanged, this, [=, this](const QVariant& value) {
        const double part = value.toDouble(), zoom = from.zoom + (target.zoom - from.zoom) * part;
        // So that places move evenly on screen while the scale changes.
        const double a = std::exp2(-from.zoom), b = std::exp2(-target.zoom);
        // Halfway from zoom 2 to 4, a = 0.25, b = 0.0625 and the current value is 0.125, so the
        // middle has gone 0.125 / 0.1875, two thirds of the way. With equal zooms the divisor
        // would be 0, hence the plain part.
        const double way = std::abs(a - b) < 1e-9 * a ? part : (a - std::exp2(-zoom)) / (a - b);
        // Starts from the present camera, not from the captured one, so that a resize during the
        // animation keeps its size.
        MapCamera now = camera_;
        now.zoom = zoom;
        now.middle = from.middle + (target.middle - from.middle) * way;
        now.limit();
        changeCamera(now);
    });
    animation_.setDuration(int(animationTime_));
    animation_.start();
}

MapCamera MapItem::overview() const {
    MapCamera camera = camera_;
    // Before the first layout there is no size to fit anything into; geometryChange() asks again
    // once there is one.
    if (!content_ || camera.size.width() <= 1) return camera;
    QRectF area = content_->area();
    if (area.isEmpty()) {
        camera.zoom = 0;
        camera.limit();
        return camera;
    }
    // Around a single place some of the land, or else its streets, tell where it is.
    const double around = AppSettings::mapTileAddress.get().empty() ? 1 / 360. : 1 / 9000.;
    // A picture has an extent of its own, so a small one is not widened.
    const bool onePlace = content_->picture().image.isNull() && std::max(area.width(), area.height()) < 1e-6;
    // Without tiles this shows one degree of longitude to each side, 1/360 of the world. With
    // tiles it is 1/9000, about 4.5 km at the equator.
    if (onePlace) area = QRectF(area.center() - QPointF(around, around), QSizeF(2 * around, 2 * around));
    // The margin is 70, or a fifth of the shorter side if that is less: 40 in a view 200 high.
    camera.fit(area, std::min({70., 0.2 * camera.size.width(), 0.2 * camera.size.height()}), 24);
    return camera;
}

void MapItem::showAll() {
    // From here on, resizes and content changes fit the view again.
    untouched_ = true;
    animateTo(overview());
}

void MapItem::zoomBy(double steps) {
    untouched_ = false;
    MapCamera camera = camera_;
    camera.zoomAt(QPointF(width(), height()) / 2, steps);
    animateTo(camera);
}

void MapItem::makeRoom(double x, double y, double wide, double high) {
    // How far to shift along one axis. In a view 400 wide, a part 100 wide at 350 gives -50, and
    // one at -30 gives 30. A part longer than the view is aligned at its start.
    auto missing = [](double from, double length, double all) { return from < 0 || length > all ? -from : std::min(0., all - from - length); };
    const QPointF by(missing(x, wide, width()), missing(y, high, height()));
    // Nothing to move, so the view also keeps fitting itself to its content.
    if (by.isNull()) return;
    untouched_ = false;
    MapCamera camera = camera_;
    camera.moveBy(by);
    animateTo(camera);
}

void MapItem::geometryChange(const QRectF& now, const QRectF& before) {
    QQuickPaintedItem::geometryChange(now, before);
    if (now.size() == before.size() || now.isEmpty()) return;
    MapCamera camera = camera_;
    // Only the size changes, so the place in the middle stays there unless limit() has to shift
    // it.
    camera.size = now.size();
    camera.limit();
    changeCamera(camera);
    if (untouched_) changeCamera(overview());
}

void MapItem::itemChange(ItemChange change, const ItemChangeData& data) {
    QQuickPaintedItem::itemChange(change, data);
    // drawGround() does nothing without a window, so it must be asked again when the item joins
    // one. On leaving one, data.window is null.
    if (change == ItemDevicePixelRatioHasChanged || (change == ItemSceneChange && data.window)) tellMoved();
}

// --- the ground: drawn in the background, larger than the view, so that it can be moved meanwhile ---

void MapItem::drawGround() {
    // One drawing at a time. Moves made meanwhile aren't lost: the finished drawing calls
    // tellMoved(), which leads back here with the camera of that moment.
    if (drawing_ || !window() || camera_.size.width() <= 1) return;
    const QPointF shift = (ground_.camera.middle - camera_.middle) * camera_.worldWidth();
    // The margin on each side. A view 400 wide has a ground 600 wide and 100 to spare; a new one
    // is drawn from a shift of 60, before the edge comes into view.
    const QSizeF spare = (ground_.camera.size - camera_.size) / 2;
    const bool covers = std::abs(shift.x()) < spare.width() * 0.6 && std::abs(shift.y()) < spare.height() * 0.6;
    // Any other zoom needs a new ground; until it is there, paint() stretches the old one.
    if (!outdated_ && covers && ground_.camera.zoom == camera_.zoom && ground_.dark == dark_) return;

    drawing_ = true;
    // Cleared before the work starts, so that tiles arriving during it set it again and cause
    // another drawing.
    outdated_ = false;
    MapCamera camera = camera_;
    camera.size = QSizeF(std::round(camera.size.width() * 1.5), std::round(camera.size.height() * 1.5));
    auto tiles = tiles_.cover(camera);
    // The job reads no member of the item: camera, tiles, theme and pixel ratio are captured by
    // value here.
    inBackground(this, [=, dark = dark_, scale = window()->effectiveDevicePixelRatio()] {
        return Ground{WorldMap::get().draw(camera, tiles, dark, scale), camera, dark, !tiles.empty()};
    }, [this](Ground ground) {
        // Must come before tellMoved(), whose drawGround() would otherwise return at once and
        // leave a newer camera without ground.
        drawing_ = false;
        ground_ = std::move(ground);
        tellMoved();
    });
}

QString MapItem::gridText() const {
    // The grid counts only for a ground without tiles. 2500 m reads "2.5 km", 500 m reads "500 m".
    const double metres = ground_.tiled ? 0 : WorldMap::gridWidth(camera_);
    if (metres <= 0) return "";
    return metres >= 1000 ? QString::number(metres / 1000) + " km" : QString::number(metres) + " m";
}

QString MapItem::credit() const {
    // Goes by the ground on display, not by the setting, so the credit changes together with the
    // picture.
    return ground_.tiled ? QString::fromStdString(AppSettings::mapTileCredit.get()) : "GeoNames";
}

bool MapItem::wantsTiles() const { return AppSettings::mapTileAddress.get().empty(); }

void MapItem::showSettings() { Shell::get().present(new SettingsAdvancedViewController("Map Pictures")); }

void MapItem::paint(QPainter* painter) {
    // Also covers what the ground leaves free after a quick drag or on zooming out.
    painter->fillRect(boundingRect(), dark_ ? "#252A32" : "#F5F4EF");
    if (!ground_.image.isNull()) {
        // One zoom step further in than the ground was drawn for gives 2, one step out 0.5.
        const double scale = std::exp2(camera_.zoom - ground_.camera.zoom);
        const QPointF middle = camera_.toView(ground_.camera.middle);
        const QSizeF size = ground_.camera.size * scale;
        const QPointF corner = middle - QPointF(size.width(), size.height()) / 2;
        // At equal zoom the image is placed on whole units and isn't stretched, which keeps it
        // sharp.
        if (scale == 1) painter->drawImage(corner.toPoint(), ground_.image);
        else painter->drawImage(QRectF(corner, size), ground_.image);
    }
    if (!content_) return;
    painter->setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    drawPicture(*painter);
    drawRoute(*painter);
    drawPins(*painter);
}

void MapItem::drawPicture(QPainter& painter) {
    const QRectF area = content_->pictureArea();
    if (area.isEmpty()) return;
    const QSizeF size = area.size() * camera_.worldWidth();
    const QPointF middle = camera_.toView(area.center());
    const QRectF target(middle - QPointF(size.width(), size.height()) / 2, size);
    // Leaves before smaller copies are made for a picture that is out of view.
    if (!target.intersects(boundingRect())) return;
    size_t level = 0;
    // Picks a copy at most about twice as wide as needed. A picture 8000 wide shown at 1000 goes
    // to 4000, then 2000, and stops at level 2.
    for (double wide = picture_[0].width(); wide > 2 * size.width() && wide > 8; wide /= 2) {
        if (++level < picture_.size()) continue;
        const QImage& before = picture_.back();
        // The scaled copy is complete before push_back may move the vector and end the reference.
        // A side of at least 1 keeps very narrow pictures from becoming null.
        picture_.push_back(before.scaled(std::max(1, before.width() / 2), std::max(1, before.height() / 2), Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
    }
    painter.drawImage(target, picture_[level]);
}

void MapItem::drawRoute(QPainter& painter) const {
    QPolygonF way;
    for (const QPointF& place : content_->route()) {
        const QPointF point = camera_.toView(place);
        // Compared with the last point kept, not the last one seen, so many tiny steps still add
        // up to a line.
        if (way.isEmpty() || (point - way.back()).manhattanLength() > 1.5) way << point;
    }
    // The white line goes first and shows 1.5 on either side of the blue one.
    for (const auto& [color, thick] : {std::pair(QColor(255, 255, 255, 200), 6.0), {QColor(10, 108, 255), 3.0}}) {
        painter.setPen(QPen(color, thick, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
        painter.drawPolyline(way);
    }
}

// --- pins ---

void MapItem::arrange() {
    // Runs once after each tellMoved(), however many callers ask.
    if (std::exchange(arranged_, true)) return;
    marks_.resize(places_.size());
    groups_.clear();
    // Pins closer than this would hide each other. Counted on the map, in whole steps of the zoom, groups stay together
    // while it moves.
    const double cells = 256 * std::exp2(std::round(camera_.zoom)) / 24;
    std::unordered_map<int64_t, std::vector<int>> known;   // groups by the cell of their first pin
    for (size_t i = 0; i < places_.size(); ++i) {
        marks_[i] = {.tip = camera_.toView(places_[i])};
        const QPointF at = places_[i] * cells;
        // Column in the upper 32 bits, row in the lower ones.
        const auto cell = [&](int x, int y) { return (int64_t(at.x()) + x) << 32 | (int64_t(at.y()) + y); };
        int joined = -1;
        // A first pin less than one cell away can only lie in this cell or one of its eight
        // neighbours.
        for (int y = -1; y <= 1; ++y) for (int x = -1; x <= 1; ++x) {
            const auto found = known.find(cell(x, y));
            if (found == known.end() || joined >= 0) continue;
            // Only a group's first pin is compared, so groups don't chain. With pins at 0, 0.8 and
            // 1.6 cells in a row, the third starts a new group.
            for (int group : found->second)
                if (const QPointF to = places_[size_t(groups_[size_t(group)].front())] * cells - at; std::hypot(to.x(), to.y()) < 1) joined = group;
        }
        if (joined < 0) {
            joined = int(groups_.size());
            known[cell(0, 0)].push_back(joined);
            groups_.emplace_back();
        }
        groups_[size_t(joined)].push_back(int(i));
    }
    for (size_t group = 0; group < groups_.size(); ++group) {
        std::vector<int>& pins = groups_[group];
        // A pin alone stays upright with group -1, and the division by count - 1 below is never by
        // 0.
        if (pins.size() == 1) continue;
        // West to east, so that leaning pins don't cross; those at one place keep the content's
        // order.
        std::stable_sort(pins.begin(), pins.end(), [&](int a, int b) { return places_[size_t(a)].x() < places_[size_t(b)].x(); });
        const double count = double(pins.size()), step = std::min(34., 110 / (count - 1));
        for (size_t i = 0; i < pins.size(); ++i) {
            Mark& mark = marks_[size_t(pins[i])];
            // Two pins lean -18 and 18 degrees, three -34, 0 and 34, five up to 56. Even numbers
            // keep down the count of images that pinImage() has to hold.
            mark.lean = int(std::lround((double(i) - (count - 1) / 2) * step / 2)) * 2;
            mark.group = int(group);
        }
    }
    // Comes after the groups and replaces their marks. A fanned pin is upright with group -1, so
    // that tap() selects it instead of fanning out again.
    for (size_t i = 0; i < fanned_.size(); ++i) {
        const QPointF place = camera_.toView(places_[size_t(fanned_.front())]);
        const double count = double(fanned_.size()), number = double(i);
        const bool circle = count <= 12;   // else a spiral, in which the heads are as far apart
        // Each head gets 44 of the circle's length: twelve pins have a radius of 84. Up to six
        // would need less than 46 and get 46.
        const double radius = circle ? std::max(46., count * 44 / (2 * M_PI)) : 24 * std::sqrt(number + 3);
        const double angle = circle ? 2 * M_PI * number / count - M_PI / 2 : number * 2.39996;
        // The head, not the tip, lies on the circle, hence the 26 added downwards.
        marks_[size_t(fanned_[i])] = {.tip = place + QPointF(std::cos(angle), std::sin(angle)) * radius + QPointF(0, pinHeight - headRadius)};
    }
}

void MapItem::drawPins(QPainter& painter) {
    arrange();
    const double scale = painter.device()->devicePixelRatioF();
    const int chosen = content_->selected();
    // Pins reach up to 45 from their tip, so one whose tip is just outside still shows.
    const QRectF near = boundingRect().adjusted(-50, -50, 50, 50);
    if (!fanned_.empty()) {
        const QPointF place = camera_.toView(places_[size_t(fanned_.front())]);
        painter.setPen(QPen(QColor(90, 98, 112), 1.5));
        // Drawn before the pins, so that the heads cover the ends of the lines.
        for (int pin : fanned_) painter.drawLine(place, marks_[size_t(pin)].tip + headOffset(0));
        painter.setBrush(QColor(90, 98, 112));
        painter.drawEllipse(place, 4, 4);
    }
    auto draw = [&](int pin) {
        const Mark& mark = marks_[size_t(pin)];
        if (near.contains(mark.tip)) painter.drawImage(QPointF((mark.tip - QPointF(48, 48)).toPoint()), pinImage(mark.lean, pin == chosen, scale));
    };
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform, false);   // a plain copy is 50 times as fast
    std::vector<bool> later(marks_.size());   // what lies above the others
    for (int pin : fanned_) later[size_t(pin)] = true;
    if (chosen >= 0) later[size_t(chosen)] = true;
    // Pins in the content's order, then the fan, then the chosen pin on top. That one is left out
    // of both loops so that it isn't drawn twice.
    for (size_t i = 0; i < marks_.size(); ++i) if (!later[i]) draw(int(i));
    for (int pin : fanned_) if (pin != chosen) draw(pin);
    if (chosen >= 0) draw(chosen);
}

QPointF MapItem::headOf(int pin) {
    // Lets a view that handles moved() get the new place before the next paint.
    arrange();
    const Mark& mark = marks_[size_t(pin)];
    return mark.tip + headOffset(mark.lean);
}

QPointF MapItem::selectedHead() { return selected() ? headOf(content_->selected()) - QPointF(0, headRadius) : QPointF(); }

int MapItem::pinAt(QPointF point) {
    arrange();
    int found = -1;
    // Only heads count. The tip is 26 from its own head, so a tap there misses the pin.
    double nearest = 20;   // a finger's reach around a head; what is nearer to one counts for that one
    for (size_t i = 0; i < marks_.size(); ++i) {
        const QPointF to = point - headOf(int(i));
        if (const double distance = std::hypot(to.x(), to.y()); distance < nearest) nearest = distance, found = int(i);
    }
    return found;
}

void MapItem::openSelected() {
    if (!canOpen()) return;
    // A copy, since the function could otherwise be destroyed with its pin while it runs.
    const auto open = selected()->open;   // may end the content
    open();
}

void MapItem::fanOut(std::vector<int> pins) {
    if (pins == fanned_) return;
    fanned_ = std::move(pins);
    tellMoved();
}

void MapItem::tap(QPointF point) {
    if (!content_) return;
    // pinAt() has just arranged the marks, so the group belongs to what is on screen.
    const int pin = pinAt(point), group = pin < 0 ? -1 : marks_[size_t(pin)].group;
    if (group >= 0) {
        content_->select(-1);
        return fanOut(groups_[size_t(group)]);
    }
    // A tap on a fanned pin keeps the fan open; one on another pin or on the ground closes it.
    if (std::find(fanned_.begin(), fanned_.end(), pin) == fanned_.end()) fanOut({});
    content_->select(pin);
}

// --- hands ---

void MapItem::touch(const QList<QPointF>& points) {
    auto middle = [](const QList<QPointF>& all) {
        QPointF sum;
        for (QPointF point : all) sum += point;
        return sum / double(all.size());
    };
    // As many points as before means a move; a finger more or less only sets a new starting point,
    // so the map doesn't jump.
    if (!points.isEmpty() && points.size() == pressed_.size()) {
        const QPointF from = middle(pressed_), to = middle(points);
        // Returns without storing the points, so once the finger has gone 8 units the map catches
        // up with the whole way.
        if (still_ && points.size() == 1 && (to - pressedAt_).manhattanLength() < 8) return;
        still_ = false;
        untouched_ = false;
        animation_.stop();
        MapCamera camera = camera_;
        camera.moveBy(to - from);
        if (points.size() > 1) {
            const QLineF before(pressed_[0], pressed_[1]), now(points[0], points[1]);
            // Fingers going from 100 to 200 apart zoom in by log2(2) = 1 step. Distances near 0
            // would give no finite number.
            if (before.length() > 1 && now.length() > 1) camera.zoomAt(to, std::log2(now.length() / before.length()));
        }
        changeCamera(camera);
    } else if (points.size() == 1 && pressed_.isEmpty()) {
        // Only a first finger starts a tap. When one of two is lifted, pressed_ isn't empty and
        // still_ remains false.
        still_ = true;
        pressedAt_ = points[0];
    } else if (points.size() > 1) {
        still_ = false;
    } else if (points.isEmpty() && still_) {
        still_ = false;
        const auto* hints = QGuiApplication::styleHints();
        const bool twice = tapped_.isValid() && tapped_.elapsed() < hints->mouseDoubleClickInterval() && (tappedAt_ - pressedAt_).manhattanLength() < 30;
        // The first tap has already acted by now. On a pin, the second is one more tap and doesn't
        // zoom.
        if (twice && pinAt(pressedAt_) < 0) {
            untouched_ = false;
            MapCamera camera = camera_;
            camera.zoomAt(pressedAt_, 1);
            animateTo(camera);
            // A third quick tap then starts a new pair instead of zooming again.
            tapped_.invalidate();
        } else {
            tap(pressedAt_);
            tappedAt_ = pressedAt_;
            tapped_.start();
        }
    }
    pressed_ = points;
}

void MapItem::mousePressEvent(QMouseEvent* event) {
    setKeepMouseGrab(true);   // no list around it takes the drag
    forceActiveFocus(Qt::MouseFocusReason);
    // Points left from before would make this press count as a move.
    pressed_.clear();
    touch({event->position()});
}
void MapItem::mouseMoveEvent(QMouseEvent* event) { touch({event->position()}); }
void MapItem::mouseReleaseEvent(QMouseEvent*) { touch({}); }
// Handled as one more press; touch() tells double taps by its own clock.
void MapItem::mouseDoubleClickEvent(QMouseEvent* event) { mousePressEvent(event); }

void MapItem::touchEvent(QTouchEvent* event) {
    setKeepTouchGrab(true);
    if (event->type() == QEvent::TouchCancel) {
        // A cancelled touch must not end as a tap.
        still_ = false;
        pressed_.clear();
        return;
    }
    QList<QPointF> points;
    // The event still lists fingers that were just lifted. Leaving them out makes the list empty
    // at the end, which touch() takes as the release.
    for (const QEventPoint& point : event->points()) if (point.state() != QEventPoint::Released) points << point.position();
    touch(points);
    event->accept();
}

void MapItem::wheelEvent(QWheelEvent* event) {
    // In a list the plain wheel goes on to the list, and Ctrl with the wheel zooms.
    if (embedded_ && !(event->modifiers() & Qt::ControlModifier)) return event->ignore();
    untouched_ = false;
    animation_.stop();
    MapCamera camera = camera_;
    // A usual wheel notch is 120, so it zooms by half a step around the pointer.
    camera.zoomAt(event->position(), event->angleDelta().y() / 240.);
    changeCamera(camera);
}

void MapItem::keyPressEvent(QKeyEvent* event) {
    const double step = 0.2 * std::min(width(), height());
    auto move = [&](double x, double y) {
        untouched_ = false;
        MapCamera camera = camera_;
        camera.moveBy({x, y});
        animateTo(camera);
    };
    auto next = [&](int by) {
        const int count = int(places_.size()), now = content_ ? content_->selected() : -1;
        // Wraps around: with five pins, going back from 0 gives (0 - 1 + 5) % 5 = 4. With none
        // selected it starts at the first or the last.
        if (count) content_->select(now < 0 ? (by > 0 ? 0 : count - 1) : (now + by + count) % count);
    };
    switch (event->key()) {
        // The map moves right so that the view goes left.
        case Qt::Key_Left: return move(step, 0);
        case Qt::Key_Right: return move(-step, 0);
        case Qt::Key_Up: return move(0, step);
        case Qt::Key_Down: return move(0, -step);
        case Qt::Key_Plus: case Qt::Key_Equal: return zoomBy(1);
        case Qt::Key_Minus: return zoomBy(-1);
        case Qt::Key_Home: case Qt::Key_0: return showAll();
        case Qt::Key_PageDown: return next(1);
        case Qt::Key_PageUp: return next(-1);
        case Qt::Key_Return: case Qt::Key_Enter: case Qt::Key_Space: return openSelected();
        default: event->ignore();
    }
}
