/*
 * Turns the words typed after the program's name into one action: running a command, opening the
 * window or, when no window can be had, giving the tour. runCommandLine finds the command, parse
 * checks the words against the options and arguments it declares, the common options are applied,
 * and then the command runs. The file-wide flag for JSON, the interrupt flag and the list of notes
 * are shared by the jobs that terminalJob makes, so the common options have to be applied before a
 * job is created. Errors travel as exceptions up to runCommandLine, which turns them into a
 * sentence and an exit status.
 */
#include "tools/Command.h"

#include "app/storage/AppSettings.h"
#include "core/base/Log.h"
#include "core/base/MessageText.h"
#include "core/base/NumberText.h"
#include "platform/preferences/Folders.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <sstream>
#include <unistd.h>

namespace {
bool json = false;
// Written by the signal handler, hence this type. Nothing sets it back to 0, so after one Ctrl-C
// the jobs created later are told to stop as well.
volatile std::sig_atomic_t interrupted = 0;
std::vector<std::string> notes;

// Splits at runs of whitespace, so no piece is empty; parse relies on that when it looks at the
// first character of each. An empty text gives no pieces.
std::vector<std::string> split(const std::string& text) {
    std::istringstream stream(text);
    return {std::istream_iterator<std::string>(stream), {}};
}

void printOption(const Option& option) {
    std::string name = "--" + option.name + (option.value.empty() ? "" : " " + option.value);
    std::printf("    %-28s %s\n", name.c_str(), option.help.c_str());
}

void printCommand(const Command& command, bool withOptions) {
    std::printf("  %-30s %s\n", (command.name + " " + command.words).c_str(), command.help.c_str());
    if (withOptions) for (const Option& option : command.options) printOption(option);
}

void printHelp() {
    std::puts("orvalis: scans things in 3D and turns scans into models\n\norvalis COMMAND …");
    for (const Command& command : commands()) printCommand(command, true);
    std::puts("\nWithout a command, which opens the window:");
    for (const Option& option : windowOptions()) printOption(option);
    std::puts("\nWith every command:");
    for (const Option& option : commonOptions()) printOption(option);
    std::puts("\nSCAN is a name in the documents folder or a path.");
}

// The result refers into the list that commands() hands out, so that list has to outlive the
// caller's use of it.
const Command& find(const std::string& name) {
    for (const Command& command : commands()) if (command.name == name) return command;
    throw UsageError("There is no command \"" + name + "\"; --help lists them");
}

// Sorts the given words into plain arguments and options, then checks the number of arguments
// against the command's own description. A null command stands for the window, whose options are
// known instead. A word with a single dash counts as an argument.
Arguments parse(const Command* command, const std::vector<std::string>& given) {
    std::vector<Option> known = commonOptions();
    bool optionsEnded = false;   // by a lone "--"
    const std::vector<Option>& own = command ? command->options : windowOptions();
    known.insert(known.end(), own.begin(), own.end());
    Arguments arguments;
    for (size_t i = 0; i < given.size(); ++i) {
        if (given[i] == "--" && !optionsEnded) {
            optionsEnded = true;
            continue;
        }
        if (optionsEnded || !given[i].starts_with("--")) {
            arguments.words.push_back(given[i]);
            continue;
        }
        std::string name = given[i].substr(2), value;
        size_t equals = name.find('=');
        bool inside = equals != std::string::npos;
        // Splits at the first equals sign, so the value may hold more of them: "--set=a=1" gives
        // the name "set" and the value "a=1". The value is copied before resize cuts it off the
        // name.
        if (inside) value = name.substr(equals + 1), name.resize(equals);
        auto option = std::find_if(known.begin(), known.end(), [&](const Option& o) { return o.name == name; });
        if (option == known.end())
            throw UsageError("\"--" + name + "\" is not an option" + (command ? " of " + command->name : ""));
        if (option->value.empty() && inside) throw UsageError("\"--" + name + "\" takes no value");
        if (!option->value.empty() && !inside) {
            // The next word is taken as the value whatever it looks like, even if it begins with
            // two dashes. Advancing i here keeps the loop from reading it again.
            if (++i == given.size()) throw UsageError("\"--" + name + "\" needs a value: " + option->value);
            value = given[i];
        }
        // Options that may be repeated are kept one per line.
        auto [place, fresh] = arguments.options.emplace(name, value);
        // emplace leaves an existing entry alone, so the new value is appended here: "--set a=1
        // --set b=2" is stored as "a=1", a newline and "b=2".
        if (!fresh) place->second += "\n" + value;
    }
    // Help has to work without the arguments a command needs, so this comes before they are
    // counted. Without a command, runCommandLine judges the words.
    if (!command || arguments.has("help")) return arguments;
    std::vector<std::string> expected = split(command->words);
    // A word in the description that starts with a bracket is optional. "SCAN [FILE]" has two
    // words of which one is needed, so one or two arguments pass. An optional word must not
    // contain a space, or its second half would count as needed.
    size_t needed = size_t(std::count_if(expected.begin(), expected.end(), [](auto& word) { return word[0] != '['; }));
    // A closing ellipsis lifts the upper limit; the lower one still holds.
    bool anyNumber = command->words.ends_with("…]") || command->words.ends_with("…");
    if (arguments.words.size() < needed) throw UsageError(command->name + " needs " + command->words);
    if (arguments.words.size() > expected.size() && !anyNumber)
        throw UsageError(command->name + " takes " + (expected.empty() ? "no arguments" : "only " + command->words));
    return arguments;
}

/// One KEY=VALUE a line.
void overrideSettings(const std::string& lines) {
    std::istringstream stream(lines);
    for (std::string line; std::getline(stream, line);) {
        size_t equals = line.find('=');
        if (equals == std::string::npos) throw UsageError("\"--set\" needs KEY=VALUE, not \"" + line + "\"");
        std::string key = line.substr(0, equals);
        const AnySetting* setting = AppSettings::find(key);
        if (!setting) throw UsageError("There is no setting \"" + key + "\"");
        auto value = setting->parse(line.substr(equals + 1));
        if (!value) throw UsageError("The setting \"" + key + "\" must be " + setting->kind());
        // Takes effect line by line, so the settings ahead of a faulty line are already overridden
        // when that line throws.
        Preferences::standard().overrideForThisRun(key, *value);
    }
}
}

