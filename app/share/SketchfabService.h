#pragma once

#include "app/share/Service.h"
#include "app/storage/Scan.h"

/// Publishes models on Sketchfab. Its login brings a token that lasts 29 days.
struct SketchfabService {
    static const LoginService login;

    /// Empty when there is none or it is too old.
    static std::string token();
    static bool isTokenValid();
    /// False when it only holds until the program ends.
    static bool saveToken(const std::string& token);
    static void logout();

    /// Packs the scan's best model and uploads it. Returns the address of its page.
    static Result<std::string> uploadScan(const Scan& scan, bool isPublished, const Job& job);
    /// The same for a packed model.
    static Result<std::string> uploadModel(const std::filesystem::path& archive, const std::string& name, const std::string& description,
                                           bool isPublished, const Job& job);
};
