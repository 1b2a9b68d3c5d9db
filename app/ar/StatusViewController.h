#pragma once

#include "platform/ar/Session.h"
#include "platform/queues/MainQueue.h"

#include <QObject>
#include <QQmlEngine>

#include <functional>
#include <map>

/// Short hints over the placement screen, at once or after a while. One hint of each type may wait; a newer one takes
/// its place. Whatever is shown last replaces what the panel showed before.
class StatusViewController : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QString text READ text NOTIFY changed)
    Q_PROPERTY(bool panelHidden READ panelHidden NOTIFY changed)
public:
    enum class MessageType { trackingStateEscalation, planeEstimation, contentPlacement, focusSquare };

    std::function<void()> restartExperienceHandler = [] {};
    double displayDuration = 6;   ///< seconds that a message stays

    ~StatusViewController() override;

    void displayText(const QString& text, bool hideLater = true);
    void queueMessage(const QString& text, double seconds, MessageType type);
    void dropQueuedMessage(MessageType type);
    void dropAllQueuedMessages();
    /// Unless something better comes within so many seconds, says what can be done, and leaves that on screen.
    void reportTrackingState(ar::Tracking tracking, ar::TrackingLimit limit, double seconds);

    static QString trackingStateText(ar::Tracking tracking, ar::TrackingLimit limit);
    /// Empty where there is nothing to do.
    static QString trackingAdvice(ar::Tracking tracking, ar::TrackingLimit limit);

    QString text() const { return text_; }
    bool panelHidden() const { return hidden_; }
    void setPanelHidden(bool hidden);
    Q_INVOKABLE void restartSession() { restartExperienceHandler(); }

Q_SIGNALS:
    void changed();

private:
    QString text_;
    bool hidden_ = true;
    Timer messageHideTimer_;
    std::map<MessageType, Timer> timers_;
};