std::string Arguments::text(const std::string& option, const std::string& otherwise) const {
    auto found = options.find(option);
    return found == options.end() ? otherwise : found->second;
}

double Arguments::number(const std::string& option, double otherwise, double least, double most) const {
    if (!has(option)) return otherwise;
    double value = 0;
    // The range test is written as a negated "inside" so that NaN, for which both comparisons are
    // false, is refused too. The fallback value returned above isn't checked against the range.
    if (!parseNumber(text(option), value) || !(value >= least && value <= most)) {
        std::string message = "\"--" + option + "\" must be a number from ";
        appendNumber(message, least);
        message += " to ";
        appendNumber(message, most);
        throw UsageError(message);
    }
    return value;
}

int Arguments::integer(const std::string& option, int otherwise, int least, int most) const {
    double value = number(option, otherwise, least, most);
    // The limits are integers and number() has enforced them, so the conversion to int can't
    // overflow. 2.5 becomes 2, differs from the value and is refused.
    if (value != int(value)) throw UsageError("\"--" + option + "\" must be a whole number");
    return int(value);
}

bool wantsJson() { return json; }

// Returns to the start of the line and erases to its end, so that a shorter text leaves no remains
// of a longer one.
void clearTerminalLine() { dprintf(STDERR_FILENO, "\r\033[K"); }

// Builds a job from three callbacks: one draws progress, one tells a sentence, one answers whether
// to stop. The first Ctrl-C only sets a flag, which the work sees when it asks; a job that doesn't
// ask goes on until the second.
Job terminalJob(const std::string& title, bool steady) {
    std::signal(SIGINT, [](int) {
        // _exit may be called in a signal handler, unlike exit. 130 is the shell's convention for
        // an end by SIGINT, 128 + 2.
        if (interrupted) _exit(130);  // the second Ctrl-C doesn't wait
        interrupted = 1;
    });
    bool shows = isatty(STDERR_FILENO) && !json;
    return Job([title, shows, steady, percent = -1, start = std::chrono::steady_clock::now()](float fraction) mutable {
        // Redraws only when the whole percentage changes: 0.421 and 0.428 both give 42, so the
        // second is skipped. The initial -1 lets 0 % be drawn.
        if (!shows || int(fraction * 100) == percent) return;
        percent = int(fraction * 100);
        const std::chrono::duration<double, std::ratio<60>> minutes = std::chrono::steady_clock::now() - start;
        const long left = std::lround(minutes.count() * (1 / double(fraction) - 1));
        // Assumes that the rest goes on at the average speed so far: 2 minutes gone at a quarter
        // leave 2 * (4 - 1) = 6. The first percents are too short a sample, so the estimate
        // appears from 3 % on, for steady work, and while more than one minute is left.
        const std::string rest = steady && percent >= 3 && left > 1 ? ", about " + std::to_string(left) + " min left" : "";
        clearTerminalLine();
        std::fprintf(stderr, "%s %3d %%%s%s", title.c_str(), percent, rest.c_str(), percent == 100 ? "\n" : "");
    }, [shows](const std::string& sentence) {
        // Kept besides being printed, because printJson adds the notes to its document. Clearing
        // the line first keeps the sentence from being written behind a progress display.
        notes.push_back(sentence);
        if (shows) clearTerminalLine();
        std::fprintf(stderr, "%s\n", sentence.c_str());
    },
    [] { return interrupted != 0; });
}

