#pragma once

#include "platform/ar/Frame.h"
#include "platform/ar/Raycast.h"

namespace ar {

/// Hears what happens in a session, on the thread that uses the session.
class SessionObserver {
public:
    virtual ~SessionObserver() = default;
    virtual void anchorAdded(const Anchor&) {}
    virtual void anchorUpdated(const Anchor&) {}
    virtual void anchorRemoved(const Anchor&) {}
    /// The tracking state of this frame isn't that of the last one.
    virtual void trackingChanged(const Frame&) {}
    virtual void interrupted() {}
    virtual void interruptionEnded() {}
};

}
