#include "app/shell/Thumbnails.h"

#include "app/storage/Scan.h"
#include "core/base/Pixels.h"

#include <QPainter>
#include <QUrl>

QImage Thumbnails::requestImage(const QString& id, QSize* size, const QSize& wanted) {
    std::string file = QUrl::fromPercentEncoding(id.section('?', 0, 0).toUtf8()).toStdString();
    QSize target = wanted.isEmpty() ? QSize(320, 240) : wanted;

    // Captured photos are large: decode them no finer than needed.
    int reduce = 1;
    if (auto full = readImageSize(file))
        while (reduce < 8 && full->width >= target.width() * reduce * 2 && full->height >= target.height() * reduce * 2) reduce *= 2;
    auto read = file.empty() ? Result<Pixels8>(Failure{}) : readImage(file, 3, reduce);
    const Pixels8& pixels = read ? *read : emptyThumbnailImage();
    QImage image(pixels.data.data(), pixels.width, pixels.height, pixels.width * pixels.channels,
                 pixels.channels == 1 ? QImage::Format_Grayscale8 : pixels.channels == 4 ? QImage::Format_RGBA8888 : QImage::Format_RGB888);
    if (id.endsWith("&whole")) {
        if (size) *size = image.size();
        return image.copy().scaled(target.boundedTo(image.size()), Qt::KeepAspectRatio, Qt::SmoothTransformation);
    }

    // Cut first: a picture one pixel wide would else grow to gigabytes.
    const QSize shown = target.scaled(image.size(), Qt::KeepAspectRatio).expandedTo({1, 1});
    image = image.copy((image.width() - shown.width()) / 2, (image.height() - shown.height()) / 2, shown.width(), shown.height())
                .scaled(target, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);

    QImage rounded(target, QImage::Format_ARGB32_Premultiplied);
    rounded.fill(Qt::transparent);
    QPainter painter(&rounded);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(QBrush(image));
    double radius = target.height() * 0.14;
    painter.drawRoundedRect(rounded.rect(), radius, radius);
    if (size) *size = target;
    return rounded;
}
