#pragma once

#include "app/storage/FolderListing.h"

/// "Today, 14:32", "Yesterday, 17:45", "12 Dec 2026, 09:20"
std::string relativeDate(Date date);

/// When the folder was made that has this name of a new scan. Copies of one another keep their order: each number
/// behind the time counts as a millisecond. Nothing for other names.
std::optional<Date> dateOfName(const std::string& name);
