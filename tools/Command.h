#pragma once

#include "core/base/Job.h"
#include "core/base/Result.h"

#include <filesystem>
#include <map>
#include <optional>
#include <stdexcept>
#include <string>
#include <type_traits>
#include <vector>

/// One `--name VALUE` (or a plain `--name` when `value` is empty) that a command understands.
struct Option {
    std::string name;   ///< without dashes
    std::string value;  ///< what the help calls its value, for instance "MM"; empty for a switch
    std::string help;
};

/// A wrong argument: the program prints the sentence and ends with status 2.
struct UsageError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

/// Work that failed: the program prints the sentence and ends with status 1.
struct CommandError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

/// The value of a piece of work, which is a CommandError when it failed.
template <class T>
T orThrow(Result<T> result) {
    if (!result) throw CommandError(result.reason());
    if constexpr (!std::is_void_v<T>) return std::move(*result);
}

/// What the user typed behind a command's name, checked against its table entry.
class Arguments {
public:
    std::vector<std::string> words;              ///< the positional ones
    std::map<std::string, std::string> options;  ///< by name without dashes

    bool has(const std::string& option) const { return options.count(option) != 0; }
    std::string text(const std::string& option, const std::string& otherwise = {}) const;
    /// The option's number. Throws UsageError when it is none or lies outside [least, most].
    double number(const std::string& option, double otherwise, double least, double most) const;
    int integer(const std::string& option, int otherwise, int least, int most) const;
};

struct Command {
    std::string name;
    std::string words;              ///< the positional arguments, for instance "SCAN TITLE"; optional ones in [brackets]
    std::string help;               ///< one line
    std::vector<Option> options;
    void (*run)(const Arguments&);  ///< throws UsageError or CommandError
};

/// All commands, in the order of the help. Each is defined in a file of its own in tools/commands/.
const std::vector<Command>& commands();

/// Options that every command understands.
const std::vector<Option>& commonOptions();

/// Whether --json was given: print one JSON document for programs instead of text for people.
bool wantsJson();

/// Empties the line of progress, to be written anew. Through `stdout` and `stderr` nothing can steer a terminal.
void clearTerminalLine();
/// A job whose progress shows on the terminal as one line, and which Ctrl-C cancels. `steady` progress also tells how long
/// the rest takes.
Job terminalJob(const std::string& title, bool steady = false);
/// What such jobs have told the user beside.
const std::vector<std::string>& toldNotes();

/// Options of the window, which opens when no command is given.
const std::vector<Option>& windowOptions();

/// Opens the window on its first screen and returns when it is closed. False when no display answers.
bool openWindow(const Arguments& arguments);

/// Runs a command as if it had been typed, with the options that hold for the whole program unchanged.
void runCommand(std::vector<std::string> words);

/// Captures as the command does, and returns the new scan's folder.
std::filesystem::path captureScan(const Arguments& arguments);

/// Whether a signal ended the last capture before its time.
bool captureWasStopped();

/// Walks the whole road, from a simulated capture to exported models, and tells where everything lies.
/// `documents` is the folder that the user gave for scans, or empty.
void runTour(const std::string& documents);

/// Runs what the user typed behind the program's name. Returns the exit status.
int runCommandLine(std::vector<std::string> words);
