#include "tests/app/ScanFolders.h"
#include "tests/app/Screens.h"
#include "tests/support/StandIn.h"

#include "app/storage/AppSettings.h"
#include "app/survey/SurveyHelper.h"
#include "app/survey/SurveyView.h"
#include "app/viewer/MeshViewController.h"
#include "core/base/Log.h"
#include "platform/preferences/Folders.h"

#include <QtTest>
#include <netinet/in.h>
#include <sys/socket.h>

namespace fs = std::filesystem;
using nlohmann::json;

namespace {
/// The same survey in a new form: nobody's answers are in it.
std::shared_ptr<Survey> freshSurvey() {
    // Going through JSON builds new question objects, so a test can change its survey without
    // touching the one defaultSurvey() gave.
    json stored = toJson(*defaultSurvey());
    auto clear = [](json& choices) { for (json& choice : choices) choice["selected"] = false, choice.erase("customTextEntry"); };
    for (json& item : stored["questions"]) {
        // Questions come in two shapes: some have their choices directly, others have rows under
        // "questions" with choices for each row.
        if (item["question"].contains("choices")) clear(item["question"]["choices"]);
        if (item["question"].contains("questions")) for (json& row : item["question"]["questions"]) clear(row["choices"]);
    }
    return *surveyFromJson(stored);
}

TEST(Survey, ComesBackFromJsonAsItWas) {
    auto survey = freshSurvey();
    // Text outside ASCII and an angle bracket must both survive the way through JSON.
    std::dynamic_pointer_cast<MultipleChoiceQuestion>(survey->questions[0])->choices[4]->customTextEntry = "Käse <b>";
    survey->metadata = std::map<std::string, std::string>{{"build", "1"}};
    json stored = toJson(*survey);
    EXPECT_EQ(stored["questions"].size(), 18u);
    EXPECT_EQ(stored["questions"][3]["question"]["questions"][0]["tag"], "Floorplans-Blueprints");
    auto again = SurveyHelper::decodeSurvey(SurveyHelper::encodeSurvey(*survey));
    ASSERT_TRUE(again);
    // The decoded survey is expected to come back without its metadata, so that goes before the
    // two are compared.
    stored.erase("metadata");
    EXPECT_EQ(toJson(*again), stored);
}

TEST(Survey, RefusesWhatIsntOne) {
    setLogSink([](std::string_view) {});
    const json whole = toJson(*freshSurvey());
    // Pairs of a JSON pointer and the value to put there. They cover wrong types, such as a string
    // or a fraction for a type number, as well as a malformed id and an incomplete nested
    // question.
    const std::pair<const char*, json> changes[] = {
        {"/version", nullptr}, {"/questions", json::object()}, {"/questions/0/type", 5}, {"/questions/0/type", "0"}, {"/questions/0/type", 1.5},
        {"/questions/0/question/uuid", "x"}, {"/questions/0/question/required", 0}, {"/questions/0/question/choices/0/selected", nullptr},
        {"/questions/6/question/visibilityLogic/type", 2}, {"/questions/2/question/questions/0", {{"type", 0}, {"question", {}}}}, {"/questions/9/question", 7},
    };
    for (const auto& [where, value] : changes) {
        // Starts from the whole survey again, so one change at a time is responsible for the
        // refusal.
        json changed = whole;
        changed[json::json_pointer(where)] = value;
        EXPECT_FALSE(SurveyHelper::decodeSurvey(changed.dump())) << where;
    }
    for (const char* text : {"", "hello", "[]", "{\"questions\": []}"}) EXPECT_FALSE(SurveyHelper::decodeSurvey(text)) << text;
    setLogSink([](std::string_view) {});
}

// Keeps the survey and the delegate as shared pointers, so a test can still read the answers and
// the counts after the screen has gone.
class SurveyTest : public Screens {
protected:
    struct Outcome : SurveyViewDelegate {
        int completed = 0, declined = 0, reminded = 0;
        void surveyCompleted() override { ++completed; }
        void surveyDeclined() override { ++declined; }
        void surveyRemindLater() override { ++reminded; }
    };
    std::shared_ptr<Outcome> outcome = std::make_shared<Outcome>();
    std::shared_ptr<Survey> survey = freshSurvey();

