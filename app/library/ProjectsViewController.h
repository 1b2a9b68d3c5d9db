#pragma once

#include "app/library/LibraryScreen.h"
#include "app/storage/Project.h"

/// The library of projects.
class ProjectsViewController : public LibraryScreen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
public:
    ProjectsViewController() : LibraryScreen(kind) {}

    void makeNew() override;
    void mapTapped() override { showProjectsMap(); }
    void showProjectsMap();
    void toggleFavorite(const QString& id) override;
    void rename(const QString& id) override;
    void showActions(const QString& id, QPointF anchor) override;
    void showDeleteOptions(const QString& id) override;
    void duplicate(const QString& id);

private:
    static const Kind kind;
    static Loaded load();
    static Entry entry(ItemPtr item);
    void open(const ItemPtr& item) override;
    LibraryScreen* otherPage() const override;
    std::shared_ptr<Project> project(const QString& id) const { return std::static_pointer_cast<Project>(find(id)); }
};
