#pragma once

#include "app/storage/Scan.h"
#include "core/base/Job.h"
#include "core/geometry/SaveAnchorReturnInfo.h"

#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

/// What estimates and presets need to know of a scan. Measured once, since it reads the captured mesh.
struct ScanSize {
    bool hasRecord = false;
    ScanMode captureMode = ScanMode::Unknown;
    int64_t faces = 1'000'000;   ///< of the captured mesh
    int64_t depthImages = 0, frameImages = 0;
    bool depthThroughout = true; ///< not only for a part of the walk
    double surface = 0;          ///< square metres of the captured mesh
    bool refined = false;        ///< a refined mesh is there

    static ScanSize of(const Scan& scan);
    /// Its two steps: what the record and the folder tell, and the surface, for which a mesh is read.
    static ScanSize counted(const Scan& scan);
    void measure(const Scan& scan);
    /// Whether the depth images can be fused again.
    bool isRefineable() const;
    /// Faces that fusing again gives, before they are simplified.
    int64_t refinedFaces(float voxelSizeMM) const;
};

/// What becomes of the user's changes to a model that a run would replace.
enum class Edits { Stay, MayGo };

/// Why a run was refused that would lose them.
inline constexpr const char* editsWouldGo = "Processing again undoes your changes to the model";

/// A way from a captured scan to a finished model. Processes are values: each run works by its own copy.
class ScanProcess {
public:
    std::string title;
    std::string leftOut;   ///< a sentence that comes with the result when this process makes less of a scan than could be

    virtual ~ScanProcess() = default;
    virtual double estimatedDuration(const ScanSize& scan) const = 0;  ///< seconds
    /// Whether this device can be expected to manage a scan of that size.
    virtual bool canProcess(const ScanSize& scan) const = 0;

    /// Whether a run would take away what the user did to a model.
    virtual bool losesEdits(const Scan& scan) const;

    /// Works on the calling thread. After a failed or cancelled run the scan and its record are as they were. Unless edits
    /// may go, a run that would lose them is refused with `editsWouldGo`.
    Result<SaveAnchorReturnInfo> run(Scan& scan, const Job& job = {}, Edits edits = Edits::Stay) const;

    /// The work itself: the new models go into `folder`.
    virtual Result<SaveAnchorReturnInfo> make(const Scan& scan, const std::filesystem::path& folder, const Job& job) const = 0;
};

/// Fuses the saved depth again, finer than while capturing. An existing texture stays.
struct RefineScanProcess final : ScanProcess {
    float voxelSizeMM = 14;
    int smoothingIterations = 1;
    float simplificationFraction = 0.1f;  ///< share of the faces to keep
    int minConfidence = 1;                ///< what is measured with less than 2 weighs less
    bool keepsDoubtfulLines = true;       ///< thin things count with any confidence
    bool autoSetSimplifySettings = true;  ///< the share follows from the mesh
    float truncDistMultiplier = 6;        ///< of the voxel size

    RefineScanProcess() { title = "Refine Scan"; }
    /// Takes truncation and, once chosen, the confidence from the settings.
    static RefineScanProcess withSettings();
    double estimatedDuration(const ScanSize& scan) const override;
    bool canProcess(const ScanSize& scan) const override;
    bool losesEdits(const Scan& scan) const override;
    Result<SaveAnchorReturnInfo> make(const Scan& scan, const std::filesystem::path& folder, const Job& job) const override;
};

/// Textures the mesh from the photographs, as well as they allow.
struct TextureScanProcess final : ScanProcess {
    bool useRefinedMeshIfAvailable = false;
    bool diagnose = false;       ///< also draws how the texture comes about: `texturePictures`
    std::filesystem::path mesh;  ///< another than the scan's own

    TextureScanProcess() { title = "Texture Scan"; }
    double estimatedDuration(const ScanSize& scan) const override;
    bool canProcess(const ScanSize& scan) const override;
    bool losesEdits(const Scan& scan) const override;
    Result<SaveAnchorReturnInfo> make(const Scan& scan, const std::filesystem::path& folder, const Job& job) const override;
};

/// Textures within seconds: one colour for every face, or a piece of photograph in `fullMode`.
struct QuickTextureScanProcess final : ScanProcess {
    bool fullMode = false, useRefinedMeshIfAvailable = false;
    std::filesystem::path mesh;

    QuickTextureScanProcess() { title = "Texture Scan"; }
    double estimatedDuration(const ScanSize& scan) const override;
    bool canProcess(const ScanSize& scan) const override;
    bool losesEdits(const Scan& scan) const override;
    Result<SaveAnchorReturnInfo> make(const Scan& scan, const std::filesystem::path& folder, const Job& job) const override;
};

/// Refines and textures. Without depth images the captured mesh is smoothed and simplified instead.
struct HighQualityProcess final : ScanProcess {
    bool isRefineEnabled = true;
    float refineVoxelSizeMM = 14;
    int smoothingIterations = 1;
    bool autoSetSimplifySettings = true;
    float simplificationFraction = 0.1f;

    HighQualityProcess() { title = "HD"; }
    /// Derives voxel size and simplification from the scan.
    void autoVoxelSize(const ScanSize& scan);
    RefineScanProcess refine() const;
    double estimatedDuration(const ScanSize& scan) const override;
    bool canProcess(const ScanSize& scan) const override;
    Result<SaveAnchorReturnInfo> make(const Scan& scan, const std::filesystem::path& folder, const Job& job) const override;

private:
    int64_t facesToTexture(const ScanSize& scan) const;
    Result<SaveAnchorReturnInfo> smoothAndSimplify(const Scan& scan, const std::filesystem::path& output, const Job& job) const;
};

/// The tabs of the processing sheet.
enum class ProcessScanPresetType { HighQuality, MediumQuality, FastQuality, CustomQuality };

struct ScanProcessing {
    struct Tab {
        ProcessScanPresetType type;
        const char* title;
        const char* name;   ///< on the command line
    };
    static constexpr Tab tabs[] = {{ProcessScanPresetType::HighQuality, "HD", "hd"},
                                   {ProcessScanPresetType::MediumQuality, "Medium", "medium"},
                                   {ProcessScanPresetType::FastQuality, "Fast", "fast"},
                                   {ProcessScanPresetType::CustomQuality, "Custom", "custom"}};

    /// The preset as this scan and the settings ask for it.
    static std::unique_ptr<ScanProcess> preset(ProcessScanPresetType type, const ScanSize& scan);
    /// The preset that is offered first.
    static ProcessScanPresetType firstChoice(const ScanSize& scan);
    /// The share of a refined mesh's faces that suits its size and the number of photographs.
    static float simplificationFraction(int64_t faces, int64_t images);
};
