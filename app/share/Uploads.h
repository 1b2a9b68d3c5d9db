#pragma once

#include "app/share/Service.h"

#include <QString>

/// Uploads go on while other screens are shown, and when their panel is hidden.
struct Uploads {
    using Text = std::function<void(const std::string&)>;

    /// Runs `work` behind a panel. It returns the address of the model's page, which goes to the clipboard; the
    /// question that follows has `message`, in which "%1" stands for the address. `service` is who is waited for at the end.
    static void run(const QString& service, std::function<Result<std::string>(const Job& job, const Text& text)> work,
                    const QString& message);

    /// Tells that a model is online.
    static void showUploaded(const std::string& address, const QString& message);
};
