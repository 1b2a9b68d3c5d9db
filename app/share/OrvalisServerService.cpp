/*
 * Uploads a scan to the scan server in steps that build on each other. uploadScan() takes a
 * snapshot of the files, settles the identifier and saves it in the scan's record, then hands over
 * to Upload. sendModel() registers the record, gets signed addresses back, sends the model's files
 * to them and adds the measured box; sendImages() follows with the thumbnail and, if wanted, the
 * photographs. The first failure ends the chain, and a failed copy gives the scan its former
 * identifier back.
 */
#include "app/share/OrvalisServerService.h"

#include "app/export/ScanSnapshot.h"
#include "app/storage/Crop.h"
#include "core/base/Log.h"
#include "core/base/NumberText.h"
#include "core/base/Uuid.h"
#include "core/geometry/OrientedBoundingBox.h"

#include <nlohmann/json.hpp>

#include <cctype>
#include <ctime>

namespace fs = std::filesystem;
using nlohmann::json, nlohmann::ordered_json;

namespace {
/// 2024-03-02T09:05:07.500Z
std::string isoDate(Date date) {
    // Whole seconds go through strftime, which knows no fractions, and the rest is appended:
    // 1709370307500 ms splits into 1709370307 s and 500, giving the example above. gmtime_r keeps
    // it in UTC, as the closing Z says.
    const auto milliseconds = std::chrono::duration_cast<std::chrono::milliseconds>(date.time_since_epoch()).count();
    const std::time_t seconds = std::time_t(milliseconds / 1000);
    std::tm parts{};
    gmtime_r(&seconds, &parts);
    char text[64];
    const size_t size = std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%S", &parts);
    std::snprintf(text + size, sizeof text - size, ".%03dZ", int(milliseconds % 1000));
    return text;
}

// The names in scan_files are the ones that sendFile() looks for in the model's folder, so they
// must change together. Missing texts are sent as empty strings; unit_format is 1 for metric and 2
// otherwise.
ordered_json scanRecord(const Scan& scan, const ScanInfo& info, const std::string& id) {
    return {{"id", id}, {"title", info.title.value_or("")}, {"meta_code", info.meta_code.value_or("")}, {"meta_notes", info.meta_notes.value_or("")},
            {"location_gps", scan.gpsCoordinateString().value_or("")}, {"unit_format", AppSettings::isMetric.get() ? 1 : 2},
            {"scan_frames", info.numImages}, {"scan_info", toJson(info)}, {"scan_date_created", isoDate(scan.creationDate)},
            {"scan_files", {"textured_output.obj", "textured_output.jpg", "textured_output.mtl"}}};
}

/// The shortest number that reads back as the same float.
json shortest(float value) {
    // Handing the float to json directly would widen it to a double, and 0.1f would be written as
    // 0.10000000149011612 instead of 0.1.
    std::string text;
    appendNumber(text, value);
    return json::parse(text, nullptr, false);
}

// Measures three edges that start at corner 0, so it relies on corners 1, 3 and 4 being its
// neighbours. With corner 0 at the origin and corner 3 at (2, 0, 0), the length is 2.
ordered_json measurement(const OrientedBoundingBox& given) {
    const auto& box = given.points;
    auto edge = [&](size_t corner) { return shortest((box[corner] - box[0]).norm()); };
    return {{"measurement_length", edge(3)}, {"measurement_width", edge(1)}, {"measurement_height", edge(4)}, {"points", ""}, {"measurement_type", "BOUNDINGBOX"}};
}

/// An answer of the scan server, which must be complete.
Result<json> askServer(const net::Request& request, const Job& job) {
    auto answer = ask(request, job);
    if (!answer) return answer;
    // Looks for the key before reading it, since at() throws on a missing one.
    auto has = [&](const char* key, auto test) { return answer->contains(key) && test(answer->at(key)); };
    auto isText = [](const json& value) { return value.is_string(); };
    auto isList = [&](const json& value) { return value.is_array() && std::all_of(value.begin(), value.end(), isText); };
    // sendModel() reads the address list without further tests because of this check. An empty
    // list passes too; then no file is sent.
    if (has("status", [](const json& value) { return value.is_number_integer(); }) && has("message", isText) && has("id", isText) && has("url", isText) &&
        has("scan_signed_upload_urls", isList))
        return answer;
    return Failure{"The server's answer can't be read"};
}

// A title may hold bytes that aren't valid UTF-8; they are replaced, where dump() would otherwise
// throw.
std::string text(const ordered_json& document) { return document.dump(-1, ' ', false, json::error_handler_t::replace); }

/// One upload: the record, the model's files, the box, the images.
class Upload {
public:
    // `scan` supplies the record and `still` the files, which stay as they were when the snapshot
    // was taken. Both are kept by reference, like the job, so they must outlive the Upload.
    Upload(const Scan& scan, const Scan& still, std::string server, std::string id, const Job& job) : scan_(scan), still_(still), api_(server + "/api/scan"), id_(std::move(id)), job_(job) {}

