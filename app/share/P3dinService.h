#pragma once

#include "app/share/Service.h"
#include "app/storage/Scan.h"

/// Uploads textured models to P3din. Its login brings an access token for ten hours and one that renews it.
struct P3dinService {
    static const LoginService login;

    /// Empty when there is none or it is too old.
    static std::string accessToken();
    static bool isTokenValid();

    /// Exchanges a login's code ("authorization_code"), or the stored token for renewing ("refresh_token", without a
    /// code), for new tokens. One for renewing that the service refuses is forgotten. False when the new ones only
    /// hold until the program ends.
    static Result<bool> requestToken(const std::string& code, const std::string& grantType);

    /// Returns the address of the model's page.
    static Result<std::string> uploadModel(const Scan& scan, const Job& job);
};
