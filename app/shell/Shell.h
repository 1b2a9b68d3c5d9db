#pragma once

#include "app/shell/Screen.h"

#include <QPointF>
#include <QQmlEngine>
#include <QTimer>
#include <QVariant>

#include <functional>

// How to make a screen
// --------------------
// Write a model and a view beside each other in your folder of app/; CMake finds both.
//
//   // NotesScreen.h                                      // NotesView.qml
//   class NotesScreen : public Screen {                   import QtQuick
//       Q_OBJECT                                          import Orvalis
//       QML_ELEMENT                                       Page {
//       QML_UNCREATABLE("")                                   required property NotesScreen screen
//       Q_PROPERTY(QString text MEMBER text               title: "Notes"
//                  NOTIFY changed)                            PillButton {
//   public:                                                       objectName: "save"
//       QString view() const override                             text: "Save"
//           { return "NotesView"; }                               onClicked: page.screen.save()
//       Q_INVOKABLE void save();                              }
//       QString text;                                     }
//   Q_SIGNALS:
//       void changed();
//   };
//
// Show it:   Shell::get().push(new NotesScreen);                   // Shell owns it from here on
//            Shell::get().present(new NotesScreen, Layer::Form);   // above the others, with a stack of its own
//            layer->kept = true;                                   // what `present` gave: closing it only puts it away
// Ask:       Shell::get().alert("Delete?", "…", {{.text = "Cancel", .role = Action::Cancel},
//                                {.text = "Delete", .run = [=] { … }, .role = Action::Destructive}});
// Work:      work(action, work, done) of Screen.h, or runWithHud(title, work, done) of Background.h, which keeps touches away.
// Settings:  derive from FormScreen (Form.h): a list of rows, no QML at all.
// 3D:        derive from SceneScreen (SceneView.h) and put a SceneView into the view.
// Controls:  the QML files of app/shell/. Colours come from Theme, icons by name: Icon { name: "gear" }
//            (names: phosphoricons.com). Durations are Theme.ms(n).
// See it:    orvalis screen NAME --png FILE [--click OBJECTNAME]…, after a line in app/screens.cpp.
// Test it:   tests/app/ drives the real screens by objectName; see tests/app/Screens.h.

/// A choice in an alert or menu.
struct Action {
    enum Role { Default, Cancel, Destructive };
    QString text;
    std::function<void()> run = {};
    Role role = Default;
    QString icon = {};     ///< in menus
    QString detail = {};   ///< in menus, a second line
    bool enabled = true;
    bool checked = false;  ///< in menus
};

/// An alert, or a menu when it has no title of its own to stop for. Made by Shell.
class Dialog : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QString title MEMBER title CONSTANT)
    Q_PROPERTY(QString message MEMBER message CONSTANT)
    Q_PROPERTY(QVariantList actions READ labels CONSTANT)
    Q_PROPERTY(bool menu MEMBER menu CONSTANT)
    Q_PROPERTY(QPointF anchor MEMBER anchor CONSTANT)
    Q_PROPERTY(bool asks MEMBER asks CONSTANT)
    Q_PROPERTY(QString input MEMBER input NOTIFY inputChanged)
    Q_PROPERTY(QString placeholder MEMBER placeholder CONSTANT)
public:
    QString title, message;
    QList<Action> actions;
    bool menu = false;
    QPointF anchor{-1, -1};  ///< in the window; negative: no place of its own
    bool asks = false;       ///< has a text field, which holds `input`
    QString input, placeholder;

    QVariantList labels() const;
Q_SIGNALS:
    void inputChanged();
};

/// A panel that keeps touches away while work runs. Made by Shell.
class Hud : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QString title MEMBER title NOTIFY changed)
    Q_PROPERTY(QString detail MEMBER detail NOTIFY changed)
    Q_PROPERTY(double progress MEMBER progress NOTIFY changed)
    Q_PROPERTY(bool cancellable READ cancellable NOTIFY changed)
    Q_PROPERTY(QString cancelText MEMBER cancelText NOTIFY changed)
    Q_PROPERTY(bool aside MEMBER aside NOTIFY changed)
public:
    QString title, detail;
    double progress = -1;  ///< 0 to 1; negative: unknown
    QString cancelText = "Cancel";
    std::function<void()> onCancel;
    bool aside = false;    ///< lets the screen be seen: the work shows something there

    bool cancellable() const { return bool(onCancel); }
    Q_INVOKABLE void cancel() { if (auto run = onCancel) run(); }
    void show(const QString& newDetail, double newProgress) { detail = newDetail, progress = newProgress; Q_EMIT changed(); }
Q_SIGNALS:
    void changed();
};

/// A stack of screens. The window has one; everything presented above it brings another.
class Layer : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(Style style READ style CONSTANT)
    Q_PROPERTY(int depth READ depth NOTIFY changed)
    Q_PROPERTY(bool kept MEMBER kept)
public:
    enum Style {
        Root,
        Sheet,       ///< at the bottom, as high as its view's implicitHeight
        Form,        ///< a card in the middle; the whole window on a phone
        FullScreen,
    };
    Q_ENUM(Style)

    explicit Layer(Style style) : style_(style) {}
    Style style() const { return style_; }
    /// Dismissing it only puts it away with all its screens, until `Shell::present` brings it back as it was.
    bool kept = false;
    int depth() const { return int(stack_.size()); }
    Screen* top() const { return stack_.isEmpty() ? nullptr : stack_.last(); }
    Q_INVOKABLE QList<QObject*> screens() const { return {stack_.begin(), stack_.end()}; }

    void push(Screen* screen);
    /// Takes the top screen away, never the last one of the layer.
    Q_INVOKABLE void pop() { popTo(depth() - 1); }
    void popToRoot() { popTo(1); }
    /// Takes `screen` away with all above it, unless it is the layer's first.
    void remove(Screen* screen) { popTo(int(stack_.indexOf(screen))); }
    /// Puts `screen` in the place of the top one.
    void replace(Screen* screen);

