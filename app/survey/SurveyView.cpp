#include "app/survey/SurveyView.h"

#include "app/shell/Shell.h"
#include "app/shell/Text.h"
#include "app/survey/SurveyHelper.h"
#include "core/base/Log.h"

static QVariantList listed(const Choices& choices) {
    QVariantList list;
    for (const auto& choice : choices)
        list << QVariantMap{{"text", text(choice->text)}, {"selected", choice->selected}, {"custom", choice->allowsCustomTextEntry},
                            {"customText", text(choice->customTextEntry.value_or(""))}};
    return list;
}

static void select(const Choices& choices, int index, bool several) {
    if (index < 0 || index >= int(choices.size())) return;
    if (several) choices[index]->selected = !choices[index]->selected;
    else for (int i = 0; i < int(choices.size()); ++i) choices[i]->selected = i == index;
}

SurveyView::SurveyView(std::shared_ptr<Survey> survey, std::shared_ptr<SurveyViewDelegate> delegate)
    : survey_(std::move(survey)), delegate_(std::move(delegate)) {
    advance_.setSingleShot(true);
    connect(&advance_, &QTimer::timeout, this, &SurveyView::nextQuestion);
}

QString SurveyView::header() const {
    return "Question " + QString::number(currentQuestion_ + 1) + " / " + QString::number(survey_->questions.size());
}

QVariantMap SurveyView::question() const {
    if (currentQuestion_ >= int(survey_->questions.size())) return {};
    const SurveyQuestion* question = survey_->questions[currentQuestion_].get();
    QVariantMap shown{{"title", text(question->title)}};
    if (auto* one = dynamic_cast<const MultipleChoiceQuestion*>(question)) {
        shown.insert({{"kind", "MultipleChoiceQuestionView"}, {"choices", listed(one->choices)}, {"several", one->allowsMultipleSelection}});
    } else if (auto* one = dynamic_cast<const BinaryQuestion*>(question)) {
        shown.insert({{"kind", "BinaryChoiceQuestionView"}, {"choices", listed(one->choices)}});
    } else if (auto* one = dynamic_cast<const InlineMultipleChoiceQuestionGroup*>(question)) {
        QVariantList rows;
        for (const auto& row : one->questions) {
            const bool hidden = !row->choices.empty() && row->choices.front()->allowsCustomTextEntry;
            rows << QVariantMap{{"title", text(row->title)}, {"choices", listed(row->choices)}, {"hidden", hidden}};
        }
        shown.insert({{"kind", "InlineMultipleChoiceQuestionGroupView"}, {"rows", rows}});
    } else if (auto* one = dynamic_cast<const ContactFormQuestion*>(question)) {
        shown.insert({{"kind", "ContactFormQuestionView"}, {"name", text(one->name)}, {"emailAddress", text(one->emailAddress)},
                      {"company", text(one->company)}, {"feedback", text(one->feedback)}});
    } else if (auto* one = dynamic_cast<const CommentsFormQuestion*>(question)) {
        shown.insert({{"kind", "CommentsFormQuestionView"}, {"subtitle", text(one->subtitle)}, {"emailAddress", text(one->emailAddress)}, {"feedback", text(one->feedback)}});
    }
    return shown;
}

// --- from page to page ---

void SurveyView::show(int question) {
    advance_.stop();
    Q_EMIT advancing(false);
    currentQuestion_ = question;
    surveyState_ = taking;
    Q_EMIT answersChanged();
    Q_EMIT pageChanged();
}

void SurveyView::takeSurvey() { show(currentQuestion_); }
void SurveyView::retakeSurvey() { if (!submitted_) show(0); }

void SurveyView::nextQuestion() {
    for (int next = currentQuestion_ + 1; next < int(survey_->questions.size()); ++next)
        if (survey_->isQuestionVisible(*survey_->questions[next])) return show(next);
    advance_.stop();
    surveyState_ = complete;
    Q_EMIT pageChanged();
}

void SurveyView::previousQuestion() {
    for (int previous = currentQuestion_ - 1; previous >= 0; --previous)
        if (survey_->isQuestionVisible(*survey_->questions[previous])) return show(previous);
}

// --- answers ---

void SurveyView::choose(int index, int row) {
    SurveyQuestion* question = survey_->questions[currentQuestion_].get();
    if (auto* one = dynamic_cast<MultipleChoiceQuestion*>(question)) {
        select(one->choices, index, one->allowsMultipleSelection);
    } else if (auto* one = dynamic_cast<BinaryQuestion*>(question)) {
        select(one->choices, index, false);
        if (one->autoAdvanceOnChoice) advance_.start(int(510 * Shell::get().motion())), Q_EMIT advancing(true);
    } else if (auto* one = dynamic_cast<InlineMultipleChoiceQuestionGroup*>(question); one && row >= 0 && row < int(one->questions.size())) {
        select(one->questions[row]->choices, index, one->questions[row]->allowsMultipleSelection);
    }
    Q_EMIT answersChanged();
}

void SurveyView::setCustomText(int index, const QString& words) {
    auto* one = dynamic_cast<MultipleChoiceQuestion*>(survey_->questions[currentQuestion_].get());
    if (one && index >= 0 && index < int(one->choices.size()))
        one->choices[index]->customTextEntry = words.toStdString();
}

void SurveyView::setField(const QString& name, const QString& words) {
    SurveyQuestion* question = survey_->questions[currentQuestion_].get();
    std::string* field = nullptr;
    if (auto* one = dynamic_cast<ContactFormQuestion*>(question))
        field = name == "name" ? &one->name : name == "emailAddress" ? &one->emailAddress : name == "company" ? &one->company : &one->feedback;
    else if (auto* one = dynamic_cast<CommentsFormQuestion*>(question))
        field = name == "emailAddress" ? &one->emailAddress : &one->feedback;
    if (field) *field = words.toStdString();
}

// --- the end ---

void SurveyView::submit() {
    if (submitted_) return;
    submitted_ = processing_ = true;
    Q_EMIT processingChanged();
    survey_->metadata = {{"app_version", SurveyHelper::appVersion()}, {"build", SurveyHelper::buildNumber()}};
    SurveyHelper::submitSurvey(*survey_, [screen = QPointer(this)](bool arrived) {
        logLine(arrived ? " Survey submitted successfully " : " Survey FAILED to submit ");
        if (screen) screen->finish();
    });
}

void SurveyView::finish() {
    if (!processing_) return;
    processing_ = false;
    Q_EMIT processingChanged();
    if (delegate_) delegate_->surveyCompleted();
}

void SurveyView::remindLater() { if (delegate_) delegate_->surveyRemindLater(); }
void SurveyView::decline() { if (delegate_) delegate_->surveyDeclined(); }

bool SurveyView::back() {
    if (!delegate_) return false;
    if (processing_) finish();   // the answers are kept until they arrive
    else if (surveyState_ == showingIntroScreen) remindLater();
    else Shell::get().alert("Stop the survey?", "We will ask you again later. Your answers stay until you close Orvalis.",
                            {{.text = "Continue", .role = Action::Cancel}, {.text = "Stop", .run = [screen = QPointer(this)] { if (screen) screen->remindLater(); }}});
    return true;
}