    // The record goes first because its answer brings the addresses for the files.
    Result<void> sendModel(const ScanInfo& info) {
        auto registered = askServer({.method = "PUT", .address = api_, .headers = {"Content-Type: application/json"}, .text = text(scanRecord(scan_, info, id_))}, job_.part(0, 0));
        if (!registered) return described(registered.reason());
        const auto addresses = registered->at("scan_signed_upload_urls").get<std::vector<std::string>>();
        // Shares the progress evenly: of three files, the second covers the part from 1/3 to 2/3.
        for (size_t i = 0; i < addresses.size(); ++i)
            if (auto sent = sendFile(addresses[i], job_.part(float(i) / float(addresses.size()), float(i + 1) / float(addresses.size()))); !sent) return sent;

        const auto box = boxAroundModel(still_);
        // A model without a box is still a complete upload; the measurement is left out.
        if (!box) return {};
        auto measured = askServer({.method = "PUT", .address = api_ + "/" + id_ + "/measurement", .headers = {"Content-Type: application/json"},
                                   .text = text(measurement(*box))}, job_.part(1, 1));
        return measured ? Result<void>() : described(measured.reason());
    }

    // Without frames there is nothing to send, and that counts as success; with frames a thumbnail
    // is required. When `all` is false, the thumbnail goes alone. With 12 frames, the thumbnail
    // and the first frame both report "image:0/12", and the last reports "image:11/12".
    Result<void> sendImages(bool all, const std::function<void(const std::string&)>& told) {
        const std::vector<fs::path> frames = still_.frameImageURLs();
        if (frames.empty()) return {};
        const auto thumbnail = still_.thumbnailURL();
        if (!thumbnail) return Failure{"Remote Upload error: the scan has no thumbnail"};
        if (auto sent = sendImage(*thumbnail, "image_thumb.jpg", 0, frames.size(), told); !sent) return sent;
        for (size_t i = 0; all && i < frames.size(); ++i)
            if (auto sent = sendImage(frames[i], frames[i].filename(), i, frames.size(), told); !sent) return sent;
        return {};
    }

private:
    static Result<void> described(const std::string& reason) { return Failure{"Remote Upload error: " + reason}; }

    // The signed address itself tells which file belongs there: the first ending found in it
    // chooses the local file and its type. An address with none of the three endings is a failure.
    // The storage answers without the server's JSON, so status 200 is what counts here.
    Result<void> sendFile(const std::string& address, const Job& job) {
        struct Kind { const char *ending, *name, *type; };
        for (const Kind& kind : {Kind{".obj", "textured_output.obj", "application/octet-stream"}, Kind{".jpg", "textured_output.jpg", "image/jpeg"},
                                 Kind{".mtl", "textured_output.mtl", "text/plain"}}) {
            if (address.find(kind.ending) == address.npos) continue;
            auto stored = net::send({.method = "PUT", .address = address, .headers = {std::string("Content-type: ") + kind.type}, .file = still_.url / kind.name, .silence = 240}, job);
            if (!stored) return described(stored.reason());
            if (stored->status == 200) return {};
            logFormat("[upload] the storage refused with status %d", stored->status);
            return described("The server didn't take a file");
        }
        return described("The server didn't take a file");
    }

