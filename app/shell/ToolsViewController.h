#pragma once

#include "app/shell/Screen.h"

#include <QVariant>

#include <functional>

/// A tool as the chooser lists it.
struct ToolChoice {
    QString title, icon, detail;
    std::function<void()> run;
    bool enabled = true, checked = false;
    bool destructive = false;
};

struct ToolSection {
    QString title;
    QList<ToolChoice> tools;
};

/// A list of tools in sections, presented as a sheet. The picked one runs once the sheet has closed.
class ToolsViewController : public Screen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QVariantList sections READ sections CONSTANT)
public:
    explicit ToolsViewController(QList<ToolSection> sections) : sections_(std::move(sections)) {}
    QString view() const override { return "ToolsView"; }
    QVariantList sections() const;
    Q_INVOKABLE void selectTool(int section, int tool);

private:
    QList<ToolSection> sections_;
};
