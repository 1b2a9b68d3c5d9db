#pragma once

#include "app/storage/FolderListing.h"
#include "platform/preferences/Preferences.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <type_traits>
#include <vector>

/// The class of device whose budgets and sizes hold: a tablet unless `setPhone` says otherwise at start.
class AppUI {
public:
    static bool isPhone();
    static void setPhone(bool phone);
};

/// What all settings have in common, whatever their type.
class AnySetting {
public:
    const std::string key;  ///< in the preferences

    explicit AnySetting(std::string key);
    AnySetting(const AnySetting&) = delete;

    /// `text` as a value of this setting; nothing when it doesn't fit.
    virtual std::optional<Preferences::Value> parse(const std::string& text) const = 0;
    /// What a value is, for messages: "true or false".
    virtual const char* kind() const = 0;

protected:
    ~AnySetting() = default;
};

/// One setting of type bool, uint32_t, int64_t, float, double, std::string or Date.
/// A missing value and one of another type read as the default.
template <class T>
class UserDefaultsBacked final : public AnySetting {
public:
    UserDefaultsBacked(std::string key, T defaultValue) : UserDefaultsBacked(std::move(key), std::function<T()>([defaultValue] { return defaultValue; })) {}
    UserDefaultsBacked(std::string key, std::function<T()> defaultValue) : AnySetting(std::move(key)), default_(std::move(defaultValue)) {}

    T get() const;
    void set(const T& value);
    /// What the user has chosen, be it the default; nothing while the program decides.
    std::optional<T> chosen() const;
    /// Lets the program decide again.
    void forget();

    std::optional<Preferences::Value> parse(const std::string& text) const override;
    const char* kind() const override;

private:
    std::function<T()> default_;
};

