#include "app/survey/SurveyInvitation.h"

#include "app/shell/Events.h"
#include "app/shell/Shell.h"
#include "app/storage/AppSettings.h"
#include "app/survey/SurveyHelper.h"
#include "app/survey/SurveyView.h"
#include "core/base/Json.h"
#include "core/base/Log.h"
#include "platform/net/Address.h"
#include "platform/net/Http.h"

using nlohmann::json;

namespace {
void remindLater() {
    AppSettings::surveyRemindLastDate.set(std::chrono::system_clock::now());
    AppSettings::surveyRemindLastEnabled.set(true);
}

void done() {
    AppSettings::surveyVersionCompletedOrDeclined.set(AppSettings::surveyVersionCurrent.get());
    AppSettings::resetSurveyViewCount();
}

/// Remembers the outcome and closes the screen.
class Invitation : public SurveyViewDelegate {
public:
    QPointer<Screen> screen;
    void surveyCompleted() override { logEvent("survey_completed"), done(), close(); }
    void surveyDeclined() override { done(), close(); }
    void surveyRemindLater() override { remindLater(), close(); }

private:
    void close() const { if (screen) Shell::get().dismiss(screen->layer()); }
};

int64_t number(const json& configuration, const char* key) {
    const json* value = jsonMember(configuration, key);
    return value ? jsonInteger(*value).value_or(0) : 0;
}

/// Whether the user is to be asked now, by the configuration and what was said before. Counts this opening.
bool isDue(const json& configuration) {
    const json* enabled = jsonMember(configuration, "survey_enabled");
    const int64_t version = number(configuration, "survey_version_current");
    if (!enabled || *enabled != true || version <= AppSettings::surveyVersionCompletedOrDeclined.get()) return false;
    AppSettings::surveyViewCountUntilShowDefault.set(number(configuration, "survey_count_until_show_default"));
    if (jsonMember(configuration, "survey_remind_last_minute_difference"))
        AppSettings::surveyRemindLastMinutesDifference.set(number(configuration, "survey_remind_last_minute_difference"));
    if (version != AppSettings::surveyVersionCurrent.get()) {
        AppSettings::surveyVersionCurrent.set(version);
        AppSettings::resetSurveyViewCount();
    }
    if (AppSettings::surveyRemindLastEnabled.get()) {
        const auto waited = std::chrono::system_clock::now() - AppSettings::surveyRemindLastDate.get();
        return waited >= std::chrono::minutes(AppSettings::surveyRemindLastMinutesDifference.get());
    }
    const int64_t left = AppSettings::surveyViewCountUntilShow.get() - 1;
    if (left >= 0) AppSettings::surveyViewCountUntilShow.set(left);
    return left <= 0;
}

std::shared_ptr<Survey> surveyOf(const json& configuration) {
    const json* text = jsonMember(configuration, ("survey_data_version_" + std::to_string(number(configuration, "survey_version_current"))).c_str());
    std::shared_ptr<Survey> survey;
    if (text && text->is_string()) survey = SurveyHelper::decodeSurvey(text->get<std::string>());
    return survey ? survey : defaultSurvey();
}
}

void offerSurvey(Screen* viewer, std::function<bool()> free) {
    const std::string address = AppSettings::remoteConfigAddress.get();
    if (!net::isSafeAddress(address) || !net::isSafeAddress(AppSettings::surveyDatabaseAddress.get())) return;
    const Job job;
    QTimer::singleShot(10000, viewer, [job] { job.cancel(); });   // later it would surprise the user
    net::send({.address = address, .largestAnswer = 1 << 20}, job, [viewer = QPointer(viewer), free, job](const Result<net::Response>& answer) {
        if (job.cancelled() || !answer || !answer->ok()) return;
        auto configuration = parseJson(answer->body);
        if (!configuration || !configuration->is_object() || !isDue(*configuration)) return;
        Shell& shell = Shell::get();
        if (!viewer || shell.top() != viewer || shell.dialog() || shell.hud() || !free()) return;
        auto survey = surveyOf(*configuration);
        if (survey->questions.empty()) return;
        remindLater();   // whatever ends the program while the survey is open counts as that
        auto invitation = std::make_shared<Invitation>();
        auto* screen = new SurveyView(survey, invitation);
        invitation->screen = screen;
        shell.present(screen, Layer::FullScreen);
    });
}
