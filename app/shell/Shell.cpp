#include "app/shell/Shell.h"

#include "core/base/MessageText.h"

#include <QGuiApplication>
#include <QScopeGuard>
#include <QWindow>

#include <algorithm>
#include <utility>

QVariantList Dialog::labels() const {
    QVariantList list;
    for (const Action& action : actions)
        list << QVariantMap{{"text", action.text}, {"role", int(action.role)}, {"icon", action.icon},
                            {"detail", action.detail}, {"enabled", action.enabled}, {"checked", action.checked}};
    return list;
}

// --- Layer ---

void Layer::adopt(Screen* screen) {
    screen->setParent(this);
    QJSEngine::setObjectOwnership(screen, QJSEngine::CppOwnership);
    screen->layer_ = this;
}

void Layer::push(Screen* screen) {
    adopt(screen);
    if (Screen* covered = top(); covered && seen_) covered->disappear();
    stack_ << screen;
    Q_EMIT pushed(screen);
    Q_EMIT changed();
    if (seen_) screen->appear();
}

void Layer::popTo(int depth) {
    if (depth < 1 || depth >= stack_.size()) return;
    if (seen_) top()->disappear();
    QList<Screen*> gone = stack_.mid(depth);
    stack_.resize(depth);
    Q_EMIT popped(depth);
    Q_EMIT changed();
    for (Screen* screen : gone) Shell::get().release(screen);
    if (seen_) top()->appear();
}

void Layer::replace(Screen* screen) {
    if (stack_.isEmpty()) return push(screen);
    adopt(screen);
    Screen* old = std::exchange(stack_.last(), screen);
    if (seen_) old->disappear();
    Q_EMIT replaced(screen);
    Shell::get().release(old);
    if (seen_) screen->appear();
}

void Layer::setSeen(bool seen) {
    if (std::exchange(seen_, seen) == seen || !top()) return;
    if (seen) top()->appear(); else top()->disappear();
}

// --- Shell ---

Shell::Shell() {
    bannerTimer_.setSingleShot(true);
    connect(&bannerTimer_, &QTimer::timeout, this, [this] { banner_.clear(); Q_EMIT bannerChanged(); });
    layers_ << new Layer(Layer::Root);
    own(layers_.first());
    tellSeen();
}

Shell& Shell::get() {
    static Shell* shell = new Shell;  // never deleted: its timers may not outlive the application
    return *shell;
}

Shell* Shell::create(QQmlEngine*, QJSEngine*) {
    QJSEngine::setObjectOwnership(&get(), QJSEngine::CppOwnership);
    return &get();
}

void Shell::own(QObject* object) {
    object->setParent(this);
    QJSEngine::setObjectOwnership(object, QJSEngine::CppOwnership);
}

void Shell::release(QObject* object) {
    QTimer::singleShot(std::max(10, int(1000 * motion_)), object, [this, object] {
        QList<Screen*> screens = object->findChildren<Screen*>();
        if (auto* screen = qobject_cast<Screen*>(object)) screens << screen;
        bool shown = std::any_of(screens.begin(), screens.end(), [](Screen* screen) { return screen->shownBy_; });
        if (shown) release(object); else object->deleteLater();
    });
}

void Shell::pop() {
    if (front()->depth() > 1) front()->pop();
    else dismiss();
}

Layer* Shell::present(Screen* screen, Layer::Style style) {
    auto* layer = new Layer(style);
    own(layer);
    layer->push(screen);
    layers_ << layer;
    tellSeen();
    Q_EMIT presented(layer);
    return layer;
}

void Shell::present(Layer* layer) {
    if (!putAway_.removeOne(layer)) return;
    layers_ << layer;
    tellSeen();
    Q_EMIT layer->returned();
}

void Shell::dismiss(Layer* layer) {
    if (!layer) layer = front();
    if (layer == layers_.first() || !layers_.contains(layer)) return;
    while (layers_.contains(layer)) {
        Layer* last = layers_.takeLast();
        last->setSeen(false);
        Q_EMIT last->dismissed();
        if (last->kept) putAway_ << last; else release(last);
    }
    tellSeen();
}

void Shell::tellSeen() {
    const auto whole = std::find_if(layers_.rbegin(), layers_.rend(), [](Layer* layer) { return layer->style() == Layer::FullScreen; });
    const auto below = whole == layers_.rend() ? 0 : layers_.rend() - whole - 1;
    for (int i = 0; i < below; ++i) layers_[i]->setSeen(false);   // first, so that what they hold is free
    for (auto i = below; i < layers_.size(); ++i) layers_[i]->setSeen(true);
}

void Shell::back() {
    if (dialog()) return choose(-1);
    if (hud_) return;  // only its own button cancels work
    Screen* screen = top();
    if (!screen || screen->back()) return;
    if ((front()->depth() > 1 || layers_.size() > 1) && screen->mayLeave()) pop();
}

