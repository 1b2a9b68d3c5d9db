#include "app/viewer/VideoView.h"

#include "app/shell/PictureNode.h"
#include "app/shell/Shell.h"

#include <algorithm>
#include <cmath>

VideoView::VideoView(std::shared_ptr<video::VideoReader> player) : player_(std::move(player)) {
    next_.setTimerType(Qt::PreciseTimer);
    const double rate = player_->picturesPerSecond();
    next_.setInterval(rate > 1 && rate < 200 ? int(1000 / rate) : 1000 / 15);
    connect(&next_, &QTimer::timeout, this, &VideoView::advance);
}

void VideoView::appear() {
    go(position_);
    setPlaying(true);
}

void VideoView::setPlaying(bool playing) {
    isPlaying_ = playing;
    if (playing) next_.start(), playing_.start(), begin_ = position_;
    else next_.stop();
    Q_EMIT changed();
}

void VideoView::togglePlay() {
    if (!isPlaying_ && position_ == player_->count() - 1) go(0);
    setPlaying(!isPlaying_);
}

void VideoView::step(int count) {
    if (isPlaying_) setPlaying(false);
    go(position_ + count);
}

// By the clock: a slow machine leaves pictures out.
void VideoView::advance() {
    go(begin_ + int(std::lround(double(playing_.elapsed()) / next_.interval())));
    if (position_ == player_->count() - 1) setPlaying(false);
}

void VideoView::go(int position) {
    position_ = std::clamp(position, 0, player_->count() - 1);
    if (reading_ || shown_ == position_) return;
    reading_ = true;
    work("", [player = player_, position = position_] { return std::pair(position, player->picture(position)); }, [this](std::pair<int, Result<Pixels8>> read) {
        reading_ = false;
        shown_ = read.first;   // also a damaged one: it is told once
        if (const auto& picture = read.second) {
            picture_ = QImage(picture->data.data(), picture->width, picture->height, picture->width * 3, QImage::Format_RGB888).copy();
            Q_EMIT pictureChanged();
        } else {
            setPlaying(false);
            position_ = shown_;
            Shell::get().alert("Alert", QString::fromStdString(picture.reason()));
        }
        go(position_);   // it may have moved on meanwhile
    });
}

void VideoPicture::setScreen(VideoView* screen) {
    screen_ = screen;
    auto take = [this] {
        picture_ = screen_->picture();
        fresh_ = true;
        update();
    };
    connect(screen, &VideoView::pictureChanged, this, take);
    take();
}

QSGNode* VideoPicture::updatePaintNode(QSGNode* old, UpdatePaintNodeData*) {
    QSGImageNode* node = pictureNode(window(), old, picture_, fresh_);
    if (!node) return nullptr;
    const QSizeF size = QSizeF(picture_.size()).scaled(this->size(), Qt::KeepAspectRatio);
    node->setRect({QPointF(width() - size.width(), height() - size.height()) / 2, size});
    return node;
}

void VideoPicture::geometryChange(const QRectF& now, const QRectF& before) {
    QQuickItem::geometryChange(now, before);
    update();
}
