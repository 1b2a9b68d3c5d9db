#pragma once

#include "app/shell/Rows.h"
#include "app/shell/Screen.h"
#include "app/storage/Scan.h"

#include <QHash>
#include <QPointF>
#include <QSet>

/// What a row of the library shows of a scan.
struct ScanCell {
    Q_GADGET
    Q_PROPERTY(QString id MEMBER id)
    Q_PROPERTY(QString title MEMBER title)
    Q_PROPERTY(QString date MEMBER date)
    Q_PROPERTY(QString path MEMBER path)
    Q_PROPERTY(QString info MEMBER info)
    Q_PROPERTY(QString thumbnail MEMBER thumbnail)
    Q_PROPERTY(QString size MEMBER size)
    Q_PROPERTY(QStringList tags MEMBER tags)
    Q_PROPERTY(bool favorite MEMBER favorite)
    Q_PROPERTY(bool selected MEMBER selected)
public:
    QString id;         ///< the folder
    QString title, date, path;
    QString size;       ///< of the folder; found when the row first shows
    QString info;       ///< counts, or measurements
    QString thumbnail;  ///< address for an Image
    QString version;    ///< changes with the folder's contents
    QStringList tags;
    bool favorite = false, selected = false;
    bool operator==(const ScanCell&) const = default;
};

/// The library: every saved scan, newest first.
class ScansViewController : public Screen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QAbstractListModel* rows READ rows CONSTANT)
    Q_PROPERTY(QString search READ search WRITE setSearch NOTIFY changed)
    Q_PROPERTY(bool selecting READ selecting NOTIFY changed)
    Q_PROPERTY(QString selectTitle READ selectTitle NOTIFY changed)
    Q_PROPERTY(QString summary READ summary NOTIFY changed)
    Q_PROPERTY(QString noDataText READ noDataText NOTIFY changed)
    Q_PROPERTY(int selectedCount READ selectedCount NOTIFY changed)
    Q_PROPERTY(bool loading READ loading NOTIFY changed)
public:
    using ScanPtr = std::shared_ptr<Scan>;

    QString view() const override { return "ScansView"; }
    void appear() override { reloadScans(); }
    bool back() override;   ///< ends the search, then select mode

    /// Reads all scans again, off the main thread.
    void reloadScans();

    QAbstractListModel* rows() { return &rows_; }
    QString search() const { return search_; }
    void setSearch(const QString& text);
    bool selecting() const { return selecting_; }
    QString selectTitle() const { return selecting_ ? "Done  " : "Select"; }
    QString summary() const;
    QString noDataText() const;
    /// Stands in an empty library while something is being made for it.
    void setPreparing(const QString& text) { preparing_ = text; Q_EMIT changed(); }
    int selectedCount() const { return int(selected_.size()); }
    bool loading() const { return loading_; }

    Q_INVOKABLE void toggleSelectMode();
    Q_INVOKABLE void selectAll();
    /// Opens the scan, or selects its row in select mode.
    Q_INVOKABLE void tap(const QString& id);
    /// Called by a row once it is visible.
    Q_INVOKABLE void showSize(const QString& id);
    Q_INVOKABLE void toggleFavorite(const QString& id);
    Q_INVOKABLE void rename(const QString& id);
    Q_INVOKABLE void editNotes(const QString& id);
    Q_INVOKABLE void duplicateScan(const QString& id);
    Q_INVOKABLE void showScanActions(const QString& id, QPointF anchor);
    /// All data, or only a refined or textured mesh.
    Q_INVOKABLE void showDeleteOptions(const QString& id);
    Q_INVOKABLE void confirmDeleteScan(const QString& id);
    Q_INVOKABLE void confirmDeleteSelected(QPointF anchor);
    Q_INVOKABLE void showSettings();

Q_SIGNALS:
    void changed();

private:
    struct Entry {
        ScanPtr scan;
        ScanCell cell;
    };
    static Entry entry(ScanPtr scan);
    ScanPtr find(const QString& id) const;
    void refresh();
    /// Shows what changed in a scan's record.
    void refresh(const ScanPtr& scan);
    void save(const ScanPtr& scan);
    void deleteScans(const QSet<QString>& ids);
    void deleteModel(const ScanPtr& scan, Result<void> (Scan::*remove)());

    std::vector<Entry> entries_;
    Rows<ScanCell> rows_;
    QHash<QString, QString> sizes_;  ///< by folder and its modification time; empty while on its way
    QSet<QString> selected_, deleting_;
    QString search_, preparing_;
    bool selecting_ = false, loading_ = false;
    int loads_ = 0;                  ///< only the newest load counts
};
