#pragma once

#include <QQuickImageProvider>

/// Images of scans, rounded: "image://scan/" and an address from `thumbnailAddress`.
/// With "&whole" behind it, neither cut nor rounded. Views get no file's name, since they would open whatever it leads to.
/// They cache them by address, which changes with the file.
class Thumbnails : public QQuickImageProvider {
public:
    Thumbnails() : QQuickImageProvider(Image, ForceAsynchronousImageLoading) {}
    QImage requestImage(const QString& id, QSize* size, const QSize& wanted) override;
};
