#pragma once

#include <QString>

#include <filesystem>
#include <functional>

class QObject;

// What the list of projects and the screen of one project let the user do with it. Each opens the project anew for its work;
// `done` follows, also after a failure that was told, unless `owner` is gone by then.

/// Offers the newest PLY files of the documents folder and any other file, and makes the chosen one the reference scan.
void showImportReferenceScan(const std::filesystem::path& project, QObject* owner, std::function<void()> done);
void importReferenceScan(const std::filesystem::path& file, const std::filesystem::path& project, QObject* owner, std::function<void()> done);
/// Lets the user pick scans of the library.
void importMobileScans(const std::filesystem::path& project, QObject* owner, std::function<void()> done);
void editProjectTitle(const std::filesystem::path& project, const QString& now, QObject* owner, std::function<void()> done);
