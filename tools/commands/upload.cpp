/*
 * Uploads a scan to one of three services and prints the address that comes back. uploadScan
 * checks the options, upload picks the service, and needLogin first waits for a browser login
 * where the service requires one. The browser ends such a login by starting the separate command
 * login-answer, which hands its address over.
 */
#include "app/share/OrvalisServerService.h"
#include "app/share/P3dinService.h"
#include "app/share/SketchfabService.h"
#include "platform/net/WebLogin.h"
#include "platform/queues/MainQueue.h"
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include <nlohmann/json.hpp>

#include <cstdio>
#include <unistd.h>

namespace {
/// Waits for a login in the browser when the service knows nobody.
void needLogin(const LoginService& service, const Job& job) {
    // With access there is nothing to wait for; if the question itself fails, the command ends.
    if (orThrow(service.hasAccess())) return;
    const std::string title = service.title;
    // The function given to WebLogin below takes the page out of its result unchecked, so a
    // failure has to show up here.
    orThrow(service.loginPage(""));  // tells a missing setting
    std::string callback;
    std::fprintf(stderr, "Log in to %s in your browser…\n", title.c_str());
    // Declared apart from its assignment because the answer handler uses it to name the page. It
    // comes after callback, which the handler writes to, and so is destroyed before it.
    std::unique_ptr<net::WebLogin> login;
    login = orThrow(net::WebLogin::start([&](const std::string& state) { return *service.loginPage(state); }, [&](const Result<std::string>& answer) {
        // A failed answer leaves callback empty, so the wait goes on and the user can try again on
        // the named page.
        if (answer) callback = *answer;
        else std::fprintf(stderr, "%s; the page is %s\n", answer.reason().c_str(), login->page().c_str());
    }));
    // Works through the main queue while waiting, and ends with an answer or when the job is
    // cancelled. An empty callback afterwards therefore means cancelled.
    MainQueue::shared().runUntil([&] { return !callback.empty() || job.cancelled(); });
    if (callback.empty()) throw CommandError(Failure::cancelled().reason);
    if (!orThrow(service.logIn(callback))) std::fputs("There is no secret store here: this login holds until the upload ends\n", stderr);
}

// Any name but the first two ends up at the scan server, which relies on uploadScan having checked
// the name.
Result<std::string> upload(const std::shared_ptr<Scan>& scan, const Arguments& arguments, const Job& job) {
    const std::string service = arguments.text("to");
    if (service == "sketchfab") {
        needLogin(SketchfabService::login, job);
        return SketchfabService::uploadScan(*scan, arguments.has("public"), job);
    }
    if (service == "p3din") {
        needLogin(P3dinService::login, job);
        return P3dinService::uploadModel(*scan, job);
    }
    // Progress rewrites a terminal line, so it is left out when stderr goes to a file or JSON is
    // wanted.
    const bool only = arguments.has("images-only"), shows = isatty(STDERR_FILENO) && !wantsJson();
    // Sending only the images implies sending images, so --images-only sets both fields.
    auto address = OrvalisServerService::uploadScan(*scan, {.withImages = only || arguments.has("images"), .imagesOnly = only, .asCopy = arguments.has("copy")}, job,
                                                    [shows](const std::string& image) { if (shows) clearTerminalLine(), std::fprintf(stderr, "Uploading %s", image.c_str()); });
    if (shows) clearTerminalLine();
    return address;
}

void uploadScan(const Arguments& arguments) {
    const std::string service = arguments.text("to");
    // The checks come before the scan is opened, so a wrong combination fails without a login or
    // an upload.
    if (service != "sketchfab" && service != "p3din" && service != "scan-server") throw UsageError("--to is sketchfab, p3din or scan-server");
    for (const char* option : {"images", "images-only", "copy"})
        if (arguments.has(option) && service != "scan-server") throw UsageError("--" + std::string(option) + " is for the scan-server");
    if (arguments.has("public") && service != "sketchfab") throw UsageError("--public is for sketchfab");
    // Each option counts as 0 or 1, so --images with --copy adds up to 2 and is refused.
    if (arguments.has("images") + arguments.has("images-only") + arguments.has("copy") > 1) throw UsageError("Only one of --images, --images-only and --copy");
    const std::string address = orThrow(upload(openScan(arguments.words[0]), arguments, terminalJob("Uploading")));
    if (wantsJson()) printJson({{"service", service}, {"address", address}});
    else std::puts(address.c_str());
}

void loginAnswer(const Arguments& arguments) {
    orThrow(net::handOver(arguments.words[0]));
    if (wantsJson()) printJson({{"handedOver", true}});
}
}

extern const Command uploadCommand{
    "upload", "SCAN", "uploads a scan and prints the address of its page",
    {{"to", "SERVICE", "sketchfab, p3din or scan-server"},
     {"public", "", "for everybody to see; on Sketchfab it is a draft otherwise"},
     {"images", "", "every photograph too, to the scan server"},
     {"images-only", "", "only the photographs, of a scan that is on the scan server"},
     {"copy", "", "as a new scan, though it is on the scan server"}},
    uploadScan};

extern const Command loginAnswerCommand{"login-answer", "ADDRESS", "called by the browser at the end of a login", {}, loginAnswer};
