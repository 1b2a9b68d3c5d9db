#include "app/survey/SurveyHelper.h"

#include "app/storage/AppSettings.h"
#include "app/storage/ScanInfo.h"
#include "core/base/Json.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/base/Uuid.h"
#include "platform/net/Http.h"
#include "platform/preferences/Folders.h"

#include <chrono>
#include <ctime>

namespace fs = std::filesystem;
using nlohmann::json;

namespace {
fs::path keptFolder() { return dataFolder() / "surveys"; }

/// What the answers are sent with. The same key again stores them in the same place, so they are never there twice.
net::Request storing(const std::string& key, std::string record) {
    return {.method = "PUT", .address = AppSettings::surveyDatabaseAddress.get() + "/surveys/" + key + ".json",
            .headers = {"Content-Type: application/json"}, .text = std::move(record),
            .silence = 10};   // the user waits, and the next start tries again
}

Result<void> keep(const fs::path& file, const std::string& record) {
    std::error_code error;
    fs::create_directories(file.parent_path(), error);
    // Before the answers are in there.
    if (!error) fs::permissions(file.parent_path(), fs::perms::owner_all, error);
    if (error) return Failure{error.message()};
    return writeFile(file, record);
}

void send(const fs::path& file, std::string record, std::function<void(bool)> completion) {
    auto sent = [file, completion](const Result<net::Response>& answer) {
        const bool arrived = answer && answer->ok();
        std::error_code error;
        if (arrived) fs::remove(file, error);
        if (completion) completion(arrived);
    };
    if (AppSettings::surveyDatabaseAddress.get().empty()) return sent(Failure{"No address"});
    net::send(storing(file.stem().string(), std::move(record)), {}, sent);
}

std::string now() {
    const std::time_t seconds = std::time(nullptr);
    std::tm parts{};
    gmtime_r(&seconds, &parts);
    char text[32];
    return {text, std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%SZ", &parts)};
}
}

std::string SurveyHelper::appVersion() { return ScanInfo().appVersionString; }
std::string SurveyHelper::buildNumber() { return ScanInfo().appBuildString; }

std::string SurveyHelper::encodeSurvey(const Survey& survey) { return toJson(survey).dump(2); }

std::shared_ptr<Survey> SurveyHelper::decodeSurvey(const std::string& text) {
    auto document = parseJson(text);
    auto survey = document ? surveyFromJson(*document) : Result<std::shared_ptr<Survey>>(document.failure());
    if (survey) return *survey;
    logLine(survey.reason());
    return nullptr;
}

void SurveyHelper::submitSurvey(const Survey& survey, std::function<void(bool)> completion) {
    const fs::path file = keptFolder() / (newUuid() + ".json");
    std::string record = json{{"response", toJson(survey)}, {"createdAt", now()}}.dump();
    if (auto kept = keep(file, record); !kept) logLine("The survey can't be kept: " + kept.reason());
    send(file, std::move(record), std::move(completion));
}

void SurveyHelper::sendKeptSurveys() {
    std::error_code error;
    for (fs::directory_iterator entry(keptFolder(), error), end; !error && entry != end; entry.increment(error)) {
        const fs::path file = entry->path();
        if (!isUuid(file.stem().string()) || file.extension() != ".json") continue;
        std::error_code unknown;
        const auto written = fs::last_write_time(file, unknown);
        if (!unknown && fs::file_time_type::clock::now() - written > std::chrono::days(30)) fs::remove(file, unknown);
        else if (auto record = readFile(file)) send(file, std::move(*record), {});
    }
    removeAbandoned(keptFolder());
}
