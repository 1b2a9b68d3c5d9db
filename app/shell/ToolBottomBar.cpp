#include "app/shell/ToolBottomBar.h"

QVariantList ToolBottomBar::items() const {
    QVariantList list;
    for (const ToolbarItem& item : items_)
        list << QVariantMap{{"kind", int(item.kind)}, {"title", item.title}, {"color", int(item.color)}};
    return list;
}

QString ToolBottomBar::info() const {
    for (const ToolbarItem& item : items_) if (item.kind == ToolbarItem::InfoLabel) return item.title;
    return "";
}

void ToolBottomBar::setInfo(const QString& text) {
    for (ToolbarItem& item : items_) if (item.kind == ToolbarItem::InfoLabel) item.title = text;
    Q_EMIT changed();
}

void ToolBottomBar::setHidden(int item, bool hidden) {
    hidden_.removeAll(item);
    if (hidden) hidden_ << item;
    Q_EMIT changed();
}

void ToolBottomBar::tap(int item) {
    if (auto callback = items_.at(size_t(item)).callback) callback();
}