const std::vector<std::string>& toldNotes() { return notes; }

// Runs a command from within the program. The words are checked as if typed, but the common
// options aren't applied again: the documents folder, settings and JSON flag stay as
// runCommandLine left them. An empty list makes at() throw.
void runCommand(std::vector<std::string> words) {
    const Command& command = find(words.at(0));
    words.erase(words.begin());
    command.run(parse(&command, words));
}

int runCommandLine(std::vector<std::string> given) {
    auto fail = [](const std::string& sentence, int status) {
        // Pushes out what was printed before, so that the error follows it when both streams go to
        // the same place.
        std::fflush(stdout);
        std::fprintf(stderr, "%s\n", withoutWorkingPaths(sentence).c_str());
        return status;
    };
    notes.clear();
    try {
        // The command is the first word; options that stand before it belong to all commands.
        size_t first = 0;
        while (first < given.size() && given[first].starts_with("--") && given[first] != "--") {
            const auto takesValue = [&](const Option& option) { return "--" + option.name == given[first] && !option.value.empty(); };
            const auto& common = commonOptions();
            const auto& window = windowOptions();
            // Steps over the value too, or it would be taken for the command: in "--documents /d
            // list" first goes from 0 to 2. The form with an equals sign is one word and doesn't
            // match takesValue. Window options are recognised here as well, though parse then
            // refuses them if a command follows.
            first += std::any_of(common.begin(), common.end(), takesValue) || std::any_of(window.begin(), window.end(), takesValue) ? 2 : 1;
        }
        const Command* command = nullptr;
        if (first < given.size() && given[first] != "--") {
            command = &find(given[first]);
            // With the command taken out, the options before and after it form one list for parse.
            given.erase(given.begin() + long(first));
        }
        Arguments parsed = parse(command, given);
        // Answered before any option is applied, so asking for help changes neither folders nor
        // settings.
        if (parsed.has("help")) {
            if (command) printCommand(*command, true); else printHelp();
            return 0;
        }
        if (!command && !parsed.words.empty()) throw UsageError("A command stands before \"--\"");
        json = parsed.has("json");
        std::string documents = parsed.text("documents");
        // When there is no newline, rfind gives npos, and npos + 1 wraps to 0, which keeps the
        // whole text.
        documents = documents.substr(documents.rfind('\n') + 1);  // of several, the last counts
        if (parsed.has("documents")) {
            if (documents.empty()) throw UsageError("\"--documents\" needs a folder, not an empty text");
            setDocumentsFolder(documents);
        }
        AppUI::setPhone(parsed.has("phone"));
        overrideSettings(parsed.text("set"));
        if (!parsed.has("verbose")) setLogSink([](std::string_view) {});
        else setLogSink([](std::string_view line) { std::fprintf(stderr, "%.*s\n", int(line.size()), line.data()); });
        if (!command) {
            bool display = std::getenv("DISPLAY") || std::getenv("WAYLAND_DISPLAY");
            // openWindow is tried only with a display; if it returns false, the tour takes its
            // place.
            if (!display || !openWindow(parsed)) runTour(documents);
            return 0;
        }
        command->run(parsed);
        // Buffered output may fail only when it is flushed, for instance on a full disk. Checking
        // here keeps such a loss from ending with status 0.
        return std::fflush(stdout) == 0 ? 0 : fail("Can't write to the standard output", 1);
    } catch (const UsageError& error) {
        // Wrong usage ends with 2, a failure of the work itself with 1, so scripts can tell them
        // apart.
        return fail(error.what(), 2);
    } catch (const std::exception& error) {
        return fail(error.what(), 1);
    }
}
