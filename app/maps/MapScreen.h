#pragma once

#include "app/maps/MapContent.h"
#include "app/shell/Screen.h"
#include "app/storage/Project.h"
#include "app/storage/Scan.h"

#include <functional>

/// What a pin opens: whoever shows a map hands it over.
using OpenFolder = std::function<void(const std::filesystem::path&)>;

/// A map that fills the window.
class MapScreen : public Screen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QString title MEMBER title_ CONSTANT)
    Q_PROPERTY(MapContent* map READ map CONSTANT)
public:
    QString view() const override { return "MapPage"; }
    bool back() override;   ///< closes the callout
    MapContent* map() { return &map_; }

protected:
    explicit MapScreen(const QString& title) : title_(title) {}
    MapContent map_;

private:
    const QString title_;
};

/// "Scans Map": one pin for each scan that has a place.
class ScansMapViewController : public MapScreen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
public:
    explicit ScansMapViewController(const std::vector<std::shared_ptr<Scan>>& scans, const OpenFolder& open);
};

/// "Projects Map": one pin for each project, at its first scan that has a place.
class ProjectsMapViewController : public MapScreen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
public:
    /// What a pin shows of a project. Reads all its scans; for workers.
    struct Located {
        std::filesystem::path project;
        QString title, thumbnail;
        GeoLocation place;
    };
    static std::vector<Located> located(const std::vector<std::shared_ptr<Project>>& projects);

    explicit ProjectsMapViewController(const std::vector<Located>& projects, const OpenFolder& open);
};
