#pragma once

#include "app/shell/Form.h"

/// The "Settings" screen: capture, display, feedback, version, and the way to the advanced settings.
class SettingsViewController : public FormScreen {
    Q_OBJECT
public:
    SettingsViewController();
    /// In the user's browser.
    static void openHelpPage();
    static bool hasHelpPage();

private:
    void showFeedback();
};

/// The "Advanced" screen.
class SettingsAdvancedViewController : public FormScreen {
    Q_OBJECT
public:
    explicit SettingsAdvancedViewController(const QString& startsAt = {});

private:
    void checkConsolePasscode(const QString& text);
    void resetSurveysSeen();
};
