#pragma once

#include <QString>

#include <vector>

class MeshViewController;

/// One thing that can be done with a scan, declared once for all menus and sheets of the viewer.
struct MeshActionDefinition {
    enum Place {
        Menu,     ///< in the "More" sheet
        Measure,  ///< in the "Measure" sheet and in the "More" sheet
        Bar,      ///< a button of its own in the bottom bar, and in the "More" sheet
        Main,     ///< the bottom bar's solid button
        Top,      ///< a button in the upper right corner
    };

    QString section;              ///< heading in the "More" sheet
    QString displayName;          ///< also names the action: `viewer.performMeshAction("Scan Info")`
    QString thumbName;            ///< icon
    QString toolDetail;           ///< one line
    bool requiresTexture = false; ///< offered only for scans with a textured model
    void (*run)(MeshViewController& viewer) = nullptr;
    Place place = Menu;
    /// Whether the action makes sense for what is shown now; null: always.
    bool (*offered)(const MeshViewController& viewer) = nullptr;
    /// Whether it is switched on; null: it is no switch.
    bool (*checked)(const MeshViewController& viewer) = nullptr;
    bool destructive = false;     ///< red in the menu
    /// Whether the user wants the button of its own; null: yes.
    bool (*hasButton)() = nullptr;

    /// Where the view puts the button of its own: "bar", "main" or "top"; null without one.
    const char* buttonPlace() const;
};

/// All actions, section by section. A new family is a file in actions/ and a word in MeshActions.cpp.
const std::vector<MeshActionDefinition>& meshActions();
