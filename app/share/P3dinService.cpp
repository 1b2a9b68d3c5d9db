/*
 * Logs in to P3din and uploads a textured model there. loginPage() and logIn() are the two halves
 * of the browser login, and requestToken() trades the code, or later the refresh token, for a new
 * pair that is kept in the secret store. hasAccess() renews an expired token without the user
 * where it can. uploadModel() works with the stored token and doesn't renew it, so hasAccess()
 * should have succeeded shortly before.
 */
#include "app/share/P3dinService.h"

#include "app/export/ScanSnapshot.h"
#include "core/base/Json.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "platform/net/Address.h"
#include "platform/secrets/Secrets.h"

namespace fs = std::filesystem;
using nlohmann::json;

namespace {
constexpr const char *tokenKey = "P3DIN_TOKEN", *dateKey = "P3DIN_TOKEN_DATE", *refreshKey = "P3DIN_REFRESH_TOKEN";

// Has three outcomes: true means go ahead, false means that the user must log in, and a failure
// means that it couldn't be found out, for example without a network. requestToken() deletes a
// refused refresh token, and its absence tells the last two apart.
Result<bool> hasAccess() {
    if (!P3dinService::accessToken().empty()) return true;
    if (secrets::read(refreshKey).value_or("").empty()) return false;
    if (auto renewed = P3dinService::requestToken("", "refresh_token"); renewed) return true;
    else if (!secrets::read(refreshKey)) return false;  // refused: only a login helps
    else return renewed;
}

Result<std::string> loginPage(const std::string& state) {
    auto address = needed(AppSettings::p3dinAddress), client = needed(AppSettings::p3dinClientId), redirect = needed(AppSettings::p3dinRedirectAddress);
    // Reports the first missing setting, so the values can be used freely below.
    for (const auto* setting : {&address, &client, &redirect}) if (!*setting) return *setting;
    return *address + "/o/authorize/?client_id=" + net::encoded(*client) + "&response_type=code&redirect_uri=" +
           net::encoded(AppSettings::p3dinRedirectAddress.get()) + "&state=" + state;
}

// The callback is the address that the browser was sent to; from one ending in "?code=abc" it
// takes "abc" and trades it for tokens.
Result<bool> logIn(const std::string& callback) {
    auto code = net::queryItem(callback, "code");
    if (!code || code->empty()) return Failure{"The browser brought no code"};
    return P3dinService::requestToken(*code, "authorization_code");
}

/// The scan's picture as PNG; nothing when it has none that can be read.
std::optional<fs::path> makeSnapshot(const Scan& scan, const fs::path& folder) {
    auto url = scan.thumbnailURL();
    // The empty Failure stands for a scan without thumbnail, so both cases leave by the same
    // return.
    auto image = url ? readImage(*url) : Result<Pixels8>(Failure{});
    if (!image || !writePng(folder / "thumb.png", *image)) return {};
    return folder / "thumb.png";
}
}

const LoginService P3dinService::login{"P3din", hasAccess, loginPage, logIn};

// A token counts for ten hours from when it was stored: at 35999 seconds it still does, at 36000
// no longer.
bool P3dinService::isTokenValid() { return secondsSince(secrets::read(dateKey)) < 36000; }

// Empty for an expired token as well as a missing one, so callers need one test.
std::string P3dinService::accessToken() { return isTokenValid() ? secrets::read(tokenKey).value_or("") : ""; }

// For "refresh_token" the `code` argument is ignored and the stored refresh token is sent in its
// place. The result is true when the secret store kept everything and false when the login worked
// but wasn't fully stored.
Result<bool> P3dinService::requestToken(const std::string& code, const std::string& grantType) {
    auto address = needed(AppSettings::p3dinAddress), client = needed(AppSettings::p3dinClientId), redirect = needed(AppSettings::p3dinRedirectAddress);
    for (const auto* setting : {&address, &client, &redirect}) if (!*setting) return setting->failure();
    const bool renews = grantType == "refresh_token";
    const std::string used = renews ? secrets::read(refreshKey).value_or("") : code;
    auto answer = net::send({.method = "POST", .address = *address + "/o/token/",
                             .form = {{.name = "grant_type", .text = grantType}, {.name = "client_id", .text = *client},
                                      {.name = "redirect_uri", .text = AppSettings::p3dinRedirectAddress.get()},
                                      {.name = renews ? "refresh_token" : "code", .text = used}}});
    if (!answer) {
        logFormat("[upload] no token: %s", answer.reason().c_str());
        return Failure{"Remote Upload error: " + answer.reason()};
    }
    const auto read = parseJson(answer->body);
    // A body that isn't JSON leaves this null, which the is_object() test further down tells from
    // a proper refusal.
    const json document = read ? *read : json();
    const std::string access = textAt(document, "/access_token"), refresh = textAt(document, "/refresh_token"), error = textAt(document, "/error");
    if (answer->ok() && !access.empty() && !refresh.empty()) {
        // A single & makes both writes run even if the first fails; && would skip the second. The
        // same goes for the line below.
        const bool stored = secrets::write(tokenKey, access) & secrets::write(dateKey, secondsNow());
        return secrets::write(refreshKey, refresh) & stored;
    }
    logFormat("[upload] no token: status %d", answer->status);
    // Tells a refusal from a server in trouble: 400 is one, and so is 200 with an "error" text,
    // but 503 is not. Only a refusal costs the refresh token, so an outage doesn't force a new
    // login.
    const bool refused = answer->status / 100 == 4 || (answer->status < 500 && !error.empty());
    if (renews && refused) secrets::remove(refreshKey);
    if (!refused && !document.is_object()) return Failure{"Remote Upload error: the answer can't be read (status " + std::to_string(answer->status) + ")"};
    return Failure{"The login was refused" + (error.empty() ? " (status " + std::to_string(answer->status) + ")" : ": " + error)};
}

