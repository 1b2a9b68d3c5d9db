#pragma once

#include "app/shell/Screen.h"

#include <QColor>
#include <QVariant>

#include <functional>

/// One row of a form. It reads its value when it is made and stores each change at once.
class FormRow : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(Kind kind MEMBER kind CONSTANT)
    Q_PROPERTY(QString title MEMBER title NOTIFY changed)
    Q_PROPERTY(QString detail MEMBER detail NOTIFY changed)
    Q_PROPERTY(QVariant value MEMBER value WRITE setValue NOTIFY changed)
    Q_PROPERTY(QString valueText READ valueText NOTIFY changed)
    Q_PROPERTY(QStringList options MEMBER options CONSTANT)
    Q_PROPERTY(double least MEMBER least CONSTANT)
    Q_PROPERTY(double most MEMBER most CONSTANT)
    Q_PROPERTY(double step MEMBER step CONSTANT)
    Q_PROPERTY(bool digits MEMBER digits CONSTANT)
    Q_PROPERTY(bool secret MEMBER secret CONSTANT)
    Q_PROPERTY(bool enabled MEMBER enabled NOTIFY changed)
    Q_PROPERTY(bool destructive MEMBER destructive CONSTANT)
    Q_PROPERTY(bool affirmative MEMBER affirmative CONSTANT)
    Q_PROPERTY(bool shown MEMBER shown NOTIFY changed)
    Q_PROPERTY(QString symbol MEMBER symbol CONSTANT)
    Q_PROPERTY(QColor tint MEMBER tint NOTIFY changed)
public:
    enum Kind { Toggle, Choice, Stepper, Slider, Text, Area, Button, Link, Label };
    Q_ENUM(Kind)

    Kind kind = Label;
    QString title;
    QString detail;                  ///< a second line; a text row's placeholder
    QVariant value;                  ///< bool, index of the option, number or text, by kind
    QStringList options;
    double least = 0, most = 1, step = 0;
    bool digits = false, secret = false, enabled = true, shown = true;
    bool destructive = false, affirmative = false;   ///< a button in red or green
    QString symbol;                  ///< a button's icon; both then stand in the middle
    QColor tint;                     ///< of the title; invalid: as the others
    std::function<void(const QVariant&)> store;
    std::function<void()> run;
    std::function<QString(double)> text;  ///< how a stepper's or slider's value reads

    QString valueText() const;
    void setValue(const QVariant& changed);
    void setShown(bool now) { shown = now; Q_EMIT changed(); }
    /// Shows another value without storing it.
    void show(const QVariant& other) { value = other; Q_EMIT changed(); }
    Q_INVOKABLE void press() { if (run) run(); }
Q_SIGNALS:
    void changed();
    void stored();   ///< after the user changed the value
};

/// Sections of rows, shown by FormView.qml.
class Form : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QVariantList sections READ sections NOTIFY changed)
public:
    /// The rows that follow belong to it.
    void section(const QString& header = {}, const QString& footer = {});

    FormRow* toggle(const QString& title, bool value, std::function<void(bool)> store);
    /// `value` is the index of the option.
    FormRow* choice(const QString& title, const QStringList& options, int value, std::function<void(int)> store);
    FormRow* stepper(const QString& title, int value, int least, int most, std::function<void(int)> store);
    /// A stepper for any number, whose title tells the value: "Depth:  %5.2f". A value beyond the range stays until the user steps.
    FormRow* stepper(const char* format, double value, double least, double most, double step, std::function<void(double)> store);
    FormRow* slider(const QString& title, double value, double least, double most, std::function<void(double)> store,
                    std::function<QString(double)> text = {});
    FormRow* text(const QString& title, const QString& value, std::function<void(const QString&)> store);
    /// Text of several lines.
    FormRow* area(const QString& title, const QString& value, std::function<void(const QString&)> store);
    FormRow* button(const QString& title, std::function<void()> run);
    /// A button that leads to another screen.
    FormRow* link(const QString& title, std::function<void()> run);
    FormRow* label(const QString& title, const QString& value);

    /// A switch for anything with get() and set(), for instance a setting.
    template <class Setting>
    FormRow* toggle(const QString& title, Setting& setting) {
        return toggle(title, bool(setting.get()), [&setting](bool on) { setting.set(on); });
    }

    FormRow* row(const QString& title) const;
    void clear();
    QVariantList sections() const;
Q_SIGNALS:
    void changed();
    void stored();   ///< after the user changed any row

private:
    FormRow* add(FormRow::Kind kind, const QString& title, const QVariant& value);
    struct Section { QString header, footer; QList<FormRow*> rows; };
    QList<Section> sections_;
};

/// A screen that is a form: derive from it and add the rows in the constructor.
class FormScreen : public Screen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QString title MEMBER title CONSTANT)
    Q_PROPERTY(Form* form READ form CONSTANT)
    Q_PROPERTY(QString startsAt MEMBER startsAt CONSTANT)
public:
    explicit FormScreen(const QString& title) : title(title), form_(new Form) { form_->setParent(this); }
    QString view() const override { return "FormScreenView"; }
    Form* form() const { return form_; }
    const QString title;
    QString startsAt;   ///< the row that the user was sent to, or none

private:
    Form* form_;
};