static bool mayLeave(const QList<Screen*>& screens) {
    return std::all_of(screens.rbegin(), screens.rend(), [](Screen* screen) { return screen->mayLeave(); });
}

void Shell::close() { if (front()->kept || mayLeave(front()->stack_)) dismiss(); }

bool Shell::mayQuit() {
    quits_ = true;
    const auto asked = qScopeGuard([this] { quits_ = false; });
    const QList<Layer*> all = putAway_ + layers_;
    return std::all_of(all.rbegin(), all.rend(), [](Layer* layer) { return mayLeave(layer->stack_); }) &&
           std::all_of(quitGuards_.begin(), quitGuards_.end(), [](const auto& mayQuit) { return mayQuit(); });
}

std::function<void()> Shell::afterAnswer(std::function<void()> leave) {
    return [this, quits = quits_, leave = std::move(leave)] {
        leave();
        if (quits) QMetaObject::invokeMethod(this, &Shell::closeWindow, Qt::QueuedConnection);
    };
}

void Shell::closeWindow() {
    for (QWindow* window : QGuiApplication::topLevelWindows()) window->close();
}

void Shell::show(Dialog* dialog) {
    own(dialog);
    if (dialog->menu && this->dialog() && this->dialog()->menu) release(dialogs_.takeFirst());
    // A menu belongs to the touch that opened it, so it doesn't wait behind an alert.
    if (dialog->menu) dialogs_.prepend(dialog); else dialogs_ << dialog;
    Q_EMIT dialogChanged();
}

static QString forPeople(const QString& message) { return QString::fromStdString(withoutWorkingPaths(message.toStdString())); }

void Shell::alert(const QString& title, const QString& message, const QList<Action>& actions) {
    auto* dialog = new Dialog;
    dialog->title = title, dialog->message = forPeople(message), dialog->actions = actions;
    show(dialog);
}

void Shell::ask(const QString& title, const QString& message, const QString& text, const QString& accept,
                std::function<void(const QString&)> done, const QString& placeholder) {
    auto* dialog = new Dialog;
    dialog->title = title, dialog->message = message;
    dialog->asks = true, dialog->input = text, dialog->placeholder = placeholder;
    dialog->actions = {{.text = "Cancel", .role = Action::Cancel},
                       {.text = accept, .run = [dialog, done] { done(dialog->input); }}};
    show(dialog);
}

void Shell::menu(QPointF anchor, const QList<Action>& actions, const QString& title, const QString& message) {
    auto* dialog = new Dialog;
    dialog->menu = true, dialog->anchor = anchor, dialog->actions = actions;
    dialog->title = title, dialog->message = message;
    show(dialog);
}

void Shell::choose(int action) {
    if (dialogs_.isEmpty()) return;
    Dialog* dialog = dialogs_.first();
    if (action < 0) {
        auto cancel = std::find_if(dialog->actions.begin(), dialog->actions.end(),
                                   [](const Action& one) { return one.role == Action::Cancel; });
        if (cancel != dialog->actions.end()) action = int(cancel - dialog->actions.begin());
    }
    if (action < dialog->actions.size() && action >= 0 && !dialog->actions[action].enabled) return;
    dialogs_.removeFirst();
    Q_EMIT dialogChanged();
    // The action may delete whoever asked, or ask the next question.
    auto run = action >= 0 && action < dialog->actions.size() ? dialog->actions[action].run : nullptr;
    if (run) run();
    release(dialog);
}

Hud* Shell::showHud(const QString& title, std::function<void()> cancel) {
    if (hud_) release(hud_);
    hud_ = new Hud;
    own(hud_);
    hud_->title = title;
    hud_->onCancel = std::move(cancel);
    Q_EMIT hudChanged();
    return hud_;
}

void Shell::hideHud() {
    if (Hud* old = std::exchange(hud_, nullptr)) {
        Q_EMIT hudChanged();
        release(old);
    }
}

void Shell::showBanner(const QString& text) {
    banner_ = forPeople(text);
    bannerTimer_.start(std::max(2500, 1000 + 60 * int(banner_.size())));   // long enough to be read
    Q_EMIT bannerChanged();
}

void Shell::setDark(bool dark) {
    if (std::exchange(dark_, dark) != dark) Q_EMIT styleChanged();
}

void Shell::setMotion(double motion) {
    motion_ = motion;
    Q_EMIT styleChanged();
}

void Shell::reset() {
    while (!dialogs_.isEmpty()) {
        release(dialogs_.takeFirst());
        Q_EMIT dialogChanged();
    }
    hideHud();
    for (Layer* layer : layers_ + putAway_) layer->kept = false;
    if (layers_.size() > 1) dismiss(layers_[1]);
    for (Layer* layer : std::exchange(putAway_, {})) {
        Q_EMIT layer->dismissed();
        release(layer);
    }
    front()->popToRoot();
    bannerTimer_.stop();
    banner_.clear();
    Q_EMIT bannerChanged();
}