Q_SIGNALS:
    void pushed(Screen* screen);
    void popped(int depth);  ///< how many screens remain
    void replaced(Screen* screen);
    void changed();
    void dismissed();
    void returned();         ///< after it was put away

private:
    friend class Shell;
    void adopt(Screen* screen);
    void popTo(int depth);
    void setSeen(bool seen);

    Style style_;
    bool seen_ = false;      ///< on screen and not below a layer that fills the window
    QList<Screen*> stack_;
};

/// The one owner of what the window shows; QML only mirrors it, so flows can be tested without QML.
class Shell : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(bool dark READ dark WRITE setDark NOTIFY styleChanged)
    Q_PROPERTY(double motion READ motion WRITE setMotion NOTIFY styleChanged)
    Q_PROPERTY(Dialog* dialog READ dialog NOTIFY dialogChanged)
    Q_PROPERTY(Hud* hud READ hud NOTIFY hudChanged)
    Q_PROPERTY(QString banner READ banner NOTIFY bannerChanged)
public:
    static Shell& get();
    static Shell* create(QQmlEngine*, QJSEngine*);

    // --- screens ---

    /// Onto the front layer's stack.
    void push(Screen* screen) { front()->push(screen); }
    /// Back by one screen; the last screen of a presented layer takes the layer with it.
    Q_INVOKABLE void pop();
    void popToRoot() { front()->popToRoot(); }
    void replace(Screen* screen) { front()->replace(screen); }
    Screen* top() const { return front()->top(); }

    /// Shows a screen above the others; it may push more onto its own layer.
    Layer* present(Screen* screen, Layer::Style style = Layer::Form);
    /// Brings a kept layer to the front again.
    void present(Layer* layer);
    /// Closes the front layer, or `layer` with all above it. The window's own layer stays, and a kept one can come back.
    Q_INVOKABLE void dismiss(Layer* layer = nullptr);
    Layer* front() const { return layers_.last(); }
    Q_INVOKABLE QList<QObject*> layers() const { return {layers_.begin(), layers_.end()}; }

    /// What Escape, back buttons and taps outside do: the front question closes, else the innermost thing open in the
    /// top screen ends (`Screen::back`), else the screen goes, if it may. The window's first screen stays.
    Q_INVOKABLE void back();
    /// A close button: the whole front layer goes, if its screens may.
    Q_INVOKABLE void close();
    /// Whether every screen lets the window close, and all other work.
    Q_INVOKABLE bool mayQuit();
    /// For a screen that asks in `mayLeave`: what to do once the answer lets it go. If the window was to close, it closes then.
    std::function<void()> afterAnswer(std::function<void()> leave);
    /// What the window's close button does.
    void closeWindow();
    /// Asks `mayQuit` too, for work that belongs to no screen. To go on, it returns false, usually after an alert.
    void askBeforeQuit(std::function<bool()> mayQuit) { quitGuards_ << std::move(mayQuit); }

    // --- questions and messages ---

    /// Alerts wait for each other; a menu takes the place of an earlier menu.
    void alert(const QString& title, const QString& message, const QList<Action>& actions = {{.text = "OK"}});
    /// An alert with a text field. `done` gets the text when the user accepts.
    void ask(const QString& title, const QString& message, const QString& text, const QString& accept,
             std::function<void(const QString&)> done, const QString& placeholder = {});
    /// At a point of the window, as far as it fits; without one, as a list at the bottom or in the middle.
    void menu(QPointF anchor, const QList<Action>& actions, const QString& title = {}, const QString& message = {});
    Dialog* dialog() const { return dialogs_.isEmpty() ? nullptr : dialogs_.first(); }
    /// Answers the dialog; negative: closed without a choice, which runs the cancelling action if there is one.
    Q_INVOKABLE void choose(int action);

    Hud* showHud(const QString& title, std::function<void()> cancel = {});
    void hideHud();
    Hud* hud() const { return hud_; }

    /// A short message that goes away by itself.
    void showBanner(const QString& text);
    QString banner() const { return banner_; }

    // --- look ---

    bool dark() const { return dark_; }
    void setDark(bool dark);
    /// Factor of all durations; 0 in tests and pictures: nothing to wait for.
    double motion() const { return motion_; }
    void setMotion(double motion);

    /// Told by the window which item shows a screen.
    Q_INVOKABLE void shows(Screen* screen, QObject* item) { screen->shownBy_ = item; }
    /// Deletes `object` once its view has moved out.
    void release(QObject* object);

    /// Forgets everything on screen, for the end of the program and between tests.
    void reset();

Q_SIGNALS:
    void presented(Layer* layer);
    void dialogChanged();
    void hudChanged();
    void bannerChanged();
    void styleChanged();
    void scansChanged();     ///< on disk, by work that no screen waits for
    void settingsChanged();  ///< by the user; what shows lengths or depends on other settings follows

private:
    Shell();  // private, or QML would make a second one and never call create()
    void own(QObject* object);
    void show(Dialog* dialog);
    void tellSeen();

    QList<Layer*> layers_;
    QList<Layer*> putAway_;
    QList<Dialog*> dialogs_;  // the first one is on screen
    QList<std::function<bool()>> quitGuards_;
    bool quits_ = false;      // while `mayQuit` asks
    Hud* hud_ = nullptr;
    QString banner_;
    QTimer bannerTimer_;
    bool dark_ = false;
    double motion_ = 1;
};
