#include "app/share/SketchfabService.h"

#include "app/export/ScanSnapshot.h"
#include "core/base/OutputFile.h"
#include "core/exporters/ZipArchive.h"
#include "platform/net/Address.h"
#include "platform/secrets/Secrets.h"

#include <nlohmann/json.hpp>

namespace fs = std::filesystem;

namespace {
constexpr const char *tokenKey = "SF_TOKEN", *dateKey = "SF_TOKEN_DATE";

Result<std::string> loginPage(const std::string& state) {
    auto address = needed(AppSettings::sketchfabAddress), client = needed(AppSettings::sketchfabClientId);
    if (!address) return address;
    if (!client) return client;
    return *address + "/oauth2/authorize/?state=" + state + "&response_type=token&client_id=" + net::encoded(*client);
}

Result<bool> logIn(const std::string& callback) {
    auto token = net::queryItem(callback, "token");
    if (!token || token->empty()) return Failure{"The browser brought no token"};
    return SketchfabService::saveToken(*token);
}
}

const LoginService SketchfabService::login{"Sketchfab", []() -> Result<bool> { return !token().empty(); }, loginPage, logIn};

bool SketchfabService::isTokenValid() { return secondsSince(secrets::read(dateKey)) < 29 * 86400; }

std::string SketchfabService::token() { return isTokenValid() ? secrets::read(tokenKey).value_or("") : ""; }

bool SketchfabService::saveToken(const std::string& token) { return secrets::write(tokenKey, token) & secrets::write(dateKey, secondsNow()); }

void SketchfabService::logout() {
    secrets::remove(tokenKey);
    secrets::remove(dateKey);
}

Result<std::string> SketchfabService::uploadScan(const Scan& scan, bool isPublished, const Job& job) {
    auto program = needed(AppSettings::programAddress);
    if (!program) return program;
    auto snapshot = ScanSnapshot::take(scan, ScanSnapshot::Models);
    if (!snapshot) return snapshot.failure();
    const Scan& still = snapshot->scan();
    std::vector<fs::path> files;
    if (still.hasTexturedModel()) for (const char* name : {"textured_output.obj", "textured_output.jpg", "textured_output.mtl"}) files.push_back(still.url / name);
    else if (auto mesh = still.meshURL()) files.push_back(*mesh);
    else return Failure{"No valid model found"};

    const TemporaryFolder folder;
    const fs::path archive = folder.path() / "archive.zip";
    if (auto packed = writeZipArchive(files, archive, job.part(0, 0.1f)); !packed)
        return Failure{job.cancelled() ? packed.reason() : "Error creating zip archive"};
    const std::string name = scan.scanInfo && scan.scanInfo->title ? *scan.scanInfo->title : "New Model";
    return uploadModel(archive, name, "Uploaded with " + *program, isPublished, job.part(0.1f, 1));
}

Result<std::string> SketchfabService::uploadModel(const fs::path& archive, const std::string& name, const std::string& description,
                                                  bool isPublished, const Job& job) {
    auto api = needed(AppSettings::sketchfabApiAddress), address = needed(AppSettings::sketchfabAddress), source = needed(AppSettings::sketchfabSource);
    for (const auto* setting : {&api, &address, &source}) if (!*setting) return *setting;
    const std::string access = token();
    if (access.empty()) return Failure{"You are not logged in to Sketchfab"};

    int status = 0;
    auto answer = ask({.method = "POST", .address = *api + "/v3/models", .headers = {"Authorization: Bearer " + access, "Accept: application/json"},
                       .form = {{.name = "name", .text = name}, {.name = "description", .text = description}, {.name = "tags", .text = R"(["orvalis"])"},
                                {.name = "license", .text = "CC Attribution"}, {.name = "isPublished", .text = isPublished ? "true" : "false"},
                                {.name = "isInspectable", .text = "true"}, {.name = "isDownloadable", .text = "true"}, {.name = "source", .text = *source},
                                {.name = "options", .text = R"({"shading" : "shadeless"})"},
                                {.name = "modelFile", .file = archive, .fileName = "model.zip", .type = "application/zip"}},
                       .silence = 240}, job, &status);
    if (status == 401) logout();
    if (job.cancelled()) return Failure::cancelled();
    if (!answer) return Failure{"Remote Upload error: " + answer.reason()};
    const std::string uid = textAt(*answer, "/uid");
    if (uid.empty() || textAt(*answer, "/uri").empty()) return Failure{"Remote Upload error"};
    return *address + "/3d-models/model-" + net::encoded(uid);
}
