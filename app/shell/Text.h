#pragma once

#include <QString>
#include <string>

/// The program's text as the views take it.
inline QString text(const std::string& utf8) { return QString::fromStdString(utf8); }