    void SetUp() override {
        Screens::SetUp();
        setLogSink([](std::string_view) {});
        fs::remove_all(dataFolder() / "surveys");
    }
    void TearDown() override {
        for (const char* key : {"remoteConfigAddress", "surveyDatabaseAddress"}) Preferences::standard().overrideForThisRun(key, std::string());
        Screens::TearDown();
    }
    void useServer(const StandIn& server) {
        // Cuts at the first '=', so a value may contain more of them: "a=b=c" sets "a" to "b=c".
        for (const std::string& setting : server.settings)
            Preferences::standard().overrideForThisRun(setting.substr(0, setting.find('=')), setting.substr(setting.find('=') + 1));
    }
    void open() {
        Shell::get().present(new SurveyView(survey, outcome), Layer::FullScreen);
        settle();
        // The survey opens on an introduction; the questions begin after this click.
        click("take");
        settle();
    }
    // Clicks through without answering and returns the numbers of the questions met. The end is
    // the first page without a header. The limit of 20 lies above the 18 questions, so a page that
    // doesn't move on ends the loop instead of hanging the test.
    std::vector<int> pagesToTheEnd() {
        std::vector<int> pages;
        while (has("header") && pages.size() < 20) {
            // The header reads "Question 7 / 18"; section 1 between the spaces is "7".
            pages.push_back(text("header").section(' ', 1, 1).toInt());
            click("next");
            settle();
        }
        return pages;
    }
    // Picks the PUT requests, by which answers are delivered, and leaves out others such as the
    // GET of the configuration.
    static std::vector<json> stored(const StandIn& server) {
        std::vector<json> records;
        for (const json& request : server.requests()) if (request["method"] == "PUT") records.push_back(request);
        return records;
    }
};

TEST_F(SurveyTest, AsksWhatTheAnswersLeadTo) {
    open();
    // Questions 7, 9, 10, 12 and 14 to 18 depend on earlier answers, so without any they are
    // passed over.
    EXPECT_EQ(pagesToTheEnd(), (std::vector{1, 2, 3, 4, 5, 6, 8, 11, 13}));
    click("retake");
    settle();
    click("choice-0");                                    // at work
    click("choice-4");
    settle();
    click("custom-4");
    type("Ships");
    // Five steps lead from question 1 to question 6.
    for (int page = 1; page < 6; ++page) click("next"), settle();
    click("answer-0");                                    // goes on by itself, once
    settle();
    EXPECT_EQ(text("header"), "Question 7 / 18");
    click("cell-0-2");
    std::vector<int> seen;
    for (int page = 7; page <= 18; ++page) {
        seen.push_back(text("header").section(' ', 1, 1).toInt());
        // A question with single answers moves on once one is clicked, so clicking "next" as well
        // would be a step too many. The others need "next".
        click(has("answer-0") ? "answer-0" : "next");
        settle();
    }
    EXPECT_EQ(seen, (std::vector{7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18}));
    EXPECT_TRUE(has("submit"));
    const json answers = toJson(*survey)["questions"];
    EXPECT_EQ(answers[0]["question"]["choices"][4]["customTextEntry"], "Ships");
    // The cell clicked on question 7 was row 0, column 2; the arrays count from zero, so that is
    // question 6, row 0, choice 2.
    EXPECT_EQ(answers[6]["question"]["questions"][0]["choices"][2]["selected"], true);
}

TEST_F(SurveyTest, AnAnswerFollowedByNextSkipsNothing) {
    SurveyView screen(survey);
    for (int page = 1; page < 6; ++page) screen.nextQuestion();
    // An answer moves on by itself after a moment. Answering twice and then pressing next at once
    // must still add up to one passage, not several.
    screen.choose(1);
    screen.choose(1);
    screen.nextQuestion();
    // Gives a step that is still pending time to run; it would carry the screen beyond question 8.
    QTest::qWait(50);
    EXPECT_EQ(screen.header(), "Question 8 / 18");
}

TEST_F(SurveyTest, AnswersArriveOnceWhateverTheServerDoes) {
    StandIn server;
    useServer(server);
    open();
    pagesToTheEnd();
    click("submit");
    // The second click comes while the first delivery may still be under way, and must not start
    // another.
    click("submit");
    waitFor([&] { return outcome->completed == 1; });
    click("submit");   // the screen is still fading
    QTest::qWait(100);
    ASSERT_EQ(stored(server).size(), 1u);
    const json record = json::parse(server.bytes(stored(server)[0]));
    EXPECT_EQ(record["response"]["version"], "001");
    EXPECT_EQ(record["response"]["metadata"].size(), 2u);
    EXPECT_EQ(record["createdAt"].get<std::string>().size(), 20u);
    // Delivered answers are not kept on disk.
    EXPECT_TRUE(fs::is_empty(dataFolder() / "surveys"));

    // An address that refuses: thanks all the same, and the answers wait for the next start.
    const std::string database = AppSettings::surveyDatabaseAddress.get();
    Preferences::standard().overrideForThisRun("surveyDatabaseAddress", server.address + "/nobody");
    Shell::get().reset();
    open();
    pagesToTheEnd();
    click("submit");
    waitFor([&] { return outcome->completed == 2; });
    // The folder was empty a moment ago, so its first entry is the file of the answers just
    // refused.
    const fs::path kept = fs::directory_iterator(dataFolder() / "surveys")->path();
    // The answers are personal, so the folder is open to its owner alone.
    EXPECT_EQ(fs::status(kept.parent_path()).permissions(), fs::perms::owner_all);
    Preferences::standard().overrideForThisRun("surveyDatabaseAddress", database);
    SurveyHelper::sendKeptSurveys();
    waitFor([&] { return !fs::exists(kept); });
    // The record is named after the kept file, so sending the same file again would address the
    // same record, not a second one.
    EXPECT_EQ(stored(server).back()["path"], "/database/surveys/" + kept.filename().string());
}

TEST_F(SurveyTest, WhoLeavesWhileTheServerIsSilentHasAnswered) {
    // A listening socket that nobody accepts from: the system completes the connection by itself,
    // but no reply ever comes.
    const int silent = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    // The port is left at zero, which lets the system pick a free one.
    address.sin_family = AF_INET, address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    ASSERT_EQ(bind(silent, reinterpret_cast<sockaddr*>(&address), size) | listen(silent, 1) | getsockname(silent, reinterpret_cast<sockaddr*>(&address), &size), 0);
    Preferences::standard().overrideForThisRun("surveyDatabaseAddress", "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port)));
    open();
    pagesToTheEnd();
    click("submit");
    // Leaving after "submit" counts as completed, not as a wish to be reminded, even though no
    // reply has come.
    press(Qt::Key_Escape);
    close(silent);
    QTest::qWait(100);
    EXPECT_EQ(outcome->completed, 1);
    EXPECT_EQ(outcome->reminded, 0);
    EXPECT_FALSE(fs::is_empty(dataFolder() / "surveys"));
}

TEST_F(SurveyTest, AnswersToTheKeyboard) {
    Shell::get().present(new SurveyView(survey, outcome), Layer::FullScreen);
    settle();
    for (const Qt::Key key : {Qt::Key_Tab, Qt::Key_Tab, Qt::Key_Return}) press(key);   // past "Remind Me"
    settle();
    // Tab moves to a choice, and both Return and Space select it. The first question allows
    // several answers, so the first choice stays selected when the second is added.
    for (const Qt::Key key : {Qt::Key_Tab, Qt::Key_Return, Qt::Key_Tab, Qt::Key_Space}) press(key);
    const json choices = toJson(*survey)["questions"][0]["question"]["choices"];
    EXPECT_EQ(choices[0]["selected"], true);
    EXPECT_EQ(choices[1]["selected"], true);
}

TEST_F(SurveyTest, ComesWhenItIsDue) {
    StandIn server;
    useServer(server);
    clearDocuments();
    auto scan = saveRoomScan("Room");
    // Values stored by earlier runs would shift the counting below.
    for (const char* key : {"survey_version_current", "survey_version_completed_or_declined", "survey_view_count_until_show", "survey_remind_last_enabled"})
        Preferences::standard().remove(key);
    int version = 4, minutes = 20;
    /// Opens the viewer once more and tells whether the survey came.
    auto asked = [&] {
        ++minutes;   // shows whose answer was heard
        server.rules({{"GET /configuration", {{"body", {{"survey_enabled", true}, {"survey_version_current", version}, {"survey_count_until_show_default", 2},
                                                         {"survey_remind_last_minute_difference", minutes}}}}}});
        Shell::get().reset();
        Shell::get().push(new MeshViewController(scan));
        if (version > AppSettings::surveyVersionCompletedOrDeclined.get())
            waitFor([&] { return AppSettings::surveyRemindLastMinutesDifference.get() == minutes; });
        else QTest::qWait(300);   // after a refusal nothing is kept of it
        settle();
        return has("take");
    };
    // The configured count is 2, so the first opening stays quiet and the second brings the
    // survey.
    EXPECT_FALSE(asked());
    ASSERT_TRUE(asked());
    press(Qt::Key_Escape);                                // later
    settle();
    EXPECT_FALSE(has("take"));
    // "Later" was chosen a moment ago and the configured pause is now 23 minutes, so it is too
    // soon.
    EXPECT_FALSE(asked());
    // This opening is the fourth, with a pause of 24 minutes; 48 minutes ago is well past that.
    AppSettings::surveyRemindLastDate.set(std::chrono::system_clock::now() - std::chrono::minutes(48));
    ASSERT_TRUE(asked());
    click("decline");
    for (int opening = 0; opening < 3; ++opening) EXPECT_FALSE(asked());
    // A refusal holds for its version. With a newer one the count starts again: quiet at the first
    // opening, shown at the second.
    version = 5;
    EXPECT_FALSE(asked());
    EXPECT_TRUE(asked());
}
}
