#include "app/storage/Crop.h"

#include <Eigen/LU>
#include <algorithm>

using enum ScanModel;

static const char* fileOf(ScanModel model) {
    return model == Textured ? "textured_output.obj" : model == Refined ? "export_refined.obj" : "export.obj";
}

/// Earlier versions kept no box for some crops. An edit of theirs that moved nothing was one of those.
static bool croppedInEditor(const ScanInfo& record) {
    if (record.editStatusTexturedModel != ScanInfo::EditStatus::Edited || record.editCutNothing) return false;
    return record.editBox || !record.editTransform;
}

ScanModel shownModel(const Scan& scan) {
    if (scan.hasTexturedModel()) return Textured;
    return scan.untexturedMeshURL() == scan.url / fileOf(Refined) ? Refined : Captured;
}

bool carriesCrop(const ScanInfo& record, ScanModel model) {
    if (model == Textured) return croppedInEditor(record) || (record.refinedBox && !record.editBox);
    return model == Refined && record.refinedBox;
}

std::shared_ptr<OrientedBoundingBox> boxOf(const ScanInfo& record, ScanModel model) {
    if (model == Textured && record.editBox) return record.editBox;
    return model != Captured && record.refinedBox ? record.refinedBox : record.userOBB;
}

void setBoxOf(ScanInfo& record, ScanModel model, std::shared_ptr<OrientedBoundingBox> box) {
    if (model == Textured && (record.editBox || croppedInEditor(record))) record.editBox = std::move(box);
    else (carriesCrop(record, model) ? record.refinedBox : record.userOBB) = std::move(box);
}

std::shared_ptr<OrientedBoundingBox> boxAroundModel(const Scan& scan) {
    if (!scan.scanInfo) return nullptr;
    const auto stored = boxOf(*scan.scanInfo, shownModel(scan));
    if (!stored || !scan.scanInfo->editTransform) return stored;
    auto box = std::make_shared<OrientedBoundingBox>(stored->points);
    box->applyTransform(scan.shownFromCaptured());
    return box;
}

void forgetEdit(ScanInfo& record, std::shared_ptr<OrientedBoundingBox> box) {
    record.editStatusTexturedModel = ScanInfo::EditStatus::NotEdited;
    record.editTransform.reset(), record.editBox = std::move(box), record.editCutNothing = record.refinedSinceTextured = false;
}

void forgetRefinedEdit(ScanInfo& record, bool textureStays) {
    if (textureStays && record.refinedBox && !record.editBox) {
        record.editStatusTexturedModel = ScanInfo::EditStatus::Edited;
        record.editBox = record.refinedBox, record.editCutNothing = false;
    }
    record.refinedBox.reset();
    record.modifiedStatusRefinedModel = ScanInfo::ModifiedStatus::NotModified;
}

void recordMeshChange(ScanInfo& record, std::shared_ptr<OrientedBoundingBox> box, bool cropped) {
    forgetEdit(record);
    record.modifiedStatusRefinedModel = ScanInfo::ModifiedStatus::Modified;
    record.refinedBox.reset();
    (cropped ? record.refinedBox : record.userOBB) = std::move(box);
}

void recordEdit(ScanInfo& record, const EditedModel& model, bool replaced) {
    const bool cutInRefinedMesh = !replaced && record.refinedBox && !record.editBox;
    record.editCutNothing = !model.cut && (!model.wasCut || cutInRefinedMesh);
    if (replaced) {
        record.editBox = !record.editCutNothing || record.refinedBox ? model.leastBox() : nullptr;
    } else if (!record.editCutNothing) {
        const auto box = model.boxAround(record);
        record.editBox = box ? box : model.leastBox();
    }
    record.editStatusTexturedModel = ScanInfo::EditStatus::Edited;
    record.editTransform = model.editedFromCaptured;
    record.refinedSinceTextured = false;
    if (model.editedFromCaptured.isApprox(Eigen::Matrix4f::Identity(), 1e-6f)) record.editTransform.reset();
}

void fitBoxes(Scan& scan) {
    ScanInfo& record = *scan.scanInfo;
    auto whole = wholeShape(scan, texturedModelFiles());
    if (whole || (whole = wholeShape(scan))) {
        SimpleMesh mesh = *whole->mesh;
        mesh.applyTransform(whole->editedFromCaptured.inverse());
        if (OBBPoints found; mesh.getMinOBB(found, thingBoxTolerance, 0.05f))
            record.userOBB = std::make_shared<OrientedBoundingBox>(std::to_array(found.corners));
    }
    for (auto [model, box] : {std::pair{Refined, &record.refinedBox}, {Textured, &record.editBox}})
        if (const auto left = *box ? shapeOf(scan, model) : std::nullopt) *box = left->leastBox();   // around what a crop left
}

std::optional<EditedModel> shapeOf(const Scan& scan, ScanModel model) {
    auto shape = EditedModel::shapeIn(scan.url / fileOf(model));
    if (shape && model == Textured && scan.scanInfo) shape->editedFromCaptured = scan.scanInfo->editedFromCaptured();
    return shape;
}

std::optional<EditedModel> wholeShape(const Scan& scan, const std::vector<std::string>& outdated) {
    const ScanInfo record = scan.scanInfo.value_or(ScanInfo());
    auto goes = [&](ScanModel model) { return std::ranges::count(outdated, fileOf(model)) > 0; };
    for (ScanModel model : {Textured, Refined, Captured}) {
        if (goes(model) || carriesCrop(record, model)) continue;
        if (model == Textured && (record.editBox || !(goes(Refined) ? scan.hasTextureFiles() : scan.hasTexturedModel()))) continue;
        if (auto shape = shapeOf(scan, model)) return shape;
    }
    return {};
}

std::string LostEdits::sentences(const std::string& lead) const {
    return (crop ? lead + "The crop will be lost." : "") + (move ? lead + "Moving, turning and scaling will be undone." : "");
}

LostEdits lostEdits(Scan scan, ModelChange change) {
    scan.loadScanInfo();
    const ScanInfo record = scan.scanInfo.value_or(ScanInfo());
    const bool textured = scan.hasTextureFiles(), own = textured && croppedInEditor(record), moved = textured && record.editTransform;
    switch (change) {
        case ModelChange::ChangeMesh: return {own && !scan.hasTexturedModel(), moved};   // only the model that is shown is carried over
        case ModelChange::DeleteTexture: return {own, moved};
        case ModelChange::DeleteRefined: return {carriesCrop(record, Refined) && !(textured && carriesCrop(record, Textured)), false};
        case ModelChange::Revert: break;
    }
    return {own || carriesCrop(record, Refined), moved};
}
