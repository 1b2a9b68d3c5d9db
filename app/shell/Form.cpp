/*
 * Builds a form as plain objects that QML can show and edit. Each builder makes its row through
 * add(), which puts it in the last section, and wraps a typed callback into the row's store. A
 * change by the user comes back through FormRow::setValue, which keeps the value, announces it,
 * calls the store and then emits stored(), which the form passes on as its own. Making a row never
 * calls its store.
 */
#include "app/shell/Form.h"

#include <algorithm>

QString FormRow::valueText() const {
    if (text) return text(value.toDouble());
    return value.toString();
}

void FormRow::setValue(const QVariant& given) {
    QVariant next = given;
    if (kind == Stepper) {
        // Sums of steps end exactly at the ends.
        const double number = given.toDouble();
        // A number beyond an end, or within a hundredth of a step of it, becomes that end. With
        // step 0.1 and most 1, a sum of 0.9999999 lies above 0.999 and turns into 1.
        next = number < least + step / 100 ? least : number > most - step / 100 ? most : number;
    }
    // An unchanged value ends here, so a stepper pressed at its end neither stores nor signals.
    if (next == value) return;
    value = next;
    Q_EMIT changed();
    if (store) store(value);
    Q_EMIT stored();
}

void Form::section(const QString& header, const QString& footer) {
    sections_ << Section{header, footer, {}};
    Q_EMIT changed();
}

FormRow* Form::add(FormRow::Kind kind, const QString& title, const QVariant& value) {
    // last() below needs a section, so rows added before any section() get one without header and
    // footer.
    if (sections_.isEmpty()) section();
    auto* row = new FormRow;
    row->setParent(this);
    connect(row, &FormRow::stored, this, &Form::stored);
    row->kind = kind, row->title = title, row->value = value;
    sections_.last().rows << row;
    Q_EMIT changed();
    return row;
}

FormRow* Form::toggle(const QString& title, bool value, std::function<void(bool)> store) {
    FormRow* row = add(FormRow::Toggle, title, value);
    row->store = [store](const QVariant& on) { store(on.toBool()); };
    return row;
}

FormRow* Form::choice(const QString& title, const QStringList& options, int value, std::function<void(int)> store) {
    FormRow* row = add(FormRow::Choice, title, value);
    row->options = options;
    row->store = [store](const QVariant& index) { store(index.toInt()); };
    return row;
}

FormRow* Form::stepper(const QString& title, int value, int least, int most, std::function<void(int)> store) {
    // std::clamp requires least <= most. A value from outside is shown clamped, but is stored only
    // once the user changes it.
    FormRow* row = add(FormRow::Stepper, title, std::clamp(value, least, most));
    row->least = least, row->most = most, row->step = 1;
    row->store = [store](const QVariant& number) { store(number.toInt()); };
    return row;
}

// The format must take one double, and its pointer must outlive the row, because the title is made
// anew from it after each change. A row() lookup therefore has to use the title of the moment.
FormRow* Form::stepper(const char* format, double value, double least, double most, double step, std::function<void(double)> store) {
    FormRow* row = add(FormRow::Stepper, QString::asprintf(format, value), value);
    row->least = least, row->most = most, row->step = step;
    // The title already tells the value, so valueText() stays empty.
    row->text = [](double) { return QString(); };
    connect(row, &FormRow::changed, this, [row, format] {
        // Emitting changed() enters this same function again; the comparison of titles ends that
        // after one round.
        if (const QString title = QString::asprintf(format, row->value.toDouble()); title != row->title) row->title = title, Q_EMIT row->changed();
    });
    row->store = [store](const QVariant& number) { store(number.toDouble()); };
    return row;
}

FormRow* Form::slider(const QString& title, double value, double least, double most, std::function<void(double)> store,
                      std::function<QString(double)> text) {
    FormRow* row = add(FormRow::Slider, title, value);
    row->least = least, row->most = most;
    row->store = [store](const QVariant& number) { store(number.toDouble()); };
    row->text = std::move(text);
    return row;
}

FormRow* Form::text(const QString& title, const QString& value, std::function<void(const QString&)> store) {
    FormRow* row = add(FormRow::Text, title, value);
    row->store = [store](const QVariant& text) { store(text.toString()); };
    return row;
}

FormRow* Form::area(const QString& title, const QString& value, std::function<void(const QString&)> store) {
    FormRow* row = add(FormRow::Area, title, value);
    row->store = [store](const QVariant& text) { store(text.toString()); };
    return row;
}

FormRow* Form::button(const QString& title, std::function<void()> run) {
    FormRow* row = add(FormRow::Button, title, {});
    row->run = std::move(run);
    return row;
}

FormRow* Form::link(const QString& title, std::function<void()> run) {
    FormRow* row = add(FormRow::Link, title, {});
    row->run = std::move(run);
    return row;
}

FormRow* Form::label(const QString& title, const QString& value) {
    return add(FormRow::Label, title, value);
}

// The first match in order of the sections wins when titles repeat; null if there is none.
FormRow* Form::row(const QString& title) const {
    for (const Section& section : sections_)
        for (FormRow* row : section.rows)
            if (row->title == title) return row;
    return nullptr;
}

void Form::clear() {
    // Deleted later, because a row's own callback may be what clears the form. Pointers to rows
    // must not be kept beyond that.
    for (const Section& section : sections_)
        for (FormRow* row : section.rows) row->deleteLater();
    sections_.clear();
    Q_EMIT changed();
}

QVariantList Form::sections() const {
    QVariantList list;
    for (const Section& section : sections_) {
        QVariantList rows;
        for (FormRow* row : section.rows) rows << QVariant::fromValue(row);
        list << QVariantMap{{"header", section.header}, {"footer", section.footer}, {"rows", rows}};
    }
    return list;
}
