#pragma once

#include "app/shell/Rows.h"
#include "app/shell/Screen.h"
#include "core/base/Result.h"

#include <QHash>
#include <QPointF>
#include <QSet>

#include <memory>

/// What a row of a library shows of a scan or project.
struct LibraryCell {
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
    QString name;       ///< what the search looks in; empty is never found
    QString title, date, path;
    QString size;       ///< of the folder; found when the row first shows
    QString info;       ///< counts, or measurements
    QString thumbnail;  ///< address for an Image
    QString version;    ///< changes with the folder's contents
    QStringList tags;
    bool favorite = false, selected = false;
    bool operator==(const LibraryCell&) const = default;
};

/// A library: everything of one kind that is saved, newest first. Search, select mode, deletion and late sizes are
/// the same for all kinds; a kind says how it reads its items and what else can be done with one.
class LibraryScreen : public Screen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QString title READ title CONSTANT)
    Q_PROPERTY(QString noun READ noun CONSTANT)
    Q_PROPERTY(QString emptyIcon READ emptyIcon CONSTANT)
    Q_PROPERTY(bool makesNew READ makesNew CONSTANT)
    Q_PROPERTY(bool placesInRoom READ placesInRoom CONSTANT)
    Q_PROPERTY(int page READ page CONSTANT)
    Q_PROPERTY(QAbstractListModel* rows READ rows CONSTANT)
    Q_PROPERTY(QString search READ search WRITE setSearch NOTIFY changed)
    Q_PROPERTY(bool selecting READ selecting NOTIFY changed)
    Q_PROPERTY(QString selectTitle READ selectTitle NOTIFY changed)
    Q_PROPERTY(QString summary READ summary NOTIFY changed)
    Q_PROPERTY(QString noDataText READ noDataText NOTIFY changed)
    Q_PROPERTY(int selectedCount READ selectedCount NOTIFY changed)
    Q_PROPERTY(bool loading READ loading NOTIFY changed)
public:
    enum Page { scans, projects };

    QString view() const override { return "LibraryView"; }
    void appear() override { reload(); }
    bool back() override;   ///< ends the search, then select mode

    /// Reads everything again, off the main thread.
    Q_INVOKABLE void reload();

    QString title() const { return kind_.title; }
    QString noun() const { return kind_.noun; }
    QString emptyIcon() const { return kind_.emptyIcon; }
    bool makesNew() const { return kind_.page == projects; }   ///< by a button; scans are captured
    bool placesInRoom() const { return kind_.page == scans; }
    int page() const { return kind_.page; }
    QAbstractListModel* rows() { return &rows_; }
    QString search() const { return search_; }
    void setSearch(const QString& text);
    bool selecting() const { return selecting_; }
    QString selectTitle() const { return selecting_ ? "Done" : "Select"; }
    QString summary() const;
    QString noDataText() const;
    /// Stands in an empty library while something is being made for it.
    void setPreparing(const QString& text) { preparing_ = text; Q_EMIT changed(); }
    int selectedCount() const { return int(selected_.size()); }
    bool loading() const { return loading_; }

    /// Another list takes this one's place.
    Q_INVOKABLE void showPage(int page);
    Q_INVOKABLE void toggleSelectMode();
    Q_INVOKABLE void selectAll();
    /// Opens the item, or selects its row in select mode.
    Q_INVOKABLE void tap(const QString& id);
    /// Called by a row once it is visible.
    Q_INVOKABLE void showSize(const QString& id);
    Q_INVOKABLE void confirmDelete(const QString& id);
    Q_INVOKABLE void confirmDeleteSelected(QPointF anchor);
    Q_INVOKABLE void showSettings();

    Q_INVOKABLE virtual void makeNew() {}
    /// All items that have a place, whatever the search hides.
    Q_INVOKABLE virtual void mapTapped() = 0;
    Q_INVOKABLE virtual void arModeTapped() {}
    Q_INVOKABLE virtual void toggleFavorite(const QString& id) = 0;
    Q_INVOKABLE virtual void rename(const QString& id) = 0;
    Q_INVOKABLE virtual void showActions(const QString& id, QPointF anchor) = 0;
    Q_INVOKABLE virtual void showDeleteOptions(const QString& id) = 0;

Q_SIGNALS:
    void changed();

protected:
    using ItemPtr = std::shared_ptr<void>;   ///< a scan or project
    struct Entry {
        ItemPtr item;
        LibraryCell cell;
    };
    struct Loaded {
        std::vector<Entry> entries;
        QString problem;                     ///< told once
    };
    /// What differs between the lists. The functions run on workers.
    struct Kind {
        Page page;
        const char *title, *noun, *emptyIcon, *noData;
        Loaded (*load)();
        Entry (*entry)(ItemPtr item);
        Result<void> (*remove)(const void* item);
        QString (*alsoLost)(const std::vector<ItemPtr>& items);   ///< lines for the question before they are deleted, or none
    };
    explicit LibraryScreen(const Kind& kind) : kind_(kind) {}

    virtual void open(const ItemPtr& item) = 0;
    virtual LibraryScreen* otherPage() const = 0;
    ItemPtr find(const QString& id) const;
    /// All items, newest first.
    template <class Item>
    std::vector<std::shared_ptr<Item>> items() const {
        std::vector<std::shared_ptr<Item>> all;
        for (const Entry& entry : entries_) all.push_back(std::static_pointer_cast<Item>(entry.item));
        return all;
    }
    /// Shows what changed in an item's record.
    void refresh(const ItemPtr& item);
    void deleteItems(const QSet<QString>& ids);
    /// In place of a map that would be empty.
    void tellNoPlaces();
    /// Finds out what else would be lost, then asks.
    void beforeDeleting(const QSet<QString>& ids, std::function<void(const QString& alsoLost)> ask);

private:
    void refresh();
    void confirmDelete(const QSet<QString>& ids, const QString& alsoLost);
    std::vector<ItemPtr> itemsOf(const QSet<QString>& ids) const;

    const Kind& kind_;
    std::vector<Entry> entries_;
    Rows<LibraryCell> rows_;
    QHash<QString, QString> sizes_;  ///< by folder and its modification time; empty while on its way
    QSet<QString> selected_, deleting_;
    QString search_, preparing_, problem_;
    bool selecting_ = false, loading_ = false;
    int loads_ = 0;                  ///< only the newest load counts
};