Result<std::string> P3dinService::uploadModel(const Scan& scan, const Job& job) {
    auto address = needed(AppSettings::p3dinAddress), upload = needed(AppSettings::p3dinUploadAddress), program = needed(AppSettings::programAddress);
    for (const auto* setting : {&address, &upload, &program}) if (!*setting) return *setting;
    const std::string access = accessToken();
    if (access.empty()) return Failure{"You are not logged in to P3din"};

    // Everything below reads the snapshot's files, so changes to the scan during the upload don't
    // mix into it.
    auto snapshot = ScanSnapshot::take(scan, ScanSnapshot::Models);
    if (!snapshot) return snapshot.failure();
    const Scan& still = snapshot->scan();
    // Must come before meshURL() is dereferenced, as it turns away a scan without a textured
    // model.
    if (auto textured = still.needTexture(); !textured) return textured.failure();
    const fs::path model = *still.meshURL(), texture = still.textureURL();
    // Opened once beforehand, so that an unreadable file gets its own message and not a failed
    // upload.
    if (!InputFile::open(model)) return Failure{"The model can't be read"};
    if (!InputFile::open(texture)) return Failure{"The model's texture can't be read"};

    const std::string name = scan.scanInfo && scan.scanInfo->title ? *scan.scanInfo->title : "Orvalis Model";
    const nlohmann::ordered_json about{{"name", name}, {"description", "Uploaded with " + *program}};
    // new_index 0 in the materials points to the part "new-tex-idx-0", so the two numbers belong
    // together.
    std::vector<net::FormPart> parts{
        {.name = "model_info", .text = about.dump(-1, ' ', false, json::error_handler_t::replace)},
        {.name = "materials", .text = R"([{"textures":{"diff":{"new_index":0}}}])"},
        {.name = "model", .file = model, .fileName = "model.obj", .type = "model/obj"},
        {.name = "new-tex-idx-0", .file = texture, .fileName = "texture.jpg", .type = "image/png"},  // the type that the service expects of any picture
    };
    // Has to live until ask() returns, because the snapshot part names a file inside it. The
    // picture is optional; the upload goes ahead without it.
    const TemporaryFolder folder;
    if (auto picture = makeSnapshot(still, folder.path())) parts.push_back({.name = "snapshot", .file = *picture, .fileName = "thumb.png", .type = "image/png"});

    int status = 0;
    auto answer = ask({.method = "POST", .address = AppSettings::p3dinUploadAddress.get(),
                       .headers = {"Authorization: Bearer " + access, "Accept: application/json"}, .form = std::move(parts), .silence = 240}, job, &status);
    // The service no longer accepts this token, though its ten hours may not be over. With it
    // gone, the next hasAccess() tries the refresh token.
    if (status == 401) secrets::remove(tokenKey);
    if (job.cancelled()) return Failure::cancelled();
    const std::string shortId = answer ? textAt(*answer, "/result/viewer_model/shortid") : "";
    const std::string said = answer ? saidBy(*answer) : answer.reason();
    // Comes before the general failures, because the word may stand in a failure's reason or in an
    // answer that was read well. An answer without shortid is a failure too, told in the service's
    // own words if it sent some.
    if (said.find("storage") != std::string::npos) return Failure{"You don't have enough storage"};
    if (!answer) return Failure{"Remote Upload error: " + said};
    if (shortId.empty()) return Failure{said.empty() ? "The answer names no address" : "Remote Upload error: " + said};
    return *address + "/" + net::encoded(shortId);
}
