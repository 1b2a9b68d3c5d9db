#pragma once

#include "app/shell/Screen.h"
#include "core/video/VideoFile.h"

#include <QElapsedTimer>
#include <QImage>
#include <QQuickItem>
#include <QTimer>

/// Plays the video of a run's keypoint tracks, and shows its pictures one by one.
class VideoView : public Screen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(bool isPlaying READ isPlaying NOTIFY changed)
public:
    explicit VideoView(std::shared_ptr<video::VideoReader> player);
    QString view() const override { return "VideoPage"; }
    void appear() override;
    void disappear() override { setPlaying(false); }

    bool isPlaying() const { return isPlaying_; }
    /// At the end it begins again.
    Q_INVOKABLE void togglePlay();
    /// By so many pictures, at most to the first or last one. Ends playing.
    Q_INVOKABLE void step(int count);

    int position() const { return position_; }   ///< the number of the picture that is due
    const QImage& picture() const { return picture_; }

Q_SIGNALS:
    void changed();
    void pictureChanged();

private:
    void setPlaying(bool playing);
    void advance();
    void go(int position);

    std::shared_ptr<video::VideoReader> player_;   ///< of one worker at a time
    bool isPlaying_ = false, reading_ = false;
    int position_ = 0, shown_ = -1;
    QTimer next_;
    QElapsedTimer playing_;
    int begin_ = 0;                                ///< where playing began
    QImage picture_;
};

/// The player's picture, as large as fits.
class VideoPicture : public QQuickItem {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(VideoView* screen MEMBER screen_ WRITE setScreen)
public:
    VideoPicture() { setFlag(ItemHasContents); }
    void setScreen(VideoView* screen);

protected:
    QSGNode* updatePaintNode(QSGNode* old, UpdatePaintNodeData*) override;
    void geometryChange(const QRectF& now, const QRectF& before) override;

private:
    VideoView* screen_ = nullptr;
    bool fresh_ = false;
    QImage picture_;
};
