#pragma once

#include "core/base/Exceptions.h"

namespace zol::fs {

bool exists(const std::string& path);
bool file_exists(const std::string& path);   ///< a regular file
bool dir_exists(const std::string& path);
/// An absolute name is returned as it is.
std::string join_path(const std::string& base, const std::string& name);
/// With forward slashes, without "." and doubled or last slashes.
std::string sanitize_path(const std::string& path);
void unlink(const std::string& path);

}
