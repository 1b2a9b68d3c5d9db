#pragma once

#include <filesystem>

/// A scan that is still being recorded or saved keeps its journal in this hidden folder of its own.
inline constexpr const char* journalFolder = ".recording";

/// The file in it whose lock the recording program holds.
std::filesystem::path journalFile(const std::filesystem::path& scanFolder);

/// Whether the folder has a journal of its own: none behind a link, and none in a project, which is never a recording.
bool hasJournal(const std::filesystem::path& scanFolder);

enum class JournalState {
    None,    ///< the scan is whole
    InUse,   ///< a program records, saves or finishes it
    Left,    ///< the program has ended before the scan was saved
};
JournalState journalState(const std::filesystem::path& scanFolder);

/// The scan is whole: nothing needs its journal any more.
void removeJournal(const std::filesystem::path& scanFolder);

/// Takes the lock of an open file; false when another program, or another part of this one, has it.
bool lockJournal(int file);
