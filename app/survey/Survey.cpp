#include "app/survey/Survey.h"

#include "core/base/Json.h"
#include "core/base/Log.h"
#include "core/base/Uuid.h"

#include <algorithm>
#include <cctype>
#include <set>
#include <stdexcept>

using nlohmann::json;
using std::string;

MultipleChoiceResponse::MultipleChoiceResponse(string text, bool allowsCustomTextEntry)
    : text(std::move(text)), uuid(newUuid()), allowsCustomTextEntry(allowsCustomTextEntry) {}

SurveyQuestion::SurveyQuestion(string title, string tag) : title(std::move(title)), tag(std::move(tag)), uuid(newUuid()) {}

MultipleChoiceQuestion::MultipleChoiceQuestion(string title, Choices choices, bool allowsMultipleSelection, string tag)
    : SurveyQuestion(std::move(title), std::move(tag)), choices(std::move(choices)), allowsMultipleSelection(allowsMultipleSelection) {}

BinaryQuestion::BinaryQuestion(string title, Choices choices, bool autoAdvanceOnChoice, string tag)
    : SurveyQuestion(std::move(title), std::move(tag)), choices(std::move(choices)), autoAdvanceOnChoice(autoAdvanceOnChoice) {}

InlineMultipleChoiceQuestionGroup::InlineMultipleChoiceQuestionGroup(string title, std::vector<std::shared_ptr<MultipleChoiceQuestion>> questions, string tag)
    : SurveyQuestion(std::move(title), std::move(tag)), questions(std::move(questions)) {}

CommentsFormQuestion::CommentsFormQuestion(string title, string subtitle, string tag)
    : SurveyQuestion(std::move(title), std::move(tag)), subtitle(std::move(subtitle)) {}

Choices plainChoices(const std::vector<string>& texts) {
    Choices choices;
    for (const string& text : texts) choices.push_back(std::make_shared<MultipleChoiceResponse>(text));
    return choices;
}

// --- which questions are shown ---

Survey::Survey(std::vector<SurveyQuestionPtr> given, string version) : questions(std::move(given)), version(std::move(version)) {
    std::set<string> seen;
    for (const auto& question : questions)
        if (!seen.insert(question->tag).second) logLine("Duplicate tag found:  " + question->tag);
}

static const Choices* choicesOf(const SurveyQuestion& question) {
    if (auto* one = dynamic_cast<const MultipleChoiceQuestion*>(&question)) return &one->choices;
    if (auto* one = dynamic_cast<const BinaryQuestion*>(&question)) return &one->choices;
    return nullptr;
}

std::shared_ptr<MultipleChoiceResponse> Survey::choice(const string& withId) const {
    for (const auto& question : questions)
        if (const Choices* choices = choicesOf(*question))
            for (const auto& choice : *choices)
                if (choice->uuid == withId) return choice;
    return nullptr;
}

bool Survey::isQuestionVisible(const SurveyQuestion& question) const {
    if (!question.visibilityLogic) return true;
    const auto found = choice(question.visibilityLogic->choiceId);
    const bool selected = found && found->selected;
    return selected == (question.visibilityLogic->type == VisibilityLogic::LogicType::choiceMustBeSelected);
}

// --- to JSON ---

static json toJson(const Choices& choices) {
    json list = json::array();
    for (const auto& choice : choices) {
        list.push_back({{"text", choice->text}, {"uuid", choice->uuid}, {"selected", choice->selected}, {"allowsCustomTextEntry", choice->allowsCustomTextEntry}});
        if (choice->customTextEntry) list.back()["customTextEntry"] = *choice->customTextEntry;
    }
    return list;
}

static json toJson(const SurveyQuestion& question) {
    json stored{{"title", question.title}, {"uuid", question.uuid}, {"required", question.required}, {"tag", question.tag}};
    if (const auto& logic = question.visibilityLogic) stored["visibilityLogic"] = {{"type", int(logic->type)}, {"choiceId", logic->choiceId}};
    if (const Choices* choices = choicesOf(question)) stored["choices"] = toJson(*choices);
    if (auto* one = dynamic_cast<const MultipleChoiceQuestion*>(&question)) {
        stored["allowsMultipleSelection"] = one->allowsMultipleSelection;
    } else if (auto* one = dynamic_cast<const BinaryQuestion*>(&question)) {
        stored["autoAdvanceOnChoice"] = one->autoAdvanceOnChoice;
    } else if (auto* one = dynamic_cast<const InlineMultipleChoiceQuestionGroup*>(&question)) {
        stored["questions"] = json::array();
        for (const auto& row : one->questions) stored["questions"].push_back(toJson(*row));
    } else if (auto* one = dynamic_cast<const ContactFormQuestion*>(&question)) {
        stored.update({{"emailAddress", one->emailAddress}, {"name", one->name}, {"company", one->company}, {"phoneNumber", one->phoneNumber}, {"feedback", one->feedback}});
    } else if (auto* one = dynamic_cast<const CommentsFormQuestion*>(&question)) {
        stored.update({{"subtitle", one->subtitle}, {"emailAddress", one->emailAddress}, {"feedback", one->feedback}});
    }
    return stored;
}

