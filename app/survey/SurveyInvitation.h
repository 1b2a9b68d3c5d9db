#pragma once

#include <functional>

class Screen;

/// A scan was opened in `viewer`: counts it, and asks for the survey when that is due and nothing else is going on there.
/// `free` tells whether the viewer itself is idle. Without both addresses in the settings nothing happens at all.
void offerSurvey(Screen* viewer, std::function<bool()> free);
