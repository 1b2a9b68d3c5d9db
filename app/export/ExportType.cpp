#include "app/export/ExportType.h"

float voxelSize(Density density) { return density == Density::Low ? 0.02f : density == Density::High ? 0.006f : 0.01f; }