json toJson(const Survey& survey) {
    json items = json::array();
    for (const auto& question : survey.questions) items.push_back({{"type", int(question->itemType())}, {"question", toJson(*question)}});
    json stored{{"questions", items}, {"version", survey.version}};
    if (survey.metadata) stored["metadata"] = *survey.metadata;
    return stored;
}

// --- from JSON: whatever is missing or of another type ends it ---

namespace {
string text(const json& object, const char* key) { return object.at(key).get<string>(); }

bool flag(const json& object, const char* key) { return object.at(key).get<bool>(); }

int number(const json& object, const char* key, int largest) {
    auto value = jsonInteger(object.at(key));
    if (!value || *value < 0 || *value > largest) throw std::invalid_argument(string("\"") + key + "\" has no such value");
    return int(*value);
}

string uuid(const json& object, const char* key) {
    string id = text(object, key);
    if (!isUuid(id)) throw std::invalid_argument(string("\"") + key + "\" is not an identifier");
    std::transform(id.begin(), id.end(), id.begin(), [](unsigned char c) { return char(std::toupper(c)); });
    return id;
}

const json& list(const json& object, const char* key) {
    const json& found = object.at(key);
    if (!found.is_array()) throw std::invalid_argument(string("\"") + key + "\" is not a list");
    return found;
}

const json* optional(const json& object, const char* key) {
    const json* found = jsonMember(object, key);
    return found && !found->is_null() ? found : nullptr;
}

Choices choices(const json& object) {
    Choices choices;
    for (const json& stored : list(object, "choices")) {
        auto choice = std::make_shared<MultipleChoiceResponse>(text(stored, "text"), flag(stored, "allowsCustomTextEntry"));
        choice->uuid = uuid(stored, "uuid");
        choice->selected = flag(stored, "selected");
        if (const json* words = optional(stored, "customTextEntry")) choice->customTextEntry = words->get<string>();
        choices.push_back(std::move(choice));
    }
    return choices;
}

/// What all kinds of questions have.
template <class Question>
std::shared_ptr<Question> withCommon(std::shared_ptr<Question> question, const json& stored) {
    question->uuid = uuid(stored, "uuid");
    question->required = flag(stored, "required");
    if (const json* logic = optional(stored, "visibilityLogic"))
        question->visibilityLogic = {VisibilityLogic::LogicType(number(*logic, "type", 1)), uuid(*logic, "choiceId")};
    return question;
}

std::shared_ptr<MultipleChoiceQuestion> multipleChoice(const json& stored) {
    return withCommon(std::make_shared<MultipleChoiceQuestion>(text(stored, "title"), choices(stored), flag(stored, "allowsMultipleSelection"), text(stored, "tag")), stored);
}

SurveyQuestionPtr question(SurveyItemType type, const json& stored) {
    switch (type) {
        case SurveyItemType::multipleChoiceQuestion: return multipleChoice(stored);
        case SurveyItemType::binaryChoice:
            return withCommon(std::make_shared<BinaryQuestion>(text(stored, "title"), choices(stored), flag(stored, "autoAdvanceOnChoice"), text(stored, "tag")), stored);
        case SurveyItemType::inlineQuestionGroup: {
            std::vector<std::shared_ptr<MultipleChoiceQuestion>> rows;
            for (const json& row : list(stored, "questions")) rows.push_back(multipleChoice(row));
            return withCommon(std::make_shared<InlineMultipleChoiceQuestionGroup>(text(stored, "title"), std::move(rows), text(stored, "tag")), stored);
        }
        case SurveyItemType::contactForm: {
            auto form = std::make_shared<ContactFormQuestion>(text(stored, "title"), text(stored, "tag"));
            form->emailAddress = text(stored, "emailAddress"), form->name = text(stored, "name"), form->company = text(stored, "company");
            form->phoneNumber = text(stored, "phoneNumber"), form->feedback = text(stored, "feedback");
            return withCommon(form, stored);
        }
        case SurveyItemType::commentsForm: {
            auto form = std::make_shared<CommentsFormQuestion>(text(stored, "title"), text(stored, "subtitle"), text(stored, "tag"));
            form->emailAddress = text(stored, "emailAddress"), form->feedback = text(stored, "feedback");
            return withCommon(form, stored);
        }
    }
    return nullptr;
}
}

Result<std::shared_ptr<Survey>> surveyFromJson(const json& document) try {
    std::vector<SurveyQuestionPtr> questions;
    for (const json& item : list(document, "questions")) questions.push_back(question(SurveyItemType(number(item, "type", 4)), item.at("question")));
    return std::make_shared<Survey>(std::move(questions), text(document, "version"));
} catch (const std::exception& error) {
    return Failure{string("Not a survey: ") + error.what()};
}
