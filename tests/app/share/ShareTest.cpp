#include "tests/app/ScanFolders.h"
#include "tests/app/Screens.h"
#include "tests/support/StandIn.h"

#include "app/share/ExportViewController.h"
#include "app/share/OrvalisServerService.h"
#include "app/share/P3dinService.h"
#include "app/share/ShareFiles.h"
#include "app/share/SketchfabService.h"
#include "app/storage/AppSettings.h"
#include "core/base/Log.h"
#include "platform/net/WebLogin.h"
#include "platform/secrets/Secrets.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>
#include <QtTest>

#include <mutex>

namespace fs = std::filesystem;
using nlohmann::json;

namespace {
/// The real screens against the stand-in, with a script as the user's browser.
class ShareTest : public Screens {
protected:
    void SetUp() override {
        Screens::SetUp();
        clearDocuments();
        // A setting is split at its first equals sign, so the value may contain more of them:
        // "a=b=c" sets a to "b=c".
        for (const std::string& setting : server.settings)
            Preferences::standard().overrideForThisRun(setting.substr(0, setting.find('=')), setting.substr(setting.find('=') + 1));
        StandIn::playBrowser();
        // A token left by an earlier test would skip the login that some tests wait for.
        for (const char* key : {"SF_TOKEN", "SF_TOKEN_DATE", "P3DIN_TOKEN", "P3DIN_TOKEN_DATE", "P3DIN_REFRESH_TOKEN"}) secrets::remove(key);
        log.clear();
        // Lines may come from several threads, hence the lock. The sink refers to this object and
        // has to be replaced before the object goes.
        setLogSink([this](std::string_view line) {
            const std::lock_guard lock(mutex);
            log.append(line) += '\n';
        });
        // The quotation marks in the title put the escaping in JSON and the making of file names
        // to the test.
        scan = saveRoomScan("Chair \"A\"");
        // The smallest textured model: one triangle, whose material names the picture written
        // below. The three files belong together, and uploads are compared with them byte by byte.
        ASSERT_TRUE(writeFile(scan->url / "textured_output.obj", "mtllib textured_output.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nvt 0 0\nvt 1 0\nvt 0 1\nusemtl a\nf 1/1 2/2 3/3\n"));
        ASSERT_TRUE(writeFile(scan->url / "textured_output.mtl", "newmtl a\nmap_Kd textured_output.jpg\n"));
        ASSERT_TRUE(writeJpeg(scan->url / "textured_output.jpg", Pixels8(16, 16, 3)));
    }
    // The sink is detached first, so that nothing is appended while the log is searched. The
    // search runs after each test, which makes a logged token fail whichever test caused it.
    void TearDown() override {
        setLogSink([](std::string_view) {});
        for (const char* secret : {"token-", "refresh-", "code-1", "signature"}) EXPECT_EQ(log.find(secret), std::string::npos) << log;
        Screens::TearDown();
    }

    void open() {
        Shell::get().present(new ExportViewController(scan));
        settle();
    }
    /// Waits for an alert of that title and clicks one of its buttons.
    void answer(const QString& title, const QString& button) {
        // The title is compared as well, so an alert still open from an earlier step doesn't end
        // the wait.
        waitFor([&] { return has("alert-title") && text("alert-title") == title; });
        settle();
        click("alert-" + button);
    }
    // Runs through all requests, so the latest one with that path wins. The result is null if
    // there was none, which tests also use to wait for a request.
    json last(const std::string& path) const {
        json found;
        for (const json& request : server.requests()) if (request["path"] == path) found = request;
        return found;
    }
    // Gives the first part of that name, or null if the request has parts but none called so.
    static json part(const json& request, const std::string& name) {
        for (const json& one : request.at("parts")) if (one["name"] == name) return one;
        return {};
    }

    const StandIn server;
    std::shared_ptr<Scan> scan;
    std::mutex mutex;
    std::string log;
};
}