    Result<void> sendImage(const fs::path& image, const std::string& name, size_t number, size_t count, const std::function<void(const std::string&)>& told) {
        // Looked at before each picture, so that a cancelled job stops between two of them.
        if (job_.cancelled()) return Failure::cancelled();
        if (told) told("image:" + std::to_string(number) + "/" + std::to_string(count));
        auto sent = askServer({.method = "POST", .address = api_ + "/" + id_ + "/image", .form = {{.name = "file", .file = image, .fileName = name, .type = "image/jpeg"}}}, job_.part(1, 1));
        return sent ? Result<void>() : described(sent.reason());
    }

    const Scan &scan_, &still_;
    const std::string api_, id_;
    const Job& job_;
};
}

// Text that isn't a UUID counts as no identifier, so such a scan is treated as not yet uploaded
// and gets a new one.
std::string OrvalisServerService::identifier(const Scan& scan) {
    return scan.scanInfo && scan.scanInfo->uuid && isUuid(*scan.scanInfo->uuid) ? *scan.scanInfo->uuid : "";
}

Result<std::string> OrvalisServerService::shareAddress(const Scan& scan) {
    auto server = needed(AppSettings::scanServerAddress);
    if (!server) return server;
    return *server + "/scan/" + identifier(scan);
}

Result<std::string> OrvalisServerService::uploadScan(Scan& scan, Options options, const Job& job, const std::function<void(const std::string&)>& text) {
    auto server = needed(AppSettings::scanServerAddress);
    if (!server) return server;
    if (!scan.scanInfo) return Failure{"Remote Upload error: the scan has no record"};
    auto snapshot = ScanSnapshot::take(scan, ScanSnapshot::All);
    if (!snapshot) return snapshot.failure();
    // Images alone need a record at the server to belong to. For a copy, or a scan without
    // identifier, the wish is ignored and the model is sent as well.
    const bool onlyImages = options.imagesOnly && !options.asCopy && !identifier(scan).empty();
    if (auto textured = snapshot->scan().needTexture(); !textured && !onlyImages) return textured.failure();
    const auto original = scan.scanInfo->uuid;
    // Has to happen before identifier() is asked, which then finds nothing and so leads to a new
    // identifier.
    if (options.asCopy) scan.scanInfo->uuid.reset();
    // Copied before a new identifier is written, so a first upload sends scan_info without it; the
    // server gets it as "id".
    const ScanInfo before = *scan.scanInfo;
    std::string id = identifier(scan);
    if (id.empty()) {
        for (const char c : newUuid()) id += char(std::tolower(c));   // as the server writes them
        scan.scanInfo->uuid = id;
        if (auto saved = scan.saveScanInfo(); !saved) return saved.failure();  // or the next upload would make a second scan of it
    }
    Upload upload(scan, snapshot->scan(), *server, id, job);
    auto sent = onlyImages ? Result<void>() : upload.sendModel(before);
    if (sent) sent = upload.sendImages(options.withImages, text);
    // A failed first upload keeps its new identifier, so the next try goes to the same record.
    // Cancelling is looked at afterwards, so a copy cancelled midway is put back as well.
    if (!sent && options.asCopy && original) {   // the scan goes on belonging to the page that there is
        scan.scanInfo->uuid = original;
        if (auto saved = scan.saveScanInfo(); !saved) return saved.failure();
    }
    if (job.cancelled()) return Failure::cancelled();
    if (!sent) return sent.failure();
    return shareAddress(scan);
}
