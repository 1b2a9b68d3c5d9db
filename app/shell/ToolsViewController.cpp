#include "app/shell/ToolsViewController.h"

#include "app/shell/Shell.h"

QVariantList ToolsViewController::sections() const {
    QVariantList list;
    for (const ToolSection& section : sections_) {
        QVariantList tools;
        for (const ToolChoice& tool : section.tools)
            tools << QVariantMap{{"title", tool.title}, {"icon", tool.icon}, {"detail", tool.detail},
                                 {"enabled", tool.enabled}, {"checked", tool.checked}, {"destructive", tool.destructive}};
        // A single section needs no heading.
        list << QVariantMap{{"title", sections_.size() > 1 ? section.title : ""}, {"tools", tools}};
    }
    return list;
}

void ToolsViewController::selectTool(int section, int tool) {
    const ToolChoice choice = sections_[section].tools[tool];
    if (!choice.enabled) return;
    Shell::get().dismiss(layer());
    if (choice.run) choice.run();
}