TEST_F(ShareTest, SketchfabFromLoginToPage) {
    open();
    window().click("export-Sketchfab");
    window().click("export-Sketchfab");   // an impatient hand
    waitFor([] { return has("login"); });
    settle();
    // The export screen and one login on top of it. A second login from the second click would
    // make it 3.
    EXPECT_EQ(Shell::get().front()->depth(), 2);
    EXPECT_FALSE(net::handOver("orvalisapp://sketchfab?token=token-foreign&state=other"));  // while none waits
    click("login");
    answer("Upload Model", "Publish as Draft");
    answer("Model Uploaded", "OK");
    // The blank in the model's identifier has to arrive encoded: "%201" is a space followed by 1.
    EXPECT_EQ(QGuiApplication::clipboard()->text().toStdString(), server.address + "/sketchfab/3d-models/model-model%201");

    const json upload = last("/sketchfab-api/v3/models");
    EXPECT_EQ(part(upload, "isPublished")["text"], "false");
    EXPECT_EQ(part(upload, "name")["text"], "Chair \"A\"");
    EXPECT_EQ(part(upload, "options")["text"], R"({"shading" : "shadeless"})");
    const TemporaryFolder unpacked;
    // Unpacks with a different program than the one that packed, so that an archive only its
    // writer can read doesn't pass.
    const std::string unpack = "python3 -m zipfile -e " + (server.folder() / part(upload, "modelFile")["file"].get<std::string>()).string() + " " + unpacked.path().string();
    ASSERT_EQ(std::system(unpack.c_str()), 0);
    for (const char* name : {"textured_output.obj", "textured_output.jpg", "textured_output.mtl"})
        EXPECT_EQ(readFile(unpacked.path() / name).value(), readFile(scan->url / name).value());

    // Now that somebody is logged in, the row has a way out.
    waitFor([] { return has("options-Sketchfab"); });
    click("options-Sketchfab");
    answer("Sketchfab Options", "Log Out");
    waitFor([] { return !has("options-Sketchfab"); });
    EXPECT_EQ(SketchfabService::token(), "");
}

TEST_F(ShareTest, ForeignAnswerLetsNobodyIn) {
    open();
    click("export-Sketchfab");
    waitFor([] { return has("login"); });
    // The login page now leads nowhere: the browser fetches it but brings no answer back, so the
    // login keeps waiting.
    server.rules({{"GET /sketchfab/oauth2/authorize/", {{"body", "<p>The user gives up</p>"}}}});
    click("login");
    // Only after this request is a login under way. The foreign answer below is thus turned down
    // for its state, and not because none is waiting.
    waitFor([&] { return !last("/sketchfab/oauth2/authorize/").is_null(); });
    EXPECT_FALSE(net::handOver("orvalisapp://sketchfab?token=token-foreign&state=other"));
    answer("Error", "OK");
    EXPECT_EQ(SketchfabService::token(), "");
    server.rules(json::object());
    click("login");  // again
    // Cancelling the upload doesn't undo the login.
    answer("Upload Model", "Cancel");
    EXPECT_NE(SketchfabService::token(), "");
}

TEST_F(ShareTest, RevokedAccessLeadsBackToTheLogin) {
    secrets::write("P3DIN_REFRESH_TOKEN", "revoked");
    open();
    window().click("export-P3din");
    waitFor([] { return has("login"); });
    EXPECT_EQ(secrets::read("P3DIN_REFRESH_TOKEN"), std::nullopt);
    click("login");
    answer("Model Uploaded", "OK");
    EXPECT_EQ(QGuiApplication::clipboard()->text().toStdString(), server.address + "/p3din/m1");
    const json upload = last("/p3din-upload");
    // The quotation marks of the title must be escaped, or the text would end early and the JSON
    // couldn't be read.
    EXPECT_EQ(part(upload, "model_info")["text"], R"({"name":"Chair \"A\"","description":"Uploaded with )" + server.address + R"(/program"})");
    EXPECT_EQ(server.bytes(part(upload, "model")), readFile(scan->url / "textured_output.obj").value());
    EXPECT_EQ(server.bytes(part(upload, "new-tex-idx-0")), readFile(scan->url / "textured_output.jpg").value());
    EXPECT_TRUE(server.bytes(part(upload, "snapshot")).starts_with("\x89PNG"));

    // A server in trouble is no reason to log in anew.
    secrets::remove("P3DIN_TOKEN");
    // With the access token gone, the upload has to ask for a new one, and this request fails with
    // 503. That says nothing about the refresh token, which therefore has to stay.
    server.rules({{"POST /p3din/o/token/", {{"status", 503}, {"body", "busy"}}}});
    window().click("export-P3din");
    answer("Alert", "OK");
    EXPECT_FALSE(has("login"));
    EXPECT_NE(secrets::read("P3DIN_REFRESH_TOKEN"), std::nullopt);
}

