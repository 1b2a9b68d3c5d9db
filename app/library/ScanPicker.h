#pragma once

#include "app/shell/Rows.h"
#include "app/shell/Screen.h"
#include "app/storage/Scan.h"

#include <functional>
#include <memory>

/// A scan that can be ticked.
struct PickerRow {
    Q_GADGET
    Q_PROPERTY(QString id MEMBER id)
    Q_PROPERTY(QString title MEMBER title)
    Q_PROPERTY(QString thumbnail MEMBER thumbnail)
    Q_PROPERTY(bool selected MEMBER selected)
public:
    QString id, title, thumbnail;
    bool selected = false;
    bool operator==(const PickerRow&) const = default;
};

/// Lets the user choose scans of the library, which come in the order in which they were ticked.
class ScanPicker : public Screen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QString title READ title NOTIFY changed)
    Q_PROPERTY(int count READ count NOTIFY changed)
    Q_PROPERTY(QAbstractListModel* rows READ rows CONSTANT)
    Q_PROPERTY(bool loading READ loading NOTIFY changed)
public:
    using ScanPtr = std::shared_ptr<Scan>;

    explicit ScanPicker(std::function<void(std::vector<ScanPtr>)> done);
    QString view() const override { return "ScanPickerView"; }

    QString title() const;
    int count() const { return int(selections_.size()); }
    QAbstractListModel* rows() { return &rows_; }
    bool loading() const { return loading_; }
    Q_INVOKABLE void toggle(const QString& id);
    Q_INVOKABLE void import();

Q_SIGNALS:
    void changed();

private:
    std::function<void(std::vector<ScanPtr>)> done_;
    std::vector<ScanPtr> scans_;
    QStringList selections_;
    Rows<PickerRow> rows_;
    bool loading_ = true;
};
