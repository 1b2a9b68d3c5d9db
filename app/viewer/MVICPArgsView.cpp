/*
 * Edits a private copy of the processing options, args_, and hands it to doneAction_ when the user
 * goes on. toggle() and stepper() bind a row to a field: the row's callback writes the field, and
 * a closure in refresh_ shows it again after a preset has replaced the values. select() keeps the
 * picker, selectedMode_ and args_.mode in step, and arrange() shows or hides the rows that depend
 * on other options.
 */
#include "app/viewer/MVICPArgsView.h"

#include "app/shell/Shell.h"
#include "core/base/Log.h"

#include <cmath>

namespace {
// The names are looked up by the enumerator's number, so their order has to follow MVMode2.
const char* nameOf(MVMode2 mode) {
    static const char* names[]{"normal", "fragments", "merging", "odometry"};
    return names[int(mode)];
}
}

MVICPArgsView::MVICPArgsView(const MVICPArgs& args, Done doneAction, std::function<void()> cancelAction)
    : FormScreen("Options"), args_(args), doneAction_(std::move(doneAction)), cancelAction_(std::move(cancelAction)) {
    using Args = MVICPArgs;
    modes_ = form()->choice("Method", {"Normal", "Fragments", "Merging", "Odometry"}, int(selectedMode_), [this](int mode) { select(MVMode2(mode)); });

    form()->section("Presets");
    // The button holds a reference to its preset, not a copy, so the list has to live as long as
    // the form.
    for (const MVICPPreset& preset : mvicpPresets()) form()->button(preset.title, [this, &preset] { apply(preset.args); });

    form()->section();
    toggle("Show in 3D", &Args::show_debug_3d);

    form()->section("Matching");
    stepper("Max Radius Factor:  %5.2f", &Args::max_radius_factor, 0.01, 0.08, 0.01)->detail = "Lower means stricter keypoint matching";
    stepper("Max Offsets:  %6.0f", &Args::max_offsets, 1000, 100000, 5000);
    stepper("Min Align Score:  %5.2f", &Args::min_required_align_score, 0, 1, 0.05);
    toggle("Render Tracks Video", &Args::render_tracks_video);

    form()->section("Reconstruction");
    stepper("Voxel Size (mm):  %5.2f", &Args::voxel_size_mm, 1, 12, 0.5);
    maxDepth_ = stepper("Max Depth (m):  %5.2f", &Args::max_depth, 0.25, 2, 0.05);

    form()->section("MVICP");
    toggle("Run MVICP", &Args::should_run_mv_icp);
    // These rows are kept together because arrange() hides them when MVICP is switched off.
    icpRows_ = {
        stepper("MV Random Drop:  %5.2f", &Args::mv_random_drop, 0, 0.99, 0.015),
        stepper("Translation Steps:  %4.0f", &Args::translation_iters, 0, 20, 1),
        stepper("Rotation Steps:  %4.0f", &Args::rotation_iters, 0, 6, 1),
        stepper("Max Frames:  %4.0f", &Args::mv_max_frames, 20, 400, 50),
        stepper("Cutoff Dist:  %5.3f", &Args::mv_icp_cutoff_dist, 0.01, 0.6, 0.01),
        stepper("Cutoff Dampen:  %5.3f", &Args::mv_icp_cutoff_dampen, 0.1, 1, 0.05),
        stepper("Match Voxel Size:  %6.3f", &Args::mv_voxel_size, 0.001, 0.02, 0.0015),
    };

    form()->section("Merging Params");
    chunkSize_ = stepper("Chunk Size:  %4.0f", &Args::mg_chunk_size, 2, 30, 2);
    form()->section("Odometry Params");
    maxDepthDiff_ = stepper("Max Depth Diff:  %5.3f", &Args::mv_odo_max_depth_diff, 0.005, 0.1, 0.005);

    form()->section();
    FormRow* no = form()->button("Cancel", [this] { cancel(); });
    no->symbol = "x", no->destructive = true;
    FormRow* yes = form()->button("Process", [this] { process(); });
    yes->symbol = "check", yes->affirmative = true;

    connect(form(), &Form::stored, this, [this] { arrange(); });
    // The first call comes after all rows exist, as arrange() uses row pointers that have no value
    // before.
    arrange();
}

void MVICPArgsView::present(const MVICPArgs& args, Done doneAction) {
    Shell::get().present(new MVICPArgsView(args, std::move(doneAction)), Layer::Form);
}

template <class Value>
void MVICPArgsView::toggle(const QString& title, Value MVICPArgs::*field) {
    FormRow* row = form()->toggle(title, args_.*field, [this, field](bool on) { args_.*field = on; });
    refresh_ << [this, row, field] { row->show(args_.*field); };
}

// The row works in doubles whatever the field's type, so the format needs a floating-point
// conversion even for whole numbers. On the way back an integer field drops any fraction.
template <class Value>
FormRow* MVICPArgsView::stepper(const char* format, Value MVICPArgs::*field, double least, double most, double step) {
    FormRow* row = form()->stepper(format, double(args_.*field), least, most, step, [this, field](double value) { args_.*field = Value(value); });
    refresh_ << [this, row, field] { row->show(double(args_.*field)); };
    return row;
}

// The values are replaced first, because the refresh closures read them from args_. A preset whose
// mode has no counterpart in MVMode2 leaves the picker as it was.
void MVICPArgsView::apply(const MVICPArgs& preset) {
    args_ = preset;
    if (const auto mode = mvMode2(int(args_.mode))) select(*mode);
    for (const auto& refresh : refresh_) refresh();
    arrange();
}

void MVICPArgsView::select(MVMode2 mode) {
    if (mode == selectedMode_) return;
    selectedMode_ = mode;
    logLine(std::string("change ") + nameOf(mode));
    args_.mode = mvMode(mode);
    modes_->show(int(mode));
}

void MVICPArgsView::arrange() {
    for (FormRow* row : icpRows_) row->setShown(args_.should_run_mv_icp);
    chunkSize_->setShown(args_.mode == MVMode::Merging);
    maxDepthDiff_->setShown(args_.mode == MVMode::Odometry);
    // The depth picks the hue, and fmod keeps it below 1 as the colour needs: 0.25 m gives 0.135,
    // while 2 m wraps round to 0.08.
    maxDepth_->tint = QColor::fromHsvF(std::fmod(args_.max_depth / 1.85f, 1.f), 0.85f, 0.85f);
    // The tint is a plain field, so the row has to be told that it changed.
    Q_EMIT maxDepth_->changed();
}

void MVICPArgsView::cancel() {
    Shell::get().dismiss(layer());
    if (cancelAction_) cancelAction_();
}

void MVICPArgsView::process() {
    // The form leaves before the action runs, since the action may bring up an alert or a progress
    // panel of its own.
    Shell::get().dismiss(layer());
    if (doneAction_) doneAction_(args_);
}
