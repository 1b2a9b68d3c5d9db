#pragma once

#include "app/shell/Screen.h"
#include "app/survey/Survey.h"

#include <QTimer>
#include <QVariant>

/// Hears what became of a survey, and closes its screen.
class SurveyViewDelegate {
public:
    virtual ~SurveyViewDelegate() = default;
    virtual void surveyCompleted() = 0;
    virtual void surveyDeclined() = 0;
    virtual void surveyRemindLater() = 0;
};

/// The survey, one question after the other. Each answer is in `survey` at once.
class SurveyView : public Screen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(SurveyState surveyState MEMBER surveyState_ NOTIFY pageChanged)
    Q_PROPERTY(int currentQuestion MEMBER currentQuestion_ NOTIFY pageChanged)
    Q_PROPERTY(QString header READ header NOTIFY pageChanged)
    Q_PROPERTY(QVariantMap question READ question NOTIFY answersChanged)
    Q_PROPERTY(bool processing MEMBER processing_ NOTIFY processingChanged)
public:
    enum SurveyState { showingIntroScreen, taking, complete };
    Q_ENUM(SurveyState)

    explicit SurveyView(std::shared_ptr<Survey> survey, std::shared_ptr<SurveyViewDelegate> delegate = nullptr);
    QString view() const override { return "SurveyPage"; }
    /// On the first page: later. Afterwards it asks whether to stop.
    bool back() override;

    QString header() const;
    /// The one on screen: {kind, title, …} and its choices with what is selected.
    QVariantMap question() const;

    Q_INVOKABLE void takeSurvey();
    Q_INVOKABLE void remindLater();
    Q_INVOKABLE void decline();
    Q_INVOKABLE void nextQuestion();
    Q_INVOKABLE void previousQuestion();
    Q_INVOKABLE void submit();
    Q_INVOKABLE void retakeSurvey();

    /// A tap on a choice of the question, or of one of its rows.
    Q_INVOKABLE void choose(int index, int row = -1);
    Q_INVOKABLE void setCustomText(int index, const QString& text);
    /// A field of a form, by its stored name.
    Q_INVOKABLE void setField(const QString& name, const QString& text);

Q_SIGNALS:
    void pageChanged();
    void answersChanged();
    void processingChanged();
    void advancing(bool on);   ///< whether the next question is about to come by itself

private:
    void show(int question);
    void finish();

    std::shared_ptr<Survey> survey_;
    std::shared_ptr<SurveyViewDelegate> delegate_;
    SurveyState surveyState_ = showingIntroScreen;
    int currentQuestion_ = 0;
    bool processing_ = false;
    bool submitted_ = false;   ///< for good: the screen takes clicks while it fades
    QTimer advance_;   ///< goes on by itself after a yes or no, unless the user did
};
