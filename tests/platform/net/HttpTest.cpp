#include "platform/net/Address.h"
#include "platform/net/Http.h"
#include "platform/queues/MainQueue.h"
#include "tests/support/StandIn.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sys/resource.h>
#include <thread>

using namespace net;
using nlohmann::json;

namespace {
class Http : public testing::Test {
protected:
    static StandIn& server() { return *server_; }
    // Runs once before the suite's first test, and its counterpart once after the last, so the
    // tests don't each pay for starting a server.
    static void SetUpTestSuite() { server_ = new StandIn; }
    static void TearDownTestSuite() { delete server_; }
    // Without this, a rule such as "silent" would spoil the tests that follow.
    void TearDown() override { server().rules(json::object()); }
    static std::string at(const std::string& path) { return server().address + path; }

private:
    static inline StandIn* server_ = nullptr;
};

TEST_F(Http, SendsFormsAndFilesByteForByte) {
    const TemporaryFolder folder;
    // The length is given because the string would otherwise end at the embedded zero byte. Nine
    // bytes include the literal's closing zero. Line ends and dashes are what multipart boundaries
    // are made of.
    const std::string bytes("a\r\n--b\0c", 9);
    ASSERT_TRUE(writeFile(folder.path() / "file", bytes));
    auto sent = send({.method = "POST", .address = at("/echo"), .headers = {"Accept: application/json"},
                      .form = {{.name = "text", .text = "ä\"b"}, {.name = "model", .file = folder.path() / "file", .fileName = "model.zip", .type = "application/zip"}}});
    ASSERT_TRUE(sent) << sent.reason();
    EXPECT_TRUE(sent->ok());
    const json parts = json::parse(sent->body);
    EXPECT_EQ(parts.at(0).at("text"), "ä\"b");
    EXPECT_FALSE(parts[0].contains("fileName") || parts[0].contains("type"));
    EXPECT_EQ(parts.at(1).at("fileName"), "model.zip");
    EXPECT_EQ(parts[1].at("type"), "application/zip");
    EXPECT_EQ(server().bytes(parts[1]), bytes);

    // Here the file is the whole body, not a part of a form.
    auto put = send({.method = "PUT", .address = at("/echo"), .file = folder.path() / "file"});
    ASSERT_TRUE(put) << put.reason();
    EXPECT_EQ(server().bytes(server().requests().back()), bytes);
}

TEST_F(Http, LargeFilesNeedNoMemory) {
    const TemporaryFolder folder;
    const auto file = folder.path() / "large";
    // The temporary stream closes at the end of the statement, so the byte is in the file before
    // it is stretched to 200 MB.
    std::ofstream(file).put('a');
    std::filesystem::resize_file(file, 200 << 20);
    rusage before{}, after{};
    getrusage(RUSAGE_SELF, &before);
    float fraction = 0;
    const Job job([&](float now) { fraction = now; });
    EXPECT_EQ(send({.method = "PUT", .address = at("/echo"), .file = file}, job)->body, std::to_string(200 << 20));
    EXPECT_TRUE(send({.method = "POST", .address = at("/echo"), .form = {{.name = "model", .file = file}}}, job)->ok());
    getrusage(RUSAGE_SELF, &after);
    // Linux gives the peak in kilobytes, so this allows 50 MB, a quarter of the file. Holding the
    // file in memory even once would go beyond it.
    EXPECT_LT(after.ru_maxrss - before.ru_maxrss, 50 << 10);
    EXPECT_GT(fraction, 0.9f);
}

TEST_F(Http, TellsWhatWentWrong) {
    struct Case { json rule; std::string reason; };
    for (const Case& one : {Case{{{"silent", true}}, "The server doesn't answer"},
                            Case{{{"breaks", 0}}, "The server can't be reached: "},
                            Case{{{"body", std::string(3000, 'x')}}, "The server's answer is too long"}}) {
        server().rules({{"POST /echo", one.rule}});
        // The record still holds earlier requests, so a second attempt shows only against the
        // count taken here.
        const size_t before = server().requests().size();
        // The silent case gets a short limit so that the test ends soon. The answer of 3000
        // characters exceeds the limit of 2000.
        auto sent = send({.method = "POST", .address = at("/echo?token=secret"), .text = "text", .silence = one.rule.contains("silent") ? 1 : 60, .largestAnswer = 2000});
        ASSERT_FALSE(sent) << one.rule;
        EXPECT_TRUE(sent.reason().starts_with(one.reason)) << sent.reason();
        // Reasons may be shown or logged, so the query with its token must not be in them.
        EXPECT_EQ(sent.reason().find("secret"), std::string::npos);
        EXPECT_LE(server().requests().size(), before + 1) << "sent twice";
    }
    EXPECT_EQ(send({.address = at("/nothing")})->status, 404);
    EXPECT_EQ(send({.address = at("/elsewhere")})->status, 302);  // isn't followed
    // Some of these merely look local: before an @ stands a user name, so the host is example.com,
    // and 127.0.0.1.example.com is an ordinary name that begins like a local address.
    for (const char* address : {"http://example.com/?token=secret", "file:///etc/passwd", "http://localhost@example.com", "http://127.0.0.1.example.com/", ""})
        EXPECT_FALSE(send({.address = address})) << address;
}

TEST_F(Http, CancelsAndReportsOnTheMainQueue) {
    server().rules({{"GET /echo", {{"silent", true}}}});
    const Job job;
    std::string outcome;
    send({.address = at("/echo")}, job, [&](const Result<Response>& result) {
        EXPECT_TRUE(MainQueue::isMainThread());
        outcome = result ? "answered" : result.reason();
    });
    // Gives the request time to get under way, so that cancel meets one that is waiting for its
    // answer.
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    job.cancel();
    // The result is delivered through the main queue, which this thread must run itself. Waiting
    // here also keeps outcome alive until the callback has written to it.
    MainQueue::shared().runUntil([&] { return !outcome.empty(); });
    EXPECT_EQ(outcome, "Cancelled");
}

TEST(Address, PartsAreEncodedAndDecoded) {
    // The ä is two bytes in UTF-8, and each is encoded by itself.
    EXPECT_EQ(encoded("a b/ä?"), "a%20b%2F%C3%A4%3F");
    const std::string callback = "orvalisapp://login?state=a%2Bb&token=first&token=second&empty#token=no";
    EXPECT_EQ(queryItem(callback, "state"), "a+b");
    EXPECT_EQ(queryItem(callback, "token"), "first");
    // A name without a value gives an empty string, which differs from the nullopt of a name that
    // isn't there. Names must match whole, so "tok" doesn't find "token".
    EXPECT_EQ(queryItem(callback, "empty"), "");
    EXPECT_EQ(queryItem(callback, "tok"), std::nullopt);
    EXPECT_EQ(queryItem("orvalisapp://login", "token"), std::nullopt);
    EXPECT_TRUE(isWebAddress("https://example.com/a?b"));
    for (const char* address : {"javascript:alert(1)", "file:///etc/passwd", "example.com", "https://", "https://a b"}) EXPECT_FALSE(isWebAddress(address)) << address;
}
}
