/*
 * Joins the action tables of all families into one list, in the order of FAMILIES, and tells the
 * view where an action's own button goes.
 */
#include "app/viewer/MeshActions.h"

const char* MeshActionDefinition::buttonPlace() const {
    if (hasButton && !hasButton()) return nullptr;
    return place == Bar ? "bar" : place == Main ? "main" : place == Top ? "top" : nullptr;
}

// In the menu's order: one word for each file in actions/, which holds the rows.
#define FAMILIES(use) \
    use(measure) use(box) use(level) use(foot) use(lines) use(floorPlan) \
    use(photos) use(map) use(extend) \
    use(process) use(simplify) use(texture) use(edit) use(poses) use(revert) \
    use(share) use(record) use(view) use(folder) \
    use(app)

#define DECLARE(name) extern const std::vector<MeshActionDefinition> name##Actions;
FAMILIES(DECLARE)

const std::vector<MeshActionDefinition>& meshActions() {
    // Built on the first call, because the tables are globals of other source files and C++ does
    // not fix the order in which those are initialized.
    static const std::vector<MeshActionDefinition> all = [] {
        std::vector<MeshActionDefinition> rows;
#define APPEND(name) rows.insert(rows.end(), name##Actions.begin(), name##Actions.end());
        FAMILIES(APPEND)
        return rows;
    }();
    return all;
}
