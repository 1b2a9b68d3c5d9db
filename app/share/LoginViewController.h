#pragma once

#include "app/share/Service.h"
#include "app/shell/Screen.h"
#include "platform/net/WebLogin.h"

/// Asks the user to log in to a service in the browser.
class LoginViewController : public Screen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QString title MEMBER title CONSTANT)
    Q_PROPERTY(QString message MEMBER message_ NOTIFY changed)
    Q_PROPERTY(QString button MEMBER button_ CONSTANT)
    Q_PROPERTY(bool fetching MEMBER fetching_ NOTIFY changed)
public:
    QString view() const override { return "LoginView"; }
    const QString title;

    /// Opens the browser, anew when it did before.
    Q_INVOKABLE void requestAuth();

Q_SIGNALS:
    void changed();

protected:
    /// `success` runs once the service has let the user in; it takes the screen away.
    LoginViewController(const LoginService& service, const QString& name, std::function<void()> success);

private:
    void handleAuthCallback(const Result<std::string>& callback);
    void fail(const std::string& reason);

    const LoginService& service_;
    const QString name_, explanation_, button_;
    QString message_;
    bool fetching_ = false;
    std::function<void()> success_;
    std::unique_ptr<net::WebLogin> login_;
};

struct SFLoginViewController : LoginViewController {
    explicit SFLoginViewController(std::function<void()> success);
};

struct P3dinLoginViewController : LoginViewController {
    explicit P3dinLoginViewController(std::function<void()> success);
};