TEST_F(ShareTest, UploadGoesOnBehindAHiddenPanel) {
    SketchfabService::saveToken("token-1");
    server.rules({{"POST /sketchfab-api/v3/models", {{"held", true}}}});
    open();
    window().click("export-Sketchfab");
    answer("Upload Model", "Publish as Public");
    waitFor([] { return text("hud-detail") == "Waiting for Sketchfab"; });
    // Hides the panel only. The upload goes on, so quitting isn't allowed yet, and asking for it
    // brings up the alert answered below.
    click("hud-cancel");
    EXPECT_FALSE(has("hud"));
    EXPECT_FALSE(Shell::get().mayQuit());
    press(Qt::Key_Return);   // ends nothing
    answer("Upload Running", "Keep Uploading");
    // The screen that began the upload is closed before the answer comes; the result still has to
    // be reported.
    click("close");
    server.rules(json::object());
    answer("Model Uploaded", "OK");
    EXPECT_TRUE(Shell::get().mayQuit());
    EXPECT_EQ(part(last("/sketchfab-api/v3/models"), "isPublished")["text"], "true");
}

TEST_F(ShareTest, RefusalsAreNoSuccess) {
    SketchfabService::saveToken("token-1");
    secrets::write("P3DIN_TOKEN", "token-1"), secrets::write("P3DIN_TOKEN_DATE", secondsNow());
    // Each answer is half right: the first has the body of a success with status 401, the second
    // has status 200 with a body that isn't JSON. Neither may count as an upload.
    server.rules({{"POST /sketchfab-api/v3/models", {{"status", 401}, {"body", {{"uid", "a"}, {"uri", "b"}}}}},
                  {"POST /p3din-upload", {{"status", 200}, {"body", "<html>"}}}});
    EXPECT_FALSE(SketchfabService::uploadScan(*scan, false, {}));
    EXPECT_EQ(SketchfabService::token(), "");  // refused
    // The refused token has been dropped, so this call has to fail before it sends anything, and
    // the count of requests stays at 1.
    EXPECT_FALSE(SketchfabService::uploadScan(*scan, false, {}));
    EXPECT_EQ(server.requests().size(), 1u) << "sent without a token";
    auto nonsense = P3dinService::uploadModel(*scan, {});
    ASSERT_FALSE(nonsense);
    EXPECT_EQ(nonsense.reason(), "Remote Upload error: The server's answer can't be read");
    // Status, key and text of the server's answer, then the message expected from it. Line break
    // and control character must not reach the message: "monthly\nupload limit\a" becomes "monthly
    // upload limit". The second row is a refusal in spite of its status 200, and has a wording of
    // its own.
    struct { int status; const char *key, *said, *told; } const answers[] = {
        {402, "detail", "You have reached your monthly\nupload limit\a",
         "Remote Upload error: The server refused with status 402: You have reached your monthly upload limit"},
        {200, "error", "Not enough storage left", "You don't have enough storage"}};
    for (const auto& answer : answers) {
        server.rules({{"POST /p3din-upload", {{"status", answer.status}, {"body", {{answer.key, answer.said}}}}}});
        EXPECT_EQ(P3dinService::uploadModel(*scan, {}).reason(), answer.told);
    }
    // The server's words are for the user only and stay out of the log.
    EXPECT_EQ(log.find("monthly"), std::string::npos) << log;
    fs::remove(scan->url / "textured_output.jpg");
    EXPECT_EQ(P3dinService::uploadModel(*scan, {}).reason(), "Model has not been textured yet");
    // The picture is still missing, yet the reason is now the setting, so the address is looked at
    // before the scan's files.
    Preferences::standard().overrideForThisRun("p3dinUploadAddress", std::string());
    EXPECT_EQ(P3dinService::uploadModel(*scan, {}).reason(), "The setting \"p3dinUploadAddress\" is empty");
}

