/*
 * Runs a browser login for whichever LoginService it is given. requestAuth() opens the browser
 * through net::WebLogin, handleAuthCallback() takes the address that comes back and has the
 * service log in with it in the background, and success_ then runs if the screen is still on top.
 * A failure on the way ends in an alert, after which the user can start again.
 */
#include "app/share/LoginViewController.h"

#include "app/share/P3dinService.h"
#include "app/share/SketchfabService.h"
#include "app/shell/Background.h"
#include "core/base/Log.h"
#include "platform/queues/MainQueue.h"

#include <QGuiApplication>
#include <QWindow>

// title is declared first in the class, so explanation_ can use it, and explanation_ stands before
// message_ for the same reason.
LoginViewController::LoginViewController(const LoginService& service, const QString& name, std::function<void()> success)
    : title(service.title), service_(service), name_(name),
      explanation_("Log in to let this app upload to " + title + ". Your browser opens for it."),
      button_("Log In to " + name), message_(explanation_), success_(std::move(success)) {}

SFLoginViewController::SFLoginViewController(std::function<void()> success) : LoginViewController(SketchfabService::login, "Sketchfab", std::move(success)) {}

P3dinLoginViewController::P3dinLoginViewController(std::function<void()> success)
    : LoginViewController(P3dinService::login, QString::fromStdString(AppSettings::p3dinDisplayName.get()), std::move(success)) {}

void LoginViewController::requestAuth() {
    login_.reset();
    // A trial with an empty state brings a missing setting to light before the browser opens, so
    // the callback below can take the page's address straight from the result.
    if (auto possible = service_.loginPage(""); !possible) return Shell::get().alert("Error", QString::fromStdString(possible.reason()));
    auto login = net::WebLogin::start([this](const std::string& state) { return *service_.loginPage(state); },
                                      [this](const Result<std::string>& callback) { handleAuthCallback(callback); });
    if (login) login_ = std::move(*login);
    else Shell::get().alert("Error", QString::fromStdString(login.reason()));
}

void LoginViewController::handleAuthCallback(const Result<std::string>& callback) {
    if (!callback) return fail(callback.reason());
    for (QWindow* window : QGuiApplication::topLevelWindows()) window->requestActivate();  // the browser is in front
    login_.reset();
    fetching_ = true, message_ = "Logging in…";
    Q_EMIT changed();
    inBackground(this, [&service = service_, callback] { return service.logIn(*callback); }, [this](const Result<bool>& stored) {
        // After success fetching_ stays true while success_ takes the screen away; after a failure
        // it goes back to false and the explanation returns, ready for another try.
        fetching_ = bool(stored), message_ = stored ? "Logged in" : explanation_;
        Q_EMIT changed();
        if (!stored) return fail(stored.reason());
        if (!*stored) Shell::get().showBanner("There is no secret store here: this login holds until the program ends");
        if (Shell::get().top() == this) success_();   // else the user has left
    });
}

// Copies name and reason into the delayed alert, as the screen may be gone by then.
void LoginViewController::fail(const std::string& reason) {
    logLine("[login] failed: " + reason);
    // The window is still behind the browser.
    MainQueue::shared().after(0.75, [name = name_, reason] {
        Shell::get().alert("Error", "Can't connect to " + name + ": " + QString::fromStdString(reason));
    });
}
