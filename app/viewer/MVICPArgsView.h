#pragma once

#include "app/shell/Form.h"
#include "core/mvicp/MVICPArgs.h"

/// Tunes the options of a front-camera scan's processing. Whoever opened it gets them when the user goes on.
class MVICPArgsView : public FormScreen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
public:
    using Done = std::function<void(const MVICPArgs&)>;
    explicit MVICPArgsView(const MVICPArgs& args, Done doneAction = {}, std::function<void()> cancelAction = {});
    static void present(const MVICPArgs& args, Done doneAction);
    QString view() const override { return "MVICPArgsPage"; }

    const MVICPArgs& args() const { return args_; }
    MVMode2 selectedMode() const { return selectedMode_; }

    Q_INVOKABLE void cancel();
    Q_INVOKABLE void process();

private:
    template <class Value> void toggle(const QString& title, Value MVICPArgs::*field);
    template <class Value> FormRow* stepper(const char* format, Value MVICPArgs::*field, double least, double most, double step);
    void apply(const MVICPArgs& preset);
    void select(MVMode2 mode);
    /// Rows that depend on others follow.
    void arrange();

    MVICPArgs args_;
    MVMode2 selectedMode_ = MVMode2::normal;
    const Done doneAction_;
    const std::function<void()> cancelAction_;
    FormRow *modes_, *maxDepth_, *chunkSize_, *maxDepthDiff_;
    QList<FormRow*> icpRows_;
    QList<std::function<void()>> refresh_;   ///< shows each field's value anew
};
