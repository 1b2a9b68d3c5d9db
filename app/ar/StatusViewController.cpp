/*
 * Keeps the one text that a status panel shows, and the timers that show or hide it later.
 * Immediate, queued and tracking messages all end in displayText(), which replaces the text and
 * restarts the hiding. Timers live in a map by message type, so a new message of a type cancels
 * the waiting one. Their callbacks hold a bare `this`, hence the cancelling in the destructor.
 */
#include "app/ar/StatusViewController.h"

#include <utility>

using ar::Tracking;
using ar::TrackingLimit;

StatusViewController::~StatusViewController() {
    messageHideTimer_.cancel();
    dropAllQueuedMessages();
}

void StatusViewController::displayText(const QString& text, bool hideLater) {
    // Otherwise the previous message's timer would cut this one short: with 6 seconds, texts at 0
    // and 4 would both vanish at 6 instead of the second at 10.
    messageHideTimer_.cancel();
    text_ = text;
    hidden_ = false;
    if (hideLater) messageHideTimer_ = MainQueue::shared().after(displayDuration, [this] { setPanelHidden(true); });
    Q_EMIT changed();
}

void StatusViewController::setPanelHidden(bool hidden) {
    // Signals just a real change, so hiding a hidden panel is silent.
    if (std::exchange(hidden_, hidden) != hidden) Q_EMIT changed();
}

void StatusViewController::queueMessage(const QString& text, double seconds, MessageType type) {
    dropQueuedMessage(type);
    // The text is copied into the callback, as the argument may be gone by then. The entry stays
    // in the map after it has fired, until it is dropped or replaced.
    timers_[type] = MainQueue::shared().after(seconds, [this, text] { displayText(text); });
}

void StatusViewController::dropQueuedMessage(MessageType type) {
    // Does nothing if the type has no entry.
    if (auto timer = timers_.extract(type)) timer.mapped().cancel();
}

void StatusViewController::dropAllQueuedMessages() {
    for (auto& [type, timer] : timers_) timer.cancel();
    timers_.clear();
}

void StatusViewController::reportTrackingState(Tracking tracking, TrackingLimit limit, double seconds) {
    dropQueuedMessage(MessageType::trackingStateEscalation);
    // The text is settled now, not when it appears, so a later change of tracking needs a new
    // report to replace it.
    const QString advice = trackingAdvice(tracking, limit);
    const QString text = trackingStateText(tracking, limit) + (advice.isEmpty() ? "" : ": " + advice);
    timers_[MessageType::trackingStateEscalation] = MainQueue::shared().after(seconds, [this, text] { displayText(text, false); });
}

QString StatusViewController::trackingStateText(Tracking tracking, TrackingLimit limit) {
    switch (tracking) {
    case Tracking::NotAvailable: return "TRACKING UNAVAILABLE";
    case Tracking::Normal: return "TRACKING NORMAL";
    case Tracking::Relocalizing: return "Recovering from interruption";
    case Tracking::Limited: break;
    }
    // Reached for Limited alone; in the other states the limit has no effect.
    switch (limit) {
    case TrackingLimit::Initializing: return "Initializing";
    case TrackingLimit::ExcessiveMotion: return "TRACKING LIMITED\nExcessive motion";
    case TrackingLimit::InsufficientFeatures: return "TRACKING LIMITED\nLow detail";
    }
    return "Unknown tracking state.";
}

QString StatusViewController::trackingAdvice(Tracking tracking, TrackingLimit limit) {
    if (tracking == Tracking::Relocalizing) return "Return to the location where you left off or try resetting the session.";
    if (tracking != Tracking::Limited) return {};
    if (limit == TrackingLimit::ExcessiveMotion) return "Try slowing down your movement, or reset the session.";
    if (limit == TrackingLimit::InsufficientFeatures) return "Try pointing at a flat surface, or reset the session.";
    return {};
}
