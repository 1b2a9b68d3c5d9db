/*
 * Passes a request for a file on through `asked`, keeps the callback in `done_` and runs it when
 * `answer` brings the URL; a new `ask` replaces a callback that is still waiting.
 */
#include "app/library/FileChooser.h"

#include <QPointer>

#include <utility>

FileChooser& FileChooser::get() {
    static FileChooser* chooser = new FileChooser;
    return *chooser;
}

FileChooser* FileChooser::create(QQmlEngine*, QJSEngine*) {
    QJSEngine::setObjectOwnership(&get(), QJSEngine::CppOwnership);
    return &get();
}

void FileChooser::ask(const QString& title, const std::filesystem::path& folder, const QString& filter, QObject* owner,
                      std::function<void(const std::filesystem::path&)> done) {
    done_ = [guard = QPointer<QObject>(owner), done = std::move(done)](const std::filesystem::path& file) { if (guard) done(file); };
    Q_EMIT asked(title, QUrl::fromLocalFile(QString::fromStdString(folder.string())), filter);
}

void FileChooser::answer(const QUrl& file) {
    // Emptying `done_` before the call lets the callback ask again at once, and a second answer
    // does nothing.
    if (auto done = std::exchange(done_, nullptr)) done(file.toLocalFile().toStdString());
}
