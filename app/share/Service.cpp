#include "app/share/Service.h"

#include "core/base/Json.h"
#include "core/base/Log.h"
#include "core/base/NumberText.h"

#include <QString>

using nlohmann::json;

Result<std::string> needed(const UserDefaultsBacked<std::string>& setting) {
    std::string value = setting.get();
    while (value.ends_with('/')) value.pop_back();
    if (value.empty()) return Failure{"The setting \"" + setting.key + "\" is empty"};
    return value;
}

std::string saidBy(const json& answer) {
    constexpr int longest = 200;
    for (const char* path : {"/detail", "/error", "/message", "/error/message"}) {
        QString line = QString::fromStdString(textAt(answer, path)).simplified();
        line.removeIf([](QChar c) { return !c.isPrint(); });
        if (line.size() > longest) line = line.left(longest - 1) + "…";
        if (!line.isEmpty()) return line.toStdString();
    }
    return "";
}

Result<json> ask(const net::Request& request, const Job& job, int* status) {
    auto answer = net::send(request, job);
    if (status) *status = answer ? answer->status : 0;
    const Result<json> document = answer ? parseJson(answer->body) : Failure{};
    std::string trouble;
    if (!answer) trouble = answer.reason();
    else if (!answer->ok()) trouble = "The server refused with status " + std::to_string(answer->status);
    else if (!document || !document->is_object()) trouble = "The server's answer can't be read";
    if (trouble.empty()) return document;
    logFormat("[upload] %s", trouble.c_str());
    const std::string said = document ? saidBy(*document) : "";
    return Failure{said.empty() ? trouble : trouble + ": " + said};
}

std::string textAt(const json& document, const char* path) {
    const json::json_pointer place(path);
    return document.contains(place) && document.at(place).is_string() ? document.at(place).get<std::string>() : "";
}

static double now() { return std::chrono::duration<double>(std::chrono::system_clock::now().time_since_epoch()).count(); }

std::string secondsNow() {
    std::string text;
    appendNumber(text, now());
    return text;
}

double secondsSince(const std::optional<std::string>& time) {
    double then = 0;
    if (time) parseNumber(*time, then);
    return now() - then;
}