/// Every setting of the program. Lengths are in metres, `…Ms` in milliseconds.
class AppSettings {
    template <class T>
    using Setting = UserDefaultsBacked<T>;

public:
    static inline Setting<bool> isMetric{"IS_METRIC", true};
    static inline Setting<bool> presentationMode{"presentationMode", false};
    static inline Setting<uint32_t> depthMaskMode{"depthMaskMode", 0};
    static inline Setting<int64_t> confidenceThreshold{"confidenceThreshold", 2};
    static inline Setting<float> highResModeVoxelSize{"highResModeVoxelSize", [] { return AppUI::isPhone() ? 0.011f : 0.009f; }};
    static inline Setting<bool> planeDetection{"planeDetection", false};
    static inline Setting<bool> hasSeenDepthMaskModeWarning{"hasSeenDepthMaskModeWarning", false};
    static inline Setting<bool> hasSeenCoverDotsMessage{"hasSeenCoverDotsMessage", false};
    static inline Setting<bool> hasSeenVoxelSizeWarning{"hasSeenVoxelSizeWarning", false};
    static inline Setting<bool> hasSeenBoxCropHelp{"hasSeenBoxCropHelp", false};
    static inline Setting<bool> autoFastTextureModels{"autoFastTextureModels", true};
    static inline Setting<bool> autoSimplifyHighResModels{"autoSimplifyHighResModels", false};
    static inline Setting<bool> autoCalcOBBForSmallModels{"autoCalcOBBForSmallModels", true};
    static inline Setting<int64_t> measurementDisplayDecimal{"MeasurementDisplayDecimal", 0};
    static inline Setting<bool> showBarCodeScannerButton{"ShowBarCodeScannerButton", false};
    static inline Setting<bool> showMeasurementsInScansListView{"ShowMeasurementsInScansListView", false};
    static inline Setting<bool> showMeasurementsInScanDetailView{"ShowMeasurementsInScanDetailView", false};
    static inline Setting<bool> showMeasurementsInMessageShare{"ShowMeasurementsInMessageShare", false};
    static inline Setting<bool> showScanNotesButton{"ShowScanNotesButton", false};
    static inline Setting<bool> showScanCodeInScansListView{"ShowScanCodeInScansListView", false};
    static inline Setting<bool> alwaysAutoProcessLowresScan{"AlwaysAutoProcessLowresScan", false};
    static inline Setting<double> imageCaptureIntervalMs{"imageCaptureIntervalMs", 500};
    static inline Setting<bool> hapticFeedbackOnImageCapture{"hapticFeedbackOnImageCapture", false};
    static inline Setting<float> maxDepthRange{"maxDepthRange", 2.0f};
    static inline Setting<bool> shareZippingEnabled{"shareZippingEnabled", false};
    static inline Setting<bool> showBoundingBox{"showBoundingBox", false};
    static inline Setting<int64_t> viewStretchMode{"viewStretchMode", 2};
    static inline Setting<int64_t> lowResVizMode{"lowResVizMode", 0};
    static inline Setting<bool> localSeamLeveling{"localSeamLeveling", true};
    static inline Setting<bool> gammaCorrection{"gammaCorrection", false};
    static inline Setting<float> customPresetSimplifyFraction{"customPreset_simplifyFraction", 0.7f};
    static inline Setting<int64_t> customPresetSmoothIters{"customPreset_smooth_iters", 1};
    static inline Setting<float> customPresetVoxelSize{"customPreset_voxelSize", 0.018f};
    static inline Setting<bool> useWeirdDepthOffset{"useWeirdDepthOffset", true};
    static inline Setting<bool> autoChooseOpen3dForRefine{"autoChooseOpen3dForRefine", true};
    static inline Setting<int64_t> minConfidenceForTSDFRecon{"minConfidenceForTSDFRecon", 2};   ///< counts once chosen
    static inline Setting<float> truncationMultiplierTSDF{"truncationMultiplierTSDF", 4.0f};
    static inline Setting<bool> tagGpsDuringScan{"tagGpsDuringScan", false};
    static inline Setting<bool> alwaysZipObjFiles{"alwaysZipObjFiles", true};
    static inline Setting<bool> allowTexturingEditedModels{"allowTexturingEditedModels", false};
    static inline Setting<int64_t> surveyVersionCurrent{"survey_version_current", 0};
    static inline Setting<int64_t> surveyVersionCompletedOrDeclined{"survey_version_completed_or_declined", 0};
    static inline Setting<int64_t> surveyViewCountUntilShowDefault{"survey_view_count_until_show_default", 0};
    /// Both defaults are fixed by their first use in a run.
    static inline Setting<int64_t> surveyViewCountUntilShow{"survey_view_count_until_show", [] {
        static const int64_t atFirstUse = surveyViewCountUntilShowDefault.get();
        return atFirstUse;
    }};
    static inline Setting<Date> surveyRemindLastDate{"survey_remind_last_date", [] {
        static const Date firstUse = std::chrono::system_clock::now();
        return firstUse;
    }};
    static inline Setting<bool> surveyRemindLastEnabled{"survey_remind_last_enabled", false};
    static inline Setting<int64_t> surveyRemindLastMinutesDifference{"survey_remind_last_minutes_difference", 48};
    static inline Setting<std::string> p3dinDisplayName{"p3dinDisplayName", std::string("P3din")};
    /// Where scans can be uploaded, and as whom. Addresses begin with https, or with http on this machine.
    static inline Setting<std::string> sketchfabAddress{"sketchfabAddress", std::string()};
    static inline Setting<std::string> sketchfabApiAddress{"sketchfabApiAddress", std::string()};
    static inline Setting<std::string> sketchfabClientId{"sketchfabClientId", std::string()};
    static inline Setting<std::string> sketchfabSource{"sketchfabSource", std::string()};
    static inline Setting<std::string> p3dinAddress{"p3dinAddress", std::string()};
    static inline Setting<std::string> p3dinUploadAddress{"p3dinUploadAddress", std::string()};
    static inline Setting<std::string> p3dinClientId{"p3dinClientId", std::string()};
    static inline Setting<std::string> p3dinRedirectAddress{"p3dinRedirectAddress", std::string()};
    static inline Setting<std::string> scanServerAddress{"scanServerAddress", std::string()};
    static inline Setting<std::string> programAddress{"programAddress", std::string()};
    /// What tells when to ask the user for the survey, and where the answers go. Nobody is asked unless both are set.
    static inline Setting<std::string> remoteConfigAddress{"remoteConfigAddress", std::string()};
    static inline Setting<std::string> surveyDatabaseAddress{"surveyDatabaseAddress", std::string()};
    /// Pictures of the ground for maps, ".../{z}/{x}/{y}.png", and whom they credit. Their server learns where the user
    /// scans, so there is none at first.
    static inline Setting<std::string> mapTileAddress{"mapTileAddress", std::string()};
    static inline Setting<std::string> mapTileCredit{"mapTileCredit", std::string()};
    /// Typed into "Console Passcode", it offers to show the debug console.
    static inline Setting<std::string> consoleAccessCode{"consoleAccessCode", std::string("9164")};

    /// Budgets of the processing.
    static int64_t maxProcessableMeshSize() { return AppUI::isPhone() ? 45'500'000 : 75'000'000; }
    static int64_t maxOutputFaces() { return AppUI::isPhone() ? 3'500'000 : 6'000'000; }
    static int64_t maxSmoothFaces() { return AppUI::isPhone() ? 12'000'000 : 18'000'000; }
    static int64_t maxUndupeFaces() { return AppUI::isPhone() ? 15'000'000 : 20'000'000; }
    static int64_t maxComboSimplifyFaces() { return AppUI::isPhone() ? 4'500'000 : 8'000'000; }
    static int64_t maxRefineImages() { return AppUI::isPhone() ? 3000 : 6000; }

    static void resetSurveyViewCount();

    /// Every setting above; null when none has that key.
    static const std::vector<const AnySetting*>& all();
    static const AnySetting* find(const std::string& key);
};
