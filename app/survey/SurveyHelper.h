#pragma once

#include "app/survey/Survey.h"

#include <functional>
#include <memory>
#include <string>

/// Surveys on their way in and out. Answers are private: they appear in no log.
class SurveyHelper {
public:
    SurveyHelper() = delete;

    static std::string appVersion();
    static std::string buildNumber();

    static std::string encodeSurvey(const Survey& survey);
    /// Null when the text is no survey.
    static std::shared_ptr<Survey> decodeSurvey(const std::string& text);

    /// Stores the answers as they are now under a new key. `completion` runs on the main thread and hears whether they
    /// arrived. Until then they are kept in a file, and `sendKeptSurveys` tries again.
    static void submitSurvey(const Survey& survey, std::function<void(bool)> completion = {});
    /// Sends what didn't arrive in earlier runs, in the background. What is older than 30 days goes.
    static void sendKeptSurveys();
};
