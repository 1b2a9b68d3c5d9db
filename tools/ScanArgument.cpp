/*
 * Turns a name or path from the command line into a scan, and scans into text or JSON. The ways to
 * open one build on each other: findFolder locates it, findScan loads it, openModel also finishes
 * a recording left behind, and openScan also insists on a readable record. openRecord takes the
 * record check without finishing anything. Failures are thrown as sentences for the user.
 */
#include "tools/ScanArgument.h"

#include "app/recording/Recording.h"
#include "app/refine/ScanProcess.h"
#include "app/storage/Crop.h"
#include "app/storage/JournalState.h"
#include "core/geometry/RecordedSequence.h"
#include "platform/preferences/Folders.h"
#include "tools/Command.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <cstdio>
#include <ctime>

namespace fs = std::filesystem;
using nlohmann::json;

static fs::path findFolder(const std::string& nameOrPath) {
    std::error_code error;
    // A word with a slash or a leading dot is a path and isn't looked for in the documents folder.
    bool isName = nameOrPath.find('/') == std::string::npos && !nameOrPath.empty() && nameOrPath[0] != '.';
    fs::path path = isName ? documentsFolder() / nameOrPath : fs::path(nameOrPath);
    // A name that isn't in the documents folder may still lie in the current one.
    if (isName && !fs::exists(path, error)) path = nameOrPath;
    if (!fs::exists(path, error))
        throw CommandError("There is no scan \"" + nameOrPath + "\"" +
                           (isName ? " in " + documentsFolder().string() : ""));
    return path;
}

std::shared_ptr<Scan> findScan(const std::string& nameOrPath) {
    std::error_code error;
    const fs::path path = findFolder(nameOrPath);
    auto scan = fs::is_directory(path, error) ? Scan::init(path) : nullptr;
    // Tested before the general message, so that the folder of a sequence gets a hint about the
    // commands that read it.
    if (!scan && isRecordedSequence(path)) throw CommandError("\"" + nameOrPath + "\" is a recorded sequence, which only \"fuse\" and \"inspect\" read");
    if (!scan) throw CommandError("\"" + nameOrPath + "\" is not a scan");
    return scan;
}

std::shared_ptr<Scan> openModel(const std::string& nameOrPath) {
    auto scan = findScan(nameOrPath);
    if (journalState(scan->url) != JournalState::None) {
        auto finished = capture::finishRecording(scan->url, terminalJob("Finishing the recording"));
        if (!finished) throw CommandError(finished.reason());
        // Finishing can succeed and still yield no scan, which differs from the failure above.
        if (!finished->scan) throw CommandError("The recording \"" + nameOrPath + "\" was interrupted before there was anything to keep");
        if (!finished->notice.empty()) std::fprintf(stderr, "%s\n", oneLine(finished->notice).c_str());
        // Loaded anew, because the object from findScan shows the folder as it was before the
        // recording was finished.
        scan = Scan::init(finished->scan->url);
    }
    if (scan->hasOnlyImages()) throw CommandError("\"" + nameOrPath + "\" holds photographs without poses, of which no model can be made");
    return scan;
}

SaveAnchorReturnInfo runProcess(const ScanProcess& process, Scan& scan, const Arguments& arguments, const std::string& title) {
    const auto made = process.run(scan, terminalJob(title), arguments.has("anyway") ? Edits::MayGo : Edits::Stay);
    // The hint about --anyway is added only for the one reason that the option can overcome.
    if (!made) throw CommandError(made.reason() + (made.reason() == editsWouldGo ? "; --anyway continues" : ""));
    return *made;
}

void checkTextureMayGo(const Scan& scan, const Arguments& arguments, ModelChange change) {
    // Nothing is at stake without texture files, and --drop-texture is the user's consent.
    if (!scan.hasTextureFiles() || arguments.has("drop-texture")) return;
    const std::string lost = lostEdits(scan, change).sentences();
    throw CommandError("The scan has a texture, which would be lost" + (lost.empty() ? ";" : "." + lost) + " --drop-texture continues");
}

