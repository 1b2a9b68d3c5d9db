#pragma once

#include "app/shell/TipsScreen.h"

/// How to get a good scan in the chosen mode.
TipsScreen* captureTips(bool highRes);
