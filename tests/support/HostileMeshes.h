#pragma once

#include <string>
#include <vector>

/// OBJ files that have brought down a program before.
struct HostileMesh {
    std::string name;
    std::string text;
    bool readable = true;  ///< else every reader must refuse it
    double area = 1;       ///< in square metres, of a sheet that any edit keeps; 0: not to be measured
};

std::vector<HostileMesh> hostileMeshes();