NamedDepth openDepth(const std::string& nameOrPath) {
    NamedDepth depth;
    // Asked before openModel, which would refuse a sequence. hasOffset keeps its default of false
    // on this way.
    if (const fs::path folder = findFolder(nameOrPath); isRecordedSequence(folder)) {
        depth.frames = orThrow(loadSequence(folder));
        depth.isSequence = true;
        return depth;
    }
    const auto scan = openModel(nameOrPath);
    depth.frames = LoadWithPosesInUse(scan->url);
    // Images without saved depth are dropped, so callers may count on a depth path in the frames
    // of a scan.
    std::erase_if(depth.frames, [](const FrameData& frame) { return frame.depthPath.empty(); });
    depth.hasOffset = scan->hasDepthOffset();
    return depth;
}

static std::shared_ptr<Scan> withRecord(std::shared_ptr<Scan> scan, const std::string& nameOrPath) {
    std::error_code error;
    // A record file without loaded info means that it couldn't be read. A scan with no record file
    // at all passes.
    if (!scan->scanInfo && fs::exists(scan->url / "info.json", error))
        throw CommandError("The record of \"" + nameOrPath + "\" is damaged: " + (scan->url / "info.json").string() +
                           "; without that file the scan opens");
    return scan;
}

std::shared_ptr<Scan> openScan(const std::string& nameOrPath) { return withRecord(openModel(nameOrPath), nameOrPath); }
std::shared_ptr<Scan> openRecord(const std::string& nameOrPath) { return withRecord(findScan(nameOrPath), nameOrPath); }

capture::Sensor chosenSensor(const Arguments& arguments) {
    if (arguments.has("replay")) {
        if (arguments.has("scene")) throw UsageError("Give --scene or --replay, not both");
        // openScan finishes an interrupted recording first, so the replay gets the folder of a
        // finished scan.
        return {.scene = {}, .replay = openScan(arguments.text("replay"))->url};
    }
    const capture::Sensor sensor{.scene = arguments.text("scene", "room")};
    if (sensor.kind()) return sensor;
    std::string known;
    for (const auto& other : capture::Sensor::all) known += (known.empty() ? "" : ", ") + std::string(other.name);
    throw UsageError("There is no scene \"" + sensor.scene + "\", only " + known);
}

void printJson(json document) {
    // Notes can only be added to an object; an array is printed without them.
    if (document.is_object() && !toldNotes().empty()) document["notes"] = toldNotes();
    // Names and paths may hold bytes that aren't valid UTF-8. With replace they become the
    // replacement character, while the default would throw.
    std::puts(document.dump(2, ' ', false, json::error_handler_t::replace).c_str());
}

std::string recordingState(const Scan& scan) {
    switch (journalState(scan.url)) {
        case JournalState::InUse: return "being recorded";
        case JournalState::Left: return "unfinished";
        case JournalState::None: break;
    }
    // Reached only without a journal, so an unfinished recording is reported as such even if it
    // holds nothing but images.
    return scan.hasOnlyImages() ? "photographs without poses" : "";
}

json describe(const Scan& scan) {
    json description{
        {"name", scan.url.filename().string()},
        {"path", scan.url.string()},
        {"created", dateText(scan.creationDate, "%Y-%m-%dT%H:%M:%S%z")},
        {"textured", scan.hasTexturedModel()},
        {"colourImages", scan.numFrameImages()},
        {"depthImages", scan.numDepthImages()},
        {"state", recordingState(scan)},
        {"info", scan.scanInfo ? toJson(*scan.scanInfo) : json()},
    };
    if (auto mesh = scan.meshURL()) description["mesh"] = mesh->string();
    return description;
}

std::string oneLine(const std::string& text) {
    std::string line = collapsedWhitespace(text);
    // Whitespace is collapsed first, since erasing a newline here would join the words around it.
    // The unsigned type matters: as negative chars, the bytes of UTF-8 letters would be below 32
    // and vanish.
    std::erase_if(line, [](unsigned char c) { return c < 32 || c == 127; });
    return line;
}

std::string dateText(Date date, const char* format) {
    std::time_t time = std::chrono::system_clock::to_time_t(date);
    std::tm parts{};
    localtime_r(&time, &parts);
    char text[64];
    // strftime returns the length, or 0 if the text doesn't fit, which gives an empty string
    // instead of an undefined buffer.
    return {text, std::strftime(text, sizeof text, format, &parts)};
}
