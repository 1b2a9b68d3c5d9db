#pragma once

#include <QObject>
#include <QQmlEngine>
#include <QUrl>

#include <filesystem>
#include <functional>

/// The system's dialog for choosing a file, which the window opens.
class FileChooser : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
public:
    static FileChooser& get();
    static FileChooser* create(QQmlEngine*, QJSEngine*);

    /// `filter` is like "Point clouds (*.ply)". `done` doesn't run when the user cancels or `owner` is gone by then.
    void ask(const QString& title, const std::filesystem::path& folder, const QString& filter, QObject* owner,
             std::function<void(const std::filesystem::path&)> done);
    Q_INVOKABLE void answer(const QUrl& file);

Q_SIGNALS:
    void asked(const QString& title, const QUrl& folder, const QString& filter);

private:
    FileChooser() = default;
    std::function<void(const std::filesystem::path&)> done_;
};
