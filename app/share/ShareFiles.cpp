#include "app/share/ShareFiles.h"

#include "app/shell/Background.h"
#include "app/shell/Text.h"
#include "app/storage/AppSettings.h"
#include "app/storage/Crop.h"
#include "app/storage/UnitsUtils.h"
#include "core/geometry/OrientedBoundingBox.h"
#include "platform/net/Browser.h"
#include "platform/preferences/Folders.h"

#include <QClipboard>
#include <QDesktopServices>
#include <QGuiApplication>
#include <QMimeData>
#include <QStandardPaths>
#include <QUrl>

namespace fs = std::filesystem;

namespace {
constexpr const char* folderKey = "exportFolder";

/// The size of the user's box, which goes along with a textured package when the settings ask for it.
QString measurements(const Scan& scan, ExportType type, const ExportOptions& options) {
    if (type != ExportType::USDZ || !options.textureEnabled || !scan.hasTexturedModel() || !AppSettings::showMeasurementsInMessageShare.get()) return {};
    const auto around = boxAroundModel(scan);
    if (!around) return {};
    const auto& box = around->points;
    auto edge = [&](size_t corner) { return UnitsUtils::formatLength((box[corner] - box[0]).norm()); };
    return text("L:" + edge(3) + " | W:" + edge(1) + " | H:" + edge(4));
}

void copyFiles(const ExportedFiles& files, const QString& words) {
    auto* data = new QMimeData;
    QList<QUrl> urls;
    for (const fs::path& file : files) urls << QUrl::fromLocalFile(text(fs::absolute(file).string()));
    data->setUrls(urls);
    if (!words.isEmpty()) data->setText(words);
    QGuiApplication::clipboard()->setMimeData(data);
    Shell::get().showBanner(files.size() == 1 ? "The file can be pasted now" : "The files can be pasted now");
}

void mailFiles(const ExportedFiles& files, const QString& title, const QString& words) {
    // The name is a scan's title. What follows a comma is taken for further attachments or receivers, and a backslash can spell one.
    for (const fs::path& file : files)
        if (file.filename().native().find_first_of(",\\") != std::string::npos)
            return Shell::get().alert("Alert", "Mail programs misread a comma or backslash in a file's name. Attach this export by hand");
    std::vector<std::string> command{"xdg-email", "--utf8", "--subject", title.toStdString()};
    if (!words.isEmpty()) command.insert(command.end(), {"--body", words.toStdString()});
    for (const fs::path& file : files) command.insert(command.end(), {"--attach", fs::absolute(file).string()});
    inBackground(&Shell::get(), [command] { return net::runProgram(command, 5); }, [](const Result<void>& opened) {
        if (!opened) Shell::get().alert("Alert", "No mail program can be opened");
    });
}

void showSaved(const ExportedFiles& files, const QString& title, const QString& words) {
    const QString folder = text(fs::absolute(files[0]).parent_path().string());
    QStringList names;
    for (const fs::path& file : files) names << text(file.filename().string());
    QList<Action> actions{{.text = "Show Folder", .run = [folder] { QDesktopServices::openUrl(QUrl::fromLocalFile(folder)); }},
                          {.text = "Copy", .run = [=] { copyFiles(files, words); }}};
    if (!fs::is_directory(files[0]) && !QStandardPaths::findExecutable("xdg-email").isEmpty())
        actions << Action{.text = "E-Mail", .run = [=] { mailFiles(files, title, words); }};
    actions << Action{.text = "OK"};
    Shell::get().alert("Saved", names.join('\n') + "\n\nin " + folder, actions);
}
}

QString exportFolder() {
    auto last = Preferences::standard().value(folderKey);
    if (last && std::holds_alternative<std::string>(*last)) return text(std::get<std::string>(*last));
    return text(downloadsFolder().string());
}

void setExportFolder(const QString& folder) { Preferences::standard().set(folderKey, folder.toStdString()); }

void exportAndShare(const std::shared_ptr<Scan>& scan, ExportType type, const ExportOptions& options, const QString& trouble) {
    const QString title = text(scan->exportFileName({}, "Scan")), words = measurements(*scan, type, options);
    runWithHud("Exporting", [=, folder = userPath(exportFolder().toStdString())](const Job& job) {
        return exportTo(*scan, exportFormat(type), options, folder, job);
    }, [=](const Result<ExportedFiles>& files) {
        if (files) showSaved(*files, title, words);
        else if (!files.cancelled()) Shell::get().alert("Alert", trouble + ": " + text(files.reason()));
    });
}
