#pragma once

#include <QQuickImageProvider>

/// Images of scans, rounded: "image://scan/" and an address from `thumbnailAddress`.
/// Views cache them by address, which changes with the file.
class Thumbnails : public QQuickImageProvider {
public:
    Thumbnails() : QQuickImageProvider(Image, ForceAsynchronousImageLoading) {}
    QImage requestImage(const QString& id, QSize* size, const QSize& wanted) override;
};
