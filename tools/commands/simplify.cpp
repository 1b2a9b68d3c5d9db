/*
 * Reduces the faces of a mesh with a method picked by name. The table from simplifiers() supplies
 * the choice, the default, the error text and the help, so they can't disagree.
 */
#include "app/refine/Simplify.h"
#include "tools/MeshCommand.h"

namespace {
std::string names() {
    std::string all;
    for (const Simplifier& method : simplifiers()) all += (all.empty() ? "" : ", ") + std::string(method.name);
    return all;
}

void simplify(const Arguments& arguments) {
    const float keep = float(arguments.number("keep", 0.1, 1e-6, 1));
    // The first entry is the default, so the table mustn't be empty and its order matters.
    const std::string wanted = arguments.text("method", simplifiers()[0].name);
    for (const Simplifier& method : simplifiers())
        if (method.name == wanted)
            return runOnMesh(arguments, "Simplifying", [&](const std::string& input, const std::string& output, const Job& job) {
                return method.run(input, output, keep, job);
            });
    throw UsageError("--method is one of " + names());
}
}

// names() runs during static initialization, before main, so simplifiers() has to work that early.
extern const Command simplifyCommand{"simplify", "SCAN|FILE", "reduces the faces of a mesh",
    meshOptions({{"method", "NAME", names()}, {"keep", "FRACTION", "the share of faces that stays; 0.1"}}), simplify};
