#pragma once

#include "app/export/ExportTo.h"
#include "app/shell/Form.h"

#include <QUrl>

#include <memory>

/// One row of an export screen.
struct ExportCellInfo {
    QString title;
    QString icon;   ///< by its name in the icon font
    QString color;  ///< behind the icon
    QString subtitle;
    ExportType type;
};

/// Options, and below them rows that each send a scan somewhere.
class ExportListScreen : public Screen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QString title MEMBER title CONSTANT)
    Q_PROPERTY(Form* form READ form CONSTANT)
    Q_PROPERTY(QVariantList cells READ cells NOTIFY changed)
    Q_PROPERTY(bool choosesFolder READ choosesFolder CONSTANT)
public:
    QString view() const override { return "ExportListView"; }
    Form* form() const { return form_; }
    QVariantList cells() const;
    const QString title;

    Q_INVOKABLE void select(int row);
    /// The small button at the end of a row that has one.
    Q_INVOKABLE virtual void showOptions(int) {}

    /// Whether this screen has the row "Save To".
    bool choosesFolder() const { return form_->row("Save To"); }
    Q_INVOKABLE QUrl folder() const;
    Q_INVOKABLE void saveTo(const QUrl& folder) { form_->row("Save To")->setValue(folder.toLocalFile()); }

Q_SIGNALS:
    void changed();

protected:
    ExportListScreen(const QString& title, std::shared_ptr<Scan> scan, std::vector<ExportCellInfo> rows)
        : title(title), currentScan_(std::move(scan)), rows_(std::move(rows)), form_(new Form) { form_->setParent(this); }

    virtual void exportSelected(const ExportCellInfo& row) = 0;
    virtual bool hasOptions(ExportType) const { return false; }
    /// Notes what was chosen, and with which switches.
    static void logExport(ExportType type, const ExportOptions& options);

    const std::shared_ptr<Scan> currentScan_;
    const std::vector<ExportCellInfo> rows_;

private:
    Form* form_;
};
