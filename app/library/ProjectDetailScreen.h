#pragma once

#include "app/maps/MapView.h"
#include "app/shell/Rows.h"
#include "app/shell/Screen.h"
#include "app/storage/Scan.h"

#include <QFileSystemWatcher>

#include <memory>

/// A scan of the project.
struct ProjectScanRow {
    Q_GADGET
    Q_PROPERTY(QString id MEMBER id)
    Q_PROPERTY(QString title MEMBER title)
    Q_PROPERTY(QString date MEMBER date)
    Q_PROPERTY(QString thumbnail MEMBER thumbnail)
public:
    QString id, title, date, thumbnail;
    bool operator==(const ProjectScanRow&) const = default;
};

/// One project: what it holds, and the ways to everything that can be done with it.
class ProjectDetailScreen : public Screen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QString title READ title NOTIFY changed)
    Q_PROPERTY(QString scanCount READ scanCount NOTIFY changed)
    Q_PROPERTY(bool hasReference READ hasReference NOTIFY changed)
    Q_PROPERTY(QString thumbnail READ thumbnail NOTIFY changed)
    Q_PROPERTY(QAbstractListModel* rows READ rows CONSTANT)
    Q_PROPERTY(bool located READ located NOTIFY changed)
    Q_PROPERTY(MapContent* map READ map CONSTANT)
    Q_PROPERTY(bool loaded READ loaded NOTIFY changed)
public:
    explicit ProjectDetailScreen(std::filesystem::path project);
    QString view() const override { return "ProjectDetailView"; }
    void appear() override { refresh(); }

    /// Reads everything again.
    void refresh();
    QString title() const { return state_.title.isEmpty() ? "Untitled Project" : state_.title; }
    QString scanCount() const { return QString::number(state_.scans.size()) + (state_.scans.size() == 1 ? " Mobile Scan" : " Mobile Scans"); }
    bool hasReference() const { return state_.hasReference; }
    QString thumbnail() const { return state_.thumbnail; }
    QAbstractListModel* rows() { return &rows_; }
    /// Whether a scan has a place, which the small map shows.
    bool located() const { return state_.map.mapOpacity > 0; }
    MapContent* map() { return &map_; }
    bool loaded() const { return loaded_; }

    Q_INVOKABLE void open3DViewer();
    Q_INVOKABLE void addScan(QPointF anchor);
    Q_INVOKABLE void showMap();
    Q_INVOKABLE void editTitle();
    Q_INVOKABLE void openScan(const QString& id);
    /// Asks whether the scan is to be kept.
    Q_INVOKABLE void removeScan(const QString& id);

Q_SIGNALS:
    void changed();

private:
    struct State {
        QString title, thumbnail, problem;
        bool hasReference = false;
        MapView::Prepared map;
        std::vector<std::shared_ptr<Scan>> scans;
        std::vector<ScanReference> references;   ///< also to those that are gone
        QList<ProjectScanRow> rows;
    };
    /// When the project was deleted elsewhere, with the screens that were opened from here.
    void leaveIfDeleted();
    static State read(const std::filesystem::path& project);
    std::shared_ptr<Scan> find(const QString& id) const;

    const std::filesystem::path project_;
    State state_;
    Rows<ProjectScanRow> rows_;
    QFileSystemWatcher watcher_;
    bool deleted_ = false;
    MapContent map_;
    bool loaded_ = false;
    int loads_ = 0;
};

/// Shows the project, or tells that it is gone.
void openProjectFolder(const std::filesystem::path& folder);