TEST_F(ShareTest, AScanKeepsItsPageOnTheServerAndItsCopyGetsAnother) {
    const std::string id = "3F2504E0-4F89-41D3-9A0C-0305E82C3301";   // some records have capitals
    scan->scanInfo->uuid = id;
    // An upload has to work without a title too.
    scan->scanInfo->title.reset();
    ASSERT_TRUE(scan->saveScanInfo());
    const auto copy = Scan::init(scan->duplicate().value());
    // The copy was made from a record that already had the identifier, so it must be given its
    // own; otherwise both would share one page.
    EXPECT_EQ(OrvalisServerService::uploadScan(*copy, {}, {}).value().find(id), id.npos);
    EXPECT_EQ(OrvalisServerService::uploadScan(*Scan::init(scan->url), {}, {}).value(), server.address + "/scans/scan/" + id);
}

TEST_F(ShareTest, ScanServerGetsTheWholeScan) {
    const size_t images = scan->numFrameImages();
    ASSERT_GT(images, 1u);
    // The identifier becomes part of the upload paths, so one that isn't in the usual form has to
    // be replaced before anything is sent.
    scan->scanInfo->uuid = "../../elsewhere";  // from a foreign record
    QStringList said;
    auto address = OrvalisServerService::uploadScan(*scan, {.withImages = true}, {}, [&](const std::string& text) { said << QString::fromStdString(text); });
    ASSERT_TRUE(address) << address.reason();
    // Loaded anew, which shows that the replacement was saved with the scan. Its 36 characters are
    // 32 hexadecimal digits and 4 hyphens.
    const std::string id = OrvalisServerService::identifier(*Scan::init(scan->url));
    EXPECT_EQ(id.size(), 36u);
    EXPECT_EQ(id.find_first_not_of("0123456789abcdef-"), id.npos) << id;
    EXPECT_EQ(*address, server.address + "/scans/scan/" + id);

    auto requests = server.requests();
    const json record = json::parse(server.bytes(requests.at(0)));
    EXPECT_EQ(record.at("id"), id);
    EXPECT_EQ(record.at("title"), "Chair \"A\"");
    EXPECT_EQ(record.at("unit_format"), 1);
    // Position of the next expected request. The record comes first, then the three model files, a
    // measurement if the scan has a box, the thumbnail and finally the images. Without a box the
    // thumbnail is at 4, and with 3 images there are 4 + 1 + 3 = 8 requests.
    size_t next = 1;
    for (const char* name : {"textured_output.obj", "textured_output.jpg", "textured_output.mtl"}) {
        EXPECT_EQ(requests.at(next)["path"], "/storage/" + id + "/" + name);
        EXPECT_EQ(server.bytes(requests[next++]), readFile(scan->url / name).value());
    }
    if (scan->scanInfo->userOBB) {
        EXPECT_EQ(json::parse(server.bytes(requests.at(next++))).at("measurement_type"), "BOUNDINGBOX");
    }
    EXPECT_EQ(requests.at(next)["parts"][0]["fileName"], "image_thumb.jpg");
    EXPECT_EQ(requests.size(), next + 1 + images);
    EXPECT_EQ(server.bytes(requests.back()["parts"][0]), readFile(scan->frameImageURLs().back()).value());
    // The first three messages joined: with 3 images they are image:0/3, image:0/3 and image:1/3.
    EXPECT_EQ(said[0] + said[1] + said[2], QString("image:0/%1image:0/%1image:1/%1").arg(images));

    // Again: the same identifier, without images only the thumbnail.
    const size_t before = requests.size();
    ASSERT_TRUE(OrvalisServerService::uploadScan(*scan, {}, {}));
    requests = server.requests();
    EXPECT_EQ(json::parse(server.bytes(requests.at(before))).at("id"), id);
    EXPECT_EQ(requests.size(), before + next + 1);

    // The 403 applies once, so the first upload ends at the record and the second gets past it to
    // the picture. There even 204, a success in HTTP, doesn't count as a file taken.
    server.rules({{"PUT /storage/" + id + "/textured_output.jpg", {{"status", 204}}},
                  {"PUT /scans/api/scan", {{"status", 403}, {"times", 1}, {"body", {{"message", "No more scans"}}}}}});
    EXPECT_EQ(OrvalisServerService::uploadScan(*scan, {}, {}).reason(),
              "Remote Upload error: The server refused with status 403: No more scans");
    EXPECT_EQ(OrvalisServerService::uploadScan(*scan, {}, {}).reason(), "Remote Upload error: The server didn't take a file");
}

