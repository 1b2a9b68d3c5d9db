#pragma once

#include "app/storage/EditedModel.h"

// Which model carries the user's crop, and which box is whose
// -----------------------------------------------------------
// A crop is made on the textured model. Changing the mesh carries it into the refined one, and a texture that is made of that
// mesh has it too. The box goes with the crop, so `userOBB` stays that of the whole model and is there when this returns.

enum class ScanModel { Captured, Refined, Textured };

/// The one of `Scan::meshURL`; points count as captured.
ScanModel shownModel(const Scan& scan);

bool carriesCrop(const ScanInfo& record, ScanModel model);

/// In the captured coordinates; null without a box.
std::shared_ptr<OrientedBoundingBox> boxOf(const ScanInfo& record, ScanModel model);
/// For a box that was searched or adjusted on that model.
void setBoxOf(ScanInfo& record, ScanModel model, std::shared_ptr<OrientedBoundingBox> box);
/// The box around the scan's best model as it is shown: carried along with an edited textured one. Null without a box.
std::shared_ptr<OrientedBoundingBox> boxAroundModel(const Scan& scan);

// --- for the steps that change models: only these write which box and crop each has ---

/// For whoever deletes the textured model or makes it anew, with a `box` if it was made of another mesh than the scan's best one.
void forgetEdit(ScanInfo& record, std::shared_ptr<OrientedBoundingBox> box = nullptr);
/// For whoever deletes the refined mesh or makes it anew. A textured model that was made of it and stays keeps its crop.
void forgetRefinedEdit(ScanInfo& record, bool textureStays);
/// The scan's best mesh was changed into the refined one, with its crop if it was `cropped`, and the textured model is gone.
void recordMeshChange(ScanInfo& record, std::shared_ptr<OrientedBoundingBox> box, bool cropped);
/// The textured model is `model` now. If that `replaced` another one, the record's boxes aren't its own.
void recordEdit(ScanInfo& record, const EditedModel& model, bool replaced);
/// After a turn the least upright boxes are others.
void fitBoxes(Scan& scan);

/// Nothing when it is missing or can't be read.
std::optional<EditedModel> shapeOf(const Scan& scan, ScanModel model);
/// The best model that `userOBB` is about, among the files that aren't `outdated`. A front-camera scan may have none.
std::optional<EditedModel> wholeShape(const Scan& scan, const std::vector<std::string>& outdated = {});

// --- for the questions before them ---

enum class ModelChange { ChangeMesh, DeleteTexture, DeleteRefined, Revert };

/// What the user did in the editor that a change would take away.
struct LostEdits {
    bool crop = false, move = false;

    /// For the user, each sentence behind `lead`; empty when nothing is lost.
    std::string sentences(const std::string& lead = " ") const;
};
/// By the record as it is now: another program may have edited the scan.
LostEdits lostEdits(Scan scan, ModelChange change);
