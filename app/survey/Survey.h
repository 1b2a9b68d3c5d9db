#pragma once

#include "core/base/Result.h"

#include <nlohmann/json_fwd.hpp>

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

// A survey and its answers: the screens write them into these objects, which are then stored as they are.

enum class SurveyItemType { multipleChoiceQuestion, binaryChoice, contactForm, inlineQuestionGroup, commentsForm };   ///< stored numbers

/// One choice of a question.
struct MultipleChoiceResponse {
    explicit MultipleChoiceResponse(std::string text, bool allowsCustomTextEntry = false);
    std::string text;
    std::string uuid;   ///< in capitals
    bool selected = false;
    bool allowsCustomTextEntry;   ///< the user may add words of their own
    std::optional<std::string> customTextEntry;
};
using Choices = std::vector<std::shared_ptr<MultipleChoiceResponse>>;

/// When a question is shown.
struct VisibilityLogic {
    enum class LogicType { choiceMustBeSelected, choiceMustNotBeSelected };   ///< stored numbers
    LogicType type;
    std::string choiceId;   ///< `uuid` of a choice of another question
};

struct SurveyQuestion {
    SurveyQuestion(std::string title, std::string tag);
    virtual ~SurveyQuestion() = default;
    virtual SurveyItemType itemType() const = 0;

    std::string title, tag;   ///< the tag is its lasting key
    std::string uuid;         ///< in capitals
    bool required = false;    ///< stored, but asks for nothing
    std::optional<VisibilityLogic> visibilityLogic;
};
using SurveyQuestionPtr = std::shared_ptr<SurveyQuestion>;

struct MultipleChoiceQuestion : SurveyQuestion {
    MultipleChoiceQuestion(std::string title, Choices choices, bool allowsMultipleSelection, std::string tag);
    SurveyItemType itemType() const override { return SurveyItemType::multipleChoiceQuestion; }
    Choices choices;
    bool allowsMultipleSelection;
};

/// Two choices, answered by one tap.
struct BinaryQuestion : SurveyQuestion {
    BinaryQuestion(std::string title, Choices choices, bool autoAdvanceOnChoice, std::string tag);
    SurveyItemType itemType() const override { return SurveyItemType::binaryChoice; }
    Choices choices;
    bool autoAdvanceOnChoice;
};

/// Rows of choices that are answered on one page.
struct InlineMultipleChoiceQuestionGroup : SurveyQuestion {
    InlineMultipleChoiceQuestionGroup(std::string title, std::vector<std::shared_ptr<MultipleChoiceQuestion>> questions, std::string tag);
    SurveyItemType itemType() const override { return SurveyItemType::inlineQuestionGroup; }
    std::vector<std::shared_ptr<MultipleChoiceQuestion>> questions;
};

struct ContactFormQuestion : SurveyQuestion {
    using SurveyQuestion::SurveyQuestion;
    SurveyItemType itemType() const override { return SurveyItemType::contactForm; }
    std::string emailAddress, name, company, phoneNumber, feedback;
};

struct CommentsFormQuestion : SurveyQuestion {
    CommentsFormQuestion(std::string title, std::string subtitle, std::string tag);
    SurveyItemType itemType() const override { return SurveyItemType::commentsForm; }
    std::string subtitle, emailAddress, feedback;
};

struct Survey {
    Survey(std::vector<SurveyQuestionPtr> questions, std::string version);
    std::vector<SurveyQuestionPtr> questions;
    std::string version;
    std::optional<std::map<std::string, std::string>> metadata;

    /// Searches multiple-choice and binary questions; null when there is none.
    std::shared_ptr<MultipleChoiceResponse> choice(const std::string& withId) const;
    /// By the answers given so far.
    bool isQuestionVisible(const SurveyQuestion& question) const;
};

Choices plainChoices(const std::vector<std::string>& texts);

nlohmann::json toJson(const Survey& survey);
/// Fails unless every part of it is as `toJson` writes it. Metadata is left out.
Result<std::shared_ptr<Survey>> surveyFromJson(const nlohmann::json& document);

/// The survey that comes with the program. The same objects for the whole run, with the answers given in it.
const std::shared_ptr<Survey>& defaultSurvey();
