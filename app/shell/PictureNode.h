#pragma once

#include <QImage>
#include <QQuickWindow>
#include <QSGImageNode>

#include <utility>

/// For `updatePaintNode` of an item that shows `image`: its node, with the image as texture whenever that is `fresh`.
/// Null while there is no image.
inline QSGImageNode* pictureNode(QQuickWindow* window, QSGNode* old, const QImage& image, bool& fresh) {
    auto* node = static_cast<QSGImageNode*>(old);
    if (image.isNull()) {
        delete node;
        return nullptr;
    }
    if (!node) {
        node = window->createImageNode();
        node->setOwnsTexture(true);
        node->setFiltering(QSGTexture::Linear);
        fresh = true;
    }
    if (std::exchange(fresh, false)) node->setTexture(window->createTextureFromImage(image, QQuickWindow::TextureIsOpaque));
    return node;
}