TEST_F(ShareTest, SavesFilesAndHandsThemOn) {
    const TemporaryFolder out;
    open();
    click("input-Save To");
    // Selects the folder already in the field, so that typing replaces it.
    press(Qt::Key_A, Qt::ControlModifier);
    type(QString::fromStdString(out.path().string()));
    click("export-iMessage / USDZ");
    answer("Saved", "Copy");
    const auto urls = QGuiApplication::clipboard()->mimeData()->urls();
    ASSERT_EQ(urls.size(), 1);
    EXPECT_TRUE(fs::exists(urls[0].toLocalFile().toStdString()));
    // From the title Chair "A" the marks are dropped and the blank becomes an underscore.
    EXPECT_EQ(urls[0].fileName(), "Chair_A.usdz");

    click("export-Point Cloud");
    click("export-LAS Geo-Referenced");
    answer("GPS Required", "OK");
    click("export-PLY");
    answer("Saved", "OK");
    // The USDZ and the PLY file; the export refused for want of GPS leaves nothing behind.
    EXPECT_EQ(std::distance(fs::directory_iterator(out.path()), {}), 2);
}

TEST_F(ShareTest, ATitleAddsNoReceiverToAMail) {
    const TemporaryFolder out;
    const fs::path mailer = out.path() / "xdg-email", mailed = out.path() / "xdg-email.got";
    // Takes the place of the mail program and notes its arguments. They are written under another
    // name and then renamed, so the wait below can't find a half-written file.
    ASSERT_TRUE(writeFile(mailer, "#!/bin/sh\necho \"$@\" >> \"$0.new\"; mv \"$0.new\" \"$0.got\"\n"));
    fs::permissions(mailer, fs::perms::owner_all);
    const QByteArray path = qgetenv("PATH");
    // Made before PATH and export folder change, since it remembers both. It puts them back
    // however the test ends, also after a failed ASSERT.
    const auto restore = qScopeGuard([&, folder = exportFolder()] { qputenv("PATH", path), setExportFolder(folder); });
    // The folder goes in front, so that the script is found first, while the shell tools it needs
    // are still found behind it.
    qputenv("PATH", out.path().c_str() + (":" + path));
    setExportFolder(out.path().c_str());

    // Passed on as it is, this title would close the quoted text and add a receiver. The mail has
    // to be refused before the mail program runs.
    scan->scanInfo->title = "Chair',bcc='x@example.org',body='";
    exportAndShare(scan, ExportType::USDZ, {}, "");
    answer("Saved", "E-Mail");
    answer("Alert", "OK");
    EXPECT_FALSE(fs::exists(mailed));
    // An apostrophe alone is an ordinary title: it must go through and stay in the file name.
    scan->scanInfo->title = "Bob's";
    exportAndShare(scan, ExportType::USDZ, {}, "");
    answer("Saved", "E-Mail");
    waitFor([&] { return fs::exists(mailed); });
    EXPECT_TRUE(readFile(mailed)->ends_with("/Bob's.usdz\n"));
}
