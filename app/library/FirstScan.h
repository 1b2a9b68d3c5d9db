#pragma once

/// Fills an empty library with a scan of a simulated room, made in the background; it appears once it is finished.
void makeFirstScan();
